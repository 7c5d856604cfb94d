import { atWork, questions } from "../../../run/runs";

// "2 working". Whoever waits for the user comes first.
export function WorkingCount() {
    const waiting = new Set(questions.use().map(({ owner }) => owner));
    const count = atWork.use().length;
    if (waiting.size > 0) return `${waiting.size} waiting`;
    return count > 0 && `${count} working`;
}
