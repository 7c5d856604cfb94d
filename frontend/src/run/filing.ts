import type { ChatReply, FiledRun } from "../native/records";

const awaited = new Map<string, (conversation: string | null) => void>();

export function noteFiled({ source, conversation_id }: FiledRun) {
    awaited.get(source)?.(conversation_id);
    awaited.delete(source);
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
