import { asked, oneLine, withFile } from "../../../content/asked";
import { invoke, sentence } from "../../../native/shell";

// What goes along with a message: a picture as such, of anything else its text.
export interface Attachment {
    source: string; // the same thing is attached once
    name: string;
    path?: string;
    picture?: string; // data URL
    text?: string;
    refused?: boolean; // the text says why there is none
    modified?: number; // when its file was read
}

type Content = Pick<Attachment, "picture" | "text" | "refused" | "modified">;

// One that is on its way: a long document takes a while.
export interface Reading {
    source: string;
    name: string;
    path?: string;
    content: Promise<Content>;
}

export const isRead = ({ picture, text }: Attachment): boolean => picture !== undefined || text !== undefined;

const longestSide = 2048;
const largestPicture = 2_700_000; // as a data URL

function dataUrl(blob: Blob): Promise<string> {
    return new Promise((resolve, reject) => {
        const reader = new FileReader();
        reader.onload = () => resolve(reader.result as string);
        reader.onerror = () => reject(reader.error);
        reader.readAsDataURL(blob);
    });
}

// Every model that sees takes PNG and JPEG. None sees more of a photograph than this, and it would take long to send.
async function inReach(picture: string): Promise<string> {
    const image = new Image();
    await new Promise((onload, onerror) => Object.assign(image, { onload, onerror, src: picture }));
    const fits = longestSide / Math.max(image.width, image.height);
    if (fits >= 1 && picture.length <= largestPicture && /^data:image\/(png|jpeg);/.test(picture))
        return picture;
    const scale = picture.startsWith("data:image/svg") ? fits / 2 : Math.min(1, fits);
    const canvas = document.createElement("canvas");
    canvas.width = Math.ceil(image.width * scale);
    canvas.height = Math.ceil(image.height * scale);
    const context = canvas.getContext("2d")!;
    context.fillStyle = "white"; // what is clear would become black
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(image, 0, 0, canvas.width, canvas.height);
    return canvas.toDataURL("image/jpeg", 0.85);
}

async function fromPicture(name: string, picture: string): Promise<Content> {
    try {
        return { picture: await inReach(picture) };
    } catch {
        throw `${name} is no picture that can be shown.`;
    }
}

export function attachPath(path: string): Reading {
    const name = oneLine(path.split("/").filter(Boolean).at(-1) ?? path);
    // Zizo learns of a file also when there is no text to be had from it.
    const refused = (failure: unknown) => ({ text: sentence(failure), refused: true });
    const read = async (): Promise<Content> => {
        const info = await invoke("fs_file_info", { path }).catch(refused);
        if ("refused" in info) return info;
        const { kind, modified } = info;
        const content =
            kind === "image"
                ? fromPicture(name, await invoke("fs_read_data_url", { path }))
                : invoke("fs_extract_text", { path }).then((text) => ({ text }), refused);
        return { ...(await content), modified };
    };
    return { source: path, name, path, content: read() };
}

// Its user may have gone on writing in it since. What is gone by now goes along as it was.
export async function asItIsNow(attachment: Attachment): Promise<Attachment> {
    const { path, modified } = attachment;
    if (!path) return attachment;
    try {
        const now = await invoke("fs_file_info", { path });
        if (now.modified === modified) return attachment;
        const { source, name } = attachment;
        return { source, name, path, ...(await attachPath(path).content) };
    } catch {
        return attachment;
    }
}

// Pasted: a picture without a file, in all but rare cases.
export function attachPasted(file: File): Reading {
    const name = "Pasted picture";
    const read = async () => {
        if (!file.type.startsWith("image/"))
            throw `Attach ${file.name} with the paper clip, or drop it here.`;
        return fromPicture(name, await dataUrl(file));
    };
    return { source: crypto.randomUUID(), name, content: read() };
}

// In earlier chats an answer carries the files that came with it. No model has a use for their Base64.
const withoutFileContents = (answer: string) =>
    answer.includes("```zizo-file") ? answer.replace(/("b64":\s*")[^"]*/g, "$1") : answer;

// The last of what was said in a saved chat.
export function attachChat(id: string, title: string): Reading {
    const read = async () => {
        const messages = await invoke("get_conversation_messages", { id, limit: 10 });
        const said = messages.map(({ role, content }) =>
            role === "user" ? `User: ${asked(content).text}` : `Zizo: ${withoutFileContents(content)}`,
        );
        return { text: said.join("\n\n") };
    };
    return { source: id, name: `Chat: ${oneLine(title)}`, content: read() };
}

// With its path, the agent can work on the file itself.
export function messageWith(attachments: readonly Attachment[], message: string): string {
    return attachments.reduceRight(
        (rest, file) => (file.path || file.text !== undefined ? withFile(file, rest) : rest),
        message,
    );
}
