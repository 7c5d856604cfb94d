export const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
export const isCapitalized = (text: string) => /^\p{Lu}/u.test(text);
export const isAllCapitals = (text: string) => /\p{Lu}/u.test(text) && !/\p{Ll}/u.test(text);
export const withStraightApostrophes = (text: string) => text.replaceAll("’", "'");

export function inCaseOf(model: string, text: string): string {
    if (model.length > 1 && isAllCapitals(model)) return text.toUpperCase();
    return isCapitalized(model) ? capitalized(text) : text;
}

export const wordsIn = (text: string) => text.split(/\s+/).filter((token) => /[\p{L}\p{N}]/u.test(token));

// Up to its marks, with the quotes and brackets that they close, or up to the end of the line.
export const sentencePattern = /[^.!?\s][^.!?\r\n]*(?:[.!?]+["'”’)\]]*)?/g;
