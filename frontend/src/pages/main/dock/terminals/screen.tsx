import { useEffect, useRef, useState } from "react";

import { invoke, listen, sentence } from "../../../../native/shell";
import { Button } from "../../../../ui/button";
import { tellFailure } from "../../../../ui/notices";
import { lookAgainSoon } from "../fresh";
import { Emulator } from "./emulator";
import { changeSession, focusWanted, type Session } from "./sessions";
import { TypedCommands } from "./typed-commands";

// One terminal. Its shell runs for as long as this is there.
export default function Screen({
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
        Promise.all([listening, Emulator.fontLoaded()])
            .then(() => over || setEmulator((made = new Emulator(id, place.current!))))
            .catch(tellFailure);
        return () => {
            over = true;
            made?.close();
            void listening.then((stops) => stops.forEach((stop) => stop()));
        };
    }, [id]);

    useEffect(() => {
        emulator?.start(folder, wanted).then(
            (shell) => changeSession(id, { shell }),
            (failure) => changeSession(id, { ended: sentence(failure) }),
        );
    }, [emulator, starts]);

    useEffect(() => {
        if (inSight && unread) changeSession(id, { unread: false });
    }, [inSight, unread]);

    const takesFocus = focusWanted.use() && inSight;
    useEffect(() => {
        if (!takesFocus || !emulator) return;
        emulator.focus();
        focusWanted.set(false);
    }, [takesFocus, emulator]);

    const restart = async () => {
        await invoke("pty_kill", { id });
        changeSession(id, { starts: starts + 1, ended: undefined });
        focusWanted.set(true);
    };
    return (
        <div className="terminal-screen" hidden={!inFront}>
            <div
                className="terminal-place"
                ref={place}
                onKeyDownCapture={({ key }) => key === "Enter" && commands.enter()}
            />
            {ended && (
                <div className="dock-strip terminal-ended" role="status">
                    <span className="note spacer">{ended}</span>
                    <Button small kind="line" onClick={() => void restart().catch(tellFailure)}>
                        Start again
                    </Button>
                </div>
            )}
        </div>
    );
}
