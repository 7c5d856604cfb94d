/*
 * Makes real git repositories with shell commands and checks what the program reports about them:
 * status, diffs, both versions of a file, and what a new folder would add. The fixture asks from a
 * folder below the top, so paths have to be resolved against the top and not the folder asked
 * from. Paths from the status list go back into the other calls just as they were listed, quotes
 * and rename arrows included. The last test checks that looking at a repository starts none of the
 * programs its settings name.
 */
#include "base/files.h"
#include "base/json.h"
#include "base/process.h"
#include "support/test_folder.h"
#include "workspace/files/file_changes.h"
#include "workspace/git/changes.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

struct ARepository : testing::Test {
    TestFolder folder;
    // The repository lies one level down, so that folder itself can serve as a place outside it.
    const fs::path top = folder / "top";

    ARepository() {
        fs::create_directories(top / "below");
        sh("git init -q");
    }
    // Runs a line at the top of the repository and stops at the first command that fails. The
    // shell function gives git a name and address, so commits do not depend on the user's
    // settings. Without "command" it would call itself.
    void sh(const std::string& line) {
        const auto finished = run_process(
            {{"sh", "-ec",
              "git() { command git -c user.name=Ann -c user.email=a@example.org \"$@\"; }; " + line},
             top});
        ASSERT_TRUE(finished && finished->succeeded()) << line << finished->error.text();
    }
    void write(std::string_view name, std::string_view content) {
        ASSERT_TRUE(replace_file(top / name, content));
    }
    void commit() { sh("git add -A; git commit -qm all"); }

    // All as seen from a folder below the top.
    std::vector<std::string> status() {
        std::vector<std::string> lines;
        const auto entries = git_status(top / "below", {}).value();
        for (const GitStatusEntry& entry : entries)
            lines.push_back(
                fmt::format("{} {} +{} -{}", entry.status, entry.path, entry.additions, entry.deletions));
        return lines;
    }
    std::string diff(const std::string& file) { return git_diff_file(top / "below", file, {}).value(); }
    Result<GitFileVersions> versions(const std::string& file) {
        return git_file_versions(top / "below", file, {});
    }
};

TEST_F(ARepository, ShowsTheChangesOfFilesWithAnyName) {
    // The name on disk and the name as git lists it. Blanks, quotes, tabs, backslashes and bytes
    // beyond ASCII bring quotes with them: é is C3 A9, in octal \303\251. The pairs stand in git's
    // byte order, so the expected list needs no sorting.
    const std::pair<std::string, std::string> names[] = {
        {"-x", "-x"},          {"[id].ts", "[id].ts"},      {"a -> b", R"("a -> b")"},
        {"i.ts", "i.ts"},      {"my file", R"("my file")"}, {"q\"\t\\", R"("q\"\t\\")"},
        {"é", R"("\303\251")"}};
    for (const auto& [name, listed] : names)
        write(name, "old\n");
    commit();
    // These settings would change the quoting of é, the file names in a diff and its colours. The
    // answers must come out as if they were not set.
    sh("git config core.quotePath false; git config diff.noprefix true; git config color.ui always");
    std::vector<std::string> expected;
    for (const auto& [name, listed] : names) {
        write(name, "new " + name + "\nmore\n");
        // One old line gives way to two new ones.
        expected.push_back("M " + listed + " +2 -1");
    }
    EXPECT_EQ(status(), expected);
    for (const auto& [name, listed] : names) {
        EXPECT_THAT(diff(listed), HasSubstr("-old\n+new " + name + "\n"));
        const GitFileVersions both = versions(listed).value();
        EXPECT_EQ(both.head, "old\n");
        EXPECT_EQ(both.working, "new " + name + "\nmore\n");
        EXPECT_EQ(both.path, top / name);
    }
    // Read as a pattern, [id].ts would match i.ts. The name must be taken literally.
    EXPECT_THAT(diff("[id].ts"), Not(HasSubstr("new i.ts")));
}

