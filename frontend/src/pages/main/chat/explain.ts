import { explainRequest } from "../../../content/asked";
import { invoke } from "../../../native/shell";
import { newChat } from "../open";
import { shownTab } from "../tabs";
import { conversationOf, type Road } from "./conversation";
import { turnToChat } from "./keyboard";

const screenRoad: Road = {
    ask: ({ turnId }) => invoke("analyze_at_cursor", { radius: 300, turnId }),
    untyped: true,
};

function showsEmptyChat(): boolean {
    const tab = shownTab();
    if (tab?.view !== "chat" || tab.subject !== null) return false;
    return conversationOf(tab.id)
        .turns.get()
        .every(({ failure }) => failure !== undefined);
}

// In a chat of its own: what is on the screen seldom belongs to the talk that happens to be open.
export function explainScreen() {
    turnToChat();
    if (!showsEmptyChat()) newChat();
    void conversationOf(shownTab()!.id).send(screenRoad, explainRequest);
}
