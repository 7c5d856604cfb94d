import {
    BookOpen,
    GraduationCap,
    LifeBuoy,
    ListChecks,
    type LucideIcon,
    MessageCircleQuestion,
    MessageSquareText,
    Monitor,
    NotebookPen,
    ScanEye,
    Text,
} from "lucide-react";

import type { AssistAction } from "../native/meeting-records";
import { Button } from "../ui/button";
import { actionNames, assist } from "./answers";
import { status } from "./call";

type Key = Exclude<AssistAction, "ask">;

const icons: Record<Key, LucideIcon> = {
    suggest: MessageSquareText,
    screen: Monitor,
    followups: ListChecks,
    notes: NotebookPen,
    assist: LifeBuoy,
    summary: Text,
    explain: BookOpen,
    insights: ScanEye,
    practice_question: MessageCircleQuestion,
    practice_feedback: GraduationCap,
};

// The four that are always at hand, and the others.
export function useAssistKeys(): [first: Key[], others: Key[]] {
    const others: Key[] = ["assist", "summary", "explain", "insights"];
    return status.use().mode === "practice"
        ? [
              ["practice_question", "practice_feedback", "suggest", "notes"],
              ["screen", "followups", ...others],
          ]
        : [["suggest", "screen", "followups", "notes"], others];
}

interface AssistKeysProps {
    keys: readonly Key[];
    leads?: boolean; // the first one is the next step of its window
    withScreen?: boolean;
}

export function AssistKeys({ keys, leads, withScreen }: AssistKeysProps) {
    return keys.map((action, place) => {
        const Icon = icons[action];
        const solid = leads && place === 0;
        return (
            <Button
                key={action}
                kind={solid ? "solid" : "plain"}
                data-action={action}
                onClick={() => void assist(action, undefined, withScreen)}
            >
                {!solid && <Icon />}
                {actionNames[action]}
            </Button>
        );
    });
}
