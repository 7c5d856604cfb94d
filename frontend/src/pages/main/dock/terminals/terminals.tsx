import { Plus, X } from "lucide-react";
import { useEffect, useState } from "react";

import type { ShellInfo } from "../../../../native/records";
import { invoke } from "../../../../native/shell";
import { usePolled } from "../../../../native/use-polled";
import { Button, IconButton } from "../../../../ui/button";
import { Dialog } from "../../../../ui/dialog";
import { Lamp } from "../../../../ui/marks";
import { MenuButton } from "../../../../ui/menu";
import { tellFailure } from "../../../../ui/notices";
import { Section, useUnfolded } from "../section";
import { Screen } from "./screen";
import {
    addSession,
    closeSession,
    focusWanted,
    inFront,
    isBusy,
    lookForPrograms,
    type Session,
    sessions,
    showSession,
} from "./sessions";

function Marks({ busy, unread }: { busy?: boolean; unread?: boolean }) {
    return (
        <>
            {unread && <i className="unread" role="img" aria-label="New output" />}
            {busy && <Lamp state="works" label="A program runs" />}
        </>
    );
}

function NewTerminal({ folder }: { folder: string }) {
    const [shells, setShells] = useState<readonly ShellInfo[]>([]);
    useEffect(() => void invoke("pty_info").then((info) => setShells(info.shells), tellFailure), []);
    const entries = shells.map(({ id, label }) => ({
        name: label,
        choose: () => showSession(addSession(folder, id)),
    }));
    return (
        <>
            <IconButton label="New terminal" onClick={() => showSession(addSession(folder))}>
                <Plus className="small" />
            </IconButton>
            {shells.length > 1 && (
                <MenuButton
                    className="icon-only"
                    label="Shells"
                    aria-label="Another shell"
                    data-tip="Another shell"
                    entries={entries}
                />
            )}
        </>
    );
}

export function Terminals({ folder, shown }: { folder: string; shown: boolean }) {
    const [all, front, unfolded] = [sessions.use(), inFront.use(), useUnfolded("terminals")];
    const inSight = unfolded && shown;
    const ids = all.map(({ id }) => id);
    const busy = usePolled(() => lookForPrograms(ids), shown && ids.length > 0, 1500).value ?? {};
    const [closing, setClosing] = useState<string>();

    // Unfolded by hand it takes the keyboard; found so at the start it doesn't.
    const [wasUnfolded, setWasUnfolded] = useState(unfolded);
    useEffect(() => {
        if (inSight && sessions.get().length === 0) addSession(folder);
        if (unfolded && !wasUnfolded) focusWanted.set(true);
        setWasUnfolded(unfolded);
    }, [inSight, unfolded]);

    const close = async (id: string) => ((await isBusy(id)) ? setClosing(id) : closeSession(id));
    const tab = ({ id, shell, unread }: Session, at: number) => (
        <Button key={id} small aria-pressed={id === front} onClick={() => showSession(id)}>
            {at + 1} {shell?.label}
            <Marks busy={busy[id]} unread={unread} />
        </Button>
    );
    const tools = (
        <>
            <span className="note clip leaving">Ctrl Shift Tab leaves</span>
            {unfolded && all.length > 1 ? (
                <div className="dock-strip" role="group" aria-label="Terminals">
                    {all.map(tab)}
                </div>
            ) : (
                <Marks busy={ids.some((id) => busy[id])} unread={all.some(({ unread }) => unread)} />
            )}
            <NewTerminal folder={folder} />
            {unfolded && front && (
                <IconButton label="Close this terminal" onClick={() => void close(front).catch(tellFailure)}>
                    <X className="small" />
                </IconButton>
            )}
        </>
    );

    return (
        <Section id="terminals" title="Terminal" tools={tools} grows>
            {all.map((session) => (
                <Screen
                    key={session.id}
                    session={session}
                    inFront={session.id === front}
                    inSight={inSight && session.id === front}
                />
            ))}
            {closing && (
                <Dialog
                    title="Close this terminal?"
                    keep="Keep it"
                    goOn="End it and close"
                    danger
                    onClose={() => setClosing(undefined)}
                    onGoOn={() => closeSession(closing)}
                >
                    <p>A program is still running in it.</p>
                </Dialog>
            )}
        </Section>
    );
}
