import { Dialog } from "../../../ui/dialog";
import { Store } from "../../../ui/store";
import { hasUnsentText } from "../chat/conversation";
import { closeTab, useTabs } from "../tabs";
import { isWorking } from "./tasks";

const leaving = new Store<number | null>(null);

// Closes a tab, but asks first where that would stop the agent or lose what is typed.
export function leaveTab(id: number) {
    if (isWorking(id) || hasUnsentText(id)) leaving.set(id);
    else closeTab(id);
}

export function LeaveTabDialog() {
    const id = leaving.use();
    const tab = useTabs().open.find((tab) => tab.id === id);
    if (!tab) return null;
    const works = isWorking(tab.id);
    return (
        <Dialog
            title={works ? "Stop the work in this tab?" : "Close this tab?"}
            onClose={() => leaving.set(null)}
            keep="Keep it open"
            goOn={works ? "Stop and close" : "Close tab"}
            onGoOn={() => closeTab(tab.id)}
        >
            <p>
                {works ? `Zizo has not finished “${tab.title}”.` : "What you typed there has not been sent."}
            </p>
        </Dialog>
    );
}