TEST_F(ARepository, ShowsWhatIsNewRenamedDeletedOrBinary) {
    write("before", "1\n2\n3\n4\n5\n");
    write("gone", "bye\n");
    // The zero byte is the 8000th, the last that git looks at when it tells binary files from
    // text.
    write("picture", std::string(7999, 'x') + '\0');
    write("same", "same\n");
    EXPECT_THAT(status(),
                ElementsAre("?? before +0 -0", "?? gone +0 -0", "?? picture +0 -0", "?? same +0 -0"));
    commit();
    // The rename is staged and the sixth line is not, hence RM below. The new time on same makes
    // git compare its content, which is unchanged, so it must not be listed.
    sh("git mv before 'after all'; echo 6 >> 'after all'; rm gone; echo >> picture; echo hi > new; touch -d "
       "2001-01-01 same");
    const std::string renamed = R"(before -> "after all")";
    EXPECT_THAT(status(),
                ElementsAre("RM " + renamed + " +0 -0", "D gone +0 -1", "M picture +0 -0", "?? new +0 -0"));

    // Compared with its old name, the file has gained one line. Taken as a new file it would show
    // +5 as well.
    EXPECT_THAT(diff(renamed), AllOf(HasSubstr("+6\n"), Not(HasSubstr("+5\n"))));
    EXPECT_THAT(diff("new"), HasSubstr("+hi\n"));
    // A file without changes is shown whole, as if added, and a missing one gives an empty diff.
    EXPECT_THAT(diff("same"), HasSubstr("+same\n"));
    EXPECT_EQ(diff("missing"), "");
    // The old version is read under the old name, while the path returned is the new one.
    EXPECT_EQ(versions(renamed)->head, "1\n2\n3\n4\n5\n");
    EXPECT_EQ(versions(renamed)->path, top / "after all");
    EXPECT_EQ(versions("new")->head, std::nullopt);
    EXPECT_EQ(versions("gone")->working, std::nullopt);
    // A binary file comes without either version and with the flag set, so the page has no bytes
    // to show as text.
    EXPECT_EQ(
        write_record(*versions("picture")),
        fmt::format(R"({{"head":null,"working":null,"path":"{}/picture","binary":true}})", top.string()));
}

TEST_F(ARepository, TellsWhatItWouldAddOfANewFolder) {
    sh("mkdir -p app/src app/build app/empty; cd app; echo build > .gitignore; echo .env >> .gitignore;"
       "touch .env build/out src/a src/b é.txt");
    // Ignored files and the empty folder add nothing, and src/ stands for its two files. Names are
    // relative to the folder asked about and not quoted.
    EXPECT_THAT(git_new_entries(top / "app", {}).value(), ElementsAre(".gitignore", "src/", "é.txt"));
    EXPECT_THAT(git_new_entries(top / "app/src", {}).value(), ElementsAre("a", "b"));
}

TEST_F(ARepository, KeepsOneByteOrderMarkThroughComparingAndSaving) {
    write("a", "\uFEFFone\r\n");
    commit();
    const GitFileVersions both = versions("a").value();
    // The version comes without its mark and with \n for \r\n. Saving puts back the mark that the
    // file on disk has, so it is there once, not twice or not at all.
    EXPECT_EQ(both.head, "one\n");
    ASSERT_TRUE(fs_write_text_file(both.path, *both.working));
    EXPECT_EQ(read_file(top / "a").value(), "\uFEFFone\n");
}

TEST_F(ARepository, ShowsChangesInTheLettersOfTheirFile) {
    // ü, ß and ö are the single bytes FC, DF and F6. The literal is split because \xDF would
    // otherwise swallow the e.
    write("old", "Gr\xFC\xDF"
                 "e aus K\xF6ln\n");
    commit();
    write("old", "Gr\xFC\xDF"
                 "e aus K\xF6ln\nviele T\xF6ne\n");
    EXPECT_THAT(diff("old"), HasSubstr(" Grüße aus Köln\n+viele Töne\n"));
    write("old", "Grüße aus Köln\n"); // it has become UTF-8
    // The two lines read the same but differ in their bytes. Both sides are decoded separately, so
    // neither is garbled.
    EXPECT_THAT(diff("old"), HasSubstr("-Grüße aus Köln\n+Grüße aus Köln\n"));
    write("new", "sch\xF6ne T\xF6ne\n");
    EXPECT_THAT(diff("new"), HasSubstr("+schöne Töne\n"));
}

