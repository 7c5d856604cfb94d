import type { HoverPayload } from "../../native/records";

// What the pointer is on, in a few words.

const internalName =
    /^(?:chrome legacy window|chrome_(?:widgetwin|renderwidgethost)\w*|intermediate d3d window|default ime|msctfime ui|desktop|program manager|gtk\w+)$/i;
// They only hold other things. The last four are what Linux programs call such.
const emptyRole = /^(?:pane|document|group|window|custom|client|panel|filler|frame|section)$/i;

const known = (name: string) => (internalName.test(name.trim()) ? "" : name.trim());
export const dotted = (...texts: string[]): string => texts.filter(Boolean).join(" · ");

export function cut(text: string, most: number, ending = ""): string {
    const characters = [...text];
    return characters.length > most ? characters.slice(0, most).join("") + ending : text;
}

export function application({ context }: HoverPayload): { name: string; title: string } {
    const program = context.process_name.replace(/\.exe$/i, "");
    const name = program.charAt(0).toUpperCase() + program.slice(1);
    const title = known(context.window_title);
    const [, before = "", suffix = title] = /^(.*)\s[-–—|]\s(.*)$/.exec(title) ?? [];
    return { name, title: suffix.toLowerCase() === name.toLowerCase() ? before.trim() : title };
}

export function applicationSummary(hover: HoverPayload): string {
    const { name, title } = application(hover);
    return dotted(name, title);
}

export function elementSummary({ element: { role, name, value } }: HoverPayload): string {
    return dotted(emptyRole.test(role) ? "" : role, known(name), value === name ? "" : value.trim());
}

// For the model.
export function elementText(hover: HoverPayload): string {
    const summary = elementSummary(hover);
    const container = known(hover.element.container);
    return container && !summary.includes(container) ? `${summary} (in: ${container})`.trim() : summary;
}
