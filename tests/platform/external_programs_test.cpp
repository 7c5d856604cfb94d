/*
 * Opens files, links to them and file addresses with open_without_running, in a temporary home
 * where small shell scripts take the place of the programs. Each script logs how it was called,
 * and each case compares that log with the one line it expects, or with nothing where opening must
 * be refused. Some of the files would create the file "ran" if they were executed, so at the end
 * its absence is checked as well. All of this happens in a child process, whose exit code is the
 * result.
 */
#include "base/files.h"
#include "platform/external_programs.h"
#include "support/eventually.h"
#include "support/test_home.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <iostream>

namespace zizo {
namespace {

// Opens files of every kind with a desktop of its own, and tells what has become of them.
bool opens_all_and_runs_none() {
    TestHome home;
    const std::string log = home / "log";
    // Writes an executable script that appends a line to the log, and returns its path. The one
    // made by recorder("editor", "text"), when called with /h/backup.sh, logs "text /h/backup.sh".
    const auto recorder = [&](const char* name, const std::string& is_called) {
        const fs::path program = home / name;
        (void)create_file(program, fmt::format("#!/bin/sh\necho \"{} $1\" >>'{}'\n", is_called, log));
        fs::permissions(program, fs::perms(0755));
        return program.string();
    };
    const std::string editor = recorder("editor", "text"), data = home / "data";
    recorder("xdg-open", "program for");
    // The home comes first, so that the xdg-open made here is found before the system's; the other
    // two folders keep the shell and its commands within reach.
    home.set("PATH", (home.path().string() + ":/usr/bin:/bin").c_str());
    home.set("XDG_DATA_HOME", data.c_str());
    (void)create_file(data + "/applications/editor.desktop",
                      fmt::format("[Desktop Entry]\nType=Application\nName=Editor\nExec={} %f\n"
                                  "MimeType=text/plain;\n",
                                  editor));
    (void)create_file(home / ".config/mimeapps.list", "[Default Applications]\ntext/plain=editor.desktop\n");

    struct Case {
        std::string name, content, opened_as; // empty: refused
    };
    const std::string ran = fmt::format("touch '{}'", (home / "ran").string());
    const Case cases[] = {
        {"letter.odt", "Dear Ann", "program for"},
        {"page.html", "<script>1</script>", "program for"},
        {"data.json", "{}", "program for"},
        {"notes.txt", "#!/bin/sh\n" + ran, "program for"},
        {"invoice\u202Efdp.desktop", "[Desktop Entry]\nType=Application\nExec=" + ran, "text"},
        {"backup.sh", ran, "text"},
        {"backup", "#!/bin/bash\n" + ran, "text"},
        {"table.py", "print()", "text"},
        {"true", read_file("/bin/true").value_or(""), ""},
        {"setup.exe", "MZ", ""},
        {"game.jar", "PK\3\4", ""},
    };
    bool all_are_right = true;
    for (const auto& [name, content, opened_as] : cases) {
        // Each file is opened by its own name and through a link that ends in .pdf. The log has to
        // name the file both times, so the link's harmless ending must not decide what happens to
        // a script behind it.
        const fs::path file = home / name, link = home / "report.pdf";
        (void)create_file(file, content);
        // Even the letter is executable, so a missing permission is never the reason why something
        // did not run.
        fs::permissions(file, fs::perms(0755));
        fs::remove(link);
        fs::create_symlink(file, link);
        for (const fs::path& opened : {file, link}) {
            fs::remove(log);
            const bool is_opened = open_without_running(opened).has_value();
            const std::string expected =
                opened_as.empty() ? "" : fmt::format("{} {}\n", opened_as, file.string());
            // The opened program writes its line in its own time, perhaps after the call has
            // returned. The line break at the end shows that the line is complete.
            if (is_opened) eventually([&] { return read_file(log).value_or("").ends_with("\n"); });
            if (is_opened == !opened_as.empty() && read_file(log).value_or("") == expected) continue;
            all_are_right = false;
            std::cerr << opened << " was opened: " << is_opened << " " << read_file(log).value_or("\n");
        }
    }
    // As an address, a page keeps the place in it; and what stands in the menu starts, whoever opens it.
    const std::string page = "file://" + (home / "page.html").string() + "#prices",
                      entry = "file://" + (home / "invoice\u202Efdp.desktop").string(),
                      menu = data + "/applications/game.desktop";
    (void)create_file(menu, "[Desktop Entry]\nType=Application\nName=Game\nExec=" + recorder("game", "game"));
    const std::pair<std::string, std::string> addresses[] = {
        {page, "program for " + page}, {entry, "text " + entry.substr(7)}, {menu, "game "}};
    for (const auto& [address, expected] : addresses) {
        fs::remove(log);
        if (open_without_running(address) &&
            eventually([&] { return read_file(log).value_or("") == expected + "\n"; }))
            continue;
        all_are_right = false;
        std::cerr << address << " was opened: " << read_file(log).value_or("\n");
    }
    return all_are_right && !is_there(home / "ran");
}

// GLib looks for the user's programs once in a process, so it gets one of its own.
TEST(ExternalPrograms, OpenFilesAndNeverRunThem) {
    // In this style the child runs the test program from its beginning instead of going on from a
    // copy of this process, so nothing that GLib has already looked up is carried over.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(std::exit(opens_all_and_runs_none() ? 0 : 1), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace zizo
