// Whether a text is answered or carried out, and whether the web is searched for it. No model is asked.

const words = (list: string) => `(?:${list.split(", ").join("|")})\\b`;
const beginsWith = (list: string) => new RegExp(`^${words(list)}`, "i");
const holds = (list: string) => new RegExp(`\\b${words(list)}`, "i");

const questionWord = beginsWith(
    "what, what's, whats, why, how, how's, who, who's, whose, when, where, which, is, are, was, were, can, could, " +
        "does, do, did, should, would, will, explain, summarize, summarise, translate, define, describe, tell me, " +
        "compare, meaning, difference, search, look up, lookup, research, find out, google",
);
const taskWord = beginsWith(
    "open, close, click, create, make, write, type, send, run, install, go to, goto, navigate, download, save, " +
        "delete, remove, move, copy, paste, rename, set, turn, start, stop, play, pause, fix, build, deploy, update, " +
        "upgrade, add, edit, change, fill, submit, book, order, buy, schedule, reply, email, message, organize, " +
        "organise, sort, clean, format, convert, resize, launch, switch, minimize, maximize, scroll, select, drag, " +
        "press, put, insert, do, help me, please",
);
// Greek asks with a semicolon. A quotation or an exclamation may come after the mark.
const questionMark = /(?:[?？؟⸮;፧⁇⁈‽]|\p{Script=Greek}\s*;)[\p{P}\s]*$/u;
// "Do the dishes" is a task. "Do I need to answer this?" must not start to use mouse and keyboard.
const asksWithDo = /^do (?:you know\b|(?:you|i|we|they)\b|[^]*\?$)/i;

const webHint = holds(
    "latest, current, today, tonight, yesterday, this week, news, price, prices, cost, weather, forecast, stock, " +
        "score, scores, release, released, version, who is, who was, when did, when is, search, look up, lookup, " +
        "google, research, find out, 20[2-9]\\d, how much, near me, review, reviews, best .+ (?:for|in|of), vs, " +
        "versus, compare",
);
const screenWord = holds(
    "this, here, that, screen, window, page, button, error, under (?:my|the) (?:mouse|cursor), selected, highlighted",
);
const insistsOnTheWeb = holds("search, look up, latest, news, price");

export function isTask(typed: string, { agentMode = true, webChip = false } = {}): boolean {
    const text = typed.trim();
    if (/^\/live\b/i.test(text)) return true;
    if (!agentMode || !text || webChip) return false;
    if (taskWord.test(text) && !asksWithDo.test(text)) return true;
    return !(questionMark.test(text) || questionWord.test(text) || webHint.test(text));
}

export function wantsTheWeb(text: string): boolean {
    return webHint.test(text) && (!screenWord.test(text) || insistsOnTheWeb.test(text));
}
