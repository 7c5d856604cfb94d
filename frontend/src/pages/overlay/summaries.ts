import type { HoverPayload } from "../../native/records";
import { invoke } from "../../native/shell";

// What the pointer is on, in a few words.

const internalName =
    /^(?:chrome legacy window|chrome_(?:widgetwin|renderwidgethost)\w*|intermediate d3d window|default ime|msctfime ui|desktop|program manager|gtk\w+)$/i;
// They only hold other things. Those from "panel" on are what Linux programs call such.
const emptyRole =
    /^(?:pane|document(?: \w+)?|static|group|window|custom|client|panel|filler|frame|section|invalid|unknown|redundant object)$/i;

const known = (name: string) => (internalName.test(name.trim()) ? "" : name.trim());
export const dotted = (...texts: string[]): string => texts.filter(Boolean).join(" · ");

export function cut(text: string, most: number, ending = ""): string {
    const characters = [...text];
    return characters.length > most ? characters.slice(0, most).join("") + ending : text;
}

type Context = HoverPayload["context"];

const names = new Map<string, string>(); // as the desktop's menu has them
const nameKey = ({ process_name, class_name }: Context) => `${process_name} ${class_name}`;

// Whether the program of this window has got another name by it.
export async function learnName(context: Context): Promise<boolean> {
    const key = nameKey(context);
    if (!context.process_name || names.has(key)) return false;
    names.set(key, "");
    const asked = { program: context.process_name, windowClass: context.class_name };
    const name = await invoke("application_name", asked).catch(() => "");
    if (name) names.set(key, name);
    return Boolean(name);
}

export function application({ context }: HoverPayload): { name: string; title: string } {
    const program = context.process_name;
    const name = names.get(nameKey(context)) || program.charAt(0).toUpperCase() + program.slice(1);
    const title = known(context.window_title.replace(/ @ QRect\(.*?\)\s*/, " ")); // as Plasma's desktop has it
    const [, before = "", suffix = title] = /^(.*)\s[-–—|]\s(.*)$/.exec(title) ?? [];
    const isName = name.toLowerCase().startsWith(suffix.toLowerCase()); // perhaps a shorter one
    return { name, title: isName ? before.trim() : title };
}

export function applicationSummary(hover: HoverPayload): string {
    const { name, title } = application(hover);
    return dotted(name, title);
}

export function elementSummary({ element: { role, name, value } }: HoverPayload): string {
    const texts = dotted(known(name), value === name ? "" : value.trim());
    return texts && dotted(emptyRole.test(role) ? "" : role, texts); // "text" alone tells nothing
}

// For the model.
export function elementText(hover: HoverPayload): string {
    const summary = elementSummary(hover);
    const container = known(hover.element.container);
    return container && !summary.includes(container) ? `${summary} (in: ${container})`.trim() : summary;
}
