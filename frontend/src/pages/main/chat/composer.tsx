import { ArrowUp } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";

import { Button } from "../../../ui/button";

interface ComposerProps {
    placeholder: string;
    shown: boolean; // takes the keyboard when it comes into view
    busy: boolean; // one may go on typing, but not send
    onSend: (text: string) => void;
    tools?: ReactNode; // left of the key at the end
}

// The field one types a message into. Enter sends, Shift and Enter begins a new line.
export function Composer({ placeholder, shown, busy, onSend, tools }: ComposerProps) {
    const [text, setText] = useState("");
    const field = useRef<HTMLTextAreaElement>(null);
    const ready = !busy && text.trim() !== "";

    useLayoutEffect(() => {
        const { style } = field.current!;
        style.height = "";
        style.height = `${field.current!.scrollHeight}px`;
    }, [text, shown]);
    useEffect(() => {
        // Whoever walks through the tabs by keyboard stays there.
        if (shown && !document.querySelector("[role=tab]:focus-visible")) field.current!.focus();
    }, [shown]);

    const send = () => {
        if (!ready) return;
        onSend(text.trim());
        setText("");
    };
    const onKeyDown = (event: KeyboardEvent) => {
        // While a word is still being composed, Enter only accepts it.
        if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
        event.preventDefault();
        send();
    };

    return (
        <div className="composer">
            <div className="measure">
                <textarea
                    rows={1}
                    ref={field}
                    aria-label="Message"
                    placeholder={placeholder}
                    value={text}
                    onChange={(event) => setText(event.currentTarget.value)}
                    onKeyDown={onKeyDown}
                />
                <div className="tools">
                    {tools}
                    <span className="spacer" />
                    <Button kind={ready ? "solid" : "plain"} disabled={!ready} onClick={send}>
                        Send
                        <ArrowUp />
                    </Button>
                </div>
            </div>
        </div>
    );
}
