import "./questions.css";

import { useEffect, useRef } from "react";

import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { QuestionCard } from "../../../run/question";
import { answeringWindow } from "../../../run/run";
import { followRuns, type Question, questions } from "../../../run/runs";
import { tellFailure } from "../../../ui/notices";
import { hasUnsentText } from "../chat/conversation";
import { turnToChat } from "../chat/keyboard";
import { useDockOverTab } from "../dock/open";
import { changeTab, openTabs, shownTab, showTab, useTabs } from "../tabs";
import { originOf, rememberTask, tabOfRun } from "./origins";
import { pickUpRuns, working } from "./tasks";

const tabOf = ({ owner }: Question) => tabOfRun(owner);

function showLamps() {
    const asking = new Set(questions.get().map(tabOf));
    for (const tab of openTabs()) {
        if (asking.has(tab) && tab.lamp !== "asks") changeTab(tab.id, { lamp: "asks" });
        if (!asking.has(tab) && tab.lamp === "asks") changeTab(tab.id, { lamp: "works" });
    }
}

function showItsTab(question: Question) {
    const tab = tabOf(question);
    if (tab) showTab(tab.id);
}

// Whoever works elsewhere still has to be asked, be the window closed, behind another one or on another workspace. What
// he types meanwhile is for that program, so the banner asks him where our window would hide it. What he has begun to write
// here stays in front: he comes back to it and writes on.
function askElsewhere(question: Question | undefined) {
    const shown = shownTab();
    if (question && !(shown && hasUnsentText(shown.id))) showItsTab(question);
    void invoke("question_waits", { waits: question !== undefined }).catch(tellFailure);
}

// Questions that are to be seen in no tab: of runs that have none, and what the dock lies over.
export function LooseQuestions() {
    const waiting = questions.use().filter(({ source }) => answeringWindow(source) === "main");
    const atWork = working.use();
    const { shown } = useTabs();
    const isTabCovered = useDockOverTab();
    useEvent("bridge-task", rememberTask); // each is told before its run begins
    useEffect(() => {
        void invoke("link_tasks")
            .then((tasks) => tasks.forEach(rememberTask))
            .catch(() => {}); // then a question only says whose task it is
        const following = followRuns();
        void following.then(pickUpRuns);
        return () => void following.then((stop) => stop());
    }, []);
    const newest = waiting.at(-1);
    const asksElsewhere = useRef(false);
    useEffect(showLamps, [waiting.length, atWork]);
    useEffect(() => {
        if (newest ? document.hasFocus() : !asksElsewhere.current) return;
        asksElsewhere.current = newest !== undefined;
        askElsewhere(newest);
    }, [newest?.id]);
    useEvent("show-question", (wanted) => {
        const question = waiting.find(({ id }) => id === wanted);
        if (!question) return;
        turnToChat();
        showItsTab(question);
        void invoke("show_main_window").catch(tellFailure);
    });

    const loose = waiting.filter((question) => {
        const tab = tabOf(question);
        return !tab || (isTabCovered && tab === shown);
    });
    if (loose.length === 0) return null;
    return (
        <aside className="loose-questions" aria-label="Questions">
            {loose.map((question, place) => (
                <QuestionCard
                    key={question.id}
                    question={question}
                    first={place === 0}
                    from={tabOf(question) ? undefined : originOf(question.owner)}
                />
            ))}
        </aside>
    );
}
