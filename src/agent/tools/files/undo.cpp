/*
 * Hands undo_edit to the file history with two questions it can ask: whether a path may be
 * changed, and whether a task was interrupted. The tool holds references to history, past tasks
 * and settings, which must outlive it.
 */
#include "agent/tools/files/undo.h"

#include "agent/safety/guard_rules.h"
#include "agent/state/paths.h"

namespace zizo {

namespace {

Result<> may_change(const GuardSettings& settings, const std::string& path) {
    TRY(settings.may_be_written(real_path(path)));
    if (!is_path_denied(settings.load_guard_config(), "undo_edit", path)) return {};
    return std::unexpected(denied_by_a_rule(path));
}

} // namespace

void add_undo_tool(ToolSet& tools, FileHistory& history, const PastTasks& past_tasks,
                   const GuardSettings& settings) {
    tools.add("undo_edit", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        // Edits of earlier tasks in the same conversation can be undone too.
        const auto tasks = past_tasks.in_conversation_of(context.mandate->id);
        return history.undo_edit_restore(
            tasks, arguments, std::bind_front(may_change, std::cref(settings)),
            [&](const std::string& task) { return past_tasks.was_interrupted(task); }, context.stop);
    });
}

} // namespace zizo
