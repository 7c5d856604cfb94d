// The page's side of the checker's worker, which starts with the first text.
import type { CheckOptions, Issue } from "./issue";
import type { Statistics } from "./statistics";

export interface Question {
    id: number;
    text: string;
    options: CheckOptions;
}
export type Outcome = { issues: Issue[]; statistics: Statistics; done: boolean } | { failure: string };
export type Answer = Outcome & { id: number };

export class Checker {
    private worker?: Worker;
    private newest = 0;

    // Hears only of the newest question; of a long text several times, until it is done.
    constructor(private readonly tell: (outcome: Outcome) => void) {}

    check(text: string, options: CheckOptions) {
        this.worker ??= this.start();
        this.worker.postMessage({ id: ++this.newest, text, options } satisfies Question);
    }

    // What is under way is about a text that is gone.
    cancel() {
        if (this.worker) this.check("", {});
        ++this.newest;
    }

    private start(): Worker {
        const worker = new Worker(new URL("./worker.ts", import.meta.url), { type: "module" });
        worker.onmessage = ({ data }: MessageEvent<Answer>) => data.id === this.newest && this.tell(data);
        worker.onerror = () => {
            worker.terminate();
            this.worker = undefined;
            this.tell({ failure: "The text could not be checked: the checker did not start." });
        };
        return worker;
    }
}
