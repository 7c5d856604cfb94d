import { type ComponentProps, useEffect, useRef, useState } from "react";

import { Field } from "./controls";
import { type Labelled, useLabel } from "./label";

interface DraftFieldProps extends Omit<ComponentProps<typeof Field>, "value" | "onChange"> {
    value: string;
    onFinish: (text: string) => void;
}

// Text that must not hold half typed.
function useDraft(value: string, onFinish: (text: string) => void) {
    const [text, setText] = useState(value);
    useEffect(() => setText(value), [value]);

    const finish = useRef(() => {});
    finish.current = () => {
        if (text === value) return;
        onFinish(text);
        if (value === "") setText(""); // ready for the next one
    };
    useEffect(() => () => finish.current(), []);
    return { text, setText, finish: () => finish.current() };
}

// It holds with Enter, or when the user goes on to something else.
export function DraftField({ value, onFinish, ...rest }: DraftFieldProps) {
    const { text, setText, finish } = useDraft(value, onFinish);
    return (
        <Field
            {...rest}
            value={text}
            onChange={setText}
            onBlur={finish}
            onKeyDown={(event) => event.key === "Enter" && finish()}
        />
    );
}

interface DraftTextProps extends Labelled {
    value: string;
    placeholder: string;
    onFinish: (text: string) => void;
}

// The same for several lines: Enter begins a new one.
export function DraftText({ value, placeholder, label, onFinish }: DraftTextProps) {
    const { text, setText, finish } = useDraft(value, onFinish);
    return (
        <textarea
            className="field"
            dir="auto"
            rows={Math.min(8, Math.max(2, text.split("\n").length))}
            placeholder={placeholder}
            value={text}
            onChange={(event) => setText(event.currentTarget.value)}
            onBlur={finish}
            {...useLabel(label)}
        />
    );
}
