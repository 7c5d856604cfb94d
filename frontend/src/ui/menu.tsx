import "./floating.css";
import "./lists.css";

import { Check, ChevronDown } from "lucide-react";
import {
    Fragment,
    type KeyboardEvent,
    type ReactNode,
    useEffect,
    useId,
    useLayoutEffect,
    useRef,
    useState,
} from "react";

import { Button, type ButtonProps } from "./button";
import type { Option } from "./controls";
import { type Labelled, useLabel } from "./label";
import { placeBeside } from "./place";

export interface MenuEntry {
    name: string;
    choose: () => void;
    mark?: ReactNode;
    end?: ReactNode;
    chosen?: boolean; // for entries of which one is in force
    parted?: boolean; // a line above it
}

interface MenuProps {
    label: string;
    entries: readonly MenuEntry[];
    anchor: () => HTMLElement | null;
    onClose: () => void;
}

// A list of choices that floats at its anchor. It has the keyboard until it closes, and gives it back to where it was.
export function Menu({ label, entries, anchor, onClose }: MenuProps) {
    const menu = useRef<HTMLDivElement>(null);
    const before = useRef<HTMLElement | null>(null); // had the keyboard
    const close = useRef(onClose);
    close.current = onClose;

    useLayoutEffect(() => {
        const focused = document.activeElement as HTMLElement;
        before.current = focused === document.body ? anchor() : focused;
        placeBeside(menu.current!, anchor()!);
        (menu.current!.querySelector<HTMLElement>("[aria-checked=true]") ?? rows()[0])?.focus();
    }, []);

    useEffect(() => {
        const outside = (event: Event) => {
            const target = event.target as Node;
            if (!menu.current?.contains(target) && !anchor()?.contains(target)) close.current();
        };
        addEventListener("pointerdown", outside, true);
        addEventListener("blur", done);
        addEventListener("resize", done);
        return () => {
            removeEventListener("pointerdown", outside, true);
            removeEventListener("blur", done);
            removeEventListener("resize", done);
        };
    }, []);

    const rows = () => [...menu.current!.querySelectorAll<HTMLElement>(".item")];
    const done = () => {
        close.current();
        before.current?.focus();
    };

    const onKeyDown = (event: KeyboardEvent) => {
        const all = rows();
        const at = all.indexOf(document.activeElement as HTMLElement);
        const to = (index: number) => all[(index + all.length) % all.length]?.focus();
        if (event.key === "ArrowDown") to(at + 1);
        else if (event.key === "ArrowUp") to(at - 1);
        else if (event.key === "Home") to(0);
        else if (event.key === "End") to(-1);
        else if (event.key === "Escape" || event.key === "Tab") done();
        else if (/^\S$/u.test(event.key) && !event.ctrlKey && !event.altKey) {
            const letter = event.key.toLowerCase();
            const next = [...all.slice(at + 1), ...all.slice(0, at + 1)];
            next.find((row) => row.textContent?.toLowerCase().startsWith(letter))?.focus();
        } else return;
        event.preventDefault();
        event.stopPropagation();
    };

    return (
        <div className="menu" role="menu" aria-label={label} ref={menu} onKeyDown={onKeyDown}>
            {entries.map((entry, place) => (
                <Fragment key={place}>
                    {entry.parted && <hr />}
                    <button
                        type="button"
                        className="item"
                        role={entry.chosen === undefined ? "menuitem" : "menuitemradio"}
                        aria-checked={entry.chosen}
                        tabIndex={-1}
                        onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
                        onClick={() => {
                            done();
                            entry.choose();
                        }}
                    >
                        {entry.mark}
                        <span className="clip">{entry.name}</span>
                        <span className="end">{entry.chosen ? <Check className="small" /> : entry.end}</span>
                    </button>
                </Fragment>
            ))}
        </div>
    );
}

interface MenuButtonProps extends Omit<ButtonProps, "label"> {
    label: string;
    entries: readonly MenuEntry[];
}

export function MenuButton({ label, entries, children, ...rest }: MenuButtonProps) {
    const [open, setOpen] = useState(false);
    const button = useRef<HTMLButtonElement>(null);
    return (
        <>
            <Button
                ref={button}
                aria-haspopup="menu"
                aria-expanded={open}
                onClick={() => setOpen(!open)}
                onKeyDown={(event) => {
                    if (event.key !== "ArrowDown") return;
                    event.preventDefault();
                    setOpen(true);
                }}
                {...rest}
            >
                {children}
                <ChevronDown className="more" />
            </Button>
            {open && (
                <Menu {...{ label, entries }} anchor={() => button.current} onClose={() => setOpen(false)} />
            )}
        </>
    );
}

interface SelectProps<Value extends string> extends Labelled {
    options: readonly Option<Value>[];
    value: Value;
    onChange: (value: Value) => void;
}

// One of many options; for two to four short ones there is Segment.
export function Select<Value extends string>({ options, value, onChange, label }: SelectProps<Value>) {
    const own = useId();
    const chosen = options.find((option) => option.value === value)?.name ?? "";
    const named = useLabel(label);
    const id = named.id ?? own;
    const names =
        label === undefined
            ? { "aria-labelledby": `${named["aria-labelledby"]} ${id}` }
            : { "aria-label": `${label}: ${chosen}` };
    return (
        <MenuButton
            kind="line"
            label={label ?? "Options"}
            {...named}
            {...names}
            id={id}
            entries={options.map((option) => ({
                name: option.name,
                chosen: option.value === value,
                choose: () => onChange(option.value),
            }))}
        >
            {chosen}
        </MenuButton>
    );
}
