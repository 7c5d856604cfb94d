import type { ChatReply, FiledRun } from "../native/records";

const awaited = new Map<string, (conversation: string | null) => void>();
const early = new Map<string, string | null>(); // of runs whose end the page has yet to hear of

export function noteFiled({ filing, conversation_id }: FiledRun) {
    const tell = awaited.get(filing);
    awaited.delete(filing);
    if (tell) tell(conversation_id);
    else early.set(filing, conversation_id);
}

function whenFiled(filing: string, tell: (conversation: string | null) => void) {
    const place = early.get(filing);
    early.delete(filing);
    if (place === undefined) awaited.set(filing, tell);
    else tell(place);
}

// The history has a run that failed as well. Nothing waits for its place, as not every failure gets one.
export function whenFailureIsFiled(source: string, found: (conversation: string) => void) {
    whenFiled(source, (conversation) => void (conversation && found(conversation)));
}

// An answer is shown while the history may still be looking for its place. What is said next in the same conversation
// waits for that, or it would begin another one.
export class Filing {
    private underWay = Promise.resolve();

    follow({ filing }: ChatReply, found: (conversation: string) => void) {
        if (!filing) return;
        const filed = new Promise<string | null>((resolve) => whenFiled(filing, resolve));
        this.underWay = filed.then((conversation) => void (conversation && found(conversation)));
    }

    ended = () => this.underWay;
}
