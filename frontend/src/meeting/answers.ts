import type { AnswerCard, AssistAction } from "../native/meeting-records";
import { invoke, listen, sentence } from "../native/shell";
import { Store } from "../ui/store";

export interface Answer extends AnswerCard {
    writing?: boolean;
    doing?: string; // until its first words come
    failure?: string;
    screen?: string | null; // what the model was shown
    asked_in?: string; // another window
}

export const answers = new Store<readonly Answer[]>([]); // the oldest first, a glance at most once

export const actionNames: Record<AssistAction, string> = {
    ask: "Question",
    suggest: "What should I say?",
    assist: "Help me now",
    screen: "Screen",
    followups: "Follow-ups",
    notes: "Notes",
    summary: "Summary",
    insights: "At a glance",
    explain: "Explain",
    practice_question: "Next question",
    practice_feedback: "Rate my answer",
};

const mostAnswers = 200;

function changeAnswer(id: string, changed: (answer: Answer) => Partial<Answer>) {
    if (!answers.get().some((answer) => answer.id === id)) return;
    answers.set(
        answers.get().map((answer) => (answer.id === id ? { ...answer, ...changed(answer) } : answer)),
    );
}

function add(answer: Answer) {
    const stays = ({ action, failure }: Answer) =>
        !failure && !(action === "insights" && answer.action === action);
    answers.set([...answers.get().filter(stays), answer].slice(-mostAnswers));
}

// Those of a saved call that can be shown.
export function cardsIn(cards: unknown): AnswerCard[] {
    if (!Array.isArray(cards)) return [];
    return cards
        .filter((card) => typeof card?.text === "string")
        .map((card) => ({ ...card, question: typeof card.question === "string" ? card.question : null }));
}

export const replaceAnswers = (cards: unknown) => answers.set(cardsIn(cards));

export const followAnswers = () => [
    listen("meeting-answer-delta", ({ id, delta }) =>
        changeAnswer(id, ({ text, writing }) => (writing ? { text: text + delta } : {})),
    ),
    listen("meeting-research-progress", (doing) => {
        const waiting = answers.get().at(-1);
        if (waiting?.writing) changeAnswer(waiting.id, () => ({ doing }));
    }),
    // Also those that were asked for in the other window.
    listen("meeting-card", (card) => {
        if (!answers.get().some(({ id }) => id === card.id)) add(card);
    }),
];

// Returns whether it has failed, and whoever has asked is still there.
export async function assist(
    action: AssistAction,
    question?: string,
    includeScreen?: boolean,
): Promise<boolean> {
    // A key that is pressed twice means it once.
    if (!question && answers.get().some((answer) => answer.writing && answer.action === action)) return false;
    const requestId = `r${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
    add({ id: requestId, action, question: question ?? null, text: "", at_ms: Date.now(), writing: true });
    const end = await invoke("meeting_assist", { action, question, includeScreen, requestId }).catch(
        (failure) => ({ failure: sentence(failure) }),
    );
    changeAnswer(requestId, () => ({ ...end, writing: false }));
    return "failure" in end && answers.get().some(({ id }) => id === requestId);
}

// An answer that begins with "**Say:**" has a sentence to be spoken as it stands, and perhaps hints below it.
export function partedForSpeech(text: string): { say?: string; rest: string } {
    const found = /^\s*\*\*Say(?::\*\*|\*\*:)\s*([^]*?)(?:\n\s*\n|\n(?=\s*(?:[-*] |\d\. |```))|$)/i.exec(
        text,
    );
    if (!found || found[1]!.startsWith("```")) return { rest: text };
    const plain = found[1]!
        .replace(/^> ?/gm, "")
        .replace(/\*\*|`/g, "")
        .replace(/\s+/g, " ")
        .trim();
    return { say: plain.replace(/^["“]([^"“”]*)["”]?$/, "$1"), rest: text.slice(found[0].length).trim() };
}
