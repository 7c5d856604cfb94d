// The MCP SDK's own client: node mcp-client.js URL TOKEN [TOOL ARGUMENTS]. Prints the tools' names or the result.
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";

const [url, token, name, args] = process.argv.slice(2);
const client = new Client({ name: "test", version: "1" });
const requestInit = { headers: { Authorization: `Bearer ${token}` } };
await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }));
await client.ping();
const answer = name
    ? await client.callTool({ name, arguments: JSON.parse(args) })
    : (await client.listTools()).tools.map((tool) => tool.name);
console.log(JSON.stringify(answer));
await client.close();
