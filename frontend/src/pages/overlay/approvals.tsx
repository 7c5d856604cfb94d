import { Ban, Check } from "lucide-react";
import { useEffect, useRef } from "react";

import { invoke } from "../../native/shell";
import { useEvent } from "../../native/use-event";
import { focusAllow, focusQuestion, QuestionCard } from "../../run/question";
import { lastAnswer, type Question } from "../../run/runs";
import { useForAMoment } from "./moment";
import { draft } from "./thread";

// Pinned above the field, so that no answer can scroll a question out of sight.
export function Approvals({ waiting }: { waiting: readonly Question[] }) {
    const pinned = useRef<HTMLDivElement>(null);
    const [decided, showDecided] = useForAMoment<"allowed" | "denied">(900);
    useEffect(
        () => lastAnswer.watch(() => showDecided(lastAnswer.get()!.approved ? "allowed" : "denied")),
        [],
    );
    useEffect(() => {
        if (waiting.length > 0 && !draft.get()) focusQuestion(pinned.current!);
    }, [waiting[0]?.id]);
    useEvent("show-question", () => {
        void invoke("plugin:window|set_focus");
        focusAllow(pinned.current!);
    });
    return (
        <div ref={pinned} className="approvals">
            {waiting.map((question, index) => (
                <QuestionCard key={question.id} question={question} first={index === 0} />
            ))}
            {waiting.length === 0 && decided && (
                <p className="note decided" role="status">
                    {decided === "allowed" ? <Check className="small" /> : <Ban className="small" />}
                    {decided === "allowed" ? "Allowed - continuing…" : "Denied - stopping that action."}
                </p>
            )}
        </div>
    );
}
