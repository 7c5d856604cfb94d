import type { ChatReply, FiledRun } from "../native/records";

const awaited = new Map<string, (conversation: string | null) => void>();
const early = new Map<string, string | null>(); // of runs whose failure the page has yet to hear of

export function noteFiled({ source, conversation_id }: FiledRun) {
    const tell = awaited.get(source);
    awaited.delete(source);
    if (tell) tell(conversation_id);
    else early.set(source, conversation_id);
}

// The history has a run that failed as well. Nothing waits for its place, as not every failure gets one.
export function whenFailureIsFiled(source: string, found: (conversation: string) => void) {
    const tell = (conversation: string | null) => void (conversation && found(conversation));
    const place = early.get(source);
    early.delete(source);
    if (place === undefined) awaited.set(source, tell);
    else tell(place);
}

// An answer is shown while the history may still be looking for its place. What is said next in the same conversation
// waits for that, or it would begin another one.
export class Filing {
    private underWay = Promise.resolve();

    follow({ is_being_filed }: ChatReply, source: string, found: (conversation: string) => void) {
        if (!is_being_filed) return;
        const filed = new Promise<string | null>((resolve) => awaited.set(source, resolve));
        this.underWay = filed.then((conversation) => void (conversation && found(conversation)));
    }

    ended = () => this.underWay;
}
