import "./credential.css";

import { type ReactNode, useState } from "react";

import { Button } from "../../../ui/button";
import { CopyButton } from "../../../ui/copy";
import { Dialog } from "../../../ui/dialog";

// What the user takes over into another program.
export function Credential({ text, shown = text }: { text: string; shown?: string }) {
    return (
        <>
            <code className="credential">{shown}</code>
            <CopyButton text={text} />
        </>
    );
}

// Replaces a credential, once the user has read who is locked out by that.
export function Renew({
    what,
    onRenew,
    children,
}: {
    what: string;
    onRenew: () => void;
    children: ReactNode;
}) {
    const [asks, setAsks] = useState(false);
    const close = () => setAsks(false);
    const renew = () => {
        close();
        onRenew();
    };
    return (
        <>
            <Button kind="line" onClick={() => setAsks(true)}>
                New {what}
            </Button>
            {asks && (
                <Dialog
                    title={`Make a new ${what}?`}
                    keep="Keep it"
                    goOn={`Make a new ${what}`}
                    onClose={close}
                    onGoOn={renew}
                >
                    <p>{children}</p>
                </Dialog>
            )}
        </>
    );
}
