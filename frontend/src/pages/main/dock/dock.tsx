import "./dock.css";

import { type KeyboardEvent, useEffect, useState } from "react";

import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { tellFailure } from "../../../ui/notices";
import { remembered } from "../../../ui/remembered";
import { useWindowEvent } from "../../../ui/window-event";
import { activeProject } from "../projects/projects";
import { shownTab, watchTabs } from "../tabs";
import { Changes } from "./changes/changes";
import { useRepository } from "./changes/repository";
import { Files } from "./files/files";
import { lookAgain, lookAgainSoon } from "./fresh";
import { dockOpen, narrowWindow } from "./open";
import { enlarged } from "./section";
import { Terminals } from "./terminals/terminals";
import { Viewer } from "./viewer/viewer";

const narrowest = 320;
const width = remembered<number | null>("dock-width", null); // none: it goes with the window's

function Edge() {
    const resize = (edge: Element, by: number) =>
        width.set(Math.max(narrowest, Math.round(edge.parentElement!.clientWidth + 1 + by)));
    return (
        <div
            className="dock-edge"
            role="separator"
            aria-orientation="vertical"
            aria-label="Width of the dock"
            aria-valuenow={width.use() ?? 384}
            aria-valuemin={narrowest}
            aria-valuemax={innerWidth}
            tabIndex={0}
            onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
            onPointerMove={({ currentTarget: edge, pointerId, clientX }) => {
                if (edge.hasPointerCapture(pointerId))
                    resize(edge, edge.parentElement!.getBoundingClientRect().left - clientX);
            }}
            onDoubleClick={() => width.set(null)}
            onKeyDown={({ currentTarget: edge, key }) => {
                if (key === "ArrowLeft" || key === "ArrowRight") resize(edge, key === "ArrowLeft" ? 32 : -32);
            }}
        />
    );
}

// The active project or else the home folder, until the user goes elsewhere.
function useFolder() {
    const project = activeProject.use();
    const [folder, goTo] = useState(project);
    useEffect(() => {
        if (project) return goTo(project);
        let wanted = true;
        invoke("fs_home_dir").then((home) => wanted && goTo(home), tellFailure);
        return () => void (wanted = false);
    }, [project]);
    return [folder, goTo] as const;
}

// Who turns to another tab wants to see it, and not what lies over it.
function makeRoomForAnotherTab() {
    let inFront = shownTab()?.id;
    return watchTabs(() => {
        if (shownTab()?.id !== inFront) {
            enlarged.set(null);
            if (narrowWindow.matches) dockOpen.set(false);
        }
        inFront = shownTab()?.id;
    });
}

// A key that was used here is no shortcut of the window as well.
function keepUsedKeys(event: KeyboardEvent) {
    if (event.defaultPrevented || !event.ctrlKey) event.stopPropagation();
}

export default function Dock({ shown }: { shown: boolean }) {
    const [folder, goTo] = useFolder();
    const repository = useRepository(folder, shown);
    const [large, chosenWidth] = [enlarged.use(), width.use()];
    useEvent("agent-progress", ({ kind, end, wrote }) =>
        kind === "done" || end || wrote ? lookAgain() : lookAgainSoon(),
    );
    useEffect(makeRoomForAnotherTab, []);
    useWindowEvent("focus", lookAgain);

    return (
        <aside
            className="dock"
            aria-label="Workspace"
            hidden={!shown}
            data-enlarged={large ?? undefined}
            style={{ width: (!large && chosenWidth) || undefined }}
            onKeyDown={keepUsedKeys}
        >
            {!large && <Edge />}
            {folder && <Files key={folder} {...{ folder, goTo, shown }} repository={repository.value} />}
            <Viewer shown={shown} />
            {folder && <Changes key={`in ${folder}`} {...{ folder, repository, shown }} />}
            {folder && <Terminals {...{ folder, shown }} />}
        </aside>
    );
}
