/*
 * Lets the agent save a skill and load one by its name. Both functions return a Result, which
 * tool_outcome turns into the text or the error that the model sees. The skills are held by
 * reference and must outlive the ToolSet.
 */
#include "agent/tools/skill_tools.h"

#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

Result<std::string> create_skill_tool(const Skills& skills, const ToolArguments& arguments) {
    // The name in the reply is the one that save_skill returns, not the argument; its failure is
    // passed on as it is.
    const std::string name = TRY(
        skills.save_skill(arguments.text("name"), arguments.text("description"), arguments.text("steps")));
    return fmt::format(
        "Saved skill \"{}\". It is in the skill catalog from the next task on; load it with use_skill.",
        name);
}

Result<std::string> use_skill_tool(const Skills& skills, const ToolArguments& arguments) {
    // Case and outer spaces do not matter: " My Skill " finds "my skill". If several names match,
    // the first in the list wins.
    const std::string wanted = lower_case(trim(arguments.text("name")));
    std::vector<std::string> names;
    for (const Skill& skill : skills.list_skills()) {
        if (lower_case(skill.name) == wanted)
            return fmt::format("[SKILL: {}{}]\n{}", skill.name, skill.user ? " (user)" : "", skill.body);
        names.push_back(skill.name);
    }
    // Reached only when nothing matched, so `names` holds every skill and the model can choose one
    // of them.
    return fail(fmt::format("No skill named \"{}\".", wanted),
                fmt::format("Available: {}", join(names, ", ")));
}

} // namespace

void add_skill_tools(ToolSet& tools, const Skills& skills) {
    tools.add("create_skill", [&](const ToolCallContext&, const ToolArguments& arguments) {
        return tool_outcome(create_skill_tool(skills, arguments));
    });
    tools.add("use_skill", [&](const ToolCallContext&, const ToolArguments& arguments) {
        return tool_outcome(use_skill_tool(skills, arguments));
    });
}

} // namespace zizo
