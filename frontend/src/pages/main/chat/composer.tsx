import { ArrowUp, FileText, MessageSquarePlus, Paperclip, Square } from "lucide-react";
import {
    type ClipboardEvent,
    type KeyboardEvent,
    type ReactNode,
    useEffect,
    useLayoutEffect,
    useRef,
} from "react";

import { invoke } from "../../../native/shell";
import { Button, IconButton } from "../../../ui/button";
import { Chip } from "../../../ui/controls";
import { Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import { askForFiles } from "../projects/files";
import { attachChat, type Attachment, attachPasted, attachPath, isRead } from "./attachments";
import type { Conversation } from "./conversation";
import { isInDock } from "./keyboard";
import { useSaved } from "./saved";
import { chooseChat } from "./search";

function Mark({ of }: { of: Attachment }) {
    if (!isRead(of)) return <Lamp state="works" label="Being read" />;
    if (of.refused) return <Lamp state="failed" label="Has no text" />;
    return of.picture ? <img src={of.picture} alt="" /> : <FileText />;
}

interface ComposerProps {
    conversation: Conversation;
    placeholder: string;
    shown: boolean; // takes the keyboard when it comes into view
    busy: boolean; // one may go on typing, but not send
    onSend: () => void;
    onStop?: () => void; // while something works: then the key at the end stops it
    tools?: ReactNode; // left of the key at the end
}

// The field one types a message into. Enter sends, Shift and Enter begins a new line.
export function Composer({ conversation, placeholder, shown, busy, onSend, onStop, tools }: ComposerProps) {
    const { draft, attachments } = conversation;
    const text = draft.use();
    const attached = attachments.use();
    const field = useRef<HTMLTextAreaElement>(null);
    const hasChats = useSaved().length > 0;
    const ready = !busy && attached.every(isRead) && (text.trim() !== "" || attached.length > 0);

    useLayoutEffect(() => {
        if (!shown) return; // or the window would be laid out once more as another tab comes
        const { style } = field.current!;
        style.height = "";
        style.height = `${field.current!.scrollHeight}px`;
    }, [text, shown]);
    useEffect(() => {
        const { length } = field.current!.value; // one goes on behind what was kept
        field.current!.setSelectionRange(length, length);
    }, []);
    useEffect(() => {
        // Whoever walks through the tabs by keyboard stays there, and so does he who writes in the dock while a question
        // brings its tab up.
        const isElsewhere = isInDock() && !document.hasFocus();
        if (shown && !isElsewhere && !document.querySelector("[role=tab]:focus-visible, dialog[open]"))
            field.current!.focus();
    }, [shown]);

    const choose = async () => {
        for (const path of await askForFiles("Attach files")) void conversation.attach(attachPath(path));
        field.current!.focus();
    };
    const attachSaved = () => {
        field.current!.focus(); // the keyboard comes back to where it was
        chooseChat((id, title) => void conversation.attach(attachChat(id, title)));
    };
    const sendByButton = () => {
        onSend();
        field.current!.focus();
    };
    const insert = (text: string) => {
        const { selectionStart, selectionEnd } = field.current!;
        if (document.activeElement === field.current)
            return void document.execCommand("insertText", false, text); // which can be undone
        field.current!.setRangeText(text, selectionStart, selectionEnd, "end"); // he writes elsewhere by now
        draft.set(field.current!.value);
    };
    const onPaste = (event: ClipboardEvent) => {
        const pictures = [...event.clipboardData.files];
        if (pictures.length === 0) return;
        event.preventDefault();
        void pasteFiles(pictures, event.clipboardData.getData("text/plain"));
    };
    const pasteFiles = async (pictures: readonly File[], text: string) => {
        const paths = (await invoke("copied_files").catch(() => null)) ?? []; // the page is not told where they lie
        if (paths.length > 0) for (const path of paths) void conversation.attach(attachPath(path));
        // A table from a spreadsheet brings its picture along.
        else if (text) insert(text);
        else for (const picture of pictures) void conversation.attach(attachPasted(picture));
    };
    const onKeyDown = (event: KeyboardEvent) => {
        if (event.key === "Escape") onStop?.();
        // While a word is still being composed, Enter only accepts it.
        if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
        event.preventDefault();
        if (ready) onSend();
    };

    return (
        <div
            className="composer"
            onPaste={onPaste}
            // After a click on a choice, such as "Agent", Enter still means the message.
            onKeyDown={(event) => (event.target as Element).matches("[type=radio]") && onKeyDown(event)}
        >
            <div className="measure">
                {attached.length > 0 && (
                    <div className="chips">
                        {attached.map((attachment) => (
                            <Chip
                                key={attachment.source}
                                mark={<Mark of={attachment} />}
                                onRemove={() => {
                                    conversation.detach((other) => other === attachment);
                                    field.current!.focus();
                                }}
                            >
                                {attachment.name}
                            </Chip>
                        ))}
                    </div>
                )}
                <IconButton
                    className="attach"
                    label="Attach"
                    onClick={() => void choose().catch(tellFailure)}
                >
                    <Paperclip />
                </IconButton>
                <textarea
                    rows={1}
                    ref={field}
                    dir="auto"
                    aria-label="Message"
                    placeholder={placeholder}
                    value={text}
                    onChange={(event) => draft.set(event.currentTarget.value)}
                    onKeyDown={onKeyDown}
                />
                <div className="tools">
                    {tools}
                    {hasChats && (
                        <IconButton label="Attach a saved chat" onClick={attachSaved}>
                            <MessageSquarePlus />
                        </IconButton>
                    )}
                    <span className="spacer" />
                    {onStop ? (
                        <Button kind="line" className="stop" data-tip="Stop (Esc)" onClick={onStop}>
                            <Square />
                            Stop
                        </Button>
                    ) : (
                        <Button kind={ready ? "solid" : "plain"} disabled={!ready} onClick={sendByButton}>
                            Send
                            <ArrowUp />
                        </Button>
                    )}
                </div>
            </div>
        </div>
    );
}
