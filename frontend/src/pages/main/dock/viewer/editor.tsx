import "./editor.css";

import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";

import { invoke, sentence } from "../../../../native/shell";
import { Button } from "../../../../ui/button";
import { Dialog } from "../../../../ui/dialog";
import { shortcutKey } from "../../../../ui/shortcut";
import { type Fresh, lookAgain, useFresh } from "../fresh";
import { Instead } from "../section";
import { EditedText } from "./edited-text";
import { showEditor, type ShownEditor } from "./editor-views";
import { view, type Viewed, viewed } from "./viewed";

function OvertakenDialog({ edited }: { edited: EditedText }) {
    const found = edited.overtaken.use();
    if (!found) return null;
    const { unreadable } = found;
    // Saving can be asked for while the editor is hidden.
    return createPortal(
        <Dialog
            title={unreadable ? `Replace ${edited.name} unseen?` : `${edited.name} has changed meanwhile`}
            keep="Keep editing"
            goOn="Overwrite"
            danger
            otherwise="Discard mine"
            onClose={() => edited.overtaken.set(null)}
            onKeep={() => edited.focus()}
            onGoOn={() => void edited.save(true)}
            onOtherwise={() => edited.discard()}
        >
            {unreadable && <p>{unreadable}</p>}
            <p>
                {unreadable
                    ? "So nobody can tell what saving would replace."
                    : "Zizo or another program has written it since you began. Saving would replace that."}
            </p>
        </Dialog>,
        document.body,
    );
}

function EncodingDialog({ edited }: { edited: EditedText }) {
    const why = edited.lacking.use();
    if (!why) return null;
    return createPortal(
        <Dialog
            title={`Save ${edited.name} as UTF-8?`}
            keep="Keep editing"
            goOn="Save as UTF-8"
            onClose={() => edited.lacking.set(null)}
            onKeep={() => edited.focus()}
            onGoOn={() => void edited.saveAsUtf8()}
        >
            <p>{why}</p>
        </Dialog>,
        document.body,
    );
}

// There may be a new last commit.
async function followCommit({ compared, head }: Viewed) {
    const { folder: repoPath, change: filePath } = compared!;
    const now = (await invoke("git_file_versions", { repoPath, filePath })).head ?? "";
    const current = viewed.get();
    if (now !== head && current?.compared === compared) viewed.set({ ...current!, head: now });
}

function Opened({ edited, file, shown }: { edited: EditedText; file: Viewed; shown: boolean }) {
    const place = useRef<HTMLDivElement>(null);
    useEffect(() => edited.attend(), [edited]);
    const editor = useRef<ShownEditor>(null);
    const compares = file.head !== undefined;
    useEffect(() => {
        editor.current = showEditor(place.current!, edited, file.head);
        if (file.isNew) edited.focus();
        return editor.current.remove;
    }, [edited, compares]);
    useEffect(() => editor.current?.showHead(file.head ?? ""), [file.head]);
    const { failure } = useFresh(edited.path, () => edited.followFile(), shown);
    useFresh(edited.path, () => followCommit(file), shown && !!file.compared);

    const onKeyDown = (event: KeyboardEvent) => {
        if (!event.ctrlKey || event.altKey || shortcutKey(event.nativeEvent) !== "s") return;
        event.preventDefault();
        void edited.save();
    };
    return (
        <>
            {failure && !file.deleted && <Instead failed text={failure} />}
            {file.head !== undefined && (
                <div className="compared-names note">
                    <span>Last commit</span>
                    <span>
                        {failure && file.deleted ? "Deleted" : "Now"}
                        <Button small onClick={() => view({ path: file.path })}>
                            Show alone
                        </Button>
                    </span>
                </div>
            )}
            {/* Who begins to type has to see the text as it is now. */}
            <div className="editor" ref={place} onKeyDown={onKeyDown} onFocus={lookAgain} />
            <OvertakenDialog edited={edited} />
            <EncodingDialog edited={edited} />
        </>
    );
}

export default function Editor({ file, shown }: { file: Viewed; shown: boolean }) {
    const [{ value: edited, failure }, set] = useState<Fresh<EditedText>>({});
    useEffect(() => {
        EditedText.open(file.path, file.deleted).then(
            (value) => set({ value }),
            (failure) => set({ failure: sentence(failure) }),
        );
    }, [file.path]);
    if (failure) return <Instead failed text={failure} />;
    return edited && <Opened {...{ edited, file, shown }} />;
}
