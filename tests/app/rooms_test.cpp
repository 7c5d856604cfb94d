#include "base/files.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace zizo {
namespace {

const fs::path project = fs::path(TEST_FILES).parent_path().parent_path();

std::vector<std::string> rooms_from_the_ground_up() {
    std::vector<std::string> rooms;
    const std::string build = read_file(project / "CMakeLists.txt").value_or("");
    for (const auto& room : RegularExpression(R"((?m)^room\((\w+))").find_all(build))
        rooms.emplace_back(*room.groups[1]);
    rooms.insert(rooms.end(), {"shell", "app"});
    return rooms;
}

TEST(Rooms, IncludeOnlyTheRoomsBelowThem) {
    const auto rooms = rooms_from_the_ground_up();
    ASSERT_GT(rooms.size(), 10u);
    const auto height = [&](std::string_view room) { return std::ranges::find(rooms, room) - rooms.begin(); };
    const RegularExpression include(R"re((?m)^#include "(\w+)/[^"]+")re");

    for (const auto& entry : fs::recursive_directory_iterator(project / "src")) {
        const auto ending = entry.path().extension();
        if (ending != ".h" && ending != ".cpp" && ending != ".inl") continue;
        const std::string room = *fs::relative(entry.path(), project / "src").begin();
        const std::string source = read_file(entry.path()).value_or("");
        for (const auto& found : include.find_all(source))
            EXPECT_LE(height(*found.groups[1]), height(room))
                << entry.path() << " includes " << *found.groups[0];
    }
}

} // namespace
} // namespace zizo
