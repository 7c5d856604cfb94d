/*
 * Turns the stored JSON into the server entries that may run, and derives from an entry the
 * folders it names, a text to compare it by, and messages with its credentials masked. Nothing is
 * kept between calls.
 */
#include "agent/mcp/server_config.h"

#include "agent/state/paths.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

std::vector<McpServerConfig> mcp_server_configs_from_json(const Json& stored) {
    auto configs =
        from_json_value<std::vector<McpServerConfig>>(stored).value_or(std::vector<McpServerConfig>());
    std::erase_if(configs,
                  [](const McpServerConfig& config) { return config.disabled || is_blank(config.name); });
    return configs;
}

std::vector<std::filesystem::path> folders_named_in(const McpServerConfig& config) {
    namespace fs = std::filesystem;
    std::vector<fs::path> folders;
    // The first "/" or "~" of an argument starts its path. "@scope/pkg" gives "/pkg", which goes
    // no further unless such a folder exists.
    for (const std::string& argument : config.args) // also "--root=~/notes"
        if (const std::size_t path = argument.find_first_of("/~"); path != std::string::npos) {
            fs::path folder = resolve_agent_path(argument.substr(path));
            // With an error code to fill, a path that cannot be examined counts as no folder and
            // throws nothing.
            std::error_code unknown;
            if (fs::is_directory(folder, unknown)) folders.push_back(std::move(folder));
        }
    return folders;
}

std::string mcp_fingerprint(const McpServerConfig& config) {
    McpServerConfig enabled = config;
    // Switching an entry off and on leaves its fingerprint as it was.
    enabled.disabled = false;
    return write_record(enabled);
}

std::string without_secrets(std::string text, const McpServerConfig& config) {
    constexpr std::size_t shortest = 6; // "1", "true" and "debug" are no secrets, and stand in many a word
    std::vector<std::string_view> secrets;
    for (const auto* values : {&config.env, &config.headers})
        for (const auto& [name, value] : *values) {
            secrets.push_back(trim(value));
            if (const auto words = split_words(value); words.size() > 1)
                secrets.push_back(words.back()); // "Bearer KEY"
        }
    // Longest first: were "abcdef" masked before "abcdefgh", the "gh" would stay readable.
    std::ranges::sort(secrets, std::greater(), &std::string_view::size); // one may hold another
    for (const std::string_view secret : secrets)
        if (secret.size() >= shortest) text = replace_all(std::move(text), secret, "[redacted]");
    return text;
}

} // namespace zizo
