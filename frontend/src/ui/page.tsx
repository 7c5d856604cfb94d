import "@fontsource-variable/jetbrains-mono/index.css";
import "@fontsource-variable/sofia-sans/index.css";
import "./tokens.css";
import "./base.css";

import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";

import { moveWindowByDragging } from "./drag";
import { showTips } from "./tips";

// What every window's page does first.
export function showPage(content: ReactNode) {
    moveWindowByDragging();
    showTips();
    createRoot(document.getElementById("page")!).render(content);
}
