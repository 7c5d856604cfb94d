import { useState } from "react";

import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";

// Empties a list for good. `lost` ends in "cannot be brought back": "3 notes about you".
export function ForgetAll({ lost, onForget }: { lost: string; onForget: () => void }) {
    const [asks, setAsks] = useState(false);
    const close = () => setAsks(false);
    const forget = () => {
        close();
        onForget();
    };
    return (
        <>
            <Button kind="line" danger onClick={() => setAsks(true)}>
                Forget everything
            </Button>
            {asks && (
                <Dialog
                    title="Forget everything?"
                    onClose={close}
                    keep="Keep it"
                    goOn="Forget everything"
                    danger
                    onGoOn={forget}
                >
                    <p>{lost} cannot be brought back.</p>
                </Dialog>
            )}
        </>
    );
}
