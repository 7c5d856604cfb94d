import "./controls.css";

import type { ComponentPropsWithRef } from "react";

import { classes } from "./classes";

export interface ButtonProps extends ComponentPropsWithRef<"button"> {
    // plain: words only. line: framed. solid: the one next step of a window. lit: the key Zizo waits for, nothing else.
    kind?: "plain" | "line" | "solid" | "lit";
    danger?: boolean; // deletes something
    small?: boolean;
}

export function Button({ kind = "plain", danger, small, className, ...rest }: ButtonProps) {
    const looks = classes(
        "button",
        kind !== "plain" && kind,
        danger && "danger",
        small && "small",
        className,
    );
    return <button type="button" className={looks} {...rest} />;
}

// A button that is only an icon: its label is read out and stands in the tip.
export function IconButton({ label, className, ...rest }: ButtonProps & { label: string }) {
    return (
        <Button className={classes("icon-only", className)} aria-label={label} data-tip={label} {...rest} />
    );
}
