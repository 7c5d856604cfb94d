import "./editor.css";

import { type ReactNode, useState } from "react";

import { sentence } from "../../../native/shell";
import { Button } from "../../../ui/button";
import { Lamp } from "../../../ui/marks";

export function Complaint({ children }: { children: string }) {
    return (
        <p role="alert">
            <Lamp state="failed" label="" />
            {children}
        </p>
    );
}

interface EditorProps {
    children: ReactNode; // the fields
    saves: string; // on the button
    onSave: () => Promise<void>; // what it is refused with is shown, and the text stays
    onCancel: () => void;
}

export function Editor({ children, saves, onSave, onCancel }: EditorProps) {
    const [refusal, setRefusal] = useState("");
    return (
        <form
            className="settings-editor"
            onSubmit={(event) => {
                event.preventDefault();
                onSave().catch((failure) => setRefusal(sentence(failure)));
            }}
        >
            {children}
            {refusal && <Complaint>{refusal}</Complaint>}
            <div className="answers">
                <Button kind="solid" type="submit">
                    {saves}
                </Button>
                <Button onClick={onCancel}>Cancel</Button>
            </div>
        </form>
    );
}
