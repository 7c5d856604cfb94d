/*
 * Checks which files a tool call is expected to touch, and how, before anything is carried out.
 * The fixture lays out a small project in a test home, found passes the call to paths_changed_by
 * and writes the result as one line of text, and that line is compared with the one in the table.
 * The fixture itself runs none of the commands. One list of cases covers the file tools, the other
 * shell lines.
 */
#include "agent/safety/changed_paths.h"
#include "base/files.h"
#include "support/test_home.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ostream>

namespace zizo {
namespace {

using How = ChangedPath::How;

// Of each path in the project, what becomes of it: "a.txt changed, old/ deleted". Those that a pattern or a
// search has found stand behind a "~".
struct Change {
    std::string tool;
    Json arguments;
    std::string paths;
    // Makes a failing case show its arguments, which tell more than the bytes of the struct.
    friend void PrintTo(const Change& change, std::ostream* out) { *out << write_json(change.arguments); }
};
// Carries no folder: found adds the project as cwd, so relative names in the command are looked up
// there.
Change line(std::string command, std::string paths) {
    return {"run_command", {{"command", std::move(command)}}, std::move(paths)};
}

class ChangedPaths : public testing::TestWithParam<Change> {
protected:
    void SetUp() override {
        // in and out both hold an a.txt, so a move or copy between them meets an existing file.
        // The name with a space shows whether quoting is respected, and minutes.docx is there for
        // the tool that adds the ending itself.
        for (const char* name :
             {"a.txt", "b.txt", "note.md", "minutes.docx", "in/a.txt", "in/c d.txt", "out/a.txt"})
            ASSERT_TRUE(replace_file(project / name, "text"));
    }

    std::string found(const Change& change) const {
        // Indexed with the value of How, so the words must stand in the order of the enumerators.
        static constexpr const char* names[] = {"perhaps",   "created", "changed",
                                                "rewritten", "moved",   "deleted"};
        std::string all;
        ToolCall call{change.tool, change.arguments};
        call.args["cwd"] = project.string();
        // The expected texts list the paths sorted, not in the order in which the command reaches
        // them: "mv in/a.txt c.txt && rm -r in" gives c.txt, in, in/a.txt.
        for (const ChangedPath& changed : paths_changed_by(call))
            all += (all.empty() ? "" : ", ") + std::string(changed.is_named ? "" : "~") +
                   changed.path.lexically_relative(project).string() + " " + names[int(changed.how)];
        return all;
    }

