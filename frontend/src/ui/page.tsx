import "@fontsource-variable/jetbrains-mono/index.css";
import "@fontsource-variable/sofia-sans/index.css";
import "./tokens.css";
import "./base.css";

import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";

import { invoke } from "../native/shell";
import { moveWindowByDragging } from "./drag";
import { tellFailure } from "./notices";
import { showTips } from "./tips";

// What every window's page does first.
export function showPage(content: ReactNode) {
    keepTheWindowOnItsPage();
    moveWindowByDragging();
    showTips();
    createRoot(document.getElementById("page")!).render(content);
}

// Links open in the browser, and a file that is let fall beside its goal does nothing.
function keepTheWindowOnItsPage() {
    addEventListener("click", (event) => {
        const link = (event.target as Element).closest?.("a[href]");
        if (!(link instanceof HTMLAnchorElement)) return;
        event.preventDefault();
        if (/^(https?|mailto|tel):/.test(link.href))
            invoke("plugin:opener|open_url", { url: link.href }).catch(tellFailure);
    });
    for (const event of ["dragover", "drop"]) addEventListener(event, (dropped) => dropped.preventDefault());
}
