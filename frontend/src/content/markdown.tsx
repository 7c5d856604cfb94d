import "./content.css";

import MarkdownIt, { type Token } from "markdown-it";
import { type JSX, memo, type ReactNode, useMemo } from "react";

import { classes } from "../ui/classes";
import { inShortTexts } from "../ui/long-text";
import { likelyHeight, useNear } from "../ui/near";
import { Code, Diagram } from "./code";
import { FileCard } from "./file-card";
import { Formula } from "./formula";
import { mathematics } from "./mathematics";
import { FileLink, FoundFiles, FoundPaths, useFoundPaths, withoutAddresses, WithPaths } from "./paths";
import { inPieces, type Piece } from "./pieces";

// This reader takes no longer for a text that was made to keep it busy, and gives up on endless nesting.
const markdown = new MarkdownIt({ linkify: true, breaks: true, maxNesting: 40 } as object).use(mathematics);
markdown.linkify.set({ fuzzyLink: false, fuzzyEmail: false }); // "notes.md" is a file
markdown.validateLink = () => true; // Link decides

// The reader tells where things open and close.
interface Node {
    token: Token;
    inside: Node[];
}

function treeOf(tokens: readonly Token[]): Node[] {
    const deepest = 100;
    const open: Node[][] = [[]];
    for (const token of tokens) {
        if (token.nesting < 0) {
            open.pop();
            continue;
        }
        const node = { token, inside: token.children ? treeOf(token.children) : [] };
        open.at(-1)!.push(node);
        if (token.nesting > 0) open.push(open.length < deepest ? node.inside : open.at(-1)!);
    }
    return open[0]!;
}

// Answers come from strangers. Their text only ever becomes text in elements that are chosen here: no markup of
// theirs, no pictures from elsewhere, and links only to where a browser goes, or to a file that is there.
const isOfTheWeb = (href: string) => /^https?:\/\//i.test(href);

function Link({ href, children }: { href: string; children: ReactNode }) {
    if (!isOfTheWeb(href)) return <FileLink address={href}>{children}</FileLink>;
    return (
        <a href={href} target="_blank" rel="noreferrer" data-tip={href}>
            {children}
        </a>
    );
}

const amount = /^[-+−]?[€$£]?[\d.,\s]{0,40}\d\s?[%€$£]?$/;

function Table({ table: { inside } }: { table: Node }) {
    const [header, ...rows] = inside.flatMap((part) => part.inside.map((row) => row.inside));
    // Amounts stand below each other also where nobody asked for it. The first column names the row.
    const isAmount = (column: number) =>
        column > 0 &&
        rows.length > 0 &&
        rows.every((row) => amount.test(row[column]!.inside[0]!.token.content));
    const align = header!.map(
        ({ token }, column) =>
            token.attrGet("style")?.split(":")[1] ?? (isAmount(column) ? "right" : undefined),
    );
    const cells = (row: readonly Node[], Cell: "th" | "td") =>
        row.map((cell, column) => (
            <Cell
                key={column}
                className={classes(align[column], amount.test(cell.inside[0]!.token.content) && "amount")}
            >
                {cell.inside.map(show)}
            </Cell>
        ));
    return (
        <div className="wide" tabIndex={0}>
            <table className="table" dir="auto">
                <thead>
                    <tr>{cells(header!, "th")}</tr>
                </thead>
                <tbody>
                    {rows.map((row, index) => (
                        <tr key={index}>{cells(row, "td")}</tr>
                    ))}
                </tbody>
            </table>
        </div>
    );
}

// "[x] Done" is a task.
function listItem({ inside }: Node, key: number): ReactNode {
    const first = inside[0]?.inside[0]?.inside[0]?.token;
    const box = first?.type === "text" ? /^\[([ x])\] /i.exec(first.content) : null;
    if (box) first!.content = first!.content.slice(box[0].length);
    return (
        <li key={key} className={box ? "task" : undefined}>
            {box && <input type="checkbox" checked={box[1] !== " "} aria-label="Done" disabled />}
            {inside.map(show)}
        </li>
    );
}

function FencedCode({ code }: { code: Token }) {
    const language = code.info.trim().split(/\s/)[0]!;
    const text = code.content.replace(/\n$/, "");
    if (language === "zizo-file") return <FileCard record={text} />;
    if (language === "mermaid") return <Diagram text={text} />;
    if (language === "math") return <Formula tex={text} display />;
    return <Code language={language} text={text} />;
}

// In a cell of a table there is no other way to a new line.
function withBreaks(text: string, key: number): ReactNode {
    const lines = text.includes("<") ? text.split(/<br ?\/?>/i) : [text];
    const shown = lines.map((line) =>
        line.includes("/") ? <WithPaths key={key} text={line} /> : inShortTexts(line),
    );
    return shown.length === 1
        ? shown[0]
        : shown.flatMap((line, index) => (index ? [<br key={index} />, line] : line));
}

