import { useState } from "react";

import { Button } from "../../../ui/button";
import { DraftField } from "../../../ui/draft-field";

interface NumberFieldProps {
    value: number;
    unit?: string;
    zero?: string; // what 0 means; the field is then empty
    fractions?: boolean;
    onFinish: (value: number) => Promise<void>;
}

const largest = 2 ** 32 - 1;

// Shows what the program has made of the number, also when that is what it had before.
export function NumberField({ value, unit, zero, fractions, onFinish }: NumberFieldProps) {
    const [typed, setTyped] = useState<string | null>(null);
    const finish = async (text: string) => {
        setTyped(text);
        const number = Math.min(largest, Math.max(0, Number(text.replace(",", fractions ? "." : ""))));
        const isNumber = !Number.isNaN(number) && (zero !== undefined || text.trim() !== "");
        await (isNumber ? onFinish(fractions ? number : Math.round(number)) : undefined);
        setTimeout(() => setTyped(null)); // not before the typed text was drawn, or the field would keep it
    };
    return (
        <>
            <DraftField
                className="number"
                inputMode="decimal"
                placeholder={zero}
                value={typed ?? (zero && value === 0 ? "" : String(value))}
                onFinish={(text) => void finish(text)}
            />
            {unit && <span className="unit">{unit}</span>}
        </>
    );
}

interface TokenFieldProps {
    isSet: boolean;
    hint?: string;
    onFinish: (token: string) => void;
}

// What was pasted is never shown again.
export function TokenField({ isSet, hint = "", onFinish }: TokenFieldProps) {
    return (
        <>
            {isSet && <Button onClick={() => onFinish("")}>Remove</Button>}
            <DraftField
                type="password"
                autoComplete="off"
                placeholder={isSet ? `Set ${hint}` : "Paste it here"}
                value=""
                onFinish={(token) => token.trim() && onFinish(token)}
            />
        </>
    );
}
