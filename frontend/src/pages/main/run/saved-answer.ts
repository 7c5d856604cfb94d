import { asked } from "../../../content/asked";
import type { ChatReply } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { openTabs } from "../tabs";

const aSecond = () => new Promise((done) => setTimeout(done, 1000));

// Where the answer to a new conversation can be: not in one that another tab shows.
async function unopened(): Promise<string[]> {
    const newest = await invoke("get_conversations", { limit: 10 });
    return newest.map(({ id }) => id).filter((id) => !openTabs().some(({ subject }) => subject === id));
}

// Whether the history has this task there. What the user added while it worked stands behind it.
export function isRequestFor(task: string, request: string): boolean {
    const said = asked(request).text.trim();
    return said === task.trim() || said.startsWith(`${task.trim()}\n\n`);
}

// The answer to a task whose caller is gone: the program puts it into the user's history.
export async function savedAnswer(
    source: string,
    conversation: string | null,
    task: string,
): Promise<ChatReply> {
    while ((await invoke("agent_active_runs")).includes(source)) await aSecond();
    for (let attempt = 0; attempt < 10; ++attempt) {
        for (const id of conversation ? [conversation] : await unopened()) {
            const messages = await invoke("get_conversation_messages", { id, limit: 10 });
            const at = messages
                .map(({ role, content }) => role === "user" && isRequestFor(task, content))
                .lastIndexOf(true);
            const answer = at >= 0 && messages.slice(at).find(({ role }) => role === "assistant");
            if (answer) return { text: answer.content, conversation_id: id };
        }
        await aSecond();
    }
    throw "Zizo has finished, but its answer cannot be found.";
}
