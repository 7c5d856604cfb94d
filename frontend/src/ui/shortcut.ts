// The key of a shortcut, whatever the user writes with: where it has no Latin letter, the one that stands there on a
// Latin keyboard. Caps Lock makes no difference.
export function shortcutKey({ key, code }: { key: string; code: string }): string {
    const letter = /[^\x00-\x7f]/.test(key) ? /^Key([A-Z])$/.exec(code)?.[1] : undefined;
    const meant = letter ?? key;
    return meant.length === 1 ? meant.toLowerCase() : meant;
}
