#pragma once

#include "agent/tools/outcome.h"
#include "base/json.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

struct LastScreenshotRect; // what the run's last picture shows (desktop/screenshots.h)

struct ToolCall {
    std::string name;
    Json args;
};

// What a call may use of the run that makes it.
struct ToolCallContext {
    const std::string& run_id;
    std::stop_token stop; // the user's cancel, among others; obeyed within 100 ms
    LastScreenshotRect& screenshot;
    std::set<std::string>& consent; // programs that the user lets this run control
};

// Arguments as the model sent them. A value of the wrong type counts as absent: "30" is no number, 2.0 no
// count, and only `true` switches something on.
class ToolArguments {
public:
    explicit ToolArguments(const Json& args) : args_(args) {}

    std::string text(std::string_view key) const;                   // as it is, empty when absent
    std::optional<std::string> trimmed(std::string_view key) const; // none when blank
    bool flag(std::string_view key) const;
    std::optional<std::uint64_t> count(std::string_view key) const; // a non-negative integer
    std::uint64_t count(std::string_view key, std::uint64_t otherwise, std::uint64_t least,
                        std::uint64_t most) const;
    std::optional<std::int64_t> integer(std::string_view key) const;
    std::optional<double> number(std::string_view key) const;
    const Json* value(std::string_view key) const;

private:
    const Json& args_;
};

// The tools that this program can carry out. A feature adds its own when the program is built; what
// nobody added is not offered to the model.
class ToolSet {
public:
    using Tool = std::function<ToolOutcome(const ToolCallContext&, const ToolArguments&)>;

    void add(std::string name, Tool tool);
    bool has(std::string_view name) const;
    ToolOutcome execute_tool(const ToolCallContext& context, const ToolCall& call) const; // never throws

private:
    std::map<std::string, Tool, std::less<>> tools_;
};

} // namespace zizo
