// A tool call on an MCP server, by our client and by that of the official SDK.
#include "agent/mcp/server.h"
#include "measure.h"
#include "net/http_client.h"
#include "support/mcp_servers.h"

using namespace zizo;

namespace {

constexpr int calls = 500;

void measure(std::string_view transport, const McpServerConfig& config) {
    HttpClient http;
    const auto server = McpServerHandle::mcp_connect(config, http, "bench", {}).value();
    const auto ours = [&] {
        return median(times_of(calls, [&] {
            server
                ->mcp_request("tools/call", {{"name", "echo"}, {"arguments", {{"message", "hello"}}}}, 10s,
                              {})
                .value();
        }));
    };
    if (config.url) ours(); // both use this one server, and neither is to find it cold
    const auto sdk = run_process({{"node", TEST_PEERS "/time-mcp-calls.mjs", std::to_string(calls),
                                   config.url.value_or(reference_server("everything"))}},
                                 {.limit = 120s});
    const double theirs = std::stod(sdk.value().output.text()), time = ours();
    print_row(fmt::format("an MCP tool call over {}", transport),
              fmt::format("{:.2f} ms, {:.2f} of the SDK", time, time / theirs), "at most 1",
              fmt::format("the SDK's client {:.2f} ms", theirs));
}

} // namespace

int main() {
    measure("stdio", node_server("everything", {reference_server("everything")}));
    measure("HTTP", EverythingOverHttp().config());
}
