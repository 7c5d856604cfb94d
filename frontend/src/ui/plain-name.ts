// Characters that hide, or that turn the order of others round, are shown by their numbers, as in approvals: in a name
// they make a program look like a document.
const deceiving =
    /[\p{Cc}\u00AD\u061C\u200B\u200E\u200F\u202A-\u202E\u2060\u2066-\u2069\uFEFF\u{E0000}-\u{E007F}]/gu;

const numbered = (character: string) =>
    `<U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0")}>`;

export const plainName = (name: string): string => name.replace(deceiving, numbered);
