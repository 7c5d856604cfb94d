// What the user asked, out of what was sent for it.

export interface Asked {
    text: string;
    files: string[]; // names of what went along, and how much of it if not all
}

const fileEnds = (name: string) => `\n[End of ${name}]\n\n`;

// No line of an outside text can speak as the user: a name stands on one line, and the lines of a frame have more
// backticks than any in it, also than those that only look like some.
export const oneLine = (name: string): string => name.replace(/[\p{Cc}\p{Zl}\p{Zp}]/gu, " ");

export function framed(text: string): string {
    const runs = text.match(/[`\u02CB\u1FEF\u2035\uFF40\u200B-\u200D\u2060\uFEFF]+/g) ?? [];
    const fence = "`".repeat(runs.reduce((longest, run) => Math.max(longest, run.length), 2) + 1);
    return `${fence}\n${text}\n${fence}`;
}

export interface SentFile {
    name: string;
    path?: string;
    text?: string;
}

export function withFile({ name, path, text }: SentFile, message: string): string {
    const shown = oneLine(name);
    const lines = [`[Attached file: ${shown}]`];
    if (path) lines.push(`[Its path: ${oneLine(path)}]`);
    if (text !== undefined) lines.push(framed(text));
    return lines.join("\n") + fileEnds(shown) + message;
}

const surroundings = /^(?:\[[A-Z][A-Z ]*\]|(?:Application|Window|Cursor position|URL|Page|Selected text):)/;
const sentWithSurroundings = /^\[(?:DESKTOP (?:HOVER )?CONTEXT|TASK|CURRENT PAGE)\]/m;
export const mentionsBegin = "\n\n[ATTACHED BY THE USER]\n"; // after a task from the Lens
// A title is only a piece of it.
const scaffolding =
    /hovering over this|\[DESKTOP HOVER CONTEXT\]|\[TASK\]|\[CURRENT PAGE\]|^(?:application|cursor position):/im;

// What a picture of the screen is sent with when the user has typed nothing, and how that reads here.
const unaskedPicture = /(?:^|\n\n)Analyze what is shown in this screenshot\./;
const unaskedHover = /\n\nBriefly explain what the user is hovering over in this screenshot\.[^\n]*$/;
export const explainRequest = "Explain what is under the cursor";

const asksInTheLens = "The user is hovering over this on their screen and asks: ";

// Questions from the Lens and the browser are sent with everything that lay around them.
function withoutSurroundings(text: string): string {
    const question = text.indexOf(asksInTheLens);
    if (question >= 0) return text.slice(question + asksInTheLens.length).trim();
    const task = text.split("[TASK]").at(-1)!.split("asks:").at(-1)!;
    const lines = task.split("\n").filter((line) => !surroundings.test(line.trim()));
    return lines.join("\n").trim();
}

function ownWords(sent: string): string {
    if (unaskedHover.test(sent)) return "What is this?";
    if (unaskedPicture.test(sent)) return explainRequest;
    return sentWithSurroundings.test(sent) ? withoutSurroundings(sent) : sent.split(mentionsBegin)[0]!;
}

const cut = "\n… (truncated)"; // ends what is longer than a model is given

function nameWithAmount(name: string, text: string): string {
    if (!text.endsWith(cut)) return name;
    const characters = [...text.slice(0, -cut.length)].length;
    return `${name}, its first ${characters.toLocaleString("en")} characters`;
}

// A title may end in the middle of it.
const projectTag = /^\[Project folder: (?:.*?\]\n+|.*$)/;

export const withoutProject = (sent: string): string => sent.replace(projectTag, "");

export function asked(sent: string): Asked {
    sent = withoutProject(sent);
    const files: string[] = [];
    for (;;) {
        // In earlier chats the text stands there without a frame.
        const [head = "", name, fence] =
            /^\[Attached file: (.*)\]\n(?:\[Its path: .*\]\n)?(?:(`{3,})\n)?/.exec(sent) ?? [];
        const lastLines = (fence ? `\n${fence}` : "") + fileEnds(name ?? "");
        const end = name === undefined ? -1 : sent.indexOf(lastLines);
        if (end < 0) return { text: ownWords(sent), files };
        files.push(nameWithAmount(name!, sent.slice(head.length, end)));
        sent = sent.slice(end + lastLines.length);
    }
}

// For lists of conversations.
export function conversationTitle(title: string | null): string {
    const { text } = asked(title ?? "");
    return (scaffolding.test(text) ? withoutSurroundings(text) : text).trim() || "Untitled chat";
}
