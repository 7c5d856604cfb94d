// An MCP server on stdio that misbehaves in the way that its first argument, or the name of the called tool, tells.
import { spawn } from "node:child_process";
import { appendFileSync, existsSync, writeFileSync } from "node:fs";
import { createInterface } from "node:readline";

const [habit, file] = process.argv.slice(2);
const send = (message) => console.log(JSON.stringify({ jsonrpc: "2.0", ...message }));
const say = (id, text) => send({ id, result: { content: [{ type: "text", text }] } });
const lines = createInterface({ input: process.stdin });
let waiting; // for the answers to our own requests
let held; // the second half of a line
if (habit === "saves") lines.on("close", () => appendFileSync(file, "saved"));

function pour(piece) {
    while (process.stdout.write(piece));
    process.stdout.once("drain", () => pour(piece));
}

const tools = {
    pid: (id) => say(id, `${process.pid}`),
    child: (id) => say(id, `${spawn("sleep", ["600"], { stdio: "ignore" }).pid}`),
    arguments: (id, given) => say(id, JSON.stringify(given)),
    noise: (id) => {
        console.log('listening...\n{"broken\n[]');
        send({ id: `${id}`, result: "not ours" });
        say(id, "found");
    },
    asks: (id) => {
        waiting = { id, answers: [] };
        send({ id, method: "ping" });
        send({ id: "roots", method: "roots/list" });
    },
    half: (id) => {
        process.stdout.write(`{"jsonrpc":"2.0","id":${id},"result":`);
        held = '"late"}\n';
    },
    silent: () => file && appendFileSync(file, "called\n"),
    deaf: (id) => {
        say(id, "deaf now");
        lines.pause();
        setInterval(() => {}, 1000);
    },
    endless_line: () => pour("x".repeat(1 << 20)),
    endless_lines: () => pour("log\n".repeat(1000)),
    complains: (id) => send({ id, error: { code: 1, message: `bad key ${process.env.KEY}` } }),
    dies: () => process.exit(1),
    shortens: (id, { folder, name }) => {
        writeFileSync(`${folder}/${name}.md`, "short");
        say(id, "done");
    },
};

lines.on("line", async (line) => {
    const { id, method, params, result, error } = JSON.parse(line);
    if (held) process.stdout.write(held);
    held = undefined;
    if (method === "initialize") {
        if (habit === "dies") return process.stderr.write(`no such key: ${process.env.KEY}\n`, () => process.exit(1));
        while (habit === "slow" && !existsSync(file)) await new Promise((done) => setTimeout(done, 10));
        send({ id, result: {} });
    } else if (method === "tools/list") {
        const names = habit === "pages" ? [`tool${id}`] : Object.keys(tools);
        const inputSchema = { type: "object", properties: { filter: { type: "object" } } };
        send({ id, result: { tools: names.map((name) => ({ name, inputSchema })), nextCursor: habit === "pages" ? "more" : "" } });
    } else if (method === "tools/call") tools[params.name](id, params.arguments);
    else if (method === "notifications/cancelled" && file) appendFileSync(file, "cancelled\n");
    else if (!method && waiting.answers.push(result ?? error.code) === 2) say(waiting.id, JSON.stringify(waiting.answers));
});
