import { useSyncExternalStore } from "react";

// A value that several parts of a page share. Who shows it calls `use`, and is drawn again when it changes.
export class Store<Value> {
    private readonly watchers = new Set<() => void>();

    constructor(private value: Value) {}

    get = (): Value => this.value;

    set(value: Value) {
        if (Object.is(value, this.value)) return;
        this.value = value;
        for (const watcher of [...this.watchers]) watcher();
    }

    watch = (watcher: () => void): (() => void) => {
        this.watchers.add(watcher);
        return () => void this.watchers.delete(watcher);
    };

    use(): Value {
        return useSyncExternalStore(this.watch, this.get);
    }
}
