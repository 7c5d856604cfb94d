import { useMemo } from "react";

import { Rows } from "../rows";
import { Instead } from "../section";

export interface DiffLine {
    sign: "+" | "-" | " " | "@"; // the last stands between two hunks
    number?: number; // in the working copy; of a removed line, in the last commit
    text: string;
}

// The hunks of a unified diff.
export function readDiff(diff: string): DiffLine[] {
    const lines: DiffLine[] = [];
    let [before, now, inHunk] = [0, 0, false];
    for (const line of diff.split(/\r?\n/)) {
        const hunk = /^@@ -(\d+)\S* \+(\d+)\S* @@ ?(.*)/.exec(line);
        const [sign, text] = [line[0], line.slice(1)];
        if (hunk) {
            [before, now, inHunk] = [Number(hunk[1]), Number(hunk[2]), true];
            if (lines.length > 0) lines.push({ sign: "@", text: hunk[3]! });
        } else if (line.startsWith("diff ")) inHunk = false;
        else if (inHunk && (sign === "+" || sign === "-" || sign === " ")) {
            lines.push({ sign, text, number: sign === "-" ? before : now });
            if (sign !== "+") ++before;
            if (sign !== "-") ++now;
        }
    }
    return lines;
}

export function Diff({ diff }: { diff: string }) {
    const lines = useMemo(() => readDiff(diff), [diff]);
    if (lines.length === 0)
        return <Instead text={/^Binary /m.test(diff) ? "This file is not text." : "No line has changed."} />;
    const longestLine = 2000;
    return (
        <Rows
            className="diff"
            role="region"
            aria-label="Changed lines"
            tabIndex={0}
            count={lines.length}
            height={19}
            row={(at) => {
                const { sign, number, text } = lines[at]!;
                return (
                    <p key={at} data-sign={sign}>
                        <i>{number ?? "⋯"}</i>
                        <b>{sign !== "@" && sign}</b>
                        {text.length > longestLine ? `${text.slice(0, longestLine)}…` : text}
                    </p>
                );
            }}
        />
    );
}
