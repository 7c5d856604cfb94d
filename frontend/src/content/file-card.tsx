import { FileText } from "lucide-react";
import { useMemo, useRef } from "react";

import { invoke } from "../native/shell";
import { Button } from "../ui/button";
import { tellFailure } from "../ui/notices";
import { plainName } from "../ui/plain-name";
import { checksum } from "./checksum";
import { sizeText } from "./size-text";

// A file that came with an answer, as the program writes it into a block of its own.
interface CarriedFile {
    name: string;
    bytes: number;
    saved?: string; // where it is
    b64: string; // in earlier answers its content; without both it was too large to be sent
    truncated: boolean; // only its beginning came along
}

const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : "");

// A file out of an earlier answer is saved once, and that one is opened from there on: the user may have changed it.
async function savedOnce({ name, b64 }: CarriedFile): Promise<string> {
    const key = `saved-file:${checksum(b64)}:${b64.length}:${name}`;
    const path = localStorage.getItem(key);
    if (path && (await invoke("fs_mentioned_files", { paths: [path] })).length > 0) return path;
    const saved = await invoke("zizo_file_save", { name, b64 });
    localStorage.setItem(key, saved);
    return saved;
}

// Long contents may be wrapped, and the fields may stand in a list.
function read(record: string): CarriedFile | undefined {
    try {
        const lines = record.split("\n").map((line) => line.trim());
        const given = JSON.parse(lines.join(""));
        const [name, path, bytes, b64, saved]: unknown[] = Array.isArray(given)
            ? given
            : [given.name, given.path, given.bytes, given.b64, given.saved];
        const named = [saved, name, path].map(trimmed).find(Boolean);
        if (!named) return undefined;
        return {
            name: named.split(/[/\\]/).at(-1) || "zizo-file.txt",
            saved: trimmed(saved) || undefined,
            b64: trimmed(b64),
            bytes: Number(bytes) || 0,
            truncated: given.truncated === true,
        };
    } catch {
        return undefined;
    }
}

export function FileCard({ record }: { record: string }) {
    const file = useMemo(() => read(record), [record]);
    const saving = useRef<Promise<string>>(undefined); // a double click opens one file
    if (!file) return <p className="note">A file came along that cannot be read.</p>;

    const save = () => (saving.current ??= savedOnce(file).finally(() => (saving.current = undefined)));
    const place = async () => file.saved ?? save();
    const download = async () => {
        const path = await invoke("plugin:dialog|save", { defaultPath: file.name });
        if (path) await invoke("fs_write_base64", { path, b64: file.b64 });
    };
    const isHere = file.saved !== undefined || file.b64 !== "";
    const show = async () => invoke("fs_reveal", { path: await place() });
    const open = async () => invoke("fs_open_default", { path: await place() });
    return (
        <div className="file">
            <FileText />
            <span className="name clip">{plainName(file.name)}</span>
            <span className="note">
                {sizeText(file.bytes)}
                {isHere ? file.truncated && ", only its beginning" : ", too large: it stays in the browser"}
            </span>
            <span className="spacer" />
            {isHere && (
                <>
                    {file.b64 && <Button onClick={() => void download().catch(tellFailure)}>Save as</Button>}
                    <Button onClick={() => void show().catch(tellFailure)}>Show</Button>
                    <Button kind="line" onClick={() => void open().catch(tellFailure)}>
                        Open
                    </Button>
                </>
            )}
        </div>
    );
}
