// FNV-1a, also of a text that goes on.
export function checksum(text: string, sum = 0x811c9dc5 | 0): number {
    for (let at = 0; at < text.length; ++at) sum = Math.imul(sum ^ text.charCodeAt(at), 0x01000193);
    return sum;
}
