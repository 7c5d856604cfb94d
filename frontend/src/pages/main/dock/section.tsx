import { ChevronDown, ChevronRight, Maximize2, Minimize2 } from "lucide-react";
import { type ReactNode, useLayoutEffect, useRef } from "react";

import { IconButton } from "../../../ui/button";
import { Lamp } from "../../../ui/marks";
import { Store } from "../../../ui/store";
import { remembered } from "../../../ui/remembered";

export type SectionId = "files" | "viewer" | "changes" | "terminals";

const folded = remembered<readonly SectionId[]>("dock-folded", ["terminals"]);
export const enlarged = new Store<SectionId | null>(null); // it alone fills the window

export function unfold(id: SectionId) {
    folded.set(folded.get().filter((other) => other !== id));
}

export function shrink(id: SectionId) {
    if (enlarged.get() === id) enlarged.set(null);
}

export function fold(id: SectionId) {
    shrink(id);
    if (!folded.get().includes(id)) folded.set([...folded.get(), id]);
}

export function useUnfolded(id: SectionId): boolean {
    const [isFolded, large] = [folded.use().includes(id), enlarged.use()];
    return large ? large === id : !isFolded;
}

type Size = "folded" | "fits" | "grows";

// Its row in the dock's grid. Lists are as long as they are, and give way to what is worked in.
function rowHeight(id: SectionId, size: Size): string {
    if (size === "grows") return id === "viewer" ? "minmax(35%, 3fr)" : "minmax(27%, 2fr)";
    return id === "terminals" ? "auto" : "minmax(32px, max-content)"; // the last one takes what is left
}

interface SectionProps {
    id: SectionId;
    title: string;
    tip?: string;
    tools?: ReactNode;
    grows?: boolean; // it is worked in, so it takes what room there is, and can be enlarged
    children: ReactNode;
}

export function Section({ id, title, tip, tools, grows, children }: SectionProps) {
    const [open, large] = [useUnfolded(id), enlarged.use()];
    const size = !open ? "folded" : grows || large ? "grows" : "fits";
    const section = useRef<HTMLElement>(null);
    useLayoutEffect(() => {
        const { style } = section.current!.parentElement!;
        style.setProperty(`--${id}`, rowHeight(id, size));
        return () => void style.removeProperty(`--${id}`);
    }, [id, size]);

    return (
        <section
            ref={section}
            style={{ gridArea: id }}
            aria-label={title}
            data-section={id}
            data-size={size}
            hidden={large !== null && large !== id}
        >
            <header className="dock-head">
                <button
                    type="button"
                    aria-expanded={open}
                    data-tip={tip}
                    onClick={() => (open ? fold : unfold)(id)}
                >
                    {open ? <ChevronDown className="small" /> : <ChevronRight className="small" />}
                    <strong className="clip">{title}</strong>
                </button>
                {tools}
                {open && (grows || large) && (
                    <IconButton
                        label={large ? "Back beside the chat" : "Enlarge"}
                        onMouseDown={(event) => event.preventDefault()} // the keyboard stays where it was
                        onClick={() => enlarged.set(large ? null : id)}
                    >
                        {large ? <Minimize2 className="small" /> : <Maximize2 className="small" />}
                    </IconButton>
                )}
            </header>
            <div className="dock-body" hidden={!open}>
                {children}
            </div>
        </section>
    );
}

// One sentence in the place of what cannot be shown, and perhaps the way on.
export function Instead({
    text,
    failed,
    children,
}: {
    text: string;
    failed?: boolean;
    children?: ReactNode;
}) {
    return (
        <div className="instead" role={failed ? "alert" : "status"}>
            <p>
                {failed && <Lamp state="failed" label="" />} {text}
            </p>
            {children}
        </div>
    );
}
