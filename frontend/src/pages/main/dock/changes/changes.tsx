import { X } from "lucide-react";
import { useRef, useState } from "react";

import { invoke } from "../../../../native/shell";
import { Button, IconButton } from "../../../../ui/button";
import { Item } from "../../../../ui/list";
import { tellFailure } from "../../../../ui/notices";
import { plainName } from "../../../../ui/plain-name";
import { FileIcon } from "../files/icon";
import { type Fresh, useFresh } from "../fresh";
import { joined } from "../paths";
import { Rows } from "../rows";
import { enlarged, Instead, Section, shrink, useUnfolded } from "../section";
import { view } from "../viewer/viewed";
import { Diff } from "./diff";
import type { Change, Repository } from "./repository";

function Counts({ changes }: { changes: readonly Change[] }) {
    const added = changes.reduce((sum, change) => sum + change.additions, 0);
    const removed = changes.reduce((sum, change) => sum + change.deletions, 0);
    return (
        <>
            {added > 0 && <span className="plus">+{added}</span>}
            {removed > 0 && <span className="minus">−{removed}</span>}
        </>
    );
}

async function compare(folder: string, change: Change) {
    const { head, working, path, binary } = await invoke("git_file_versions", {
        repoPath: folder,
        filePath: change.path,
    });
    if (binary) return view({ path });
    const compared = { folder, change: change.path };
    view({ path, head: head ?? "", compared, deleted: working === null }, () => enlarged.set("viewer"));
}

// Git names a new folder, but not what is in it.
async function filesIn(top: string, folder: Change): Promise<Change[]> {
    const entries = await invoke("git_new_entries", { folder: joined(top, folder.name) });
    return entries.map((entry) => {
        const name = folder.name + entry;
        return { ...folder, name, path: `"${name.replace(/["\\]/g, "\\$&")}"` };
    });
}

function useListed(repository: Repository | null | undefined, opened: readonly string[], shown: boolean) {
    const withContent = async (change: Change): Promise<Change[]> => {
        if (!opened.includes(change.name)) return [change];
        const inside = await filesIn(repository!.top, change).catch(() => []);
        return [change, ...(await Promise.all(inside.map(withContent))).flat()];
    };
    const changes = repository?.changes ?? [];
    const newFolders = changes.filter(({ name }) => opened.includes(name));
    const { value } = useFresh(
        JSON.stringify([newFolders, opened]),
        async () =>
            Object.fromEntries(
                (await Promise.all(newFolders.map(withContent))).map((all) => [all[0]!.name, all]),
            ),
        shown,
    );
    // The old rows stand while a folder that was just opened is read.
    const last = useRef(value);
    last.current = value ?? last.current;
    return changes.flatMap((change) =>
        opened.includes(change.name) ? (last.current?.[change.name] ?? [change]) : [change],
    );
}

// Of a repository within this one git compares the commits, and no text.
const isSubmodule = (diff = "") => /^@@ .*@@\n[-+]Subproject commit [0-9a-f]{40}/m.test(diff);

function ChosenChange({
    folder,
    change,
    shown,
    onClose,
}: {
    folder: string;
    change: Change;
    shown: boolean;
    onClose: () => void;
}) {
    const { value, failure } = useFresh(
        change.path,
        () => invoke("git_diff_file", { repoPath: folder, filePath: change.path }),
        shown,
    );
    return (
        <>
            <div className="diff-head">
                <code className="clip spacer">{change.name}</code>
                {!isSubmodule(value) && (
                    <Button small onClick={() => void compare(folder, change).catch(tellFailure)}>
                        Side by side
                    </Button>
                )}
                <IconButton label="Close the diff" onClick={onClose}>
                    <X className="small" />
                </IconButton>
            </div>
            {failure ? (
                <Instead failed text={failure} />
            ) : (
                value !== undefined && <Diff key={change.path} diff={value} />
            )}
        </>
    );
}

interface ChangesProps {
    folder: string;
    repository: Fresh<Repository | null>;
    shown: boolean;
}

export function Changes({ folder, repository: { value: repository, failure }, shown }: ChangesProps) {
    const inSight = useUnfolded("changes") && shown;
    const [opened, setOpened] = useState<readonly string[]>([]); // of the new folders
    const [chosenName, choose] = useState<string>();
    const listed = useListed(repository, opened, inSight);
    const chosen = listed.find(({ name }) => name === chosenName);
    const changes = repository?.changes ?? [];

    const press = ({ name }: Change) => {
        if (!name.endsWith("/")) return choose(name === chosenName ? undefined : name);
        setOpened(opened.includes(name) ? opened.filter((other) => other !== name) : [...opened, name]);
    };
    const row = (at: number) => {
        const change = listed[at]!;
        return (
            <Item
                key={`${change.status} ${change.name}`}
                mark={
                    <FileIcon
                        name={change.name}
                        folder={change.name.endsWith("/")}
                        open={opened.includes(change.name)}
                    />
                }
                current={change === chosen}
                onClick={() => press(change)}
                end={
                    <>
                        {change.word}
                        <Counts changes={[change]} />
                    </>
                }
            >
                {plainName(change.name)}
            </Item>
        );
    };
    const summary = changes.length > 0 && !failure && (
        <span className="note dock-sum">
            {changes.length === 1 ? "1 file" : `${changes.length} files`}
            <Counts changes={changes} />
        </span>
    );
    const closeDiff = () => {
        choose(undefined);
        shrink("changes");
    };

    return (
        <Section id="changes" title="Changes" tools={summary} grows={!!chosen}>
            {failure ? (
                <Instead failed text={failure} />
            ) : repository === null ? (
                <Instead text="This folder is not in a git repository." />
            ) : listed.length > 0 ? (
                <Rows
                    className="changed-files"
                    role="group"
                    aria-label="Changed files"
                    count={listed.length}
                    height={24}
                    inSight={chosen && listed.indexOf(chosen)}
                    row={row}
                />
            ) : (
                repository && <Instead text="Nothing has changed since the last commit." />
            )}
            {chosen && <ChosenChange folder={folder} change={chosen} shown={inSight} onClose={closeDiff} />}
        </Section>
    );
}
