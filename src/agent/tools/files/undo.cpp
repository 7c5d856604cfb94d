#include "agent/tools/files/undo.h"

#include "agent/safety/guard_rules.h"
#include "agent/state/paths.h"

#include <fmt/format.h>

namespace zizo {

namespace {

Result<> may_change(const GuardSettings& settings, const std::string& path) {
    if (real_path(path) == real_path(settings.path()))
        return fail(std::string(settings_are_the_users), FailureKind::refused);
    if (!is_path_denied(settings.load_guard_config(), "undo_edit", path)) return {};
    return fail(fmt::format("A deny rule of the user's covers {}, so it stays as it is. Do not try to "
                            "get around it - tell the user what you wanted to do.",
                            path),
                FailureKind::refused);
}

} // namespace

void add_undo_tool(ToolSet& tools, FileHistory& history, const GuardSettings& settings) {
    tools.add("undo_edit", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return history.undo_edit_restore(context.run_id, arguments,
                                         std::bind_front(may_change, std::cref(settings)));
    });
}

} // namespace zizo
