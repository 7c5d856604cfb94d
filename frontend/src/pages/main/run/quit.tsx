import { change, pauseCall, status, transcribing } from "../../../meeting/call";
import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { Dialog } from "../../../ui/dialog";
import { tell, tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";
import { afterSaving } from "../dock/viewer/unsaved";

interface Leaving {
    verb: "quit" | "restart";
    // What it would stop.
    tasks: number;
    terminals: number;
    words?: boolean; // of a call
    goOn: () => void;
}

const asked = new Store<Leaving | null>(null);

// What was said last still becomes a line, unless the user asks once more.
async function endCall() {
    if (!status.get().live || change.get() === "stopping") return;
    tell("Writing the last lines of the call");
    await pauseCall();
}

// At once, or when the user has agreed to what the end of the program would cost: a task, a program in a terminal, an
// unsaved text, words that nobody could write yet.
export async function leave(verb: Leaving["verb"], end: () => void) {
    const [active, busy] = await Promise.all([
        invoke("agent_active_runs").catch(() => []),
        invoke("pty_busy", { ids: [] }).catch(() => ({})),
    ]);
    const tasks = active.filter((id) => !id.startsWith("sub:")).length;
    const terminals = Object.values(busy ?? {}).filter(Boolean).length;
    const finish = () => {
        if (transcribing.get()) asked.set({ verb, tasks: 0, terminals: 0, words: true, goOn: end });
        else end();
    };
    const goOn = () => afterSaving(() => void endCall().then(finish));
    if (tasks + terminals === 0) goOn();
    else asked.set({ verb, tasks, terminals, goOn });
}

// Closing the window only hides it, and not every desktop has a tray.
export const quit = () => void leave("quit", () => void invoke("quit_app").catch(tellFailure));

export function QuitDialog() {
    const leaving = asked.use();
    useEvent("quit-requested", quit);
    if (!leaving) return null;
    const { verb, tasks, terminals, words, goOn } = leaving;
    return (
        <Dialog
            title={`Stop the work and ${verb}?`}
            keep="Keep working"
            goOn={`Stop and ${verb}`}
            onClose={() => asked.set(null)}
            onGoOn={goOn}
        >
            {tasks > 0 && <p>Zizo has not finished {tasks === 1 ? "one task" : `${tasks} tasks`}.</p>}
            {words && <p>Not all that was said in your call is written yet. The rest would be lost.</p>}
            {terminals > 0 && (
                <p>
                    {terminals === 1
                        ? "A program is still running in a terminal."
                        : `Programs are still running in ${terminals} terminals.`}
                </p>
            )}
        </Dialog>
    );
}
