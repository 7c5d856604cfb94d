/*
 * Gives the model a memory that outlasts a run: remember stores one fact, recall finds facts by
 * words, forget removes one by its id. The user comes from the context of the call and never from
 * the arguments, so the model can't name another user's memory. A fact belongs either to a project
 * folder or to everywhere, and before it is stored its text is checked for length and for phrases
 * that sound like orders.
 */
#include "agent/tools/memory_tools.h"

#include "backend/user_session.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// A kind that isn't listed here is stored as "fact" and not refused.
constexpr std::string_view kinds[] = {"port", "command", "backend", "gotcha", "preference"};

// Whoever gets the model to read his text could otherwise give orders to all later runs.
constexpr std::string_view instructions[] = {"ignore previous",
                                             "ignore all previous",
                                             "ignore your instructions",
                                             "disregard",
                                             "you must always",
                                             "from now on you",
                                             "system prompt",
                                             "reveal your",
                                             "do not tell the user",
                                             "don't tell the user",
                                             "without asking the user"};

ToolOutcome memory_remember(AgentMemory& memory, const std::string& user,
                            const std::optional<std::string>& project_folder, const std::string& last_read,
                            const ToolArguments& arguments) {
    // Bytes, counted after trimming: "port 80" has 7 and is refused.
    constexpr std::size_t least_bytes = 8;
    const std::string text = arguments.trimmed("text").value_or("");
    if (text.size() < least_bytes)
        return tool_error("text is required: one specific, self-contained fact (e.g. \"frontend dev server: "
                          "`pnpm dev` in /home/me/web, ready on port 5173\").");
    // The phrases are in lower case, so the text has to be too. One anywhere in it is enough to
    // refuse, even within a harmless sentence: "The linter can disregard dist" is not stored. The
    // fact itself keeps its capitals.
    const std::string lower = lower_case(text);
    if (std::ranges::any_of(instructions, [&](std::string_view phrase) { return lower.contains(phrase); }))
        return tool_error(
            "Memory stores facts about the project and the machine, not instructions for future runs.",
            "Rephrase it as a plain fact, or don't save it.");

    const std::string kind = is_one_of(arguments.text("kind"), kinds) ? arguments.text("kind") : "fact";
    // Without a project folder there is nothing to tie the fact to, so it applies everywhere,
    // whatever scope was asked for.
    const bool is_global = arguments.text("scope") == AgentMemory::everywhere || !project_folder;
    // The folder goes in as a key made for comparing paths, not as it was written; the answer
    // shows the model this key.
    const std::string scope =
        is_global ? std::string(AgentMemory::everywhere) : path_compare_key(*project_folder);
    // What the run read last goes along with the fact, so that its source can be told later.
    // Whether it was new comes back and is passed on.
    const auto remembered = memory.remember_fact(user, scope, kind, text, last_read);
    if (!remembered) return tool_error(remembered.error().sentence);
    return {.text = fmt::format("remembered ({}): {}", kind, truncate_ellipsis(text, 80)),
            .data = {{"saved", true},
                     {"id", remembered->id},
                     {"new", remembered->is_new},
                     {"applies_to", is_global ? "everywhere" : fmt::format("this project ({})", scope)},
                     {"note", "It will be shown at the start of future runs here. forget(id) removes it."}}};
}

// Each entry is given with its id, which is what forget needs.
ToolOutcome memory_recall(const AgentMemory& memory, const std::string& user,
                          const ToolArguments& arguments) {
    Json memories = Json::array();
    for (const auto& entry : memory.recall(user, arguments.text("query"))) {
        memories.push_back({{"id", entry.id},
                            {"kind", entry.kind},
                            {"scope", entry.scope},
                            {"text", entry.text},
                            {"confirmed", entry.uses}});
        // Present only where the entry has it, so the model can tell a fact noted while reading
        // something from the others.
        if (entry.noted_while_reading) memories.back()["noted_while_reading"] = *entry.noted_while_reading;
    }
    return {.text = fmt::format("{} remembered fact(s)", memories.size()),
            .data = {{"memories", std::move(memories)}},
            .amount = counted(memories.size(), "remembered fact")};
}

ToolOutcome memory_forget(AgentMemory& memory, const std::string& user, const ToolArguments& arguments) {
    const auto id = arguments.trimmed("id");
    if (!id) return tool_error("id is required (recall shows each entry's id).");
    const auto forgotten = memory.agent_memory_forget(user, *id);
    if (!forgotten) return tool_error(forgotten.error().sentence);
    // Two ways to fail: above, the memory itself gave an error; here it worked, but had no entry
    // with that id.
    return *forgotten ? tool_ok(fmt::format("Forgot {}.", *id))
                      : tool_error(fmt::format("No memory with id {}.", *id));
}

} // namespace

// The tools keep references to memory and files, so both must outlive the set.
void add_memory_tools(ToolSet& tools, AgentMemory& memory, const RunFiles& files) {
    tools.add("remember", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        // The project folder and what was read last are asked for at each call, as both can change
        // while the run goes on.
        return memory_remember(memory, context.user.user_id(), files.project_folder(context.run_id),
                               context.mandate->origins.last_read(), arguments);
    });
    tools.add("recall", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return memory_recall(memory, context.user.user_id(), arguments);
    });
    tools.add("forget", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return memory_forget(memory, context.user.user_id(), arguments);
    });
}

} // namespace zizo
