import { Button } from "../../../ui/button";
import { Asking } from "../../../ui/dialog";

// Empties a list for good. `lost` ends in "cannot be brought back": "3 notes about you".
export function ForgetAll({ lost, onForget }: { lost: string; onForget: () => void }) {
    return (
        <Asking
            button={(ask) => (
                <Button kind="line" danger onClick={ask}>
                    Forget everything
                </Button>
            )}
            title="Forget everything?"
            keep="Keep it"
            goOn="Forget everything"
            danger
            onGoOn={onForget}
        >
            <p>{lost} cannot be brought back.</p>
        </Asking>
    );
}
