import { asked } from "../../../content/asked";
import { withoutCode } from "../../../content/friendly-error";
import type { ChatReply, HistoryMessage } from "../../../native/records";
import { invoke, sentence } from "../../../native/shell";
import { presentUser } from "../../../native/user";
import type { Run } from "../../../run/run";
import { keepText, keptText } from "../../../ui/kept-text";
import { tell, tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";
import type { Unsent } from "../../../ui/unsent";
import { lookAtSession } from "../account/session";
import { followingWakeUp } from "../own-model/wake-up";
import { keptLines, type PastRun } from "../run/kept-lines";
import { changeTab, newChatTitle, openTab, openTabs, shownTab, showTab, type Tab, watchTabs } from "../tabs";
import { asItIsNow, type Attachment, attachPath, messageWith, type Reading } from "./attachments";
import { refreshConversations } from "./saved";

// A request and what came of it. While it has neither answer nor failure, Zizo is at it.
export interface Turn {
    id: string;
    request: string | null; // as it was sent; null: an answer to nothing that was kept
    time: Date | null;
    files: readonly string[];
    picture?: Attachment; // the backend does not hand it out again
    answer?: string;
    failure?: string;
    run?: Road["run"];
    past?: PastRun; // the agent's, when only its line is left
}

export interface Message {
    text: string; // with the texts of attached files
    picture: string | null;
    turnId: string; // by which its request can be given up
}

// A way to an answer.
export interface Road {
    ask(message: Message, tab: number): Promise<ChatReply>;
    run?: Store<Run>; // where an agent does it
    files?: readonly string[]; // the names of those that the program has already
    untyped?: boolean; // the request only names what it does: typed again, it would ask something else
}

const wantsTheWeb = /^search|latest|current|today|news/i;

const chatRoad: Road = {
    ask: ({ text, picture, turnId }) =>
        followingWakeUp(() =>
            invoke("send_chat", { text, imageDataUrl: picture, webSearch: wantsTheWeb.test(text), turnId }),
        ),
};

function timeOf(stamp: string | null): Date | null {
    const time = new Date(stamp ?? "");
    return Number.isNaN(time.getTime()) ? null : time;
}

function turnsOf(messages: readonly HistoryMessage[]): Turn[] {
    const turns: Turn[] = [];
    const lineOf = keptLines();
    for (const { id, role, content, created_at } of messages) {
        const last = turns.at(-1);
        if (role === "user")
            turns.push({ id, request: content, time: timeOf(created_at), files: [], answer: "" });
        else if (role !== "assistant") continue;
        else if (last && !last.answer) last.answer = content;
        else turns.push({ id, request: null, time: null, files: [], answer: content });
    }
    for (const turn of turns) turn.past = lineOf(asked(turn.request ?? "").text, turn.answer!);
    return turns;
}

export const isUnderWay = ({ answer, failure }: Turn) => answer === undefined && failure === undefined;
const together = (...texts: string[]) => texts.filter(Boolean).join("\n\n");

// The agent can still look at it where it lies.
const withoutPicture = (file: Attachment): Attachment =>
    file.picture ? { ...file, picture: undefined, text: "A picture. Look at it in its file." } : file;

const givenUp = Symbol("given up");

const draftKey = (tab: number) => `vedid-av-draft-${tab}`;
const filesKey = (tab: number) => `vedid-av-draft-files-${tab}`;

// What the user has put together and nobody has answered. What was pasted has no path, and goes with the program.
interface Typed {
    text: string;
    files: readonly string[]; // their paths
}
const nothing: Typed = { text: "", files: [] };
const pathsOf = (attachments: readonly Attachment[]) => attachments.flatMap(({ path }) => path ?? []);

// What one tab shows. It lives on while other tabs and views are shown.
export class Conversation {
    readonly turns = new Store<readonly Turn[]>([]);
    readonly draft: Store<string>;
    readonly attachments = new Store<readonly Attachment[]>([]);
    // Of the saved messages: null when there is nothing to load any more.
    readonly loading = new Store<"not yet" | "loading" | { failure: string } | null>(null);
    readonly hasEarlier = new Store(false); // than the messages that were loaded
    private mostLoaded = 200;
    private underWay = nothing; // what was sent and has no answer yet
    private waits: "for its files" | "for an answer" | "for the agent" | null = null;
    giveUp = () => {}; // that wait

    constructor(private readonly tab: number) {
        this.draft = new Store(keptText(draftKey(tab)) ?? "");
        this.draft.watch(() => this.keepTyped());
        this.attachments.watch(() => this.keepTyped());
        if (this.subject !== null) this.loading.set("not yet");
    }

    private get subject(): string | null {
        return openTabs().find((tab) => tab.id === this.tab)?.subject ?? null;
    }

    // What the program's other windows go on with.
    open(): Promise<unknown> {
        const id = this.subject;
        return id === null ? invoke("new_conversation") : invoke("set_conversation_id", { id });
    }

    // Everything that nobody has answered is there again, whatever happens to the program.
    private keepTyped() {
        const hasAgent = this.waits === "for the agent"; // an interrupted task names its files itself
        const { text, files } = this.after(hasAgent ? { ...this.underWay, files: [] } : this.underWay);
        const isOpen = conversations.has(this.tab);
        keepText(draftKey(this.tab), text && isOpen ? text : null);
        keepText(filesKey(this.tab), files.length > 0 && isOpen ? JSON.stringify(files) : null);
    }

    private after({ text, files }: Typed): Typed {
        return {
            text: together(text, this.draft.get()),
            files: [...new Set([...files, ...pathsOf(this.attachments.get())])],
        };
    }

    attachFiles(paths: readonly string[]) {
        for (const path of paths) void this.attach(attachPath(path));
    }

    get hasUnsent(): boolean {
        return Boolean(this.draft.get().trim() || (this.waits === "for its files" && this.underWay.text));
    }

    // For later. A task that the agent has is in the history in any case.
    takeUnsent(): Typed {
        const waiting = this.waits === "for the agent" ? nothing : this.underWay;
        const unsent = this.after(waiting);
        if (waiting !== nothing) this.giveUp();
        return unsent;
    }

    // An answer still reaches the history. What nobody has begun to answer isn't asked any more.
    close() {
        if (this.waits === "for its files") this.giveUp();
    }

    detach(which: (attachment: Attachment) => boolean) {
        this.attachments.set(this.attachments.get().filter((attachment) => !which(attachment)));
    }

    // It stands there at once, and nothing is sent until it is read.
    async attach({ content, ...waiting }: Reading) {
        this.detach(({ source }) => source === waiting.source);
        this.attachments.set([...this.attachments.get(), waiting]);
        try {
            const read: Attachment = { ...waiting, ...(await content) };
            if (!this.attachments.get().includes(waiting)) return;
            if (read.refused) tell(`Of ${read.name} only the name goes along. ${read.text}`);
            if (read.picture && this.attachments.get().some(({ picture }) => picture)) {
                tell(`A message shows one picture. Now it is ${read.name}.`);
                this.detach(({ picture, path }) => picture !== undefined && !path);
                this.attachments.set(this.attachments.get().map(withoutPicture));
            }
            this.attachments.set(this.attachments.get().map((other) => (other === waiting ? read : other)));
        } catch (failure) {
            this.detach((other) => other === waiting);
            tellFailure(failure);
        }
    }

    async load() {
        const id = this.subject;
        if (id === null || this.loading.get() === "loading") return;
        this.loading.set("loading");
        try {
            // Since a try that failed. The history knows nothing of a task that was cut off.
            const filed = this.turns
                .get()
                .filter(({ answer, run }) => answer !== undefined && run?.get().again === undefined);
            const messages = await this.ask(id);
            const here = this.turns.get().filter((turn) => !filed.includes(turn));
            const failedHere = here.flatMap(({ failure, request }) => (failure === undefined ? [] : request));
            // The history has a run that failed as well, with its reason for an answer.
            const isKnown = ({ request, answer }: Turn) =>
                answer?.startsWith("⚠️ ") && failedHere.includes(request);
            this.turns.set([...turnsOf(messages).filter((turn) => !isKnown(turn)), ...here]);
            this.loading.set(null);
        } catch (failure) {
            this.loading.set({ failure: sentence(failure) });
            await lookAtSession();
        }
    }

    private async ask(id: string) {
        const messages = await invoke("get_conversation_messages", { id, limit: this.mostLoaded });
        this.hasEarlier.set(messages.length >= this.mostLoaded);
        return messages;
    }

    // What is there already stays as it is, with its runs. An answer whose request was cut off gets it back.
    async loadEarlier() {
        this.mostLoaded *= 5;
        const all = turnsOf(await this.ask(this.subject!));
        const here = this.turns.get();
        const known = here.findIndex((turn) => turn.request !== null && all.some(({ id }) => id === turn.id));
        if (known < 0) return;
        const earlier = all.slice(
            0,
            all.findIndex(({ id }) => id === here[known]!.id),
        );
        this.turns.set([...earlier, ...here.slice(known)]);
    }

    // What is typed and attached, or only the given text.
    async send(road: Road = chatRoad, given?: string) {
        const typed = given ?? this.draft.get().trim();
        const attachments = given === undefined ? this.attachments.get() : [];
        const shown = attachments.find(({ picture }) => picture);
        // What failed before is what is being sent again.
        const before = this.turns.get().filter((turn) => turn.failure === undefined);
        const turn: Turn = {
            id: crypto.randomUUID(),
            request: typed,
            time: new Date(),
            files: [
                ...(road.files ?? []),
                ...attachments.filter((other) => other !== shown).map(({ name }) => name),
            ],
            picture: shown,
            run: road.run,
        };
        const become = (change: Partial<Turn>) =>
            this.turns.set(
                this.turns.get().map((other) => (other.id === turn.id ? { ...other, ...change } : other)),
            );

        const toKeep = road.untyped ? "" : typed;
        this.underWay = { text: toKeep, files: pathsOf(attachments) };
        if (given === undefined) {
            this.draft.set("");
            this.attachments.set([]);
        }
        this.turns.set([...before, turn]);
        const title = typed.slice(0, 200) || attachments[0]?.name;
        const user = presentUser();
        const { subject } = this; // of the tab, which may be closed meanwhile
        const isFirst = before.length === 0 && subject === null;
        changeTab(this.tab, { lamp: "works", ...(isFirst && title && { title }) });
        const gaveUp = new Promise<never>((_, reject) => (this.giveUp = () => reject(givenUp)));
        const stopWatching = road.run?.watch(() => road.run!.get().stopping && this.close());
        try {
            this.waits = "for its files";
            const files = await Promise.race([Promise.all(attachments.map(asItIsNow)), gaveUp]);
            this.waits = road.run ? "for the agent" : "for an answer";
            this.keepTyped();
            const message: Message = {
                text: messageWith(files, typed),
                picture: files.find(({ picture }) => picture)?.picture ?? null,
                turnId: turn.id,
            };
            // Both calls at once, so that no other tab's conversation comes between them.
            const opened = invoke("set_conversation_id", { id: this.subject });
            const reply = await Promise.race([road.ask(message, this.tab), gaveUp]);
            await opened;
            this.underWay = nothing;
            this.keepTyped();
            become({ answer: reply.text });
            changeTab(this.tab, {
                lamp: null,
                ...(reply.conversation_id && { subject: reply.conversation_id }),
            });
            void refreshConversations();
        } catch (failure) {
            this.underWay = nothing;
            this.attachAgain(attachments);
            this.draft.set(together(toKeep, this.draft.get()));
            if (failure === givenUp) {
                void invoke("cancel_chat", { turnId: turn.id }); // or its answer would still be filed
                this.turns.set(this.turns.get().filter(({ id }) => id !== turn.id));
                return changeTab(this.tab, { lamp: null, ...(isFirst && { title: newChatTitle }) });
            }
            if (!conversations.has(this.tab)) {
                if (!toKeep || road.run || user !== presentUser()) return;
                const shown = shownTab();
                openAgain({
                    subject,
                    title: title ?? newChatTitle,
                    text: toKeep,
                    files: pathsOf(attachments),
                });
                return shown && showTab(shown.id);
            }
            become({ failure: withoutCode(sentence(failure)) });
            changeTab(this.tab, { lamp: "failed" });
            await lookAtSession();
        } finally {
            this.waits = null;
            stopWatching?.();
        }
    }

    // What was attached in the meantime goes first where there is room for only one.
    private attachAgain(earlier: readonly Attachment[]) {
        const now = this.attachments.get();
        const hasRoom = ({ source, picture }: Attachment) =>
            !now.some((other) => other.source === source || (picture && other.picture));
        this.attachments.set([...earlier.filter(hasRoom), ...now]);
    }
}

const conversations = new Map<number, Conversation>();

// Whether anything was said, typed or attached there.
export function hasBegun({ id, subject }: Tab): boolean {
    const { turns, draft, attachments } = conversationOf(id);
    return subject !== null || !!draft.get() || turns.get().length + attachments.get().length > 0;
}

export const hasUnsentText = (tab: number): boolean => Boolean(conversations.get(tab)?.hasUnsent);

export function conversationOf(tab: number): Conversation {
    let found = conversations.get(tab);
    if (!found) {
        conversations.set(tab, (found = new Conversation(tab)));
        found.attachFiles(JSON.parse(keptText(filesKey(tab)) ?? "[]"));
    }
    return found;
}

// With what was typed there when it was closed.
export function openAgain({ subject, title, text, files = [], mode, project, cutOff }: Unsent): Conversation {
    const tab = openTab("chat", title, subject, cutOff?.tab);
    if (mode) changeTab(tab, { mode, project });
    const conversation = conversationOf(tab);
    conversation.draft.set(together(text, conversation.draft.get()));
    conversation.attachFiles(files);
    return conversation;
}

watchTabs(() => {
    const open = new Set(openTabs().map(({ id }) => id));
    for (const tab of conversations.keys()) {
        if (open.has(tab)) continue;
        conversations.get(tab)!.close();
        conversations.delete(tab);
        keepText(draftKey(tab), null);
        keepText(filesKey(tab), null);
    }
});
