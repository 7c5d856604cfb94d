import "./quill.css";

import { Check, Copy } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";

import type { QuillCapture } from "../../native/records";
import { invoke } from "../../native/shell";
import { useEvent } from "../../native/use-event";
import { Button, IconButton } from "../../ui/button";
import { Keys } from "../../ui/controls";
import { useCopy } from "../../ui/copy";
import { Lamp } from "../../ui/marks";
import { ResizeEdges, useMaximized, WindowKeys } from "../../ui/window";
import { useWindowEvent } from "../../ui/window-event";
import { WindowTitle } from "../../ui/window-title";
import { autofixable } from "../../writing/issue";
import { writingSettings } from "../../writing/settings";
import { canApply, type Draft, type DraftState, originOf, remarkOn } from "./draft";
import { Findings } from "./findings";

export function QuillWindow({ draft }: { draft: Draft }) {
    const state = draft.state.use();
    const maximized = useMaximized();
    const remark = remarkOn(state);

    useEvent("quill-capture", (capture) => draft.load(capture));
    useEvent("auth-changed", ({ has_left }) => {
        if (has_left) draft.forget();
    });
    useEffect(() => {
        invoke("quill_pending").then((capture) => capture && draft.load(capture), draft.fail);
    }, [draft]);
    const onKey = (event: KeyboardEvent) => {
        if (event.isComposing) return;
        if (event.key === "Escape") draft.hide();
        else if (event.key === "Enter" && event.ctrlKey) void draft.apply();
        else return;
        event.preventDefault();
    };
    useWindowEvent("keydown", onKey, true);

    return (
        <div className="window quill">
            <header className="quill-bar bench" data-drag="maximize">
                <strong>Zizo Quill</strong>
                <span className="note as-fits">
                    <Origin capture={originOf(state)} />
                    <span className="offline" data-tip="Checks run on this computer - no internet needed">
                        works offline
                    </span>
                </span>
                <WindowKeys onClose={() => draft.hide()} />
            </header>
            {remark && (
                <p className="quill-remark" role="alert">
                    {state.error && <Lamp state="failed" label="" />}
                    {remark}
                </p>
            )}
            {state.capture ? (
                <>
                    <Text draft={draft} />
                    <Findings draft={draft} />
                    <Foot draft={draft} />
                </>
            ) : (
                <Invitation />
            )}
            {!maximized && <ResizeEdges />}
        </div>
    );
}

function Origin({ capture }: { capture?: QuillCapture }) {
    if (!capture) return null;
    return (
        <span className="origin" data-tip={capture.app}>
            · {capture.scope === "all" ? "whole text" : "selection"}
            {capture.app && " in "}
            <WindowTitle title={capture.app} />
        </span>
    );
}

function Invitation() {
    const [keys, setKeys] = useState<string>();
    useEffect(() => {
        void invoke("shortcuts_list").then((all) => setKeys(all.find(({ id }) => id === "quill")?.display));
    }, []);
    return (
        <p className="quill-invitation">
            Select text in any app and press {keys && <Keys combination={keys} />}
        </p>
    );
}

function Text({ draft }: { draft: Draft }) {
    const { capture, issues, selected } = draft.state.use();
    const place = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => place.current!.replaceChildren(draft.editor.element), [draft]);
    useEffect(() => draft.editor.focus(), [draft, capture]);
    // From the draft as it is now: the text may have changed since this was drawn.
    useEffect(() => draft.underline(), [draft, issues, selected]);
    return <div className="quill-text" ref={place} />;
}

function countOf({ issues, checking }: DraftState, enabled: boolean): string {
    if (issues.length > 0) return `${issues.length} ${issues.length === 1 ? "issue" : "issues"}`;
    return !enabled ? "Checking is off in the settings" : checking ? "Checking…" : "No issues";
}

function Foot({ draft }: { draft: Draft }) {
    const state = draft.state.use();
    const { enabled } = writingSettings.use();
    const [copied, copy] = useCopy(1200, draft.fail, draft.giveBack);
    const { statistics, text } = state;
    const fixable = state.issues.filter(autofixable).length;
    const seconds = statistics?.readingSeconds ?? 0;
    const time = seconds < 90 ? `${seconds} s` : `${Math.round(seconds / 60)} min`;
    const fixAll = () => {
        draft.fixAll();
        draft.editor.focus();
    };
    return (
        <footer className="quill-foot">
            <span
                className="note clip"
                role="status"
                data-tip={statistics && `${statistics.readability}, ${time} to read`}
            >
                {countOf(state, enabled)}
                {statistics && ` · ${statistics.words} ${statistics.words === 1 ? "word" : "words"}`}
                {statistics?.readability && ` · ${statistics.readability}`}
            </span>
            {state.checking && <Lamp state="works" label="Checking" />}
            <span className="spacer" />
            <IconButton
                label={copied ? "Copied" : "Copy the text"}
                disabled={!text}
                onClick={() => copy(text)}
            >
                {copied ? <Check /> : <Copy />}
            </IconButton>
            <Button
                kind={fixable === 0 && canApply(state) ? "solid" : "line"}
                data-tip="Paste back into the app (Ctrl+Enter)"
                disabled={!canApply(state)}
                onClick={() => void draft.apply()}
            >
                Apply
            </Button>
            {/* It stays when all is fixed: else Apply would come to lie under a pointer that clicks once more. */}
            <Button
                className="fix-all"
                kind={fixable > 0 ? "solid" : "line"}
                data-tip="Mends what is surely a mistake"
                disabled={fixable === 0}
                onClick={fixAll}
            >
                {fixable > 0 ? `Fix ${fixable}` : "Fix"}
            </Button>
        </footer>
    );
}
