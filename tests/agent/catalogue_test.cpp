/*
 * Holds the table of built-in tools to the rules that the rest of the program relies on. Some
 * tests register tools by name with an action that does nothing and look at the declarations
 * offered for them; others walk through the records themselves. A change to the table that breaks
 * a rule, or merely adds an argument, shows up here.
 */
#include "agent/tool.h"
#include "base/text.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::ElementsAre;

std::vector<std::string> words(std::string_view text) {
    const auto found = split_words(text);
    return {found.begin(), found.end()};
}

// The names must be those of built-in tools, since add throws for a name without a record. The
// action is a dummy because only the declarations matter.
ToolSet tools_named(const std::vector<std::string>& names) {
    ToolSet tools;
    for (const std::string& name : names)
        tools.add(name, [](const ToolCallContext&, const ToolArguments&) { return tool_ok("done"); });
    return tools;
}

std::vector<std::string> names_of(const Json& declarations) {
    std::vector<std::string> names;
    for (const Json& declaration : declarations)
        names.push_back(declaration.at("name"));
    return names;
}

TEST(Catalogue, OffersEveryToolInItsOrder) {
    const std::vector<std::string> order = words(R"(
        run_command read_file write_file delete_file list_directory find_files web_search web_fetch
        watch_video capture_screen get_screen_context list_windows read_app_content focus_window
        click find_elements click_element set_value type_text press_key double_click scroll open_url
        open_app wait edit_file search_in_files get_clipboard set_clipboard download_file notify
        request_confirmation delegate_to_browser check_browser_task job_start job_read job_write
        job_stop job_list spawn_agents web_search_many web_fetch_many inspect_workspace remember
        recall forget app_status ask_research_model undo_edit update_plan)");
    // The declarations must come in the order of registration, whatever the order of the table.
    const Json all = builtin_tool_declarations(tools_named(order));
    EXPECT_EQ(names_of(all), order);

    std::map<std::string, int> types;
    int with_required = 0;
    for (const Json& declaration : all) {
        const Json& parameters = declaration.at("parameters");
        // Counts the arguments at the top level; what an array or object holds inside is not
        // looked at.
        for (const auto& [name, argument] : parameters.at("properties").items()) {
            const std::string type = argument.at("type");
            ++types[type];
        }
        // A tool without required arguments may leave the member out. Where it is present, each
        // name in it must be a declared argument.
        if (!parameters.contains("required")) continue;
        ++with_required;
        for (const std::string name : parameters.at("required"))
            EXPECT_TRUE(parameters.at("properties").contains(name));
    }
    // Fixed totals, here 103 arguments, so that none is lost or changes its type unnoticed.
    // Whoever adds an argument on purpose adjusts them. 38 of the 50 tools have a "required" list.
    EXPECT_EQ(types, (std::map<std::string, int>{
                         {"string", 71}, {"integer", 16}, {"boolean", 9}, {"array", 4}, {"number", 3}}));
    EXPECT_EQ(with_required, 38);
}

TEST(Catalogue, OffersOnlyWhatTheProgramCanDo) {
    // update_plan is offered without having been added, and it comes last. In the full list above
    // it is named last too, and must not appear twice.
    EXPECT_THAT(names_of(builtin_tool_declarations(tools_named({"read_file", "click"}))),
                ElementsAre("read_file", "click", "update_plan"));
}

TEST(Catalogue, SpeaksOfThisDesktop) {
    // Searches names, descriptions and arguments at once by writing them out as one text. The
    // quotes around powershell belong to the search: they find it as a value of its own, such as a
    // choice in an enum.
    const std::string text = write_json(
        builtin_tool_declarations(tools_named({"run_command", "job_start", "find_elements",
                                               "read_app_content", "open_app", "notify", "remember"})));
    for (const char* untrue : {"Windows", "wsl for", "WSL", "File Explorer", "C:", "(default, 5.1)",
                               "Ignored on", "\"powershell\""})
        EXPECT_EQ(text.find(untrue), std::string::npos) << untrue;
}

TEST(Catalogue, KnowsNoToolWithoutAnEffect) {
    // A record that names no effect is refused when read, and a tool without a record cannot be
    // added. Merely looking up a strange name does not throw but yields Effect::unknown.
    EXPECT_FALSE(read_json<ToolRecord>(R"({"declaration":{"name":"a","description":"","parameters":{}}})"));
    EXPECT_THROW(tools_named({"something_else"}), std::logic_error);
    EXPECT_EQ(tool_record("something_else").effect, Effect::unknown);
}

TEST(Catalogue, HasNoSecondNameThatIsTheFirstOfAnother) {
    for (const ToolRecord& tool : built_in_tools()) {
        const Json& declared = tool.declaration.parameters.at("properties");
        // Begins empty for each tool, so two tools may share a second name. Within one tool it may
        // neither equal a declared argument nor stand for two of them, or it would be unclear
        // which is meant.
        std::set<std::string> known;
        for (const auto& [argument, others] : tool.aliases) {
            EXPECT_TRUE(declared.contains(argument)) << tool.declaration.name << " " << argument;
            for (const std::string& other : others)
                EXPECT_TRUE(!declared.contains(other) && known.insert(other).second)
                    << tool.declaration.name << " " << other;
        }
    }
}

// The user's rules and the copies for undo go by these marks. Whoever adds an argument marks it, or says here
// that it names no file.
TEST(Catalogue, MarksEveryArgumentThatNamesAFile) {
    // A name in this list counts for all tools, so an argument listed here cannot be marked as a
    // path in one tool and not in another.
    const std::vector<std::string> no_files = words(R"(
        command content name_contains query url question title_contains role id name text keys target
        old_text new_text extension title message instruction context task_id ready_when job_id until
        input tasks queries urls prompt system plan done_when notes description steps markdown server)");
    for (const ToolRecord& tool : built_in_tools())
        for (const auto& [name, argument] : tool.declaration.parameters.at("properties").items()) {
            const bool has_words = argument.at("type") == "string" || argument.at("type") == "array";
            // Numbers and booleans cannot name a file, and the values of an enum are fixed.
            if (!has_words || argument.contains("enum")) continue;
            // Unequal counts mean that the name stands in one of the two lists. In neither (0 and
            // 0) it was forgotten; once in both (1 and 1) they contradict each other.
            EXPECT_NE(std::ranges::count(tool.paths, name), std::ranges::count(no_files, name))
                << tool.declaration.name << " " << name;
        }
}

TEST(Catalogue, LetsTheScreenSettleAfterEveryActionOnIt) {
    for (const ToolRecord& tool : built_in_tools())
        EXPECT_EQ(tool.settle_ms.has_value(),
                  tool.effect == Effect::desktop || tool.declaration.name == "wait")
            << tool.declaration.name;
}

} // namespace
} // namespace zizo
