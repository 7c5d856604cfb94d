import { FileText } from "lucide-react";
import { createContext, type KeyboardEvent, type ReactNode, useContext, useEffect, useState } from "react";

import type { MentionedFile } from "../native/records";
import { invoke } from "../native/shell";
import { Button } from "../ui/button";
import { inShortTexts } from "../ui/long-text";
import { tellFailure } from "../ui/notices";
import { sizeText } from "./size-text";

// An answer names files by their whole paths. Those that are there can be opened where they stand.

const longest = 300;
const mostPaths = 5000; // that are looked for

const decoded = (address: string): string => {
    try {
        return decodeURIComponent(address);
    } catch {
        return address;
    }
};

// "[the letter](file:///home/ann/My%20letter.odt)" names a file as well.
export const withoutAddresses = (text: string): string =>
    text.replace(/\bfile:\/\/(\/[^\s)>"'`]*)|(?<=\]\()\/[^\s)]*/gi, (all, path) => decoded(path ?? all));

// Names have blanks, so a path may end behind any of the next words.
function possiblePaths(text: string): string[] {
    const paths = new Set<string>();
    for (const { index } of text.matchAll(/(?<![\w/.:~-])~?\/(?=[^\s/])/g)) {
        const line = text.slice(index, index! + longest).split(/[\n`*|"<>]/, 1)[0]!;
        for (const end of line.matchAll(/\s|$/g))
            paths.add(line.slice(0, end.index).replace(/[.,;:!?)\]'”’]+$/, ""));
        if (paths.size > mostPaths) break;
    }
    return [...paths];
}

type Found = ReadonlyMap<string, MentionedFile>; // as they are written

const nothing: Found = new Map();
export const FoundPaths = createContext(nothing);

export function useFoundPaths(text: string): Found {
    const [found, setFound] = useState(nothing);
    useEffect(() => {
        let isWanted = true;
        const paths = possiblePaths(text);
        if (paths.length === 0) return setFound(nothing);
        const keep = (files: readonly MentionedFile[] | null) =>
            isWanted && setFound(new Map(files?.map((file) => [file.written, file])));
        invoke("fs_mentioned_files", { paths }).then(keep, () => {});
        return () => void (isWanted = false);
    }, [text]);
    return found;
}

// The longest first: "/home/ann/notes 2.md" is no folder "/home/ann".
function patternOf(found: Found): RegExp {
    const written = [...found.keys()].sort((one, other) => other.length - one.length);
    const paths = written.map((path) => path.replace(/[^\w/ ]/g, "\\$&")).join("|");
    return new RegExp(`(?<![\\w/.:~-])(${paths})(?![\\w/-])`);
}

const open = (path: string) => void invoke("fs_open_default", { path }).catch(tellFailure);

// A <button> is a box, and the full stop behind it would go to the next line alone.
function PathKey({ path, children }: { path: string; children: ReactNode }) {
    const onKeyDown = (event: KeyboardEvent) => {
        if (event.key !== "Enter" && event.key !== " ") return;
        event.preventDefault(); // a blank scrolls
        if (!event.repeat) open(path);
    };
    return (
        <span className="path" role="button" tabIndex={0} onClick={() => open(path)} onKeyDown={onKeyDown}>
            {children}
        </span>
    );
}

// A text with the paths in it.
export function WithPaths({ text }: { text: string }): ReactNode {
    const found = useContext(FoundPaths);
    if (found.size === 0) return inShortTexts(text);
    return text.split(patternOf(found)).map((part, index) => {
        const file = index % 2 ? found.get(part) : undefined;
        if (!file) return inShortTexts(part);
        return (
            <PathKey key={index} path={file.path}>
                {part}
            </PathKey>
        );
    });
}

export function FileLink({ address, children }: { address: string; children: ReactNode }) {
    const file = useContext(FoundPaths).get(decoded(address.replace(/^file:\/\//i, "")));
    return file ? <PathKey path={file.path}>{children}</PathKey> : children;
}

// Below the answer, the user's own files that it names.
export function FoundFiles({ text }: { text: string }) {
    const found = useContext(FoundPaths);
    if (found.size === 0) return null;
    const named = text.split(patternOf(found)).flatMap((part, index) => (index % 2 ? found.get(part)! : []));
    const files = new Map(
        named.filter((file) => file.is_own && !file.is_dir).map((file) => [file.path, file]),
    );
    const mostShown = 6;
    return [...files.values()].slice(0, mostShown).map(({ path, size }) => (
        <div key={path} className="file">
            <FileText />
            <span className="name clip" data-tip={path}>
                {path.slice(path.lastIndexOf("/") + 1)}
            </span>
            <span className="note">{sizeText(size)}</span>
            <span className="spacer" />
            <Button onClick={() => void invoke("fs_reveal", { path }).catch(tellFailure)}>Show</Button>
            <Button kind="line" onClick={() => open(path)}>
                Open
            </Button>
        </div>
    ));
}
