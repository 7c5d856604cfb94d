import { lookAgain } from "../fresh";
import { isBusy } from "./sessions";

const [shortestRest, longestRest] = [200, 1600]; // milliseconds without output

// Who presses Enter waits for what that changes. So the dock looks again when a command has ended, and when a program that
// runs already, such as Python, has answered.
export class TypedCommands {
    private isEntered = false;
    private runs = false;
    private rest = shortestRest;
    private resting: number | undefined;

    constructor(private readonly terminal: string) {}

    enter() {
        this.isEntered = true;
        this.rest = shortestRest;
    }

    noteOutput() {
        if (!this.isEntered && !this.runs) return;
        clearTimeout(this.resting);
        this.resting = window.setTimeout(() => void this.look(), this.rest);
    }

    private async look() {
        const isAnswer = this.isEntered && this.runs;
        [this.isEntered, this.runs] = [false, true]; // it may end before that is known
        this.runs = await isBusy(this.terminal);
        if (isAnswer || !this.runs) lookAgain();
        this.rest = Math.min(2 * this.rest, longestRest); // a server may print a line a second all day
    }
}
