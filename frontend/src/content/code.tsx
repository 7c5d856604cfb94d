import { createContext, Fragment, type ReactNode, type SyntheticEvent, useContext, useMemo } from "react";

import { CopyButton } from "../ui/copy";
import { partedByComments } from "./comments";
import { useDiagram } from "./diagram";

// What else a window can do with a block of code.
export const CodeKeys = createContext<((code: string) => ReactNode) | undefined>(undefined);

interface CodeProps {
    language: string; // as it was written; empty: not said
    text: string;
}

function diffLine(line: string, key: number): ReactNode {
    const isHead = /^(\+\+\+ |--- |@@|diff |index )/.test(line);
    const Mark = isHead ? "i" : line[0] === "+" ? "ins" : line[0] === "-" ? "del" : Fragment;
    return (
        <Fragment key={key}>
            {key > 0 && "\n"}
            <Mark>{line}</Mark>
        </Fragment>
    );
}

const longestMarked = 30_000; // in more, thousands of marks would hold up the window

function marked(text: string, language: string): ReactNode {
    if (text.length > longestMarked) return text;
    if (/^(diff|patch)$/i.test(language)) return text.split("\n").map(diffLine);
    return partedByComments(text, language).map(({ text, comment }, index) =>
        comment ? <i key={index}>{text}</i> : text,
    );
}

function Source({ language, text }: CodeProps) {
    const parts = useMemo(() => marked(text, language), [text, language]);
    return (
        <pre tabIndex={0}>
            <code>{parts}</code>
        </pre>
    );
}

export function Code({ language, text }: CodeProps) {
    const name = language || "code";
    const keys = useContext(CodeKeys);
    return (
        <div className="code">
            <header>
                {name[0]!.toUpperCase() + name.slice(1)}
                <span className="spacer" />
                <CopyButton text={text} />
                {keys?.(text)}
            </header>
            <Source language={language} text={text} />
        </div>
    );
}

// A wide one shrinks until its text is 12 px high, and scrolls from there on.
function keepReadable({ currentTarget: picture }: SyntheticEvent<HTMLImageElement>) {
    picture.style.minWidth = `${(picture.naturalWidth * 12) / 14}px`;
}

// The source stands there until the diagram is drawn, and for good when it cannot be.
export function Diagram({ text }: { text: string }) {
    const picture = useDiagram(text);
    if (!picture) return <Code language="Diagram" text={text} />;
    return (
        <figure className="diagram" tabIndex={0}>
            <img src={picture} alt={text} onLoad={keepReadable} />
        </figure>
    );
}
