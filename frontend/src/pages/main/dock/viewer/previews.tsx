import "./previews.css";

import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from "react";

import { sizeText } from "../../../../content/size-text";
import type { FileInfo } from "../../../../native/records";
import { assetUrl, invoke, sentence } from "../../../../native/shell";
import { Button } from "../../../../ui/button";
import { openOutside } from "../files/actions";
import type { Fresh } from "../fresh";
import { nameOf } from "../paths";
import { Instead } from "../section";
import { Sheet } from "./sheet";

// A previewed file may come from anybody, and the page can call every command. So nothing here lets it run a script:
// pictures, SVG too, are images only, HTML is text for the editor, and a document's markup is written by our reader.

function Elsewhere({ path, text, failed }: { path: string; text: string; failed?: boolean }) {
    return (
        <Instead {...{ text, failed }}>
            <Button kind="line" onClick={() => openOutside(path)}>
                Open in its program
            </Button>
        </Instead>
    );
}

interface ReadProps<Value> {
    path: string;
    read: () => Promise<Value>;
    again?: unknown; // when this changes
    children: (value: Value) => ReactNode;
}

function Read<Value>({ path, read, again, children }: ReadProps<Value>) {
    const [{ value, failure }, set] = useState<Fresh<Value>>({});
    useEffect(() => {
        let wanted = true;
        read().then(
            (value) => wanted && set({ value }),
            (failure) => wanted && set({ failure: sentence(failure) }),
        );
        return () => void (wanted = false);
    }, [path, again]);
    if (failure) return <Elsewhere failed path={path} text={failure} />;
    return value === undefined ? <Instead text="Reading…" /> : children(value);
}

function Picture({ path }: { path: string }) {
    const [broken, setBroken] = useState(false);
    if (broken) return <Elsewhere failed path={path} text="This picture cannot be shown here." />;
    return (
        <Read path={path} read={() => invoke("fs_read_data_url", { path }).catch(() => assetUrl(path))}>
            {(address) => (
                <img
                    className="preview-media"
                    src={address}
                    alt={nameOf(path)}
                    onError={() => setBroken(true)}
                />
            )}
        </Read>
    );
}

// In the engine's own viewer, which stays blank with a long data URL. The type is ours, whatever the file holds.
function PdfFrame({ name, dataUrl }: { name: string; dataUrl: string }) {
    const [address, setAddress] = useState<string>();
    useEffect(() => {
        const text = atob(dataUrl.slice(dataUrl.indexOf(",") + 1));
        const bytes = new Uint8Array(text.length);
        for (let at = 0; at < text.length; ++at) bytes[at] = text.charCodeAt(at);
        const made = URL.createObjectURL(new Blob([bytes], { type: "application/pdf" }));
        setAddress(made);
        return () => URL.revokeObjectURL(made);
    }, [dataUrl]);
    return address && <iframe className="preview-pdf" title={name} src={`${address}#toolbar=0&view=FitH`} />;
}

function Player({ path, kind: Kind, shown }: { path: string; kind: "audio" | "video"; shown: boolean }) {
    const player = useRef<HTMLVideoElement>(null);
    const [broken, setBroken] = useState(false);
    useEffect(() => {
        if (!shown) player.current?.pause();
    }, [shown]);
    if (broken)
        return (
            <Elsewhere
                path={path}
                text={`This kind of ${Kind === "audio" ? "sound" : "video"} cannot be played here.`}
            />
        );
    return (
        <Kind
            ref={player}
            className="preview-media"
            controls
            controlsList="nodownload nofullscreen"
            src={assetUrl(path)}
            onError={() => setBroken(true)}
            // Of a video in HEVC the engine would play the sound alone.
            onLoadedMetadata={() => setBroken(Kind === "video" && player.current!.videoWidth === 0)}
        />
    );
}

// The reader writes an inner list beside its item, where a screen reader doesn't expect it.
function nestLists(article: HTMLElement | null) {
    for (const list of article?.querySelectorAll(":is(ul, ol) > :is(ul, ol)") ?? [])
        list.previousElementSibling?.append(list);
}

interface DocumentProps {
    path: string;
    saved: string; // when that changes, it is read again, and what the user looks at stays in sight
}

function Word({ path, saved }: DocumentProps) {
    return (
        <Read path={path} again={saved} read={() => invoke("doc_read_docx", { path })}>
            {({ html, words, truncated }) => (
                <div className="preview-pages" tabIndex={0}>
                    <article className="docx" ref={nestLists} dangerouslySetInnerHTML={{ __html: html }} />
                    <p className="note">
                        {words === 1 ? "1 word" : `${words.toLocaleString("en")} words`}
                        {truncated && ". Only the beginning is shown."}
                    </p>
                </div>
            )}
        </Read>
    );
}

function Slides({ path, saved }: DocumentProps) {
    return (
        <Read path={path} again={saved} read={() => invoke("doc_read_pptx", { path })}>
            {(slides) => (
                <div className="preview-pages" tabIndex={0}>
                    {slides.map(({ number, title, lines, notes, images }) => (
                        <article key={number} className="slide">
                            <p className="note">
                                Slide {number}
                                {images > 0 && `, with ${images === 1 ? "1 picture" : `${images} pictures`}`}
                            </p>
                            {title && <h2>{title}</h2>}
                            <ul>
                                {lines.map(({ text, level }, at) => (
                                    <li key={at} style={{ "--depth": level } as CSSProperties}>
                                        {text}
                                    </li>
                                ))}
                            </ul>
                            {notes && <p className="slide-notes">Notes: {notes}</p>}
                        </article>
                    ))}
                </div>
            )}
        </Read>
    );
}

function Workbook({ path, saved }: DocumentProps) {
    const [sheet, choose] = useState<string>();
    return (
        <Read path={path} again={`${saved} ${sheet}`} read={() => invoke("doc_read_sheet", { path, sheet })}>
            {(window) => <Sheet window={window} onChoose={choose} />}
        </Read>
    );
}

export function Preview({ path, info, shown }: { path: string; info: FileInfo; shown: boolean }) {
    const saved = `${info.size} ${info.modified}`;
    switch (info.kind) {
        case "image":
            return <Picture key={saved} path={path} />;
        case "pdf":
            return (
                <Read key={saved} path={path} read={() => invoke("fs_read_data_url", { path })}>
                    {(dataUrl) => <PdfFrame name={nameOf(path)} dataUrl={dataUrl} />}
                </Read>
            );
        case "audio":
        case "video":
            return <Player key={saved} path={path} kind={info.kind} shown={shown} />;
        case "docx":
            return <Word path={path} saved={saved} />;
        case "pptx":
            return <Slides path={path} saved={saved} />;
        case "sheet":
            return <Workbook path={path} saved={saved} />;
        default:
            return (
                <Elsewhere path={path} text={`This file (${sizeText(info.size)}) cannot be shown here.`} />
            );
    }
}
