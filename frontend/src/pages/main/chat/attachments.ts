import { withFile } from "../../../content/asked";
import { invoke } from "../../../native/shell";

// What goes along with a message: a picture as such, of anything else its text.
export interface Attachment {
    name: string;
    picture?: string; // data URL
    text?: string;
}

const longestSide = 2048;
const largestPicture = 2_000_000;

function dataUrl(blob: Blob): Promise<string> {
    return new Promise((resolve, reject) => {
        const reader = new FileReader();
        reader.onload = () => resolve(reader.result as string);
        reader.onerror = () => reject(reader.error);
        reader.readAsDataURL(blob);
    });
}

// No model sees more of a photograph than this, and it would take long to send.
async function inReach(picture: Blob): Promise<Blob> {
    const pixels = await createImageBitmap(picture);
    const scale = longestSide / Math.max(pixels.width, pixels.height);
    if (scale >= 1 && picture.size <= largestPicture) return picture;
    const canvas = document.createElement("canvas");
    canvas.width = Math.round(pixels.width * Math.min(1, scale));
    canvas.height = Math.round(pixels.height * Math.min(1, scale));
    const context = canvas.getContext("2d")!;
    context.fillStyle = "white"; // what is clear would become black
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(pixels, 0, 0, canvas.width, canvas.height);
    return new Promise((resolve, reject) =>
        canvas.toBlob(
            (blob) => (blob ? resolve(blob) : reject("This picture is too large.")),
            "image/jpeg",
            0.85,
        ),
    );
}

async function fromPicture(name: string, picture: Blob): Promise<Attachment> {
    try {
        return { name, picture: await dataUrl(await inReach(picture)) };
    } catch {
        throw `${name} is no picture that can be shown.`;
    }
}

function blobOf(url: string): Blob {
    const [, type, content] = /^data:([^;]*);base64,(.*)$/s.exec(url)!;
    return new Blob([Uint8Array.from(atob(content!), (byte) => byte.charCodeAt(0))], { type });
}

export async function attachPath(path: string): Promise<Attachment> {
    const name = path.split("/").at(-1)!;
    const { kind } = await invoke("fs_file_info", { path });
    if (kind === "image") return fromPicture(name, blobOf(await invoke("fs_read_data_url", { path })));
    return { name, text: await invoke("fs_extract_text", { path }) };
}

// Pasted: a picture without a file, in all but rare cases.
export async function attachPasted(file: File): Promise<Attachment> {
    if (!file.type.startsWith("image/")) throw `Attach ${file.name} with the paper clip, or drop it here.`;
    return fromPicture(file.name || "Picture", file);
}

// A message takes one picture: a second one takes the place of the first.
export function add(attachments: readonly Attachment[], added: Attachment): Attachment[] {
    const others = attachments.filter(
        (other) => other.name !== added.name && !(added.picture && other.picture),
    );
    return [...others, added];
}

export function messageWith(attachments: readonly Attachment[], message: string): string {
    return attachments.reduceRight(
        (rest, { name, text }) => (text === undefined ? rest : withFile(name, text, rest)),
        message,
    );
}
