// The pages' types of the records that cross to them, held against the program's own.
#include "base/files.h"
#include "base/text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <regex>
#include <set>

namespace zizo {
namespace {

using Records = std::map<std::string, std::set<std::string>>; // the names of their fields

const fs::path project = fs::path(TEST_FILES).parent_path().parent_path();

// FIELDS(Place, x, y) names them in one go.
std::string with_single_fields(std::string text) {
    static const std::regex together(R"(\bFIELDS(?:_OR_DEFAULTS)?\(\w+,([^)]*)\))");
    for (std::smatch part; std::regex_search(text, part, together);) {
        const std::string names = part[1];
        std::string single;
        for (const std::string_view name : split(names, ","))
            single.append("field(\"").append(trim(name)).append("\") ");
        text.replace(part.position(), part.length(), single);
    }
    return text;
}

// A type begins in a line of its own, and ends in one with the same indentation.
void read_records(const fs::path& source, const std::regex& begins, const std::string& end,
                  const std::regex& field, Records& found) {
    struct Open {
        std::string name, last_line;
    };
    std::vector<Open> open;
    const std::string text = with_single_fields(read_file(source).value_or(""));
    for (const std::string_view view : split(text, "\n")) {
        const std::string line(view);
        std::smatch part;
        if (std::regex_match(line, part, begins)) {
            open.push_back({part[2], part[1].str() + end});
            found[open.back().name];
        } else if (!open.empty() && line == open.back().last_line) {
            open.pop_back();
        } else if (!open.empty()) {
            for (std::sregex_iterator next(line.begin(), line.end(), field), none; next != none; ++next)
                found[open.back().name].insert((*next)[1]);
        }
    }
}

TEST(TheRecordsOfThePages, HaveTheFieldsOfTheProgramsOwn) {
    Records pages, program;
    for (const char* file : {"records.ts", "meeting-records.ts", "own-model.ts"})
        read_records(project / "frontend/src/native" / file,
                     std::regex(R"(( *)(?:export )?interface (\w+)(?: extends \w+)? \{)"), "}",
                     std::regex(R"(^    (\w+)\??:)"), pages);
    for (const auto& file : fs::recursive_directory_iterator(project / "src"))
        if (file.path().extension() == ".h" || file.path().extension() == ".cpp")
            read_records(file.path(), std::regex(R"(( *)struct (\w+)[^;]*\{)"), "};",
                         std::regex(R"re(\bfield\("(\w+)")re"), program);

    pages["ResearchConfigView"].merge(pages.extract("ResearchChoices").mapped());
    pages["AuthChange"].insert(pages["AuthState"].begin(), pages["AuthState"].end());
    pages["Entry"] = pages.extract("MemoryEntry").mapped();
    // The program makes or keeps these without a type of its own.
    for (const char* name : {"AnswerCard", "SavedSession", "SessionSummary", "BrowserPage"})
        pages.erase(name);
    EXPECT_GT(pages.size(), 35u);
    for (const auto& [name, fields] : pages)
        EXPECT_THAT(fields, testing::ContainerEq(program[name])) << name;
}

} // namespace
} // namespace zizo
