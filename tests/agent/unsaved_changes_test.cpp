#include "agent/run/calls/open_editors.h"
#include "base/files.h"
#include "support/test_home.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

TEST(ADocumentThatIsOpen, MayHaveChangesThatTheCallDoesNotSee) {
    const TestHome home;
    for (const char* file : {"My sums.ods", ".~lock.My sums.ods#", "other.ods"})
        ASSERT_TRUE(create_file(home / file));
    const std::string sums = home / "My sums.ods", other = home / "other.ods";
    const ToolCall calls[] = {
        {"read_file", {{"path", "~/My sums.ods"}}},
        {"run_command", {{"command", "soffice --headless --convert-to pdf '" + sums + "'"}}},
        {"run_command", {{"command", "cp My\\ sums.ods /tmp/"}, {"cwd", home.path()}}},
    };
    for (const ToolCall& call : calls)
        EXPECT_THAT(note_of_unsaved_changes(call).value_or(""), testing::HasSubstr(sums)) << call.subject();
    EXPECT_EQ(note_of_unsaved_changes({"read_file", {{"path", other}}}), std::nullopt);
}

} // namespace
} // namespace zizo
