import "./floating.css";

import { type ReactNode, useId, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";

import { Button } from "./button";

interface DialogProps {
    title: string;
    children: ReactNode;
    keep: string; // on the button that changes nothing; it has the keyboard first
    goOn?: string; // on the other one, where there is something to decide: what happens
    danger?: boolean;
    otherwise?: string; // on a third one between the two, which gives up something
    onClose: () => void; // whatever the answer is, before that takes effect
    onKeep?: () => void; // by the first button, Escape, or a click beside it; the keyboard is back where it was
    onGoOn?: () => void;
    onOtherwise?: () => void;
}

const longestDoubleClick = 500; // milliseconds

// For editors: there the browser puts the caret at the start of the text.
export const keyboardIsBack = "keyboard-is-back";

// Asks for something before anything else in the window can go on. It may open under the pointer, where the second half
// of a double click would answer it.
export function Dialog({ title, children, keep, goOn, danger, otherwise, ...on }: DialogProps) {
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
    const stay = () => {
        flushSync(on.onClose);
        on.onKeep?.();
    };
    const answer = (act?: () => void) => () => {
        on.onClose();
        act?.();
    };
    return (
        <dialog
            className="dialog"
            ref={dialog}
            aria-labelledby={heading}
            onCancel={(event) => {
                event.preventDefault();
                stay();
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
                if (!inside) stay();
            }}
        >
            <h2 id={heading}>{title}</h2>
            {children}
            <div className="answers">
                <Button onClick={stay}>{keep}</Button>
                {otherwise && (
                    <Button danger onClick={answer(on.onOtherwise)}>
                        {otherwise}
                    </Button>
                )}
                {goOn && (
                    <Button kind="line" danger={danger} onClick={answer(on.onGoOn)}>
                        {goOn}
                    </Button>
                )}
            </div>
        </dialog>
    );
}

interface AskingProps extends Omit<DialogProps, "onClose"> {
    button: (ask: () => void) => ReactNode; // or whatever else begins it
}

// What happens only once the user has agreed to it.
export function Asking({ button, ...question }: AskingProps) {
    const [asked, setAsked] = useState<typeof question | null>(null); // as it was then: a list may move on meanwhile
    return (
        <>
            {button(() => setAsked(question))}
            {asked && <Dialog {...asked} onClose={() => setAsked(null)} />}
        </>
    );
}
