import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";

import { Button } from "./button";
import { tellFailure } from "./notices";

// Programs that know formatting take the markup, all others the text.
function write(text: string, markup?: string): Promise<void> {
    if (!markup) return navigator.clipboard.writeText(text);
    const form = (type: string, content: string) => ({ [type]: new Blob([content], { type }) });
    return navigator.clipboard.write([
        new ClipboardItem({ ...form("text/plain", text), ...form("text/html", markup) }),
    ]);
}

// Whether it has just copied, and the function that does.
export function useCopy(
    moment = 2000,
    onFailure: (failure: unknown) => void = tellFailure,
    onCopied?: (text: string) => void,
) {
    const [copied, setCopied] = useState(false);
    useEffect(() => {
        if (!copied) return;
        const over = setTimeout(() => setCopied(false), moment);
        return () => clearTimeout(over);
    }, [copied, moment]);
    const copy = (text: string, markup?: string) =>
        void write(text, markup).then(() => {
            setCopied(true);
            onCopied?.(text);
        }, onFailure);
    return [copied, copy] as const;
}

// Says for a moment that it has copied.
export function CopyButton({ text, markupOf }: { text: string; markupOf?: (text: string) => string }) {
    const [copied, copy] = useCopy();
    return (
        <Button small onClick={() => copy(text, markupOf?.(text))}>
            {copied ? <Check className="small" /> : <Copy className="small" />}
            {copied ? "Copied" : "Copy"}
        </Button>
    );
}
