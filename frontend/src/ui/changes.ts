import { remembered } from "./remembered";

// What a user has changed in a record and nobody has taken yet: the backend or the disk may refuse it, and the program may
// end before. Until it is taken it belongs over what is stored.
export class Changes<Kept extends object> {
    private readonly waiting;

    constructor(name: string) {
        this.waiting = remembered<Record<string, Partial<Kept>>>(name, {});
    }

    of(user: string): Partial<Kept> | undefined {
        return this.waiting.get()[user];
    }

    // Returns what to call when it was taken. A later change holds the earlier ones too.
    add(user: string, edit: Partial<Kept>): () => void {
        const changed = { ...this.of(user), ...edit };
        this.waiting.set({ ...this.waiting.get(), [user]: changed });
        return () => {
            if (this.of(user) !== changed) return;
            const { [user]: _taken, ...others } = this.waiting.get();
            this.waiting.set(others);
        };
    }
}
