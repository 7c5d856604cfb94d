const day = 86_400_000;

function startOfDay(time: Date): number {
    return new Date(time.getFullYear(), time.getMonth(), time.getDate()).getTime();
}

// "Today", "Yesterday" and so on, as the user's own calendar has it.
export function dayName(time: Date, now = new Date()): string {
    const days = Math.round((startOfDay(now) - startOfDay(time)) / day); // summer time shifts it by an hour
    if (!(days > 0)) return "Today";
    if (days === 1) return "Yesterday";
    if (days <= 7) return "Last week";
    if (days <= 31) return "Last month";
    return "Earlier";
}

const months = "January February March April May June July August September October November December".split(
    " ",
);

// "14:02", with the day before it when that is not today.
export function timeText(time: Date, now = new Date()): string {
    const clock = `${time.getHours()}:${String(time.getMinutes()).padStart(2, "0")}`;
    if (startOfDay(time) === startOfDay(now)) return clock;
    const year = time.getFullYear() === now.getFullYear() ? "" : ` ${time.getFullYear()}`;
    return `${time.getDate()} ${months[time.getMonth()]}${year}, ${clock}`;
}
