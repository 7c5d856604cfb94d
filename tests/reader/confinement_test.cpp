#include "base/files.h"
#include "reader/confinement.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/socket.h>

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

namespace zizo {
namespace {

// What a document might try that has taken over its reader.
[[noreturn]] void try_everything(const fs::path& file) {
    confine_this_process();
    const auto tell = [](bool worked, const char* what) {
        if (worked) std::fputs(what, stderr);
    };
    tell(read_file(file) == "text", "read ");
    tell(::open(file.c_str(), O_WRONLY) >= 0, "write ");
    tell(::open(file.c_str(), O_RDONLY | O_TRUNC) >= 0, "empty ");
    tell(::open((file.string() + "2").c_str(), O_RDONLY | O_CREAT, 0600) >= 0, "create ");
    tell(::unlink(file.c_str()) == 0, "delete ");
    tell(::socket(AF_INET, SOCK_STREAM, 0) >= 0 || ::socket(AF_UNIX, SOCK_STREAM, 0) >= 0, "connect ");
    tell(::kill(::getppid(), 0) == 0, "signal ");
    tell(::mmap(nullptr, 1 << 30, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) != MAP_FAILED, "grow ");
    tell(::fork() >= 0, "multiply ");
    ::execl("/bin/false", "false", nullptr);
    std::_Exit(0);
}

TEST(TheReader, CanReadFilesAndNothingElse) {
    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "a", "text"));
    EXPECT_EXIT(try_everything(folder / "a"), testing::ExitedWithCode(0), "^read $");
}

} // namespace
} // namespace zizo
