import { questions } from "../../../run/runs";
import { runOf, working } from "./tasks";

// "1 working". Who waits for the user doesn't work.
export function WorkingCount() {
    const waiting = new Set(questions.use().map(({ owner }) => owner));
    const count = working.use().filter((tab) => !waiting.has(runOf(tab))).length;
    return count > 0 && `${count} working`;
}
