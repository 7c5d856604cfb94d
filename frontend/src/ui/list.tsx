import "./lists.css";

import type { ComponentPropsWithRef, ReactNode } from "react";

import { classes } from "./classes";

interface ItemProps extends ComponentPropsWithRef<"button"> {
    mark?: ReactNode;
    end?: ReactNode; // quiet, at the right: a key, a count, a lamp
    current?: boolean;
    children: string;
}

// One row of a list that can be pressed. In a folded side bar only the mark stays, so the name is its tip there.
export function Item({ mark, end, current, className, children, ...rest }: ItemProps) {
    return (
        <button
            type="button"
            className={classes("item", className)}
            aria-current={current || undefined}
            {...rest}
        >
            {mark}
            <span className="label clip" dir="auto">
                {children}
            </span>
            {end !== undefined && <span className="end">{end}</span>}
        </button>
    );
}
