#pragma once

#include "base/json.h"
#include "base/record.h"

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace zizo {

// One of the user's Model Context Protocol (MCP) servers: a program to start, or an address.
struct McpServerConfig {
    std::string name, command{};
    std::vector<std::string> args{};
    std::map<std::string, std::string> env{};
    std::optional<std::string> url{}; // holds over `command`
    std::map<std::string, std::string> headers{};
    bool disabled = false;

    static constexpr auto fields() {
        return record(field("name", &McpServerConfig::name),
                      FOR_EACH(FIELD_OR_DEFAULT, McpServerConfig, command, args, env),
                      field("url", &McpServerConfig::url),
                      FOR_EACH(FIELD_OR_DEFAULT, McpServerConfig, headers, disabled));
    }
};

// The entries that take part in runs. One bad entry, and there are none.
std::vector<McpServerConfig> mcp_server_configs_from_json(const Json& stored);

// The folders of this machine that an entry names: there the server finds relative paths.
std::vector<std::filesystem::path> folders_named_in(const McpServerConfig& config);

// Equal for two entries that one running server can serve. It holds their secrets.
std::string mcp_fingerprint(const McpServerConfig& config);

// Servers repeat their keys when they complain of them. In what is shown, the values of `env` and `headers`
// are masked.
std::string without_secrets(std::string text, const McpServerConfig& config);

} // namespace zizo
