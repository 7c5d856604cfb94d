import { useEffect, useState } from "react";

type Typeset = (tex: string, display: boolean) => string;

let typeset: Typeset | undefined;
let loading: Promise<void> | undefined;

// Called when the first formula is found: most answers have none.
export function loadTypesetting(): Promise<void> {
    return (loading ??= Promise.all([import("katex"), import("katex/dist/katex.min.css")]).then(([katex]) => {
        typeset = (tex, displayMode) =>
            katex.default.renderToString(tex, { displayMode, maxSize: 10, maxExpand: 200, strict: "ignore" });
    }));
}

function markup(tex: string, display: boolean): string | undefined {
    try {
        return typeset?.(tex, display);
    } catch {
        return undefined; // no formula that anybody could set: the source says more than an error
    }
}

// The library builds the markup out of symbols it knows, and here without links and pictures.
export function Formula({ tex, display }: { tex: string; display: boolean }) {
    const [ready, setReady] = useState(typeset !== undefined);
    useEffect(() => {
        if (!ready) void loadTypesetting().then(() => setReady(true));
    }, [ready]);
    const html = markup(tex, display);
    const className = display ? "formula" : undefined;
    if (html === undefined) return <code className={className}>{tex}</code>;
    return <span className={className} dangerouslySetInnerHTML={{ __html: html }} />;
}
