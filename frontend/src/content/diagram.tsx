import { useEffect, useState } from "react";

import { useDark } from "../ui/theme";
import { partsFromNumbers } from "./diagram-size";

let drawing: Promise<unknown> = Promise.resolve();
let last = 0;

// What a diagram's own text may not change.
const secure = [
    "secure",
    "securityLevel",
    "startOnLoad",
    "maxTextSize",
    "maxEdges",
    "suppressErrorRendering",
    "htmlLabels",
    "fontFamily",
    "themeCSS",
    "themeVariables",
];

function colour(name: string): string {
    return getComputedStyle(document.documentElement).getPropertyValue(name).trim();
}

// Slices that can be told apart on both grounds, in the cool colours of the page.
function sliceColours(dark: boolean): Record<string, string> {
    const lightness = dark ? [42, 22, 32] : [62, 90, 76];
    const slice = (at: number) =>
        `hsl(${[205, 165, 250, 120][Math.floor(at / 3)]}, 24%, ${lightness[at % 3]}%)`;
    return Object.fromEntries(Array.from({ length: 12 }, (_, at) => [`pie${at + 1}`, slice(at)]));
}

async function draw(source: string): Promise<string> {
    if (partsFromNumbers(source) > 2000) throw new Error("too much to draw");
    const { default: mermaid } = await import("mermaid");
    const dark = document.documentElement.dataset.theme === "dark";
    mermaid.initialize({
        secure,
        securityLevel: "strict",
        startOnLoad: false,
        suppressErrorRendering: true,
        maxTextSize: 20_000,
        maxEdges: 300,
        htmlLabels: false,
        fontFamily: "system-ui, sans-serif", // a picture doesn't get the page's own fonts
        gantt: { useWidth: 650 },
        theme: "base",
        themeCSS: ".edgeLabel rect { opacity: 1 !important; }",
        themeVariables: {
            darkMode: dark,
            background: colour("--plate"),
            primaryColor: colour("--well"),
            primaryTextColor: colour("--ink"),
            primaryBorderColor: colour("--ink-3"),
            secondaryColor: colour("--bench"),
            tertiaryColor: colour("--plate"),
            lineColor: colour("--ink-2"),
            textColor: colour("--ink"),
            noteBkgColor: colour("--bench"),
            noteTextColor: colour("--ink"),
            noteBorderColor: colour("--ink-3"),
            edgeLabelBackground: colour("--plate"),
            fontSize: "14px",
            ...sliceColours(dark),
            pieOpacity: "1",
            pieStrokeColor: colour("--plate"),
            pieOuterStrokeWidth: "0",
            pieTitleTextSize: "16px",
            pieSectionTextSize: "14px",
            pieLegendTextSize: "14px",
        },
    });
    const { svg } = await mermaid.render(`diagram-${++last}`, source);
    return svg;
}

// The library draws one after the other.
function drawNext(source: string): Promise<string> {
    const next = drawing.then(() => draw(source));
    drawing = next.catch(() => {});
    return next;
}

// A width in per cent would leave a picture without a size of its own.
function withSize(svg: string): string {
    const [, width, height] = /viewBox="\S+ \S+ (\S+) (\S+)"/.exec(svg) ?? [];
    return svg.replace(/ width="100%"/, ` width="${width}" height="${height}"`);
}

// Shown as a picture, in which nothing runs and into which nothing is loaded, whatever the text says.
export function useDiagram(source: string): string | undefined {
    const dark = useDark();
    const [picture, setPicture] = useState<string>();
    useEffect(() => {
        let wanted = true;
        drawNext(source).then(
            (svg) => wanted && setPicture(`data:image/svg+xml,${encodeURIComponent(withSize(svg))}`),
            () => wanted && setPicture(undefined), // the source stands there
        );
        return () => void (wanted = false);
    }, [source, dark]);
    return picture;
}
