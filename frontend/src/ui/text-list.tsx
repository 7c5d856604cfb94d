import "./text-list.css";

import { X } from "lucide-react";

import { IconButton } from "./button";
import { DraftField } from "./draft-field";

export function Remove({ onClick }: { onClick: () => void }) {
    return (
        <IconButton label="Remove" onClick={onClick}>
            <X />
        </IconButton>
    );
}

interface TextListProps {
    label: string; // of one line: "Rule"
    placeholder: string; // where a new one is written
    values: readonly string[];
    ids?: readonly string[]; // of the lines, where others may come before them
    // Null: it goes away. A new one has the index behind the last.
    onChange: (index: number, text: string | null) => unknown; // as DraftField's `onFinish`
}

// One text a line; the last line takes a new one.
export function TextList({ label, placeholder, values, ids, onChange }: TextListProps) {
    const finish = (index: number, text: string) => onChange(index, text.trim() ? text : null);
    return (
        <div className="text-list">
            {values.map((value, index) => (
                <div key={ids?.[index] ?? index}>
                    <DraftField label={label} value={value} onFinish={(text) => finish(index, text)} />
                    <Remove onClick={() => onChange(index, null)} />
                </div>
            ))}
            <div>
                <DraftField
                    label={`New ${label.toLowerCase()}`}
                    placeholder={placeholder}
                    value=""
                    onFinish={(text) => text.trim() && onChange(values.length, text)}
                />
            </div>
        </div>
    );
}
