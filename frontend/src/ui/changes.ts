import { remembered } from "./remembered";

// What a user has changed in a record and nobody has taken yet: the backend or the disk may refuse it, and the program may
// end before. Until it is taken it belongs over what is stored.
export class Changes<Kept extends object> {
    private readonly waiting;

    constructor(name: string) {
        this.waiting = remembered<{ user: string; edit: Partial<Kept> } | null>(name, null);
    }

    of(user: string): Partial<Kept> | undefined {
        const waiting = this.waiting.get();
        return waiting?.user === user ? waiting.edit : undefined;
    }

    // Returns what to call when it was taken. A later change holds the earlier ones too.
    add(user: string, edit: Partial<Kept>): () => void {
        const changed = { user, edit: { ...this.of(user), ...edit } };
        this.waiting.set(changed);
        return () => {
            if (this.waiting.get() === changed) this.waiting.set(null);
        };
    }
}
