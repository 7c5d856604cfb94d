import "./floating.css";

import { type ReactNode, useEffect, useId, useRef } from "react";

interface DialogProps {
    title: string;
    children: ReactNode;
    answers: ReactNode; // buttons that say what happens
    onClose: () => void; // Escape, or a click beside it
}

// Asks for something before anything else in the window can go on.
export function Dialog({ title, children, answers, onClose }: DialogProps) {
    const dialog = useRef<HTMLDialogElement>(null);
    const heading = useId();
    useEffect(() => dialog.current!.showModal(), []);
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
            <div className="answers">{answers}</div>
        </dialog>
    );
}
