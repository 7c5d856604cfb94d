import { Store } from "./store";

// A value that is there again at the next start.
export function remembered<Value>(name: string, initial: Value): Store<Value> {
    const key = `vedid-av-${name}`;
    const store = new Store(initial);
    try {
        store.set((JSON.parse(localStorage.getItem(key) ?? "null") as Value | null) ?? initial);
    } catch {
        // Not ours, so the initial value stands.
    }
    store.watch(() => {
        try {
            localStorage.setItem(key, JSON.stringify(store.get()));
        } catch {
            localStorage.removeItem(key); // no room; an older value would be wrong
        }
    });
    return store;
}
