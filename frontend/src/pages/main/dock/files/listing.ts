import { useMemo, useRef } from "react";

import type { DirEntryInfo } from "../../../../native/records";
import { invoke } from "../../../../native/shell";
import { tellFailure } from "../../../../ui/notices";
import { useFresh } from "../fresh";

export interface TreeRow extends DirEntryInfo {
    depth: number;
}

// The rows of the tree from top to bottom: the folder's entries, and those of each opened one below it.
export function useTreeRows(folder: string, opened: ReadonlySet<string>, shown: boolean) {
    const refused = useRef(new Set<string>()); // said once each
    const list = async (path: string, depth: number): Promise<TreeRow[]> => {
        const entries = await invoke("fs_list_dir", { path });
        const below = new Map<string, TreeRow[]>();
        for (const { path, is_dir } of entries) {
            if (!is_dir || !opened.has(path)) continue;
            try {
                below.set(path, await list(path, depth + 1));
            } catch (failure) {
                if (!refused.current.has(path)) tellFailure(failure);
                refused.current.add(path);
            }
        }
        return entries.flatMap((entry) => [{ ...entry, depth }, ...(below.get(entry.path) ?? [])]);
    };
    const { value, failure } = useFresh([...opened].join("\0"), () => list(folder, 0), shown);
    // The old rows stand while a folder that was just opened is read.
    const last = useRef(value);
    last.current = value ?? last.current;
    return { value: last.current, failure };
}

export const mostFound = 100;

export function useFoundRows(folder: string, query: string, shown: boolean) {
    const { value } = useFresh(
        query,
        () => invoke("fs_search_files", { root: folder, query, limit: mostFound }),
        shown,
    );
    const rows = useMemo(() => value?.entries.map((entry): TreeRow => ({ ...entry, depth: 0 })), [value]);
    return { rows, gaveUp: value?.gave_up };
}
