import type { ChatReply, HistoryMessage } from "../../../native/records";
import { invoke, sentence } from "../../../native/shell";
import type { Run } from "../../../run/run";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";
import { lookAtSession } from "../account/session";
import { changeTab, openTabs, watchTabs } from "../tabs";
import { add, type Attachment, messageWith } from "./attachments";
import { refreshConversations } from "./saved";

// A request and what came of it. While it has neither answer nor failure, Zizo is at it.
export interface Turn {
    id: string;
    request: string | null; // as it was sent; null: an answer to nothing that was kept
    time: Date | null;
    files: readonly string[];
    answer?: string;
    failure?: string;
    run?: Road["run"];
}

export interface Message {
    text: string; // with the texts of attached files
    picture: string | null;
}

// A way to an answer.
export interface Road {
    ask(message: Message, tab: number): Promise<ChatReply>;
    run?: Store<Run>; // where an agent does it
}

const wantsTheWeb = /^search|latest|current|today|news/i;

const chatRoad: Road = {
    ask: ({ text, picture }) =>
        invoke("send_chat", { text, imageDataUrl: picture, webSearch: wantsTheWeb.test(text) }),
};

function turnsOf(messages: readonly HistoryMessage[]): Turn[] {
    const turns: Turn[] = [];
    for (const { id, role, content, created_at } of messages) {
        const last = turns.at(-1);
        if (role === "user")
            turns.push({ id, request: content, time: new Date(created_at), files: [], answer: "" });
        else if (role !== "assistant") continue;
        else if (last && !last.answer) last.answer = content;
        else turns.push({ id, request: null, time: null, files: [], answer: content });
    }
    return turns;
}

const draftKey = (tab: number) => `vedid-av-draft-${tab}`;

// What one tab shows. It lives on while other tabs and views are shown.
export class Conversation {
    readonly turns = new Store<readonly Turn[]>([]);
    readonly draft: Store<string>;
    readonly attachments = new Store<readonly Attachment[]>([]);
    // Of the saved messages: null when there is nothing to load any more.
    readonly loading = new Store<"not yet" | "loading" | { failure: string } | null>(null);
    private underWay = ""; // what was sent and has no answer yet

    constructor(private readonly tab: number) {
        this.draft = new Store(localStorage.getItem(draftKey(tab)) ?? "");
        this.draft.watch(() => this.keepTyped());
        if (this.subject !== null) this.loading.set("not yet");
    }

    private get subject(): string | null {
        return openTabs().find((tab) => tab.id === this.tab)?.subject ?? null;
    }

    // Everything that nobody has answered is there again, whatever happens to the program.
    private keepTyped() {
        const typed = [this.underWay, this.draft.get()].filter(Boolean).join("\n\n");
        if (typed) localStorage.setItem(draftKey(this.tab), typed);
        else localStorage.removeItem(draftKey(this.tab));
    }

    async attach(reading: readonly Promise<Attachment>[]) {
        for (const read of await Promise.allSettled(reading)) {
            if (read.status === "fulfilled") this.attachments.set(add(this.attachments.get(), read.value));
            else tellFailure(read.reason);
        }
    }

    async load() {
        const id = this.subject;
        if (id === null || this.loading.get() === "loading") return;
        this.loading.set("loading");
        try {
            const messages = await invoke("get_conversation_messages", { id, limit: 200 });
            this.turns.set([...turnsOf(messages), ...this.turns.get()]);
            this.loading.set(null);
        } catch (failure) {
            this.loading.set({ failure: sentence(failure) });
            await lookAtSession();
        }
    }

    // What is typed and attached, or only the given text.
    async send(road: Road = chatRoad, given?: string) {
        const typed = given ?? this.draft.get().trim();
        const attachments = given === undefined ? this.attachments.get() : [];
        const message: Message = {
            text: messageWith(attachments, typed),
            picture: attachments.find(({ picture }) => picture)?.picture ?? null,
        };
        // What failed before is what is being sent again.
        const before = this.turns.get().filter((turn) => turn.failure === undefined);
        const turn: Turn = {
            id: crypto.randomUUID(),
            request: typed,
            time: new Date(),
            files: attachments.map(({ name }) => name),
            run: road.run,
        };
        const become = (change: Partial<Turn>) =>
            this.turns.set(
                this.turns.get().map((other) => (other.id === turn.id ? { ...other, ...change } : other)),
            );

        this.underWay = typed;
        if (given === undefined) {
            this.draft.set("");
            this.attachments.set([]);
        }
        this.turns.set([...before, turn]);
        changeTab(this.tab, { lamp: "works", ...(before.length === 0 && { title: typed || turn.files[0] }) });
        try {
            // Both calls at once, so that no other tab's conversation comes between them.
            const opened = invoke("set_conversation_id", { id: this.subject });
            const reply = await road.ask(message, this.tab);
            await opened;
            this.underWay = "";
            this.keepTyped();
            become({ answer: reply.text });
            changeTab(this.tab, {
                lamp: null,
                ...(reply.conversation_id && { subject: reply.conversation_id }),
            });
            void refreshConversations();
        } catch (failure) {
            this.underWay = "";
            this.attachments.set([...attachments, ...this.attachments.get()]);
            this.draft.set([typed, this.draft.get()].filter(Boolean).join("\n\n"));
            become({ failure: sentence(failure) });
            changeTab(this.tab, { lamp: "failed" });
            await lookAtSession();
        }
    }
}

const conversations = new Map<number, Conversation>();

export function conversationOf(tab: number): Conversation {
    let found = conversations.get(tab);
    if (!found) conversations.set(tab, (found = new Conversation(tab)));
    return found;
}

watchTabs(() => {
    const open = new Set(openTabs().map(({ id }) => id));
    for (const tab of conversations.keys()) {
        if (open.has(tab)) continue;
        conversations.delete(tab);
        localStorage.removeItem(draftKey(tab));
    }
});
