import "./page.css";

import { Ban } from "lucide-react";
import { type ReactNode, useId, useMemo } from "react";

import { RowLabelContext } from "./label";
import { Badge } from "./marks";

export interface SettingRow {
    group?: string; // the heading of the rows from this one on
    name: string;
    alsoCalled?: string; // by people who search for it; not shown
    why?: string; // one line that explains, or says why it cannot be had
    control?: ReactNode;
    missing?: boolean; // not possible on this system
    below?: ReactNode; // what needs the whole width: a list, an editor
}

// A row of settings. The control inside is named by the row.
export function Setting({ name, why, control, missing, below }: SettingRow) {
    const id = useId();
    const label = useMemo(
        () => ({
            control: `${id}control`,
            name: `${id}name`,
            why: why === undefined ? undefined : `${id}why`,
        }),
        [id, why === undefined],
    );
    return (
        <div className="setting" data-state={missing ? "missing" : undefined}>
            <div>
                <label className="name" id={label.name} htmlFor={label.control}>
                    {name}
                </label>
                {why !== undefined && (
                    <div className="why" id={label.why}>
                        {why}
                    </div>
                )}
            </div>
            <div className="control">
                {missing ? (
                    <Badge mark={<Ban />}>Not available here</Badge>
                ) : (
                    <RowLabelContext.Provider value={label}>{control}</RowLabelContext.Provider>
                )}
            </div>
            {below && <div className="below">{below}</div>}
        </div>
    );
}
