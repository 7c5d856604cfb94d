import "./controls.css";

import { X } from "lucide-react";
import { type ComponentPropsWithRef, type ReactNode, useId } from "react";

import { classes } from "./classes";
import { type Labelled, useLabel } from "./label";

interface Toggle extends Labelled {
    on: boolean;
    onChange: (on: boolean) => void;
    disabled?: boolean;
}

// A setting that holds at once.
export function Switch({ on, onChange, label, disabled }: Toggle) {
    return (
        <input
            type="checkbox"
            role="switch"
            className="switch"
            checked={on}
            disabled={disabled}
            onChange={(event) => onChange(event.currentTarget.checked)}
            {...useLabel(label)}
        />
    );
}

// A choice that belongs to something else, such as a question's answer.
export function Tickbox({
    on,
    onChange,
    disabled,
    children,
}: Omit<Toggle, "label"> & { children: ReactNode }) {
    return (
        <label className="tickbox">
            <input
                type="checkbox"
                checked={on}
                disabled={disabled}
                onChange={(event) => onChange(event.currentTarget.checked)}
            />
            {children}
        </label>
    );
}

export interface Option<Value extends string> {
    value: Value;
    name: string;
}

interface Choice<Value extends string> extends Labelled {
    options: readonly Option<Value>[];
    value: Value;
    onChange: (value: Value) => void;
}

// Two to four short options side by side.
export function Segment<Value extends string>({ options, value, onChange, label }: Choice<Value>) {
    const group = useId();
    return (
        <span className="segment" role="radiogroup" {...useLabel(label)}>
            {options.map((option) => (
                <label key={option.value}>
                    <input
                        type="radio"
                        name={group}
                        checked={option.value === value}
                        onChange={() => onChange(option.value)}
                    />
                    <span>{option.name}</span>
                </label>
            ))}
        </span>
    );
}

interface FieldProps extends Omit<ComponentPropsWithRef<"input">, "onChange">, Labelled {
    mark?: ReactNode;
    onChange: (text: string) => void;
}

// One line of text.
export function Field({ mark, label, onChange, className, ...rest }: FieldProps) {
    return (
        <span className={classes("field", className)}>
            {mark}
            <input
                dir="auto"
                spellCheck={false}
                {...useLabel(label)}
                {...rest}
                onChange={(event) => onChange(event.currentTarget.value)}
            />
        </span>
    );
}

interface FaderProps extends Labelled {
    value: number;
    min: number;
    max: number;
    step?: number;
    onChange: (value: number) => void;
}

export function Fader({ value, min, max, step, onChange, label }: FaderProps) {
    return (
        <input
            type="range"
            className="fader"
            {...{ value, min, max, step }}
            onChange={(event) => onChange(event.currentTarget.valueAsNumber)}
            {...useLabel(label)}
        />
    );
}

// A key combination as the program writes it: "Ctrl+Alt+G".
export function Keys({ combination }: { combination: string }) {
    return (
        <span className="keys">
            {combination.split("+").map((key) => (
                <kbd key={key}>{key}</kbd>
            ))}
        </span>
    );
}

// Something attached that can be taken off again.
export function Chip({
    mark,
    children,
    onRemove,
}: {
    mark?: ReactNode;
    children: string;
    onRemove?: () => void;
}) {
    return (
        <span className="chip">
            {mark}
            <span className="clip">{children}</span>
            {onRemove && (
                <button type="button" aria-label={`Remove ${children}`} onClick={onRemove}>
                    <X />
                </button>
            )}
        </span>
    );
}
