import { type ComponentProps, type FocusEvent, useEffect, useRef, useState } from "react";

import { useEvent } from "../native/use-event";
import { Field } from "./controls";
import { type Labelled, useLabel } from "./label";

interface DraftFieldProps extends Omit<ComponentProps<typeof Field>, "value" | "onChange"> {
    value: string;
    onFinish: (text: string) => unknown; // or a promise that fails when it wasn't taken
}

// Text that must not hold half typed. It is finished once, be it by the user, by another view in its place, or by the end
// of the program.
function useDraft(value: string, onFinish: (text: string) => unknown) {
    const [text, setText] = useState(value);
    const typed = useRef<string | null>(null); // since it was finished last
    useEffect(() => {
        if (typed.current === null) setText(value);
    }, [value]);

    const finish = useRef(() => {});
    finish.current = () => {
        const finished = typed.current;
        typed.current = null;
        if (finished === null || finished === value) return;
        const taken = Promise.resolve(onFinish(finished));
        void taken.catch(() => typed.current ?? type(finished));
        if (value === "") setText(""); // ready for the next one
    };
    useEffect(() => () => finish.current(), []);
    useEvent("closing", () => finish.current());
    const type = (now: string) => setText((typed.current = now));
    // He has not left it when he only looks something up in another program.
    const leave = ({ currentTarget }: FocusEvent) =>
        document.activeElement !== currentTarget && finish.current();
    return { text, type, leave, finish: () => finish.current() };
}

// It holds with Enter, or when the user goes on to something else.
export function DraftField({ value, onFinish, ...rest }: DraftFieldProps) {
    const { text, type, leave, finish } = useDraft(value, onFinish);
    return (
        <Field
            {...rest}
            value={text}
            onChange={type}
            onBlur={leave}
            onKeyDown={(event) => event.key === "Enter" && finish()}
        />
    );
}

interface DraftTextProps extends Labelled {
    value: string;
    placeholder: string;
    isUsedElsewhere?: boolean; // so it holds as soon as he turns to another window, which may add to it
    onFinish: (text: string) => void;
}

// The same for several lines: Enter begins a new one.
export function DraftText({ value, placeholder, label, isUsedElsewhere, onFinish }: DraftTextProps) {
    const { text, type, leave, finish } = useDraft(value, onFinish);
    const selected = useRef<[number, number]>(undefined);
    const onBlur = (event: FocusEvent<HTMLTextAreaElement>) => {
        if (!isUsedElsewhere) return leave(event);
        const { selectionStart, selectionEnd } = event.currentTarget;
        selected.current = [selectionStart, selectionEnd];
        finish();
    };
    // A text that was added to has its caret at the end.
    const onFocus = ({ currentTarget }: FocusEvent<HTMLTextAreaElement>) =>
        selected.current && currentTarget.setSelectionRange(...selected.current);
    return (
        <textarea
            className="field"
            dir="auto"
            rows={Math.min(8, Math.max(2, text.split("\n").length))}
            placeholder={placeholder}
            value={text}
            onChange={(event) => type(event.currentTarget.value)}
            onBlur={onBlur}
            onFocus={onFocus}
            {...useLabel(label)}
        />
    );
}
