import "./floating.css";

import { type ReactNode, useId, useLayoutEffect, useRef } from "react";

import { Button } from "./button";

interface DialogProps {
    title: string;
    children: ReactNode;
    keep: string; // on the button that changes nothing; it has the keyboard first
    goOn?: string; // on the other one, where there is something to decide: what happens
    danger?: boolean;
    otherwise?: ReactNode; // a third answer, between the two
    onClose: () => void; // by the first button, Escape, or a click beside it
    onGoOn?: () => void;
}

const longestDoubleClick = 500; // milliseconds

// For editors: there the browser puts the caret at the start of the text.
export const keyboardIsBack = "keyboard-is-back";

// Asks for something before anything else in the window can go on. It may open under the pointer, where the second half
// of a double click would answer it.
export function Dialog({ title, children, keep, goOn, danger, otherwise, onClose, onGoOn }: DialogProps) {
    const dialog = useRef<HTMLDialogElement>(null);
    const openedAt = useRef(0);
    const heading = useId();
    useLayoutEffect(() => {
        const shown = dialog.current!;
        openedAt.current = performance.now();
        shown.showModal();
        shown.querySelector<HTMLElement>(".answers button")!.focus(); // not a key in the text
        return () => {
            shown.close(); // gives the keyboard back to where it was
            document.activeElement?.dispatchEvent(new Event(keyboardIsBack));
        };
    }, []);
    return (
        <dialog
            className="dialog"
            ref={dialog}
            aria-labelledby={heading}
            onCancel={(event) => {
                event.preventDefault();
                onClose();
            }}
            onKeyDown={(event) => event.stopPropagation()}
            onClickCapture={(event) => {
                const isNew = performance.now() < openedAt.current + longestDoubleClick;
                if (isNew && event.detail > 1) event.stopPropagation();
            }}
            onPointerDown={(event) => {
                const { left, right, top, bottom } = dialog.current!.getBoundingClientRect();
                const inside =
                    event.clientX >= left &&
                    event.clientX <= right &&
                    event.clientY >= top &&
                    event.clientY <= bottom;
                if (!inside) onClose();
            }}
        >
            <h2 id={heading}>{title}</h2>
            {children}
            <div className="answers">
                <Button onClick={onClose}>{keep}</Button>
                {otherwise}
                {goOn && (
                    <Button kind="line" danger={danger} onClick={onGoOn}>
                        {goOn}
                    </Button>
                )}
            </div>
        </dialog>
    );
}
