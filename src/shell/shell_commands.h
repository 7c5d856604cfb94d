#pragma once

#include "base/json.h"
#include "base/result.h"

#include <functional>
#include <string>
#include <string_view>

namespace zizo {

class Links;
class Page;
class Window;

// What a page can ask of the window shell itself, as "plugin:part|command".
struct ShellCall {
    std::string command;
    Window& window;
    Page& page;
    Json arguments;
    std::move_only_function<void(Result<Json>)> answer;
};

// What such a command reaches beyond its own window.
struct ShellReach {
    std::string version;
    Links& links;
    std::function<void(std::string_view window, std::string_view event, std::string payload)> emit_to;
    std::function<void()> restart;
};

void run_shell_command(const ShellReach& reach, ShellCall call);

} // namespace zizo
