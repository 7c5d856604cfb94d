import "./content.css";

import { Marked, type Token, type Tokens } from "marked";
import { type JSX, memo, type ReactNode, useMemo } from "react";

import { classes } from "../ui/classes";
import { Code, Diagram } from "./code";
import { FileCard } from "./file-card";
import { Formula } from "./formula";
import { type FormulaToken, mathematics } from "./mathematics";

const marked = new Marked({ gfm: true, breaks: true }, mathematics);

// Answers come from strangers. Their text only ever becomes text in elements that are chosen here: no markup of
// theirs, no pictures from elsewhere, and links only to where a browser goes.
function Link({ href, children }: { href: string; children: ReactNode }) {
    if (!/^https?:\/\//i.test(href)) return children;
    return (
        <a href={href} target="_blank" rel="noreferrer" data-tip={href}>
            {children}
        </a>
    );
}

const named: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'", nbsp: "\u00a0" };

function withoutEntities(text: string): string {
    return text.replace(/&(?:#(\d{1,6})|(\w+));/g, (entity, number?: string, name?: string) =>
        number ? String.fromCodePoint(Number(number)) : (named[name!] ?? entity),
    );
}

// Functions, not components: an answer has hundreds of pieces.
function inline(tokens: readonly Token[] | undefined): ReactNode {
    return tokens?.map(piece);
}

function piece(token: Token, key: number): ReactNode {
    switch (token.type) {
        case "text":
            return "tokens" in token && token.tokens
                ? token.tokens.map(piece)
                : withoutEntities((token as Tokens.Text).text);
        case "escape":
            return (token as Tokens.Escape).text;
        case "strong":
            return <strong key={key}>{inline((token as Tokens.Strong).tokens)}</strong>;
        case "em":
            return <em key={key}>{inline((token as Tokens.Em).tokens)}</em>;
        case "del":
            return <s key={key}>{inline((token as Tokens.Del).tokens)}</s>;
        case "codespan":
            return <code key={key}>{(token as Tokens.Codespan).text}</code>;
        case "br":
            return <br key={key} />;
        case "link": {
            const { href, tokens } = token as Tokens.Link;
            return (
                <Link key={key} href={href}>
                    {inline(tokens)}
                </Link>
            );
        }
        case "image": {
            const { href, text } = token as Tokens.Image;
            return (
                <Link key={key} href={href}>
                    {text || "Picture"}
                </Link>
            );
        }
        case "formula": {
            const { tex, display } = token as FormulaToken;
            return <Formula key={key} {...{ tex, display }} />;
        }
        default:
            return /^<br\s*\/?>$/i.test(token.raw) ? <br key={key} /> : token.raw;
    }
}

const amount = /^[-+−]?[\d.,\s]*\d\s?[%€$£]?$/;

function Table({ table }: { table: Tokens.Table }) {
    // Amounts stand below each other also where nobody asked for it. The first column names the row.
    const isAmount = (column: number) =>
        column > 0 && table.rows.length > 0 && table.rows.every((row) => amount.test(row[column]!.text));
    const align = table.header.map((header, column) => header.align ?? (isAmount(column) ? "right" : null));
    const cells = (row: readonly Tokens.TableCell[], Cell: "th" | "td") =>
        row.map((cell, column) => (
            <Cell key={column} className={classes(align[column])}>
                {inline(cell.tokens)}
            </Cell>
        ));
    return (
        <div className="wide">
            <table className="table">
                <thead>
                    <tr>{cells(table.header, "th")}</tr>
                </thead>
                <tbody>
                    {table.rows.map((row, index) => (
                        <tr key={index}>{cells(row, "td")}</tr>
                    ))}
                </tbody>
            </table>
        </div>
    );
}

function List({ list }: { list: Tokens.List }) {
    const items = list.items.map((item, index) => (
        <li key={index} className={item.task ? "task" : undefined}>
            {item.task && <input type="checkbox" checked={item.checked} disabled />}
            {blocks(item.tokens)}
        </li>
    ));
    return list.ordered ? <ol start={Number(list.start)}>{items}</ol> : <ul>{items}</ul>;
}

function FencedCode({ code }: { code: Tokens.Code }) {
    const language = code.lang?.trim().split(/\s/)[0] ?? "";
    if (language === "zizo-file") return <FileCard record={code.text} />;
    if (language === "mermaid") return <Diagram text={code.text} />;
    return <Code language={language} text={code.text} />;
}

function blocks(tokens: readonly Token[]): ReactNode {
    return tokens.map(block);
}

function block(token: Token, key: number): ReactNode {
    switch (token.type) {
        case "paragraph":
            return <p key={key}>{inline((token as Tokens.Paragraph).tokens)}</p>;
        case "heading": {
            const { depth, tokens } = token as Tokens.Heading;
            const Heading = `h${Math.min(depth + 1, 5)}` as keyof JSX.IntrinsicElements; // below the request
            return <Heading key={key}>{inline(tokens)}</Heading>;
        }
        case "list":
            return <List key={key} list={token as Tokens.List} />;
        case "code":
            return <FencedCode key={key} code={token as Tokens.Code} />;
        case "table":
            return <Table key={key} table={token as Tokens.Table} />;
        case "blockquote":
            return <blockquote key={key}>{blocks((token as Tokens.Blockquote).tokens)}</blockquote>;
        case "hr":
            return <hr key={key} />;
        case "formula":
            return <Formula key={key} tex={(token as FormulaToken).tex} display />;
        case "html":
            return <p key={key}>{token.raw.trim()}</p>;
        case "space":
        case "def":
            return null;
        default:
            return piece(token, key);
    }
}

// The program puts them before sentences of its own, and few fonts have them.
const signs = /^(?:⏹|⚠)\ufe0f? /;

// What a model has written.
export const Markdown = memo(function Markdown({ text }: { text: string }) {
    const tokens = useMemo(() => marked.lexer(text.replace(signs, "")), [text]);
    return <div className="answer">{blocks(tokens)}</div>;
});
