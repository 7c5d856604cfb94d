import { type CSSProperties, useMemo } from "react";

import type { SheetWindow } from "../../../../native/records";
import { Button } from "../../../../ui/button";
import { Rows } from "../rows";
import { Instead } from "../section";

// 1 is "A", 27 is "AA".
export function columnName(number: number): string {
    if (number === 0) return "";
    return columnName(Math.floor((number - 1) / 26)) + String.fromCharCode(65 + ((number - 1) % 26));
}

// In characters. Rows come and go while it scrolls, so the browser cannot find them.
function columnWidths(rows: readonly string[][]): number[] {
    const widths: number[] = [];
    for (const row of rows)
        row.forEach((cell, at) => (widths[at] = Math.min(40, Math.max(widths[at] ?? 4, cell.length))));
    return widths;
}

export function Sheet({ window, onChoose }: { window: SheetWindow; onChoose: (sheet: string) => void }) {
    const { rows, sheet, sheets, first_row, first_col, total_rows, total_cols, truncated } = window;
    const widths = useMemo(() => columnWidths(rows), [rows]);
    const columns = [String(first_row + rows.length).length, ...widths].map(
        (width) => `calc(${width}ch + 18px)`,
    );
    const head = (
        <div role="row" className="sheet-head">
            <b role="columnheader" />
            {widths.map((_, at) => (
                <b key={at} role="columnheader">
                    {columnName(first_col + at)}
                </b>
            ))}
        </div>
    );
    const row = (at: number) => (
        <div key={at} role="row">
            <b role="rowheader">{first_row + at}</b>
            {widths.map((width, column) => {
                const text = rows[at]![column] ?? "";
                return (
                    <span
                        key={column}
                        role="cell"
                        className={/^-?[\d.,]+%?$/.test(text) ? "clip number" : "clip"}
                        data-tip={text.length > width ? text : undefined}
                    >
                        {text}
                    </span>
                );
            })}
        </div>
    );
    return (
        <>
            {widths.length === 0 ? (
                <Instead text="This sheet is empty." />
            ) : (
                <Rows
                    key={sheet}
                    className="sheet"
                    role="table"
                    aria-label={sheet}
                    tabIndex={0}
                    style={{ "--columns": columns.join(" ") } as CSSProperties}
                    count={rows.length}
                    height={24}
                    {...{ head, row }}
                />
            )}
            <div className="dock-strip sheet-names" role="group" aria-label="Sheets">
                {sheets.map((name) => (
                    <Button key={name} small aria-pressed={name === sheet} onClick={() => onChoose(name)}>
                        {name}
                    </Button>
                ))}
                {truncated && (
                    <span className="note">
                        A part of {total_rows.toLocaleString("en")} rows and {total_cols.toLocaleString("en")}{" "}
                        columns
                    </span>
                )}
            </div>
        </>
    );
}
