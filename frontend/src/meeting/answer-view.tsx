import "./meeting.css";

import { memo, type ReactNode, useState } from "react";

import { CodeKeys } from "../content/code";
import { Markdown, markupOf } from "../content/markdown";
import { invoke } from "../native/shell";
import { Button } from "../ui/button";
import { Tickbox } from "../ui/controls";
import { CopyButton } from "../ui/copy";
import { Badge, Lamp } from "../ui/marks";
import { tellFailure } from "../ui/notices";
import { actionNames, type Answer, partedForSpeech } from "./answers";

function SaveNotes({ notes }: { notes: string }) {
    const [includeTranscript, setIncludeTranscript] = useState(false);
    const [state, setState] = useState<"unsaved" | "saving" | "saved">("unsaved");
    const save = () => {
        setState("saving");
        invoke("meeting_save_notes", { notes, includeTranscript }).then(
            () => setState("saved"),
            (failure) => {
                setState("unsaved");
                tellFailure(failure);
            },
        );
    };
    if (state === "saved") return <span className="note">Saved with your chats</span>;
    return (
        <>
            <Button small kind="line" disabled={state === "saving"} onClick={save}>
                Save
            </Button>
            <Tickbox on={includeTranscript} onChange={setIncludeTranscript}>
                with transcript
            </Tickbox>
        </>
    );
}

// What else can be done with a text. `main`: it is the thing that the user came for.
export type KeysFor = (text: string, main?: boolean) => ReactNode;

// The browser's page follows a question after an empty line.
export const answerTitle = ({ action, question }: Answer): string =>
    question?.split("\n\n")[0] ?? actionNames[action] ?? "Answer";

interface AnswerViewProps {
    answer: Answer;
    keysFor?: KeysFor;
    readOnly?: boolean; // of another call than the one at hand
}

// What is to be said stands large, to be read in a glance while talking.
export const AnswerView = memo(function AnswerView({ answer, keysFor, readOnly }: AnswerViewProps) {
    const { action, text, writing, doing, failure, screen } = answer;
    const { say, rest } = partedForSpeech(text);
    const whole = [say, rest].filter(Boolean).join("\n\n"); // without the label
    const keys = writing ? undefined : keysFor;
    return (
        <div className="call-answer" aria-busy={writing}>
            {writing && !text && <Badge mark={<Lamp state="works" label="" />}>{doing ?? "Thinking"}</Badge>}
            {say && (
                <div className="say">
                    <p>{say}</p>
                    {keys?.(say, true)}
                </div>
            )}
            {rest && (
                <CodeKeys.Provider value={keys}>
                    <Markdown text={rest} />
                </CodeKeys.Provider>
            )}
            {screen && <img src={screen} alt="Your screen, as Zizo saw it" />}
            {failure && (
                <p className="failure" role="alert">
                    <Lamp state="failed" label="" />
                    {failure}
                </p>
            )}
            {!writing && (rest || (say && !keys)) && (
                <footer>
                    {action === "notes" && !readOnly && <SaveNotes notes={text} />}
                    <span className="spacer" />
                    <CopyButton text={whole} markupOf={markupOf} />
                    {keys?.(whole, !say)}
                </footer>
            )}
        </div>
    );
});
