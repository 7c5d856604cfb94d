import { asked, mentionsBegin } from "../../content/asked";
import { friendlyError } from "../../content/friendly-error";
import type { AuthChange, ChatReply, HoverPayload } from "../../native/records";
import { invoke, sentence } from "../../native/shell";
import { askingAsNow, nextUser, presentUser } from "../../native/user";
import { ended, type Run } from "../../run/run";
import { closeQuestion, startRun, steer, stop, unread } from "../../run/runs";
import { remembered } from "../../ui/remembered";
import { Store } from "../../ui/store";
import { keepUnsent } from "../../ui/unsent";
import { attached, including, linksIn, type Mention, resolve } from "./mentions";
import { isTask, wantsTheWeb } from "./routing";
import { applicationSummary, elementText, learnName } from "./summaries";

// The conversation in the ask box: questions, which are answered at once, and tasks, which the agent carries out.

export interface Turn {
    id: string;
    request: string;
    mentions: readonly Mention[];
    from: string; // the application that it is about
    saved?: boolean; // it was read from the history
    doing?: string; // what a question waits for
    run?: Store<Run>;
    missing?: readonly string[]; // why mentions did not go along
    answer?: string;
    failure?: string;
}

export const hover = new Store<HoverPayload>({
    x: 0,
    y: 0,
    context: { x: 0, y: 0, window_title: "", process_name: "", class_name: "" },
    element: { name: "", value: "", role: "", container: "" },
    hwnd: 0,
});
hover.watch(async () => {
    if (await learnName(hover.get().context)) hover.set({ ...hover.get() });
});
export const turns = new Store<readonly Turn[]>([]);
export const conversation = new Store<string | null>(null);
export const draft = remembered("lens-draft", "");
export const agentMode = new Store(true);
export const busy = new Store<Turn | null>(null); // the turn that is under way

let tasks = 0;

const unanswered = remembered("lens-unanswered", ""); // typed and sent, and nobody has answered it or carries it out
let userId = localStorage.getItem("vedid-av-account");

export function userChanges({ has_left, user }: AuthChange) {
    const leaving = userId;
    userId = user?.id ?? userId;
    if (!has_left) return;
    const text = [unanswered.get(), draft.get()].filter(Boolean).join("\n");
    if (leaving) keepUnsent(leaving, "lens", [{ subject: conversation.get(), title: "Zizo Lens", text }]);
    nextUser();
    stopTask();
    busy.set(null);
    unanswered.set("");
    draft.set("");
    attached.set([]);
    beginAnew();
}

export function beginAnew() {
    turns.set([]);
    conversation.set(null);
    void invoke("new_conversation");
}

let awaited = ""; // the chat that he has chosen last, and waits for
export const giveUpChat = () => void (awaited = "");

// False: he has not waited for it.
export async function continueChat(id: string): Promise<boolean> {
    const user = presentUser();
    awaited = id;
    const messages = await invoke("get_conversation_messages", { id, limit: 40 });
    if (busy.get() || awaited !== id || user !== presentUser()) return false;
    const saved: Turn[] = [];
    for (const { id, role, content } of messages) {
        const turn = { id, request: "", mentions: [], from: "", saved: true };
        const last = saved.at(-1);
        if (role === "user") saved.push({ ...turn, request: asked(content).text });
        else if (role !== "assistant") continue;
        else if (last && last.answer === undefined) last.answer = content;
        else saved.push({ ...turn, answer: content });
    }
    turns.set(saved);
    conversation.set(id);
    await invoke("set_conversation_id", { id });
    return true;
}

const typeAgain = (text: string) => draft.set([text, draft.get()].filter(Boolean).join("\n"));
typeAgain(unanswered.get()); // the program has ended before
unanswered.set("");

// What is typed and attached.
export function submit() {
    const text = draft.get().trim();
    const underWay = busy.get();
    if (underWay ? !underWay.run || !text : !text && attached.get().length === 0) return;
    draft.set("");
    if (underWay) return void steer(underWay.run!, text);

    const picked = attached.get();
    attached.set([]);
    const mentions = linksIn(text).reduce(including, picked);
    const webChip = mentions.some(({ kind }) => kind === "web");
    unanswered.set(text);
    const take = isTask(text, { agentMode: agentMode.get(), webChip }) ? giveTask : ask;
    void take(text, mentions).then((answered) => {
        unanswered.set("");
        if (answered) return;
        typeAgain(text);
        attached.set(attached.get().reduce(including, picked));
    });
}

