// Prints the median milliseconds of a tool call made by the MCP SDK's own client: CALLS, and a server's script or address.
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";

const [calls, server] = process.argv.slice(2);
const client = new Client({ name: "bench", version: "1" });
await client.connect(
    server.startsWith("http") ? new StreamableHTTPClientTransport(new URL(server)) : new StdioClientTransport({ command: "node", args: [server] }),
);
const times = [];
while (times.length < calls) {
    const start = performance.now();
    await client.callTool({ name: "echo", arguments: { message: "hello" } });
    times.push(performance.now() - start);
}
console.log(times.sort((one, other) => one - other)[times.length >> 1]);
await client.close();
