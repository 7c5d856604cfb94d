import "@fontsource-variable/jetbrains-mono/index.css";
import "@fontsource-variable/sofia-sans/index.css";
import "./tokens.css";
import "./base.css";

import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";

import { moveWindowByDragging } from "./drag";
import { showTips } from "./tips";
import { tellOfUnsentText } from "./unsent-text";
import { keepWriting } from "./writing";

// What every window's page does first.
export function showPage(content: ReactNode) {
    moveWindowByDragging();
    showTips();
    tellOfUnsentText();
    keepWriting();
    const root = createRoot(document.getElementById("page")!);
    // At once, so that the content is there when the page has loaded: all windows share one thread at the start.
    flushSync(() => root.render(content));
}
