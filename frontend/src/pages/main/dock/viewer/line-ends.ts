import { diff } from "@codemirror/merge";
import { Text } from "@codemirror/state";

// A text as the editor has it, without its line ends.
export interface Lines {
    text: Text;
    lineEnd: string;
    mixed?: readonly string[]; // each line's own, where they differ; the last is for a line that may follow
}

// `usual` is for a text of one line.
export function linesOf(content: string, usual = "\n"): Lines {
    if (!content.includes("\n")) return { text: Text.of([content]), lineEnd: usual };
    const isMixed = content.includes("\r\n") && /(?<!\r)\n/.test(content);
    const lineEnd = content.includes("\r\n") && !isMixed ? "\r\n" : "\n";
    if (!isMixed) return { text: Text.of(content.split(lineEnd)), lineEnd };
    const ends = content.match(/\r?\n/g)!;
    return { text: Text.of(content.split(/\r?\n/)), lineEnd, mixed: [...ends, ends.at(-1)!] };
}

// What the lines have become, for the disk. A line keeps its end, and a new one ends like the line before it.
export function contentOf({ text, lineEnd, mixed }: Lines, now: Text): string {
    if (!mixed) return now.sliceString(0, undefined, lineEnd);
    const codes = new Map<string, string>(); // so that whole lines are compared
    const coded = (line: string) => {
        if (!codes.has(line)) codes.set(line, String.fromCharCode(codes.size));
        return codes.get(line)!;
    };
    const [before, lines] = [text.toJSON(), now.toJSON()];
    const changes = diff(before.map(coded).join(""), lines.map(coded).join(""), { timeout: 500 });
    const ends: string[] = [];
    let kept = 0;
    const keep = (end: number) => {
        while (kept < end) ends.push(mixed[kept++]!);
    };
    for (const { fromA, toA, fromB, toB } of changes) {
        keep(fromA);
        for (let at = fromA; at < fromA + toB - fromB; ++at)
            ends.push(mixed[Math.max(0, Math.min(at, toA - 1))]!);
        kept = toA;
    }
    keep(mixed.length);
    return lines.map((line, at) => (at < lines.length - 1 ? line + ends[at] : line)).join("");
}
