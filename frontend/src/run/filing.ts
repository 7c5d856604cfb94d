import type { ChatReply, FiledRun } from "../native/records";

const awaited = new Map<string, (conversation: string | null) => void>();
const early = new Map<string, string | null>(); // of runs whose end the page has yet to hear of

export function noteFiled({ filing, conversation_id }: FiledRun) {
    const tell = awaited.get(filing);
    if (conversation_id !== null) awaited.delete(filing); // else it may still come
    if (tell) tell(conversation_id);
    else early.set(filing, conversation_id);
}

function whenFiled(filing: string, tell: (conversation: string | null) => void) {
    const place = early.get(filing);
    early.delete(filing);
    if (!place) awaited.set(filing, tell);
    if (place !== undefined) tell(place);
}

// The history has a run that failed as well. Nothing waits for its place, as not every failure gets one.
export function whenFailureIsFiled(source: string, found: (conversation: string) => void) {
    whenFiled(source, (conversation) => void (conversation && found(conversation)));
}

// An answer is shown while the history may still be looking for its place. What is said next in the same conversation
// waits for that, or it would begin another one. Where it takes too long the place still comes, and the program knows
// what was said.
export class Filing {
    private underWay = Promise.resolve();

    follow({ filing }: ChatReply, found: (conversation: string) => void) {
        if (!filing) return;
        this.underWay = new Promise((resolve) =>
            whenFiled(filing, (conversation) => {
                if (conversation) found(conversation);
                resolve();
            }),
        );
    }

    ended = () => this.underWay;
}
