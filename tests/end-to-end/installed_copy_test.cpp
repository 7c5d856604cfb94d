/*
 * Builds the packages, unpacks them and shows that each copy works with nothing else running. For
 * both copies the same steps follow: start on a free port, sign in, ask a question, kill the
 * program and see its backend go too. The archive's copy is then entered in the menu from a folder
 * with an awkward name and started from there.
 */
#include "base/encoding.h"
#include "base/files.h"
#include "base/text.h"
#include "end-to-end/running_program.h"
#include "net/http_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::HasSubstr;

const fs::path project = fs::path(TEST_PEERS).parent_path().parent_path();

class AnInstalledCopy : public testing::Test {
protected:
    // Works inside the test's folder, so relative paths like "root" mean a place in there. A
    // command that fails is reported with its output, but the test goes on; one that cannot be
    // started at all has no value to take.
    std::string run(std::vector<std::string> arguments, Environment environment = {}) {
        const auto done =
            run_process({.arguments = arguments, .folder = folder.path(), .environment = environment},
                        {.limit = 600s})
                .value();
        EXPECT_TRUE(done.succeeded()) << arguments[0] << ": " << done.output.text() << done.error.text();
        return done.output.text();
    }

    // The first package with this extension, or an empty path if there is none.
    fs::path packed(std::string_view ending) {
        for (const auto& file : fs::directory_iterator(folder / "packages"))
            if (file.path().extension() == ending) return file;
        return {};
    }

    Result<HttpResponse> to_the_backend(std::string method, std::string_view path, std::string body = {}) {
        const std::string url = fmt::format("http://127.0.0.1:{}{}", port, path);
        // Redirects are not followed, because the answer to the sign-in is read from the
        // redirect's own location header.
        return http.send({.method = method, .url = url, .body = body, .redirects = 0});
    }

    // With nothing running but what it starts itself.
    void expect_an_answer_from(const fs::path& copy, std::string_view kind) {
        SCOPED_TRACE(kind);
        // A fresh port for each copy, given both to the program through its environment and to the
        // requests made from here.
        port = free_port();
        RunningProgram program({.environment = {{"ZIZO_BACKEND_PORT", std::to_string(port)}},
                                .backend_port = port,
                                .program = copy});
        DrivenPage& page = program.page("main");
        EXPECT_EQ(page.run("shell.invoke('install_kind')"), kind);
        EXPECT_EQ(page.run("shell.invoke('plugin:updater|check')"), Json());

        page.wait_until("!!document.querySelector('.sign-in')");
        // Signs in as the browser's form would, without a browser. The token is the 64 characters
        // after the first "=" in the place it redirects to.
        const auto back = to_the_backend(
            "POST", "/sign-in?redirect_uri=" + percent_encode("http://127.0.0.1:8917/callback/"), "name=Ana");
        const std::string_view place = back.value().header("location").value();
        page.run(fmt::format("shell.invoke('sign_in_with_token', {{ accessToken: '{}' }})"
                             ".then(state => shell.emitTo('main', 'auth-changed', state))",
                             place.substr(place.find('=') + 1, 64)));
        page.wait_until("!document.querySelector('.sign-in') && document.activeElement.matches('textarea')");
        page.type("Hello");
        // Enter is pressed only once the button for sending is ready.
        page.wait_until("!!document.querySelector('.composer .button.solid')");
        page.press("Enter");
        page.wait_until("document.querySelector('.answer')?.innerText");

        // Killed, not quit, so the program cannot stop its backend in an orderly way; the backend
        // has to notice by itself. It is gone when a request gets no answer.
        program.kill();
        EXPECT_TRUE(eventually([&] { return !to_the_backend("GET", "/api/health"); }))
            << "its backend lives on";
    }

    VirtualDesktop desktop;
    TestFolder folder;
    HttpClient http;
    std::uint16_t port = 0;
};

TEST_F(AnInstalledCopy, IsInTheMenuAndAnswersFromThePackageAndFromTheArchive) {
    run({project / "packaging/make", "packages"},
        {{"BUILT", "yes"}, {"BUILD_FOLDER", fs::path(ZIZO_PROGRAM).parent_path()}});

    const std::string depends = run({"dpkg-deb", "--field", packed(".deb"), "Depends"});
    EXPECT_THAT(depends, testing::AllOf(HasSubstr("libqt6webenginewidgets6"), HasSubstr("at-spi2-core")));
    // Unpacked rather than installed, which needs no administrator's rights and leaves the machine
    // as it was.
    run({"dpkg-deb", "--extract", packed(".deb"), "root"});
    run({"desktop-file-validate", "root/usr/share/applications/com.talveri.pelkoai.desktop"});
    EXPECT_TRUE(is_there(folder / "root/usr/share/icons/hicolor/128x128/apps/com.talveri.pelkoai.png"));
    expect_an_answer_from(folder / "root/usr/bin/zizo", "package");

    // Blanks, quotes and a dollar sign all have a meaning in the command line of a menu entry, so
    // the script that writes it has to escape them.
    const fs::path own = folder / "my \"own\" $programs" / "revir-id-iveruru";
    run({"unzip", "-q", packed(".zip"), "-d", own.parent_path()});
    expect_an_answer_from(own / "zizo", "linux");

    // Whatever stands in the program's place is what a menu starts.
    run({own / "add-to-menu"}, {{"XDG_DATA_HOME", folder / "data"}});
    const fs::path entry = folder / "data/applications/com.talveri.pelkoai.desktop";
    run({"desktop-file-validate", entry});
    ASSERT_TRUE(replace_file(own / "zizo", "#!/bin/sh\ntouch started\n"));
    run({"gio", "launch", entry});
    EXPECT_TRUE(eventually([&] { return is_there(folder / "started"); }));
}

} // namespace
} // namespace zizo
