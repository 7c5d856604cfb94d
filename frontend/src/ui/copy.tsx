import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";

import { Button } from "./button";
import { tellFailure } from "./notices";

// Says for a moment that it has copied.
export function CopyButton({ text }: { text: string }) {
    const [copied, setCopied] = useState(false);
    useEffect(() => {
        if (!copied) return;
        const over = setTimeout(() => setCopied(false), 2000);
        return () => clearTimeout(over);
    }, [copied]);
    const copy = () => navigator.clipboard.writeText(text).then(() => setCopied(true), tellFailure);
    return (
        <Button small onClick={() => void copy()}>
            {copied ? <Check className="small" /> : <Copy className="small" />}
            {copied ? "Copied" : "Copy"}
        </Button>
    );
}
