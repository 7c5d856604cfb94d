#include "agent/tools/files/files.h"
#include "base/files.h"
#include "support/test_home.h"
#include "support/tool_calls.h"
#include "workspace/files/file_changes.h"

#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <csignal>
#include <sched.h>

namespace zizo {
namespace {

using namespace std::string_literals;

constexpr uid_t ann = 65534, bob = 1234;
constexpr char access_list[] = "system.posix_acl_access", note[] = "user.note";
// The owner reads and writes, Bob reads, and nobody else.
const std::string for_bob_too = "\2\0\0\0"
                                "\1\0\6\0\xFF\xFF\xFF\xFF"
                                "\2\0\4\0\xD2\4\0\0"
                                "\4\0\0\0\xFF\xFF\xFF\xFF"
                                "\x10\0\4\0\xFF\xFF\xFF\xFF"
                                "\x20\0\0\0\xFF\xFF\xFF\xFF"s;

std::string attribute(const fs::path& file, const char* name) {
    std::string value(200, '\0');
    value.resize(std::max<ssize_t>(::getxattr(file.c_str(), name, value.data(), value.size()), 0));
    return value;
}

void give(const fs::path& file, uid_t user) { EXPECT_EQ(::lchown(file.c_str(), user, user), 0); }

// What a file is, but for its content.
struct Belongings {
    uid_t owner;
    gid_t group;
    mode_t mode;
    nlink_t names;
    std::string access, note;
    bool operator==(const Belongings&) const = default;
};

Belongings belongings(const fs::path& file) {
    struct stat found{};
    ::stat(file.c_str(), &found);
    return {found.st_uid,         found.st_gid, found.st_mode, found.st_nlink, attribute(file, access_list),
            attribute(file, note)};
}

void PrintTo(const Belongings& of, std::ostream* out) {
    *out << of.owner << ":" << of.group << " " << std::oct << of.mode << std::dec << " " << of.names
         << " names " << testing::PrintToString(of.access) << " " << of.note;
}

struct Writer : ToolCalls {
    Writer() { add_file_tools(tools); }
    bool works(const std::string& tool, Json arguments) { return !call(tool, std::move(arguments)).failed(); }
};

struct Way {
    const char* name;
    bool (*write)(const fs::path& file); // turns ["old"] into ["new"]
    bool is_private = false;
};
const Way ways[] = {
    {"write_file",
     [](const fs::path& file) {
         return Writer().works("write_file", {{"path", file}, {"content", "[\"new\"]"}});
     }},
    {"edit_file",
     [](const fs::path& file) {
         return Writer().works("edit_file", {{"path", file}, {"old_text", "old"}, {"new_text", "new"}});
     }},
    {"the dock", [](const fs::path& file) { return fs_write_text_file(file, "[\"new\"]").has_value(); }},
    {"a state file",
     [](const fs::path& file) {
         return StateFile<std::vector<std::string>>(file)
             .change([](std::vector<std::string>& all) { all.front() = "new"; })
             .has_value();
     },
     true},
};

void no_room() {
    std::signal(SIGXFSZ, SIG_IGN);
    const rlimit nothing{4, 4};
    ::setrlimit(RLIMIT_FSIZE, &nothing);
}

struct Case {
    const char* name;
    void (*prepare)(const fs::path& folder, const fs::path& file);
    void (*before_writing)(const fs::path& folder, const fs::path& file) = [](const auto&, const auto&) {};
    bool is_saved = true;
};
const Case cases[] = {
    {"mode", [](const auto&, const auto& file) { ::chmod(file.c_str(), 0751); }},
    {"access list",
     [](const auto&, const auto& file) {
         ::setxattr(file.c_str(), access_list, for_bob_too.data(), for_bob_too.size(), 0);
     }},
    {"access list of the folder",
     [](const auto& folder, const auto&) {
         ::setxattr(folder.c_str(), "system.posix_acl_default", for_bob_too.data(), for_bob_too.size(), 0);
     }},
    {"another program's attribute",
     [](const auto&, const auto& file) { ::setxattr(file.c_str(), note, "red", 3, 0); }},
    {"another name",
     [](const auto& folder, const auto& file) { fs::create_hard_link(file, folder / "other"); }},
    {"symbolic link",
     [](const auto& folder, const auto& file) {
         fs::rename(file, folder / "real");
         fs::create_symlink("real", file);
     }},
    {"another user's file",
     [](const auto&, const auto& file) {
         ::chmod(file.c_str(), 0666);
         give(file, bob);
     }},
    {"closed folder", [](const auto& folder, const auto&) { ::chmod(folder.c_str(), 0555); }},
    {"mounted file", [](const auto& folder, const auto& file) { fs::copy_file(file, folder / "mounted"); },
     [](const auto& folder, const auto& file) {
         ::unshare(CLONE_NEWNS);
         ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr);
         ::mount((folder / "mounted").c_str(), file.c_str(), nullptr, MS_BIND, nullptr);
     }},
    {"full disk", [](const auto&, const auto&) {}, [](const auto&, const auto&) { no_room(); }, false},
    {"full disk and another name",
     [](const auto& folder, const auto& file) { fs::create_hard_link(file, folder / "other"); },
     [](const auto&, const auto&) { no_room(); }, false},
};

TEST(AReplacedFile, StaysAllThatItWasButForItsContent) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can prepare other users' files";
    for (const Way& way : ways) {
        for (const Case& one : cases) {
            SCOPED_TRACE(way.name + ": "s + one.name);
            TestHome home;
            home.set("XDG_CONFIG_HOME", (home / "config").c_str());
            const fs::path folder = home / "folder", file = folder / "file";
            ASSERT_TRUE(replace_file(file, "[\"old\"]"));
            one.prepare(folder, file);
            for (const auto& entry : fs::recursive_directory_iterator(home.path().parent_path()))
                if (entry.path() != file || belongings(file).owner == 0) give(entry, ann);
            give(home.path().parent_path(), ann);
            const fs::path mounted = folder / "mounted", real = is_there(mounted) ? mounted : file;
            const Belongings before = belongings(real);

            const auto write = [&] {
                one.before_writing(folder, file);
                if (::setgid(ann) != 0 || ::setuid(ann) != 0) ::_exit(2);
                ::_exit(way.write(file) == one.is_saved ? 0 : 1);
            };
            EXPECT_EXIT(write(), testing::ExitedWithCode(0), "");

            const std::string content = read_file(real).value_or("(none)");
            EXPECT_THAT(content, testing::HasSubstr(one.is_saved ? "new" : "old"));
            Belongings after = before;
            if (way.is_private && one.is_saved && before.owner == ann) {
                after.mode = S_IFREG | 0600;
                after.access = "";
            }
            EXPECT_EQ(belongings(real), after);
            for (const auto& entry : fs::recursive_directory_iterator(home.path()))
                EXPECT_FALSE(entry.path().filename().string().starts_with(".zizo-")) << entry.path();
        }
    }
}

} // namespace
} // namespace zizo
