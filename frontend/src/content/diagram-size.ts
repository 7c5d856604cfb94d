const day = 86_400_000;
const days: Record<string, number> = { second: 1 / 86_400, minute: 1 / 1440, hour: 1 / 24, day: 1, week: 7 };
const daysOfLength: Record<string, number> = { d: 1, w: 7, M: 30, y: 365 };

function sum(source: string, number: RegExp, unit: (of: string) => number = () => 1): number {
    return [...source.matchAll(number)].reduce((all, found) => all + Number(found[1]) * unit(found[2]!), 0);
}

// Each day is looked at when some are left out; else the marks on its scale are what a long time costs.
function partsOfSchedule(source: string): number {
    const dates = [...source.matchAll(/\b\d{4}-\d\d-\d\d\b/g)]
        .map(([date]) => Date.parse(date))
        .filter(Number.isFinite);
    const span = dates.length ? (Math.max(...dates) - Math.min(...dates)) / day : 0;
    const length = span + sum(source, /\b(\d+)([dwMy])\b/g, (unit) => daysOfLength[unit]!);
    const [, count, unit] = /^\s*tickInterval\s+(\d+)(\w+)/m.exec(source) ?? [];
    const mark = count ? Number(count) * (days[unit!] ?? (unit === "month" ? 30 : 1 / day)) : Infinity;
    return Math.max(length / mark, /^\s*excludes\s/m.test(source) ? length / days.week! : 0);
}

// How many parts the numbers in a diagram's source make. Nearly all are values, which cost nothing; of these a
// short line can ask for millions.
export function partsFromNumbers(source: string): number {
    const kind = /^\s*(packet|block|radar|gantt)\b/m.exec(source)?.[1];
    switch (kind) {
        case "packet": {
            const last = Math.max(
                0,
                ...[...source.matchAll(/(?<![+\d])(\d+)\s*:/g)].map(([, bit]) => Number(bit)),
            );
            const bitsInRow = Number(/bitsPerRow\D{1,5}(\d+)/.exec(source)?.[1] ?? 32);
            return (last + sum(source, /\+(\d+)\s*:/g)) / bitsInRow;
        }
        case "block":
            return sum(source, /\bspace:(\d+)/g);
        case "radar":
            return sum(source, /^\s*ticks\s+(\d+)/gm);
        case "gantt":
            return partsOfSchedule(source);
        default:
            return 0;
    }
}
