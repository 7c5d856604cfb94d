// "14 KB", "1.2 MB"
export function sizeText(bytes: number): string {
    if (bytes === 1) return "1 byte";
    const units = ["bytes", "KB", "MB", "GB"];
    let unit = 0;
    while (bytes >= 1000 && unit < units.length - 1) {
        bytes /= 1024;
        ++unit;
    }
    const digits = unit > 1 && bytes < 10 ? 1 : 0;
    return `${bytes.toFixed(digits)} ${units[unit]}`;
}
