import { useMemo } from "react";

import { CopyButton } from "../ui/copy";
import { partedByComments } from "./comments";
import { useDiagram } from "./diagram";

interface CodeProps {
    language: string; // as it was written; empty: not said
    text: string;
}

function Source({ language, text }: CodeProps) {
    const parts = useMemo(() => partedByComments(text, language), [text, language]);
    return (
        <pre tabIndex={0}>
            <code>
                {parts.map(({ text, comment }, index) => (comment ? <i key={index}>{text}</i> : text))}
            </code>
        </pre>
    );
}

export function Code({ language, text }: CodeProps) {
    const name = language || "code";
    return (
        <div className="code">
            <header>
                {name[0]!.toUpperCase() + name.slice(1)}
                <CopyButton text={text} />
            </header>
            <Source language={language} text={text} />
        </div>
    );
}

// The source stands there until the diagram is drawn, and for good when it cannot be.
export function Diagram({ text }: { text: string }) {
    const picture = useDiagram(text);
    if (!picture) return <Code language="Diagram" text={text} />;
    return (
        <figure className="diagram">
            <img src={picture} alt={text} />
        </figure>
    );
}
