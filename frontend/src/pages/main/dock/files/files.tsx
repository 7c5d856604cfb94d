import { Search } from "lucide-react";
import { type KeyboardEvent, useState } from "react";

import { invoke } from "../../../../native/shell";
import { IconButton } from "../../../../ui/button";
import { Field } from "../../../../ui/controls";
import { MenuButton, type MenuEntry } from "../../../../ui/menu";
import { tellFailure } from "../../../../ui/notices";
import { askForFolder } from "../../projects/choice";
import { activeProject } from "../../projects/projects";
import type { Repository } from "../changes/repository";
import { lookAgain } from "../fresh";
import { folderOf, joined, nameOf } from "../paths";
import { Instead, Section, unfold, useUnfolded } from "../section";
import { view } from "../viewer/viewed";
import { type Naming, reveal } from "./actions";
import { mostFound, type TreeRow, useFoundRows, useTreeRows } from "./listing";
import { Tree } from "./tree";

interface FilesProps {
    folder: string;
    goTo: (folder: string) => void;
    repository?: Repository | null;
    shown: boolean;
}

function places(folder: string, goTo: (folder: string) => void): MenuEntry[] {
    const project = activeProject.get();
    const entry = (name: string, find: () => Promise<string | null>) => ({
        name,
        choose: () => void find().then((found) => found && goTo(found), tellFailure),
    });
    return [
        { ...entry("Choose a folder…", askForFolder), parted: true },
        ...(folder === "/" ? [] : [entry("Folder above", () => invoke("fs_parent_dir", { path: folder }))]),
        entry("Home folder", () => invoke("fs_home_dir")),
        ...(project && project !== folder ? [entry(`Back to ${nameOf(project)}`, async () => project)] : []),
    ];
}

export function Files({ folder, goTo, repository, shown }: FilesProps) {
    const inSight = useUnfolded("files") && shown;
    const [opened, setOpened] = useState<ReadonlySet<string>>(new Set());
    const [query, setQuery] = useState<string>(); // none: no field
    const [chosen, choose] = useState<string>();
    const [naming, setNaming] = useState<Naming>();
    const searches = !!query?.trim();
    const tree = useTreeRows(folder, opened, inSight && !searches);
    const found = useFoundRows(folder, query ?? "", inSight && searches);
    const rows = searches ? found.rows : tree.value;

    // Opening a folder that was found leads to its place in the tree.
    const setOpen = (path: string, open: boolean) => {
        const now = new Set(opened);
        if (!open) now.delete(path);
        else for (let above = path; above.length > folder.length; above = folderOf(above)) now.add(above);
        setOpened(now);
        if (searches) setQuery(undefined);
    };
    const name = (wanted?: Naming) => {
        if (wanted && wanted.what !== "rename") setOpen(wanted.inside, true);
        if (wanted) unfold("files");
        setNaming(wanted);
    };
    const noteFor = ({ path }: TreeRow) =>
        searches ? folderOf(path).slice(joined(folder, "").length) : repository?.wordFor(path);
    const onSearchKey = (event: KeyboardEvent) => {
        if (event.key === "Escape") return setQuery(undefined);
        const first = rows?.[0];
        if (!first || (event.key !== "ArrowDown" && event.key !== "Enter")) return;
        event.preventDefault();
        choose(first.path);
        document.querySelector<HTMLElement>(".dock .tree")?.focus();
        if (event.key === "Enter") first.is_dir ? setOpen(first.path, true) : view({ path: first.path });
    };

    const tools = (
        <>
            <MenuButton
                small
                label="This folder"
                data-tip={folder}
                entries={[
                    { name: "New file", choose: () => name({ what: "file", inside: folder }) },
                    { name: "New folder", choose: () => name({ what: "folder", inside: folder }) },
                    { name: "Show in the file manager", choose: () => reveal(folder) },
                    { name: "Refresh", choose: lookAgain },
                    ...places(folder, goTo),
                ]}
            >
                <span className="clip">{nameOf(folder)}</span>
            </MenuButton>
            <IconButton
                label="Search by name"
                aria-pressed={query !== undefined}
                onClick={() => {
                    unfold("files");
                    setQuery(query === undefined ? "" : undefined);
                }}
            >
                <Search className="small" />
            </IconButton>
        </>
    );

    return (
        <Section id="files" title="Files" tools={tools}>
            {query !== undefined && (
                <Field
                    autoFocus
                    label="Name to search for"
                    placeholder={`Search in ${nameOf(folder)}`}
                    value={query}
                    onChange={setQuery}
                    onKeyDown={onSearchKey}
                />
            )}
            {tree.failure && !searches ? (
                <Instead failed text={tree.failure} />
            ) : rows?.length === 0 && !naming ? (
                <Instead
                    text={
                        !searches
                            ? "This folder is empty."
                            : found.gaveUp
                              ? "Not found yet, but there is more here than can be searched. Try a folder further down."
                              : "Nothing here has such a name."
                    }
                />
            ) : (
                <Tree
                    rows={rows ?? []}
                    setNaming={name}
                    {...{ opened, setOpen, noteFor, naming, chosen, choose }}
                />
            )}
            {searches && found.rows?.length === mostFound && (
                <Instead text={`These are the first ${mostFound}.`} />
            )}
            {searches && found.gaveUp && !!found.rows?.length && found.rows.length < mostFound && (
                <Instead text="There may be others: there is more here than can be searched." />
            )}
        </Section>
    );
}
