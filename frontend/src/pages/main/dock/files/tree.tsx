import { ChevronDown, ChevronRight } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, useMemo, useRef, useState } from "react";

import { Dialog } from "../../../../ui/dialog";
import { Menu, type MenuEntry } from "../../../../ui/menu";
import { tellFailure } from "../../../../ui/notices";
import { plainName } from "../../../../ui/plain-name";
import { folderOf } from "../paths";
import { Rows } from "../rows";
import { openInTerminal } from "../terminals/sessions";
import { view } from "../viewer/viewed";
import { beforeMoving, giveName, moveToTrash, type Naming, openOutside, reveal } from "./actions";
import { FileIcon } from "./icon";
import type { TreeRow } from "./listing";

const rowId = (at: number) => `dock-entry-${at}`;
const focusTree = () => document.querySelector<HTMLElement>(".dock .tree")?.focus();

// A name that is refused stays in the field.
function NameField({ naming, onEnd }: { naming: Naming; onEnd: (path?: string) => void }) {
    const old = naming.what === "rename" ? naming.entry.name : "";
    const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
        event.stopPropagation();
        const { value } = event.currentTarget;
        const name = value === old ? old : value.trim(); // the old one may begin with a blank
        if (event.key === "Escape") focusTree();
        if (event.key !== "Enter" || !name || event.nativeEvent.isComposing) return;
        giveName(naming, name).then((path) => {
            if (naming.what !== "file") focusTree();
            onEnd(path);
        }, tellFailure);
    };
    return (
        <input
            autoFocus
            aria-label={old ? `New name of ${old}` : `Name of the new ${naming.what}`}
            defaultValue={old}
            spellCheck={false}
            onFocus={(event) => event.currentTarget.setSelectionRange(0, old.search(/(?<=.)\.[^.]*$|$/))}
            onBlur={() => document.hasFocus() && onEnd()}
            onKeyDown={onKeyDown}
        />
    );
}

// With an empty row where something new is being named.
function withNewRow(rows: readonly TreeRow[], naming: Naming | undefined): readonly TreeRow[] {
    if (!naming || naming.what === "rename") return rows;
    const at = rows.findIndex(({ path }) => path === naming.inside) + 1;
    const row = {
        name: "",
        path: "",
        is_dir: naming.what === "folder",
        depth: (rows[at - 1]?.depth ?? -1) + 1,
    };
    return [...rows.slice(0, at), row, ...rows.slice(at)];
}

interface TreeProps {
    rows: readonly TreeRow[];
    opened: ReadonlySet<string>;
    setOpen: (path: string, open: boolean) => void;
    noteFor: (row: TreeRow) => string | undefined;
    naming?: Naming;
    setNaming: (naming?: Naming) => void;
    chosen?: string;
    choose: (path: string) => void;
}