    TestHome home;
    // Lies in the test home, so that "~/project/a.txt" in a call and a relative "a.txt" mean the
    // same file. It is declared after home because it is built from it.
    const fs::path project = home / "project";
};

TEST_P(ChangedPaths, AreReadFromTheCall) { EXPECT_EQ(found(GetParam()), GetParam().paths); }

// The state of the disk decides as much as the tool: write_file rewrites a.txt but creates new,
// and with append it merely changes the file. create_document is given "minutes" and has to find
// minutes.docx. A tool that just reads yields an empty text.
INSTANTIATE_TEST_SUITE_P(
    Tools, ChangedPaths,
    testing::Values(
        Change{"write_file", {{"path", "~/project/a.txt"}, {"content", "x"}}, "a.txt rewritten"},
        Change{"write_file", {{"path", "~/project/new"}, {"content", "x"}}, "new created"},
        Change{
            "write_file", {{"path", "~/project/a.txt"}, {"content", "x"}, {"append", true}}, "a.txt changed"},
        Change{"edit_file", {{"path", "~/project/a.txt"}, {"old_text", "x"}}, "a.txt changed"},
        Change{"delete_file", {{"path", "~/project/a.txt"}}, "a.txt deleted"},
        Change{"download_file", {{"path", "~/project/a.txt"}, {"url", "http://a.b"}}, "a.txt changed"},
        Change{
            "create_document", {{"path", "~/project/minutes"}, {"markdown", "x"}}, "minutes.docx rewritten"},
        Change{"read_file", {{"path", "~/project/a.txt"}}, ""}));

// What a line does depends on its details. Putting $(cat a.txt) back into a.txt keeps the old
// text, so the file is changed; with head -n 1 the rest is lost, so it is rewritten. "rm in"
// yields nothing because in is a folder, and an unknown variable yields nothing either. Steps
// build on each other: after "mv a.txt new; rm new" the content is gone, so a.txt is deleted, not
// moved. But in/a.txt, moved out before "rm -r in", stays moved. "perhaps" marks files whose fate
// the line leaves open.
INSTANTIATE_TEST_SUITE_P(
    Commands, ChangedPaths,
    testing::Values(line("cat a.txt | head", ""), line("cat > a.txt <<'E'\nx\nE", "a.txt rewritten"),
                    line("echo x > a.txt", "a.txt rewritten"), line("echo x >> a.txt", "a.txt changed"),
                    line("printf '%s\\n' New \"$(cat a.txt)\" > a.txt", "a.txt changed"),
                    line("echo \"New: $(head -n 1 a.txt)\" > a.txt", "a.txt rewritten"),
                    line("tee a.txt <<< x", "a.txt rewritten"), line("date | tee -a a.txt", "a.txt changed"),
                    line("sort b.txt > a.txt", "a.txt changed, b.txt perhaps"),
                    line("sed -i s/a/b/ a.txt", "a.txt changed"),
                    line("dd if=/dev/zero of=a.txt", "a.txt perhaps"), line("rm a.txt", "a.txt deleted"),
                    line("rm -r in", "in deleted"), line("rm in", ""),
                    line("cd in && rm *.txt", "~in/a.txt deleted, ~in/c d.txt deleted"),
                    line("zip -rm all.zip in", "in deleted"), line("zip -r all.zip in", "in perhaps"),
                    line("tar czf all.tgz --remove-files in a.txt", "a.txt deleted, in deleted"),
                    line("7z a -sdel all.7z in", "in deleted"), line("rm 'in/c d.txt'", "in/c d.txt deleted"),
                    line("find in -name 'c*' -delete", "~in/c d.txt deleted"),
                    line("find . -name '*.md' | xargs rm", "~note.md deleted"),
                    line("find in -name 'c*' | while read -r f; do rm \"$f\"; done", "~in/c d.txt deleted"),
                    line("for f in a.txt b.txt none; do rm $f; done", "a.txt deleted, b.txt deleted"),
                    line("for f in *.txt; do rm \"$f\"; done", "~a.txt deleted, ~b.txt deleted"),
                    line("rm -rf $SOMETHING", ""), line("d=$(mktemp -d); rm -rf $d", ""),
                    line("mv a.txt b.txt", "a.txt moved, b.txt changed"),
                    line("mv a.txt new.txt", "a.txt moved, new.txt created"),
                    line("mv a.txt out/", "a.txt moved, out/a.txt changed"),
                    line("mv -n a.txt b.txt", "a.txt moved"),
                    line("mv -t out a.txt", "a.txt moved, out/a.txt changed"),
                    line("mv a.txt \"b$(date).txt\"", "a.txt moved, ~b.txt changed"),
                    line("mkdir new; mv *.txt new; rm -r new", "~a.txt deleted, ~b.txt deleted, new created"),
                    line("mv a.txt new; rm new", "~a.txt deleted, new created"),
                    line("mv a.txt out; rm out/b.txt", "a.txt moved, out/a.txt changed"),
                    line("mv in/a.txt c.txt && rm -r in", "c.txt created, in deleted, in/a.txt moved"),
                    line("cp a.txt b.txt", "b.txt changed"), line("cp -r in/. out", "~out/a.txt changed"),
                    line("python3 -c 'open(\"a.txt\", \"w\").write(1)'", "a.txt perhaps"),
                    line("echo 'rm -r in; mv a.txt new; date > note.md' > s; sh s",
                         "a.txt moved, in deleted, new created, note.md changed, s created")));

} // namespace
} // namespace zizo
