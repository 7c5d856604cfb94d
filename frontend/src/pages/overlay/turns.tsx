import { useEffect, useRef } from "react";

import { Markdown } from "../../content/markdown";
import { invoke } from "../../native/shell";
import { FinishedRun, RunFeed } from "../../run/feed";
import type { Run } from "../../run/run";
import { Button } from "../../ui/button";
import { inShortTexts } from "../../ui/long-text";
import { Lamp } from "../../ui/marks";
import { tellFailure } from "../../ui/notices";
import type { Store } from "../../ui/store";
import { activeProject, projectName } from "../main/projects/projects";
import { MentionChips } from "./composer";
import { close } from "./face";
import { useForAMoment } from "./moment";
import { applicationSummary, cut } from "./summaries";
import { beginAnew, busy, conversation, hover, type Turn, turns } from "./thread";

// The chat belongs to the main window from then on.
export async function openInMain() {
    const conversationId = conversation.get();
    await invoke("open_in_main", { conversationId }).catch(() => invoke("show_main_window"));
    if (!conversationId || busy.get()) return;
    beginAnew();
    close();
}

interface ActionProps {
    act: () => Promise<unknown>;
    done: string;
    failed?: string; // without it the reason is told
    children: string;
}

function Action({ act, done, failed, children }: ActionProps) {
    const [said, say] = useForAMoment<string>(1500);
    return (
        <Button
            small
            onClick={() => void act().then(() => say(done), failed ? () => say(failed) : tellFailure)}
        >
            {said && <span className="outcome">{said}</span>}
            <span className="clip">{children}</span>
        </Button>
    );
}

function AnswerActions({ turn: { request, from }, text }: { turn: Turn; text: string }) {
    const project = activeProject.use();
    const copy = () => invoke("copy_text", { text }).catch(() => navigator.clipboard.writeText(text));
    const save = () =>
        invoke("project_notes_append", {
            project: project!,
            title: cut(request || `Gathered from ${from || "Zizo"}`, 80),
            text: from ? `Source: ${from}\n\n${text}` : text,
        });
    const toMeeting = () =>
        invoke("meeting_context_append", {
            field: "session_context",
            text: `${request}${from && ` (from ${from})`}\n${text}`.trim(),
        });
    return (
        <div className="answer-actions">
            <Action act={copy} done="Copied" failed="Copy failed">
                Copy
            </Action>
            {project && <Action act={save} done="Saved">{`Save to ${projectName(project)}`}</Action>}
            <Action act={toMeeting} done="Added">
                To meeting
            </Action>
            <Button small onClick={openInMain}>
                Continue in Zuze Vuvurar
            </Button>
        </div>
    );
}

// Its questions are pinned above the field.
function TurnRun({ run }: { run: Store<Run> }) {
    const now = run.use();
    return now.end ? <FinishedRun run={now} /> : <RunFeed run={now} questions={[]} />;
}

function OneTurn({ turn }: { turn: Turn }) {
    const { request, saved, doing, run, missing, answer, failure, from } = turn;
    const isAboutAnother = from && from !== applicationSummary(hover.use()); // than stands above
    const remark = (text: string, state: "works" | "failed") => (
        <p key={text} className="remark" role={state === "failed" ? "alert" : "status"}>
            <Lamp state={state} label="" />
            {text}
        </p>
    );
    return (
        <article className="lens-turn">
            {saved && request && <p className="note">You</p>}
            {isAboutAnother && <p className="note clip">About {from}</p>}
            {request && (
                <h2 className="asked" dir="auto">
                    {inShortTexts(request)}
                </h2>
            )}
            <MentionChips mentions={turn.mentions} />
            {run && <TurnRun run={run} />}
            {doing && answer === undefined && !failure && remark(doing, "works")}
            {(failure ? [failure] : missing)?.map((text) => remark(text, "failed"))}
            {saved && answer && <p className="note">Zizo</p>}
            {answer && <Markdown text={answer} />}
            {answer && <AnswerActions turn={turn} text={answer} />}
        </article>
    );
}

export function Turns() {
    const all = turns.use();
    const last = all.at(-1)!;
    const list = useRef<HTMLDivElement>(null);
    // A saved chat and an answer are read from their beginning. Of a run the end is kept in sight, until the user
    // turns to something else.
    useEffect(() => {
        const scrolls = list.current!.closest(".scrolls")!;
        if (last.saved) return void (scrolls.scrollTop = 0);
        const turn = list.current!.lastElementChild!;
        const bring = () =>
            turn.scrollIntoView({ block: last.run && last.answer === undefined ? "end" : "start" });
        const observer = new ResizeObserver(bring);
        const leave = () => observer.disconnect();
        observer.observe(turn);
        observer.observe(scrolls);
        for (const event of ["wheel", "pointerdown"]) scrolls.addEventListener(event, leave);
        return () => {
            leave();
            for (const event of ["wheel", "pointerdown"]) scrolls.removeEventListener(event, leave);
        };
    }, [last]);
    return (
        <div ref={list} role="log" aria-label="Conversation">
            {all.map((turn) => (
                <OneTurn key={turn.id} turn={turn} />
            ))}
        </div>
    );
}
