import { type RefObject, useEffect } from "react";

import { focusQuestion } from "../../../run/question";
import type { Run } from "../../../run/run";
import { questions } from "../../../run/runs";
import type { Store } from "../../../ui/store";
import { hasNoPlace } from "../chat/keyboard";
import { runOf } from "../tabs";

// While a run tells more and more, the end of the conversation stays in sight for whoever was looking at it; of a plan
// that is longer than the window, the step under way.
function useEndInSight(list: RefObject<HTMLElement | null>, run: Store<Run> | undefined) {
    useEffect(() => {
        if (!run) return;
        const scroll = list.current!.parentElement!;
        let follows = true;
        let broughtTo = -1;
        const look = () =>
            (follows =
                scroll.scrollTop === broughtTo ||
                scroll.scrollHeight - scroll.scrollTop - scroll.clientHeight < 40);
        const observer = new ResizeObserver(() => {
            if (!follows || scroll.scrollHeight <= scroll.clientHeight) return;
            scroll.scrollTo({ top: scroll.scrollHeight });
            scroll.querySelector(".step[data-state=now]")?.scrollIntoView({ block: "nearest" });
            broughtTo = scroll.scrollTop;
        });
        const stay = () => (follows = false); // what the user unfolds stands where it was
        scroll.addEventListener("scroll", look);
        scroll.addEventListener("toggle", stay, true);
        observer.observe(list.current!);
        return () => {
            scroll.removeEventListener("scroll", look);
            scroll.removeEventListener("toggle", stay, true);
            observer.disconnect();
        };
    }, [run, list]);
}

// A question gets the keyboard from its chat alone, and the field has it back afterwards. Whoever is elsewhere in the window
// would press "Allow" with a Return that was meant for a file, a command or another chat.
function useQuestionFirst(list: RefObject<HTMLElement | null>, tab: number, shown: boolean) {
    const asked = questions.use().find(({ owner }) => owner === runOf(tab))?.id;
    useEffect(() => {
        if (!shown) return;
        const talk = list.current!.closest(".talk")!;
        list.current!.querySelector("[role=alertdialog]")?.scrollIntoView({ block: "nearest" });
        if (asked && (hasNoPlace() || talk.contains(document.activeElement))) focusQuestion(list.current!);
        if (hasNoPlace()) talk.querySelector("textarea")!.focus();
    }, [list, asked, shown]);
}

export function useFollow(
    list: RefObject<HTMLElement | null>,
    { run, tab, shown }: { run: Store<Run> | undefined; tab: number; shown: boolean },
) {
    useEndInSight(list, run);
    useQuestionFirst(list, tab, shown);
}
