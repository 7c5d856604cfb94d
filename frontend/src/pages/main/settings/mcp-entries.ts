// Entries of the list of MCP servers, as the user has pasted them: nothing is known of their form.
export type Entry = Record<string, unknown>;

const isText = (value: unknown): value is string => typeof value === "string";
export const isEntry = (value: unknown): value is Entry =>
    typeof value === "object" && value !== null && !Array.isArray(value);
const isTextsByName = (value: unknown) => isEntry(value) && Object.values(value).every(isText);

const forms: [key: string, fits: (value: unknown) => boolean, form: string][] = [
    ["command", isText, "a text"],
    ["args", (value) => Array.isArray(value) && value.every(isText), "a list of texts, each in quotes"],
    ["env", isTextsByName, "names with texts, each in quotes"],
    ["url", (value) => value === null || isText(value), "a text"],
    ["headers", isTextsByName, "names with texts, each in quotes"],
    ["disabled", (value) => typeof value === "boolean", "true or false"],
];

const allOff = "Until that is mended, no server is used.";

// Why an entry cannot work, in a sentence.
export function faultOf(entry: unknown): string | undefined {
    if (!isEntry(entry) || !isText(entry.name)) return `This entry needs a "name". ${allOff}`;
    const wrong = forms.find(([key, fits]) => key in entry && !fits(entry[key]));
    if (wrong) return `"${wrong[0]}" has to be ${wrong[2]}. ${allOff}`;
    if (!entry.name.trim()) return "Without a name it is not used.";
    const url = isText(entry.url) ? entry.url.trim() : "";
    if (url) return /^https?:\/\//.test(url) ? undefined : '"url" has to start with http:// or https://.';
    return isText(entry.command) && entry.command.trim() ? undefined : 'It needs a "command" or a "url".';
}

// Of a sound entry. Keys also stand in arguments and addresses, so of those only the beginning is shown.
export function summaryOf({ url, command, args = [] }: Entry): string {
    if (isText(url) && url.trim()) return url.trim().replace(/^(https?:\/\/)(?:[^/]*@)?([^/?#]*).*/s, "$1$2");
    return [command, (args as string[]).find((argument) => !argument.startsWith("-"))]
        .filter(Boolean)
        .join(" ");
}
