import { type ComponentProps, useEffect, useRef, useState } from "react";

import { Field } from "./controls";

interface DraftFieldProps extends Omit<ComponentProps<typeof Field>, "value" | "onChange"> {
    value: string;
    onFinish: (text: string) => void;
}

// For text that must not hold half typed: it does with Enter, or when the user goes on to something else.
export function DraftField({ value, onFinish, ...rest }: DraftFieldProps) {
    const [text, setText] = useState(value);
    useEffect(() => setText(value), [value]);

    const finish = useRef(() => {});
    finish.current = () => {
        if (text === value) return;
        onFinish(text);
        if (value === "") setText(""); // ready for the next one
    };
    useEffect(() => () => finish.current(), []);

    return (
        <Field
            {...rest}
            value={text}
            onChange={setText}
            onBlur={() => finish.current()}
            onKeyDown={(event) => event.key === "Enter" && finish.current()}
        />
    );
}
