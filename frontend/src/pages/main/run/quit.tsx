import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { Dialog } from "../../../ui/dialog";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";
import { afterSaving } from "../dock/viewer/unsaved";

const unfinished = new Store(0); // the tasks that the user is being asked about

const quitNow = () => afterSaving(() => void invoke("quit_app").catch(tellFailure));

// Closing the window only hides it, and not every desktop has a tray.
export function quit() {
    invoke("agent_active_runs").then((active) => {
        const count = active.filter((id) => !id.startsWith("sub:")).length;
        if (count === 0) quitNow();
        else unfinished.set(count);
    }, quitNow);
}

export function QuitDialog() {
    const count = unfinished.use();
    useEvent("quit-requested", quit);
    if (count === 0) return null;
    return (
        <Dialog
            title="Stop the work and quit?"
            keep="Keep working"
            goOn="Stop and quit"
            onClose={() => unfinished.set(0)}
            onGoOn={() => {
                unfinished.set(0);
                quitNow();
            }}
        >
            <p>Zizo has not finished {count === 1 ? "one task" : `${count} tasks`}.</p>
        </Dialog>
    );
}
