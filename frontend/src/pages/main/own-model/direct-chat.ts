import type { ChatMsg, ResearchDelta, ResearchSummary } from "../../../native/own-model";
import { invoke, listen, sentence } from "../../../native/shell";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";

// A question to the user's own model with what has come of it so far.
export interface Exchange extends Record<ResearchDelta["kind"], string> {
    id: string;
    question: string;
    summary?: ResearchSummary;
    failure?: string;
}

// Kept until the user leaves or the page does, and nowhere else.
export const exchanges = new Store<readonly Exchange[]>([]);
export const draft = new Store("");

export const isUnderWay = ({ summary, failure }: Exchange): boolean => !summary && failure === undefined;

function update(id: string, change: (exchange: Exchange) => Partial<Exchange>) {
    exchanges.set(exchanges.get().map((each) => (each.id === id ? { ...each, ...change(each) } : each)));
}

function messagesOf({ question, content }: Exchange): ChatMsg[] {
    if (!content) return [];
    return [
        { role: "user", content: question },
        { role: "assistant", content },
    ];
}

export async function ask(question: string) {
    const id = `direct-${Date.now()}-${exchanges.get().length}`;
    const messages: ChatMsg[] = [...exchanges.get().flatMap(messagesOf), { role: "user", content: question }];
    exchanges.set([...exchanges.get(), { id, question, status: "", reasoning: "", content: "" }]);
    const stopListening = await listen("research-delta", ({ id: whose, kind, text }) => {
        if (whose === id)
            update(id, (now) =>
                kind === "status" ? { status: text } : { status: "", [kind]: now[kind] + text },
            );
    });
    const end = await invoke("research_chat", { id, messages }).then(
        (summary) => ({ summary }),
        (failure) => ({ failure: sentence(failure) }),
    );
    stopListening();
    update(id, () => end);
}

export function cancel({ id }: Exchange) {
    invoke("research_cancel", { id }).catch(tellFailure);
}

export function forgetDirectChat() {
    exchanges.get().filter(isUnderWay).forEach(cancel);
    exchanges.set([]);
    draft.set("");
}
