import "./credential.css";

import type { ReactNode } from "react";

import { Button } from "../../../ui/button";
import { CopyButton } from "../../../ui/copy";
import { Asking } from "../../../ui/dialog";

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
    return (
        <Asking
            button={(ask) => (
                <Button kind="line" onClick={ask}>
                    New {what}
                </Button>
            )}
            title={`Make a new ${what}?`}
            keep="Keep it"
            goOn={`Make a new ${what}`}
            onGoOn={onRenew}
        >
            <p>{children}</p>
        </Asking>
    );
}
