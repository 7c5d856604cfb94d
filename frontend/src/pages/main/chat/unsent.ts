import { nextUser } from "../../../native/user";
import { keepUnsent, takeUnsent } from "../../../ui/unsent";
import { owner } from "../account/session";
import { newChat } from "../open";
import { forgetDirectChat } from "../own-model/direct-chat";
import { comeBack, type CutOff, cutOffIn } from "../run/unanswered";
import { closeTabs, openTabs } from "../tabs";
import { conversationOf, openAgain } from "./conversation";

function keepUnsentChats(user: string) {
    const chats = openTabs().filter(({ view }) => view === "chat");
    keepUnsent(
        user,
        "main",
        chats.map(({ id, subject, title, mode, project }) => ({
            subject,
            title,
            ...conversationOf(id).takeUnsent(),
            mode,
            project,
            cutOff: cutOffIn(conversationOf(id), id),
        })),
    );
}

function closeChats() {
    forgetDirectChat();
    nextUser();
    closeTabs((tab) => tab.view === "chat");
    newChat();
}

function bringBackUnsent(user: string) {
    for (const unsent of takeUnsent(user)) {
        const conversation = openAgain(unsent);
        if (unsent.cutOff) comeBack(conversation, unsent.cutOff as CutOff);
    }
}

// What one user had open is not for the next one. What he has not sent waits for him.
export function followOwner(): () => void {
    let present = owner.get();
    return owner.watch(() => {
        if (present !== null) {
            keepUnsentChats(present);
            closeChats();
        }
        present = owner.get();
        if (present !== null) bringBackUnsent(present);
    });
}
