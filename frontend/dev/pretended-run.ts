import type { AgentProgress } from "../src/native/records";
import * as line from "./progress";

type Emit = (progress: AgentProgress) => void;

const steps = [
    "Read the three invoices",
    "Find who to write to at each supplier",
    "Write the letters",
    "Save them as PDF",
    "Put them into Accounts/letters",
    "Set a reminder in ten days",
];

const plan = (done: number) => line.plan(done, ...steps);

const wait = (milliseconds: number) => new Promise((done) => setTimeout(done, milliseconds));

// A run of the agent, played by heart. A first word changes its course: "fail", "short"; so does "stuck".
class PretendedRun {
    private stopped = false;
    private answered?: (approved: boolean) => void;
    private readonly updates: string[] = [];

    constructor(
        private readonly source: string,
        private readonly emit: Emit,
        private readonly pace: number,
    ) {}

    stop = () => {
        this.stopped = true;
        this.answered?.(false);
    };
    steer = (text: string) => void this.updates.push(text);
    confirm = (approved: boolean) => {
        const waits = this.answered !== undefined;
        this.answered?.(approved);
        this.answered = undefined;
        return waits;
    };

    private async tell(told: line.Line) {
        if (this.stopped) throw "stopped";
        for (const update of this.updates.splice(0))
            this.emit({ source: this.source, ...line.heard(update) });
        this.emit({ source: this.source, ...told });
        await wait(this.pace);
    }

    private async call(call: line.Line, result: string, more?: Partial<line.Line>) {
        await this.tell(call);
        await this.tell(line.result(result, more));
    }

    private async ask(command: string, risk: string) {
        this.emit({ source: this.source, ...line.asks(crypto.randomUUID(), command, "run_command", risk) });
        return new Promise<boolean>((answer) => (this.answered = answer));
    }

    async play(task: string): Promise<string> {
        try {
            await this.tell(line.begins);
            if (/^fail/i.test(task)) throw "The model kept returning empty responses.";
            if (/^short/i.test(task)) {
                await this.call(
                    line.calls("write_file", "Writing Desktop/Trip/Note.md"),
                    "Wrote /home/ada/Desktop/Trip/Note.md (14 bytes)",
                    { amount: "14 bytes" },
                );
                await this.call(
                    line.calls("read_file", "Reading Desktop/Trip/Note.md"),
                    "Read /home/ada/Desktop/Trip/Note.md (1 lines)",
                    { amount: "1 line" },
                );
                await this.call(
                    line.runs("df -h /"),
                    "Filesystem  Size  Used Avail Use% Mounted on\n/dev/sda1    60G   21G   37G  37% /",
                );
                await this.tell(line.ends("done"));
                return "The folder is on the desktop, with the note in it.";
            }
            await this.tell(plan(0));
            await this.tell(line.says("I'll read the invoices first, then look up the suppliers."));
            for (const name of ["2041.pdf", "2017.pdf", "1996.pdf"])
                await this.call(
                    line.calls("read_file", `Reading ${name}`),
                    `Read /home/ada/Accounts/${name} (42 lines)`,
                    { amount: "42 lines" },
                );
            await this.tell(plan(1));
            await this.call(line.calls("search_in_files", 'Searching for "Northside Print"'), "2 matches");
            await this.call(
                line.calls("read_file", "Reading contacts.csv"),
                "error: /home/ada/contacts.csv does not exist",
                { failure: "failed" },
            );
            await this.call(line.runs("ls ~/Accounts"), "2026\ncontacts.ods\nletters");
            await this.tell({ kind: "phase-summary", message: "Explored 4 files, 1 search, ran 1 command" });
            await this.tell(plan(2));
            for (const name of ["northside-print.odt", "harbour-paper.odt"])
                await this.call(
                    line.calls("write_file", `Writing letters/${name}`),
                    `Wrote /home/ada/letters/${name} (2210 bytes)`,
                    { amount: "2210 bytes" },
                );
            await this.tell(plan(3));
            if (/stuck/.test(task)) {
                await this.call(
                    line.runs("soffice --headless --convert-to pdf letters/*.odt"),
                    "soffice: command not found [exit 127]",
                    { failure: "failed" },
                );
                await this.tell(line.wrapsUp("LibreOffice is not installed"));
                await this.tell(line.ends("unfinished"));
                return 'The letters are written, but not saved as PDF.\n\n_(Say "continue" to pick up from here.)_';
            }
            const command = "soffice --headless --convert-to pdf letters/*.odt";
            await this.tell(line.runs(command));
            const allowed = await this.ask(command, "changing system files");
            await this.tell(
                allowed
                    ? line.result("convert 2 files")
                    : line.result("error: declined", { failure: "declined" }),
            );
            await this.tell(plan(4));
            await this.call(
                line.calls("write_file", "Writing letters/harbour-paper.pdf"),
                "Wrote /home/ada/letters/harbour-paper.pdf (9000 bytes)",
                { amount: "9000 bytes" },
            );
            await this.tell(plan(6));
            await this.tell(line.ends("done"));
            return "The three letters are in Accounts/letters. The one to Harbour Paper asks for **418.00 €** back.";
        } catch (end) {
            if (end !== "stopped") throw end;
            this.emit({ source: this.source, ...line.ends("stopped") });
            return "⏹ Stopped at your request. I've halted the task - later steps were not run.";
        }
    }
}

// The commands for runs. `?pace=100` in the address makes them faster: milliseconds between two events.
export function pretendedRuns(emit: Emit): Record<string, (args: any) => unknown> {
    const pace = Number(new URLSearchParams(location.search).get("pace") ?? 900);
    const runs = new Map<string, PretendedRun>();
    return {
        agent_run: async ({ task, source }) => {
            const run = new PretendedRun(source, emit, pace);
            runs.set(source, run);
            try {
                return { text: await run.play(task), conversation_id: null };
            } finally {
                runs.delete(source);
            }
        },
        agent_active_runs: () => [...runs.keys()],
        agent_cancel: ({ source }) => runs.get(source)?.stop(),
        agent_steer: ({ source, text }) => {
            runs.get(source)?.steer(text);
            return runs.has(source);
        },
        agent_confirm: ({ approved }) => [...runs.values()].some((run) => run.confirm(approved)),
    };
}
