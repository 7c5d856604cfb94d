import type { ReactNode } from "react";

const longest = 1000;

// A word that goes on over hundreds of lines holds up the engine for minutes, unless it stands in many short texts.
export function inShortTexts(text: string): ReactNode {
    return text.length > longest ? text.match(new RegExp(`[^]{1,${longest}}`, "gu")) : text;
}
