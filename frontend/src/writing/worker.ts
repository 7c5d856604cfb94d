// The checker's own thread: typing never waits for it.
import { check } from "./check";
import type { Answer, Question } from "./checker";
import { type Dictionary, loadDictionary } from "./dictionary";
import type { Issue } from "./issue";
import { stats } from "./statistics";

let loading: Promise<Dictionary> | undefined;
let newest = 0;

async function answer({ id, text, options }: Question) {
    const dictionary = await (loading ??= loadDictionary());
    const isWanted = () => id === newest;
    if (!isWanted()) return;
    const statistics = stats(text);
    const tell = (issues: Issue[], done: boolean) =>
        postMessage({ id, issues, statistics, done } satisfies Answer);
    tell(await check(text, options, dictionary, { soFar: (issues) => tell(issues, false), isWanted }), true);
}

addEventListener("message", ({ data: question }: MessageEvent<Question>) => {
    newest = question.id;
    answer(question).catch((failure: unknown) => {
        loading = undefined;
        postMessage({
            id: question.id,
            failure: `The text could not be checked: ${failure}`,
        } satisfies Answer);
    });
});
