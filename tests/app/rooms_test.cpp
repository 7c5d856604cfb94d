/*
 * Checks which source folders include which, first against the rooms declared in CMakeLists.txt
 * and then against a fixed order of the folders in agent. Both tests walk the sources with
 * for_each_include().
 */
#include "base/files.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <set>
#include <string>

namespace zizo {
namespace {

const fs::path project = fs::path(TEST_FILES).parent_path().parent_path();

// Calls back with each source file below the folder and each of our headers that it includes.
void for_each_include(const fs::path& folder, const auto& look) {
    // Sees only includes in quotes that name a folder; (?m) lets ^ match at the start of each
    // line.
    const RegularExpression include(R"re((?m)^#include "(\w+/[^"]+)")re");
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        const auto ending = entry.path().extension();
        if (ending != ".h" && ending != ".cpp" && ending != ".inl") continue;
        const std::string source = read_file(entry.path()).value_or("");
        for (const auto& found : include.find_all(source))
            look(fs::relative(entry.path(), project / "src"), fs::path(*found.groups[1]));
    }
}

TEST(Rooms, DeclareJustTheRoomsThatTheyInclude) {
    const std::string build = read_file(project / "CMakeLists.txt").value_or("");
    // In "room(a USES b c)" the first group is "a" and the second " b c"; without USES the second
    // is missing. Names after USES may have small letters only, as the list ends at any other
    // character.
    const auto rooms = RegularExpression(R"((?m)^room\((\w+)(?:\s+USES([a-z\s]+))?)").find_all(build);
    // Keeps the test from passing when the pattern finds nothing.
    ASSERT_GT(rooms.size(), 10u);

    std::set<std::string> below;
    for (const auto& room : rooms) {
        const std::string name(*room.groups[1]);
        std::set<std::string> declared, included;
        for (const std::string_view used : split_words(room.groups[2].value_or("")))
            declared.emplace(used);
        if (is_there(project / "src" / name))
            for_each_include(project / "src" / name, [&](const fs::path&, const fs::path& header) {
                // The first part of the path is the room. Its own headers are not counted.
                if (*header.begin() != name) included.insert(*header.begin());
            });
        EXPECT_EQ(declared, included) << name;
        // Holds the rooms declared so far, so that no two can use each other.
        // std::ranges::includes needs sorted ranges, which sets are.
        EXPECT_TRUE(std::ranges::includes(below, declared)) << name << " uses a room that stands after it";
        below.insert(name);
    }
}

TEST(Rooms, TheFoldersOfTheAgentIncludeOnlyThoseBelowThem) {
    // The files in agent/ itself lie below all of them.
    static constexpr std::array order = {"state", "safety", "mcp", "skills", "tools", "run", "live"};
    // "agent/run/x.h" gives 5, the place of "run"; a file directly in agent/ gives -1, for there
    // the second part of the path is the file itself.
    const auto height = [](const fs::path& file) -> std::ptrdiff_t {
        const fs::path folder = *std::next(file.begin());
        if (folder.has_extension()) return -1;
        EXPECT_NE(std::ranges::find(order, folder), order.end()) << folder << " has no place in the order";
        return std::ranges::find(order, folder) - order.begin();
    };
    for_each_include(project / "src" / "agent", [&](const fs::path& file, const fs::path& header) {
        if (*header.begin() != "agent") return;
        // Equal heights are fine: files of one folder may include each other.
        EXPECT_LE(height(header), height(file)) << file << " includes " << header;
    });
}

} // namespace
} // namespace zizo
