/*
 * Picks the declarations whose words occur in the task, along with those that have no words and so
 * suit any task. Browser tools are passed over without a linked browser. If too few are left, the
 * whole list goes back unchanged.
 */
#include "agent/run/prompt/tool_focus.h"

#include "agent/catalogue.h"
#include "agent/run/prompt/phrases.h"
#include "agent/state/project.h"
#include "base/text.h"

#include <algorithm>
#include <vector>

namespace zizo {

namespace {

constexpr std::size_t few_tools = 35; // as many as every task is offered

std::string_view name_of(const Json& declaration) {
    const Json* name = member(declaration, "name");
    return name && name->is_string() ? name->get_ref<const std::string&>() : std::string_view();
}

} // namespace

Json focused_tools(std::string_view task, const Json& declarations, bool browser_is_linked) {
    const std::string key = text_match_key(strip_project_folder_tag(task));
    Json focused = Json::array();
    for (const Json& declaration : declarations) {
        if (!browser_is_linked && is_one_of(name_of(declaration), browser_tools)) continue;
        const auto& words = tool_record(name_of(declaration)).offered_for;
        if (words.empty() ||
            contains_any_phrase(key, std::vector<std::string_view>(words.begin(), words.end())))
            focused.push_back(declaration);
    }
    // Of 40 declarations at least 35 must be left, so 30 bring back all 40. Of 20, all 20 must be.
    const bool enough = focused.size() >= std::min(declarations.size(), few_tools);
    return enough ? focused : declarations;
}

} // namespace zizo
