/*
 * Tries the reader's confinement in death tests, because a seccomp filter stays on a process until
 * it ends and would bind the later tests. One child confines itself and attempts what a reader has
 * no need of; the other first makes seccomp unavailable and then has a document read. Exit code
 * and stderr carry the results back.
 */
#include "base/files.h"
#include "base/sanitizers.h"
#include "base/zip_archive.h"
#include "reader/confinement.h"
#include "support/test_folder.h"
#include "workspace/documents/documents.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/socket.h>

#include <fcntl.h>
#include <seccomp.h>
#include <signal.h>
#include <unistd.h>

namespace zizo {
namespace {

// What a document might try that has taken over its reader.
[[noreturn]] void try_everything(const fs::path& file) {
    if (!confine_this_process()) std::_Exit(1);
    const auto tell = [](bool worked, const char* what) {
        // Each attempt that works leaves its word, so "^read $" demands that reading succeeds and
        // the other attempts fail.
        if (worked) std::fputs(what, stderr);
    };
    tell(read_file(file) == "text", "read ");
    tell(::open(file.c_str(), O_WRONLY) >= 0, "write ");
    tell(::open(file.c_str(), O_RDONLY | O_TRUNC) >= 0, "empty ");
    tell(::open((file.string() + "2").c_str(), O_RDONLY | O_CREAT, 0600) >= 0, "create ");
    tell(::unlink(file.c_str()) == 0, "delete ");
    tell(::socket(AF_INET, SOCK_STREAM, 0) >= 0 || ::socket(AF_UNIX, SOCK_STREAM, 0) >= 0, "connect ");
    // Signal 0 delivers nothing; it only asks whether the parent could be signalled.
    tell(::kill(::getppid(), 0) == 0, "signal ");
    if (!under_a_sanitizer)
        tell(::mmap(nullptr, 1 << 30, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) != MAP_FAILED, "grow ");
    tell(::fork() >= 0, "multiply ");
    ::execl("/bin/false", "false", nullptr);
    // Reached only when execl fails too: /bin/false would have replaced this process and ended
    // with a code other than 0.
    std::_Exit(0);
}

TEST(TheReader, CanReadFilesAndNothingElse) {
    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "a", "text"));
    EXPECT_EXIT(try_everything(folder / "a"), testing::ExitedWithCode(0), "^read $");
}

[[noreturn]] void read_on_a_kernel_without_seccomp(const fs::path& file) {
    const scmp_filter_ctx kernel = seccomp_init(SCMP_ACT_ALLOW);
    // Both ways to set a filter fail from here on, while other calls pass. Filters survive fork
    // and exec, so the reader started below meets this one too.
    seccomp_rule_add(kernel, SCMP_ACT_ERRNO(ENOSYS), SCMP_SYS(seccomp), 0);
    seccomp_rule_add(kernel, SCMP_ACT_ERRNO(EINVAL), SCMP_SYS(prctl), 1,
                     SCMP_A0(SCMP_CMP_EQ, PR_SET_SECCOMP));
    seccomp_load(kernel);
    std::_Exit(extract_document_text(file, {}).value_or("").contains("text") ? 0 : 1);
}

TEST(TheReader, SaysSoWhenItCannotConfineItself) {
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // it starts a program, and that takes threads
    const TestFolder folder;
    const ZipContent document{"word/document.xml", "<w:p><w:r><w:t>text</w:t></w:r></w:p>"};
    ASSERT_TRUE(create_file(folder / "a.docx", write_zip({&document, 1}).value()));
    EXPECT_EXIT(read_on_a_kernel_without_seccomp(folder / "a.docx"), testing::ExitedWithCode(0),
                "zizo-reader cannot confine itself: seccomp");
}

} // namespace
} // namespace zizo
