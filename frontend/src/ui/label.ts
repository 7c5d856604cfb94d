import { createContext, useContext } from "react";

// A row that names its control gives the ids of its texts through this; a control elsewhere takes a `label` instead.
export interface RowLabel {
    control: string; // id for the control, so that a click on the name reaches it
    name: string;
    why?: string;
}

export const RowLabelContext = createContext<RowLabel | null>(null);

export interface Labelled {
    label?: string;
}

// The attributes that tell what a control is for.
export function useLabel(label: string | undefined) {
    const row = useContext(RowLabelContext);
    if (label !== undefined || !row) return { "aria-label": label };
    return { id: row.control, "aria-labelledby": row.name, "aria-describedby": row.why };
}
