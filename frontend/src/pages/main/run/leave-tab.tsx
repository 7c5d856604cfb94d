import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { Store } from "../../../ui/store";
import { closeTab, useTabs } from "../tabs";
import { isWorking } from "./tasks";

const leaving = new Store<number | null>(null);

// Closes a tab, but asks first where that would stop the agent.
export function leaveTab(id: number) {
    if (isWorking(id)) leaving.set(id);
    else closeTab(id);
}

export function LeaveTabDialog() {
    const id = leaving.use();
    const tab = useTabs().open.find((tab) => tab.id === id);
    if (!tab) return null;
    const stay = () => leaving.set(null);
    const leave = () => {
        stay();
        closeTab(tab.id);
    };
    return (
        <Dialog
            title="Stop the work in this tab?"
            onClose={stay}
            answers={
                <>
                    <Button onClick={stay}>Keep it open</Button>
                    <Button kind="line" onClick={leave}>
                        Stop and close
                    </Button>
                </>
            }
        >
            <p>Zizo has not finished “{tab.title}”.</p>
        </Dialog>
    );
}