type Become = (change: Partial<Turn>) => void;

// False: it has failed, and says why.
async function takeTurn(begun: Omit<Turn, "id" | "from">, answer: (become: Become) => Promise<ChatReply>) {
    const turn = { ...begun, id: crypto.randomUUID(), from: applicationSummary(hover.get()) };
    const become: Become = (change) =>
        turns.set(turns.get().map((other) => (other.id === turn.id ? { ...other, ...change } : other)));
    const user = presentUser();
    turns.set([...turns.get().filter(({ failure }) => failure === undefined), turn]);
    busy.set(turn);
    try {
        if (turn.run) unanswered.set("");
        const reply = await answer(become);
        if (reply.conversation_id && user === presentUser()) conversation.set(reply.conversation_id);
        become({ answer: reply.text.trim() || (turn.run ? "(done)" : "(no answer)") });
        return true;
    } catch (failure) {
        become({ failure: failure === tooLate ? tooLate : friendlyError(sentence(failure)) });
        return user !== presentUser(); // nothing is typed again for another
    } finally {
        if (busy.get() === turn) busy.set(null);
    }
}

const tooLate = "Request timed out - the backend didn't respond.";

function within<Value>(milliseconds: number, answer: Promise<Value>): Promise<Value> {
    return new Promise((resolve, reject) => {
        const limit = setTimeout(reject, milliseconds, tooLate);
        void answer.then(resolve, reject).finally(() => clearTimeout(limit));
    });
}

// Without a question: to explain what is there.
export function ask(question: string, mentions: readonly Mention[], request = question || "What is this?") {
    const webSearch = mentions.some(({ kind }) => kind === "web") || wantsTheWeb(question);
    const invokeAsNow = askingAsNow();
    const looking = mentions.length > 0 ? "Reading what you attached…" : "Looking at your screen…";
    return takeTurn(
        { request, mentions, doing: webSearch ? "Searching the web…" : looking },
        async (become) => {
            const pointed = hover.get();
            const { text, picture, failures } = await resolve(mentions, pointed);
            become({ missing: failures });
            const turnId = crypto.randomUUID();
            const answer = invokeAsNow("ask_about_hover", {
                question,
                x: pointed.x,
                y: pointed.y,
                appName: pointed.context.process_name,
                windowTitle: pointed.context.window_title,
                elementText: elementText(pointed),
                webSearch,
                extraContext: text,
                imageDataUrl: picture,
                targetHwnd: pointed.hwnd,
                turnId,
            });
            return within(webSearch ? 90_000 : 55_000, answer).catch((failure) => {
                if (failure === tooLate) void invoke("cancel_chat", { turnId });
                throw failure;
            });
        },
    );
}

async function giveTask(task: string, mentions: readonly Mention[]): Promise<boolean> {
    const source = `overlay:${++tasks}`;
    const run = startRun(source);
    const invokeAsNow = askingAsNow();
    const user = presentUser();
    const answered = await takeTurn({ request: task, mentions, run }, async (become) => {
        const pointed = hover.get();
        const { text, picture, failures } = await resolve(mentions, pointed);
        become({ missing: failures });
        if (run.get().stopping) throw "Stopped before it began.";
        return invokeAsNow("agent_run", {
            task: text ? task + mentionsBegin + text : task,
            x: pointed.x,
            y: pointed.y,
            source,
            autonomous: true,
            imageDataUrl: picture,
            targetHwnd: pointed.hwnd,
        });
    });
    const { stopping } = run.get();
    run.set(ended(run.get(), stopping ? "stopped" : answered ? "done" : "failed", Date.now()));
    closeQuestion(({ owner }) => owner === source);
    if (user !== presentUser()) return true;

    // What it was told too late is the next task, unless the user has had enough.
    const left = unread(run.get().told);
    if (left && answered && !stopping && run.get().end !== "stopped")
        setTimeout(async () => (busy.get() || !(await giveTask(left, []))) && typeAgain(left), 80);
    else if (left) typeAgain(left);
    return answered;
}

export function stopTask() {
    const run = busy.get()?.run;
    if (run) stop(run);
}

// A page that was loaded anew knows nothing of what the one before it began.
export async function forgetEarlierPage() {
    beginAnew();
    for (const source of await invoke("agent_active_runs"))
        if (source.startsWith("overlay:") && source !== busy.get()?.run?.get().id)
            await invoke("agent_cancel", { source });
}