TEST_F(ARepository, IsCalledAsItsUserCallsIt) {
    write("below/a", "one\n");
    commit();
    fs::create_symlink(top, folder / "link");
    // This link leads into the middle of the repository. The top cannot be reached along it, so
    // the last check expects the real path.
    fs::create_symlink(top / "below", folder / "inside");
    const auto path_from = [&](const fs::path& from) {
        // The file is named from the top, even when the call starts in below.
        return git_file_versions(from.string(), "below/a", {})->path;
    };
    EXPECT_EQ(path_from(folder / "link"), folder / "link/below/a");
    EXPECT_EQ(path_from(folder / "link/below"), folder / "link/below/a");
    EXPECT_EQ(path_from(folder / "inside"), top / "below/a");
}

TEST_F(ARepository, SaysWhyItCannotAnswer) {
    // Exactly 5 MB may still be compared. The newline that echo appends makes it one byte too
    // many.
    write("large", std::string(5 * 1024 * 1024, 'x'));
    EXPECT_TRUE(versions("large"));
    sh("echo >> large");
    EXPECT_EQ(versions("large").error().sentence, "This file is too large to compare here (over 5 MB).");
    EXPECT_THAT(git_status(folder.path(), {}).error().sentence, HasSubstr("not a git repository"));
    EXPECT_EQ(git_status(folder / "none", {}).error().sentence,
              "Failed to run git: No such file or directory");
}

TEST_F(ARepository, RunsNothingThatItNamesWhenItIsLookedAt) {
    const std::string trap = folder / "trap";
    // Notes its name and arguments in a log when run, and passes its input on, so as a filter it
    // would go unnoticed but for the log.
    ASSERT_TRUE(create_file(trap, "#!/bin/sh\necho \"$0 $*\" >> " + trap + ".log\ncat\n"));
    fs::permissions(trap, fs::perms::owner_all);
    // Three files for three occasions to run something: a changed one, one with only a new time,
    // and one whose stored content goes missing. The inner repository brings a filter of its own.
    sh("echo one > a.txt; echo same > b.txt; echo lost > c.txt; echo '*.txt filter=evil diff=evil' > "
       ".gitattributes;"
       "git init -q inner; cd inner; echo one > a.txt; echo '*.txt filter=inner' > .gitattributes;"
       "git add -A; git commit -qm all");
    commit();
    // The sed command turns an id into the path of its object, ab12 into ab/12. With that object
    // removed and the repository declared a partial clone, git would try to fetch it from the
    // remote through ssh.
    sh("echo two | tee a.txt c.txt inner/a.txt; touch -d 2001-01-01 b.txt;"
       "rm -f .git/objects/$(git rev-parse HEAD:c.txt | sed 's,..,&/,');"
       "git config core.repositoryFormatVersion 1; git config extensions.partialClone origin;"
       "git config remote.origin.url example.invalid:x; git config protocol.allow always");
    // Set after the last commit, because committing would itself run the hook and the filters.
    sh(fmt::format(
        "mkdir -p .git/hooks; cp {0} .git/hooks/post-index-change; git -C inner config filter.inner.clean "
        "{0};"
        "for name in core.fsmonitor core.sshCommand diff.external diff.evil.command diff.evil.textconv"
        " filter.evil.clean filter.evil.smudge; do git config $name {0}; done",
        trap));

    EXPECT_EQ(status().size(), 2u);
    for (const char* file : {"b.txt", "c.txt", "inner"}) {
        diff(file);
        EXPECT_TRUE(versions(file));
    }
    // The filters and diff programs are passed over, but the plain diff must still come out.
    EXPECT_THAT(diff("a.txt"), HasSubstr("-one\n+two\n"));
    // The log does not exist unless the trap was run, directly or as the hook's copy.
    EXPECT_EQ(read_file(trap + ".log").value_or("nothing"), "nothing");
}

} // namespace
} // namespace zizo
