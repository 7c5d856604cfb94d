import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";

import { Button } from "./button";
import { tellFailure } from "./notices";

// Whether it has just copied, and the function that does.
export function useCopy(moment = 2000, onFailure: (failure: unknown) => void = tellFailure) {
    const [copied, setCopied] = useState(false);
    useEffect(() => {
        if (!copied) return;
        const over = setTimeout(() => setCopied(false), moment);
        return () => clearTimeout(over);
    }, [copied, moment]);
    const copy = (text: string) =>
        void navigator.clipboard.writeText(text).then(() => setCopied(true), onFailure);
    return [copied, copy] as const;
}

// Says for a moment that it has copied.
export function CopyButton({ text }: { text: string }) {
    const [copied, copy] = useCopy();
    return (
        <Button small onClick={() => copy(text)}>
            {copied ? <Check className="small" /> : <Copy className="small" />}
            {copied ? "Copied" : "Copy"}
        </Button>
    );
}
