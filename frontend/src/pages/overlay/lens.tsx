import "./lens.css";

import { type CSSProperties, useEffect, useLayoutEffect, useRef, useState } from "react";

import { invoke } from "../../native/shell";
import { useEvent } from "../../native/use-event";
import { followRuns } from "../../run/runs";
import { Mark, Zizo } from "../../ui/character";
import { AskBox } from "./ask-box";
import { close, type Face, face, learnElement, offerHelp, open, toast } from "./face";
import { bot, look, pillSize } from "./look";
import { applicationSummary, cut, elementSummary } from "./summaries";
import { busy, forgetEarlierPage, hover, userChanges } from "./thread";
import { cutWindow } from "./window-fit";

function Pill() {
    const pointed = hover.use();
    const style = bot.use();
    const pressed = useRef<{ x: number; y: number } | "dragged" | null>(null);
    const label = elementSummary(pointed) || applicationSummary(pointed);
    const tip = label ? `Ask Zizo about ${cut(label, 60)}` : "Ask Zizo";
    return (
        <button
            type="button"
            className="pill"
            style={{ "--size": `${pillSize(style)}px` } as CSSProperties}
            data-bubble={style.bubble}
            title={tip} // the desktop's own tip: ours would have no room in this window
            aria-label={tip}
            onPointerDown={({ screenX: x, screenY: y }) => (pressed.current = { x, y })}
            onPointerMove={({ screenX, screenY, buttons }) => {
                const from = pressed.current;
                if (!from || from === "dragged" || !(buttons & 1)) return;
                if (Math.abs(screenX - from.x) <= 4 && Math.abs(screenY - from.y) <= 4) return;
                pressed.current = "dragged";
                void invoke("plugin:window|start_dragging");
            }}
            onClick={() => pressed.current !== "dragged" && open()}
        >
            <Zizo state={busy.use() ? "works" : "listens"} />
        </button>
    );
}

// What the page leaves clear must not take clicks, and is black on a desktop that cannot blend windows.
function useWindowShape(shown: Face["is"], blends: boolean) {
    const side = pillSize(bot.use());
    useEffect(() => void invoke("overlay_pill_size", { width: side, height: side }), [side]);
    useLayoutEffect(() => {
        const shape = () => {
            if (shown === "pill") cutWindow({ width: side, height: side, margin: 3, radius: side / 2 });
            else if (blends && shown === "box")
                cutWindow(); // for its shadow
            else cutWindow({ width: innerWidth, height: innerHeight, margin: 6, radius: 11 });
        };
        shape();
        addEventListener("resize", shape);
        return () => removeEventListener("resize", shape);
    }, [shown, side, blends]);
}

export function Lens() {
    const shown = face.use();
    const { alpha, shine, halo } = look.use();
    const [blends, setBlends] = useState(false);
    const [onLight, setOnLight] = useState<boolean>();
    useEvent("hover-dwell", offerHelp);
    useEvent("hover-element", learnElement);
    useEvent("trigger-ask", open);
    useEvent("ai-toast", toast);
    useEvent("overlay-closed", close);
    useEvent("auth-changed", userChanges);
    useEvent("desktop-blends", setBlends);
    useEvent("surface-theme", setOnLight);
    useWindowShape(shown.is, blends);
    useEffect(() => {
        const following = followRuns();
        void forgetEarlierPage();
        return () => void following.then((stop) => stop());
    }, []);

    // Where the desktop shows through so much, it decides which ink can be read.
    const isClear = blends && alpha < 70;
    return (
        <div
            className="lens-window"
            style={{ "--alpha": blends ? alpha / 100 : 1 } as CSSProperties}
            data-theme={isClear && onLight !== undefined ? (onLight ? "light" : "dark") : undefined}
            data-blends={blends}
            data-shine={shine}
            data-halo={isClear && halo}
        >
            <AskBox opened={shown.is === "box" ? shown.opened : null} />
            {shown.is === "pill" && <Pill />}
            {shown.is === "toast" && (
                <p className="float toast" role="status">
                    <Mark />
                    {shown.text}
                </p>
            )}
        </div>
    );
}