// A function, not a component: an answer has hundreds of pieces.
function show(node: Node, key: number): ReactNode {
    const { token } = node;
    const within = (Element: keyof JSX.IntrinsicElements) => (
        <Element key={key}>{node.inside.map(show)}</Element>
    );
    // Each runs from the side from which its own language is read.
    const block = (Element: keyof JSX.IntrinsicElements) => (
        <Element key={key} dir="auto">
            {node.inside.map(show)}
        </Element>
    );
    switch (token.type) {
        case "inline":
            return node.inside.map(show);
        case "paragraph_open":
            return token.hidden ? node.inside.map(show) : block("p"); // hidden: in a tight list
        case "heading_open":
            return block(`h${Math.min(Number(token.tag[1]) + 1, 5)}` as "h2"); // below the request
        case "blockquote_open":
            return block("blockquote");
        case "bullet_list_open":
            return block("ul");
        case "ordered_list_open":
            return (
                <ol key={key} dir="auto" start={Number(token.attrGet("start") ?? 1)}>
                    {node.inside.map(show)}
                </ol>
            );
        case "list_item_open":
            return listItem(node, key);
        case "table_open":
            return <Table key={key} table={node} />;
        case "fence":
        case "code_block":
            return <FencedCode key={key} code={token} />;
        case "hr":
            return <hr key={key} />;
        case "strong_open":
            return within("strong");
        case "em_open":
            return within("em");
        case "s_open":
            return within("s");
        case "code_inline":
            return (
                <code key={key}>
                    <WithPaths text={token.content} />
                </code>
            );
        case "softbreak":
        case "hardbreak":
            return <br key={key} />;
        case "link_open":
            return (
                <Link key={key} href={token.attrGet("href")!}>
                    {node.inside.map(show)}
                </Link>
            );
        case "image":
            return (
                <Link key={key} href={token.attrGet("src")!}>
                    {token.content || "Picture"}
                </Link>
            );
        case "formula":
        case "formula_alone":
            return <Formula key={key} tex={token.content} display={token.type === "formula_alone"} />;
        default:
            return withBreaks(token.content, key);
    }
}

// The program puts them before sentences of its own, and few fonts have them.
const signs = /^(?:⏹|⚠)\ufe0f? /;

interface PieceProps extends Piece {
    references?: object;
    atOnce: boolean;
}

const PieceView = memo(function PieceView({ text, isPlain, references, atOnce }: PieceProps) {
    const [place, near] = useNear<HTMLDivElement>(atOnce);
    const isFormatted = near && !isPlain;
    const shown = useMemo(() => isFormatted && formatted(text, references), [text, isFormatted, references]);
    return (
        <div
            className={classes("piece", !shown && "as-written")}
            style={{ containIntrinsicHeight: `auto ${likelyHeight(text)}px` }}
            ref={place}
        >
            {shown || inShortTexts(text)}
        </div>
    );
});

function formatted(text: string, references?: object): ReactNode {
    return treeOf(markdown.parse(text, { references })).map(show);
}

// The same for other programs, such as for a letter. Nothing is loaded there either, a formula stays as it was written,
// and a file that came along doesn't go with it.
const { rules } = markdown.renderer;
const usual = { ...rules };
rules.text = (...given) => usual.text!(...given).replace(/&lt;br ?\/?&gt;/gi, "<br>");
rules.image = rules.text;
rules.link_open = (tokens, at, options, _, renderer) =>
    isOfTheWeb(tokens[at]!.attrGet("href")!) ? renderer.renderToken(tokens, at, options) : "<a>";
rules.formula = rules.code_inline;
rules.formula_alone = rules.code_block;
rules.fence = (tokens, at, ...others) =>
    tokens[at]!.info.trim() === "zizo-file" ? "" : usual.fence!(tokens, at, ...others);

export const markupOf = (text: string): string => markdown.render(text.replace(signs, ""));

function contentOf(text: string): ReactNode {
    const known: { references?: object } = {};
    const pieces = inPieces(text, markdown, known);
    if (pieces.length === 1 && !pieces[0]!.isPlain) return formatted(text);
    return pieces.map((piece, index) => (
        <PieceView key={index} {...piece} references={known.references} atOnce={index === 0} />
    ));
}

// What a model has written.
export const Markdown = memo(function Markdown({ text }: { text: string }) {
    const shown = useMemo(() => contentOf(text.replace(signs, "")), [text]);
    const named = useMemo(() => withoutAddresses(text), [text]);
    return (
        <FoundPaths.Provider value={useFoundPaths(named)}>
            <div className="answer">
                {shown}
                <FoundFiles text={named} />
            </div>
        </FoundPaths.Provider>
    );
});
