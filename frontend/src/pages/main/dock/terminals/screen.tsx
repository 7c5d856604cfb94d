import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";

import { listen, sentence } from "../../../../native/shell";
import { Button } from "../../../../ui/button";
import { tellFailure } from "../../../../ui/notices";
import { lookAgainSoon } from "../fresh";
import type { Emulator } from "./emulator";
import { changeSession, focusWanted, type Session } from "./sessions";
import { TypedCommands } from "./typed-commands";

function keepTab(event: KeyboardEvent) {
    if (event.key !== "Tab" || event.shiftKey) return;
    event.preventDefault();
    document.execCommand("insertText", false, "\t");
}

// One terminal. Its shell runs for as long as this is there.
export function Screen({
    session,
    inFront,
    inSight,
}: {
    session: Session;
    inFront: boolean;
    inSight: boolean;
}) {
    const { id, folder, wanted, starts, ended, unread } = session;
    const place = useRef<HTMLDivElement>(null);
    const typedAhead = useRef<HTMLTextAreaElement>(null); // while the emulator is being made
    const [emulator, setEmulator] = useState<Emulator>();
    const [commands] = useState(() => new TypedCommands(id));
    const marksOutput = useRef(false);
    marksOutput.current = !inSight && !unread;

    useEffect(() => {
        let [made, over] = [undefined as Emulator | undefined, false];
        const listening = Promise.all([
            listen("pty-output", (output) => {
                if (output.id !== id) return;
                made?.show(output.data);
                if (marksOutput.current) changeSession(id, { unread: true });
                if (output.data.length > 1) lookAgainSoon(); // more than the echo of a key
                commands.noteOutput();
            }),
            listen("pty-exit", (exit) => {
                const code = exit.code === null ? "" : ` with code ${exit.code}`;
                if (exit.id === id) changeSession(id, { ended: `The shell has ended${code}.` });
            }),
        ]);
        const make = async () => {
            const { Emulator } = await import("./emulator");
            await Promise.all([listening, Emulator.fontLoaded()]);
            if (!over) setEmulator((made = new Emulator(id, place.current!)));
        };
        make().catch(tellFailure);
        return () => {
            over = true;
            made?.close();
            void listening.then((stops) => stops.forEach((stop) => stop()));
        };
    }, [id]);

    useLayoutEffect(() => {
        emulator?.start(folder, wanted).then(
            (shell) => changeSession(id, { shell }),
            (failure) => changeSession(id, { ended: sentence(failure) }),
        );
    }, [emulator, starts]);
    useLayoutEffect(() => emulator?.takeOver(typedAhead.current!), [emulator]);

    useEffect(() => {
        if (inSight && unread) changeSession(id, { unread: false });
    }, [inSight, unread]);

    const takesFocus = focusWanted.use() && inSight;
    useEffect(() => {
        if (!takesFocus) return;
        (emulator ?? typedAhead.current!).focus();
        focusWanted.set(false);
    }, [takesFocus]);

    const restart = () => {
        changeSession(id, { starts: starts + 1, ended: undefined });
        focusWanted.set(true);
    };
    return (
        <div className="terminal-screen" hidden={!inFront}>
            <div
                className="terminal-place"
                ref={place}
                onKeyDownCapture={({ key }) => key === "Enter" && commands.enter()}
            >
                <textarea
                    ref={typedAhead}
                    aria-label="Terminal input"
                    spellCheck={false}
                    onKeyDown={keepTab}
                />
            </div>
            {ended && (
                <div className="dock-strip terminal-ended" role="status">
                    <span className="note spacer">{ended}</span>
                    <Button small kind="line" onClick={restart}>
                        Start again
                    </Button>
                </div>
            )}
        </div>
    );
}
