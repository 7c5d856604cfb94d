import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { Dialog } from "../../../ui/dialog";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";
import { afterSaving } from "../dock/viewer/unsaved";

interface Leaving {
    verb: "quit" | "restart";
    tasks: number; // that it would stop
    goOn: () => void;
}

const asked = new Store<Leaving | null>(null);

// At once, or when the user has agreed to what the end of the program would cost: a task, an unsaved text.
export async function leave(verb: Leaving["verb"], end: () => void) {
    const active = await invoke("agent_active_runs").catch(() => []);
    const tasks = active.filter((id) => !id.startsWith("sub:")).length;
    const goOn = () => afterSaving(end);
    if (tasks === 0) goOn();
    else asked.set({ verb, tasks, goOn });
}

// Closing the window only hides it, and not every desktop has a tray.
export const quit = () => void leave("quit", () => void invoke("quit_app").catch(tellFailure));

export function QuitDialog() {
    const leaving = asked.use();
    useEvent("quit-requested", quit);
    if (!leaving) return null;
    const { verb, tasks, goOn } = leaving;
    return (
        <Dialog
            title={`Stop the work and ${verb}?`}
            keep="Keep working"
            goOn={`Stop and ${verb}`}
            onClose={() => asked.set(null)}
            onGoOn={() => {
                asked.set(null);
                goOn();
            }}
        >
            <p>Zizo has not finished {tasks === 1 ? "one task" : `${tasks} tasks`}.</p>
        </Dialog>
    );
}
