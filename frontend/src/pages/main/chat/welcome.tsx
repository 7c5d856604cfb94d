import { FolderPlus, FolderSearch, HardDrive } from "lucide-react";
import { useEffect, useState } from "react";

import type { MentionedFile } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { Item } from "../../../ui/list";
import { changeTab } from "../tabs";
import { conversationOf } from "./conversation";

// These also work before a model is connected, as far as there is such a folder.
const firstJobs = [
    { Icon: FolderPlus, task: "Create a folder Trip with a note Pack the tent" },
    {
        Icon: FolderSearch,
        task: "Find the largest files in Downloads and write a report",
        needs: "~/Downloads",
    },
    { Icon: HardDrive, task: "Run `df -h`" },
];

function useFirstJobs() {
    const [there, setThere] = useState<readonly string[]>([]);
    useEffect(() => {
        const paths = firstJobs.flatMap(({ needs }) => needs ?? []);
        const keep = (found: readonly MentionedFile[] | null) =>
            setThere(found?.map(({ written }) => written) ?? []);
        invoke("fs_mentioned_files", { paths }).then(keep, () => {});
    }, []);
    return firstJobs.filter(({ needs }) => !needs || there.includes(needs));
}

function useOwnBackend(): boolean {
    const [isOwn, setOwn] = useState(false);
    useEffect(
        () =>
            void invoke("get_backend_url").then(
                (url) => setOwn(/^http:\/\/127\.0\.0\.1[:/]/.test(url)),
                () => {},
            ),
        [],
    );
    return isOwn;
}

// For whoever has no chats yet: what this is for, and a first job.
export function Welcome({ tab }: { tab: number }) {
    const isOwnBackend = useOwnBackend();
    return (
        <section className="starts welcome" aria-label="Welcome">
            <h2>Zizo works at this computer with you</h2>
            <p>
                In Chat it answers questions, also about what is on the screen. As an Agent it does jobs with
                files, commands, the web, mouse and keyboard, and asks before what it recognises as risky.
            </p>
            {isOwnBackend && (
                <p>
                    Where no model is connected, a few fixed rules answer. Set one up in Settings, under My AI
                    model, or start Zizo with <code>ZIZO_MODEL_URL</code> set to a chat-completions server.
                </p>
            )}
            <div className="list-label">A first job</div>
            {useFirstJobs().map(({ Icon, task }) => (
                <Item
                    key={task}
                    mark={<Icon />}
                    onClick={({ currentTarget }) => {
                        changeTab(tab, { mode: "agent" });
                        conversationOf(tab).draft.set(task);
                        currentTarget.closest(".talk")!.querySelector("textarea")!.focus();
                    }}
                >
                    {task}
                </Item>
            ))}
        </section>
    );
}