export function Tree({ opened, setOpen, noteFor, naming, setNaming, chosen, choose, ...given }: TreeProps) {
    const rows = useMemo(() => withNewRow(given.rows, naming), [given.rows, naming]);
    const named = naming && (naming.what === "rename" ? naming.entry.path : "");
    const at = useMemo(() => rows.findIndex(({ path }) => path === (named ?? chosen)), [rows, named, chosen]);
    const current = rows[at];
    const [hasMenu, setHasMenu] = useState(false);
    const [doomed, setDoomed] = useState<TreeRow>();
    const typed = useRef({ letters: "", time: 0 });

    const open = ({ path, is_dir }: TreeRow) => (is_dir ? setOpen(path, !opened.has(path)) : view({ path }));
    const rename = (entry: TreeRow) => beforeMoving(entry, () => setNaming({ what: "rename", entry }));
    const trash = (entry: TreeRow) => beforeMoving(entry, () => setDoomed(entry));
    const goTo = (row: TreeRow | undefined) => row && choose(row.path);

    const menuOf = (entry: TreeRow): MenuEntry[] => {
        const inside = entry.is_dir ? entry.path : folderOf(entry.path);
        return [
            { name: "New file", choose: () => setNaming({ what: "file", inside }) },
            { name: "New folder", choose: () => setNaming({ what: "folder", inside }) },
            entry.is_dir
                ? {
                      name: "Open in terminal",
                      parted: true,
                      choose: () => openInTerminal(inside),
                  }
                : { name: "Open in its program", parted: true, choose: () => openOutside(entry.path) },
            { name: "Show in the file manager", choose: () => reveal(entry.path) },
            { name: "Rename", parted: true, end: "F2", choose: () => rename(entry) },
            { name: "Move to trash", end: "Del", choose: () => trash(entry) },
        ];
    };

    const goToTyped = ({ key, timeStamp }: KeyboardEvent) => {
        const letters =
            (timeStamp - typed.current.time < 1000 ? typed.current.letters : "") + key.toLowerCase();
        typed.current = { letters, time: timeStamp };
        const begins = ({ name }: TreeRow) => name.toLowerCase().startsWith(letters);
        goTo(rows.slice(letters.length > 1 ? Math.max(at, 0) : at + 1).find(begins) ?? rows.find(begins));
    };

    const onKeyDown = (event: KeyboardEvent) => {
        const isOpen = !!current && opened.has(current.path);
        const keys: Record<string, (() => void) | undefined> = {
            ArrowDown: () => goTo(rows[at + 1]),
            ArrowUp: () => goTo(rows[Math.max(at - 1, 0)]),
            Home: () => goTo(rows[0]),
            End: () => goTo(rows.at(-1)),
            ...(current && {
                ArrowRight: () => current.is_dir && (isOpen ? goTo(rows[at + 1]) : open(current)),
                ArrowLeft: () =>
                    isOpen ? open(current) : goTo(rows.find(({ path }) => path === folderOf(current.path))),
                Enter: () => open(current),
                F2: () => rename(current),
                Delete: () => trash(current),
                ContextMenu: () => setHasMenu(true),
                F10: () => setHasMenu(event.shiftKey),
            }),
        };
        const action = keys[event.key] ?? (event.key.length === 1 && (() => goToTyped(event)));
        if (!action || event.ctrlKey || event.altKey) return;
        event.preventDefault();
        action();
    };

    const row = (index: number) => {
        const entry = rows[index]!;
        const isOpen = opened.has(entry.path);
        const Chevron = isOpen ? ChevronDown : ChevronRight;
        return (
            <div
                key={entry.path}
                id={rowId(index)}
                className="item"
                role="treeitem"
                aria-level={entry.depth + 1}
                aria-expanded={entry.is_dir ? isOpen : undefined}
                aria-selected={index === at}
                style={{ "--depth": entry.depth } as CSSProperties}
                onClick={() => {
                    if (entry.path === named) return;
                    goTo(entry);
                    open(entry);
                }}
                onContextMenu={(event) => {
                    if (entry.path === named) return;
                    event.preventDefault();
                    goTo(entry);
                    setHasMenu(true);
                }}
            >
                {entry.is_dir && <Chevron className="chevron" />}
                <FileIcon name={entry.name} folder={entry.is_dir} open={isOpen} />
                {naming && entry.path === named ? (
                    <NameField
                        naming={naming}
                        onEnd={(path) => {
                            setNaming(undefined);
                            if (path) choose(path);
                        }}
                    />
                ) : (
                    <>
                        <span className="label clip">{plainName(entry.name)}</span>
                        <span className="end">{noteFor(entry)}</span>
                    </>
                )}
            </div>
        );
    };

    return (
        <>
            <Rows
                className="tree"
                role="tree"
                aria-label="Files"
                aria-activedescendant={current && rowId(at)}
                tabIndex={0}
                onKeyDown={onKeyDown}
                count={rows.length}
                height={24}
                inSight={at}
                row={row}
            />
            {hasMenu && current && (
                <Menu
                    label={current.name}
                    entries={menuOf(current)}
                    anchor={() =>
                        document.querySelector(`#${rowId(at)} .label`) ??
                        document.querySelector(".dock .tree")
                    }
                    onClose={() => setHasMenu(false)}
                />
            )}
            {doomed && (
                <Dialog
                    title={`Move ${doomed.name} to the trash?`}
                    keep="Keep it"
                    goOn="Move to trash"
                    danger
                    onClose={() => setDoomed(undefined)}
                    onGoOn={() => void moveToTrash(doomed).catch(tellFailure)}
                >
                    <p>
                        {doomed.is_dir && "All that is in it goes along. "}The file manager can bring it back.
                    </p>
                </Dialog>
            )}
        </>
    );
}
