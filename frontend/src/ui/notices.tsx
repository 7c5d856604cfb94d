import "./floating.css";

import { X } from "lucide-react";
import { useEffect } from "react";

import { sentence } from "../native/shell";
import { IconButton } from "./button";
import { Lamp } from "./marks";
import { Store } from "./store";

interface Notice {
    id: number;
    text: string;
    failed: boolean;
}

const notices = new Store<readonly Notice[]>([]);
let last = 0;

function add(text: string, failed: boolean) {
    const others = notices.get().filter((notice) => notice.text !== text);
    notices.set([...others, { id: ++last, text, failed }]);
}

function remove(id: number) {
    notices.set(notices.get().filter((notice) => notice.id !== id));
}

// A line in the corner that goes by itself.
export function tell(text: string) {
    add(text, false);
}

// For a rejected call that has no place of its own to say so; stays until it is closed.
export function tellFailure(failure: unknown) {
    add(sentence(failure), true);
}

// Once the same has worked.
export function closeFailure(failure: unknown) {
    notices.set(notices.get().filter(({ text }) => text !== sentence(failure)));
}

function NoticeLine({ id, text, failed }: Notice) {
    useEffect(() => {
        if (failed) return;
        const going = setTimeout(() => remove(id), 6000);
        return () => clearTimeout(going);
    }, [id, failed]);
    return (
        <div className="notice" role={failed ? "alert" : "status"}>
            {failed && <Lamp state="failed" label="" />}
            <p>{text}</p>
            <IconButton label="Close" onClick={() => remove(id)}>
                <X className="small" />
            </IconButton>
        </div>
    );
}

export function Notices() {
    return (
        <div className="notices">
            {notices.use().map((notice) => (
                <NoticeLine key={notice.id} {...notice} />
            ))}
        </div>
    );
}
