/*
 * Tests updates from end to end, with a local HTTP server and signatures made by the minisign
 * program. The fixture lays out version 1.0, publish() puts an archive and its manifest on the
 * server, and update() checks and installs. A refusal must give its reason and also leave the
 * files as they were. The last test does without the server: it kills an installation after ever
 * more system calls and looks at what is on the disk.
 */
#include "base/encoding.h"
#include "base/json.h"
#include "base/process.h"
#include "base/zip_archive.h"
#include "net/http_server.h"
#include "support/another_user.h"
#include "support/test_folder.h"
#include "updates/installation.h"
#include "updates/updater.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/utsname.h>
#include <sys/wait.h>

#include <csignal>
#include <map>
#include <mutex>

namespace zizo {
namespace {

using testing::HasSubstr;
using Files = std::map<std::string, std::string>; // path and content

// The script prints its version, so a test can run what was installed. The icon starts with the
// version, so a mixture of two releases equals neither. release.json names the two other files as
// those that belong to the release.
Files release(const std::string& version, const std::string& kind = "linux",
              const std::string& identifier = "org.test") {
    return {
        {"app/zizo", "#!/bin/sh\necho " + version + "\n"},
        {"app/icon.png", version + std::string(300'000, 'x')},
        {"app/release.json", write_record(Installation{identifier, version, kind, {"zizo", "icon.png"}})}};
}

// Works on a copy, so the caller's files stay as they are. A path that exists already gets the new
// content.
Files with(Files files, const std::string& path, const std::string& content) {
    files[path] = content;
    return files;
}

std::string archive_of(const Files& files) {
    std::vector<ZipContent> entries;
    for (const auto& [path, content] : files)
        entries.push_back({path, content});
    return write_zip(entries).value();
}

// Clears the folder first, so that nothing from an earlier case is left in it.
void lay_out(const fs::path& folder, const Files& files) {
    fs::remove_all(folder);
    for (const auto& [path, content] : files)
        create_file(folder / path, content).value();
}

// The paths are relative to the folder and so have the form that release() uses; the two can be
// compared directly. Folders themselves are left out.
Files files_in(const fs::path& folder) {
    Files files;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file()) files[fs::relative(entry, folder)] = read_file(entry).value();
    return files;
}

// A publisher with minisign and a server, and version 1.0 in a folder of the user's.
class Updates : public testing::Test {
protected:
    Updates() {
        // -W makes a key without a password, which minisign would otherwise ask for.
        minisign({"-G", "-W", "-p", "ours.pub", "-s", "ours.key"});
        lay_out(programs, release("1.0"));
    }

    void minisign(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "minisign");
        const auto done = run_process({.arguments = arguments, .folder = folder.path()}).value();
        EXPECT_TRUE(done.succeeded()) << done.error.text();
    }

    std::string sign(const std::string& bytes, const std::string& key = "ours.key",
                     const std::string& how = "-S") {
        // Each call overwrites the same two files, so the signature is read back at once.
        replace_file(folder / "signed", bytes).value();
        minisign({how, "-s", key, "-m", "signed"});
        return read_file(folder / "signed.minisig").value();
    }

    // Archive and signature come separately, so that a test can pair ones that don't match. The
    // url changes only the manifest: the archive is served at /app.zip in any case, which is why
    // /gone.zip ends in a 404.
    void publish(const std::string& archive, const std::string& signature,
                 const std::string& url = "/app.zip") {
        // The manifest lists its downloads by system and processor, for example linux-x86_64, so
        // the entry has to name the machine that runs the test.
        utsname system{};
        ::uname(&system);
        const Json ours = {{"url", url}, {"signature", base64_encode(signature)}};
        const std::lock_guard held(lock);
        served["/app.zip"] = archive;
        served["/latest.json"] =
            write_json({{"version", "v2.0"},
                        {"notes", "Better."},
                        {"platforms", {{fmt::format("linux-{}", system.machine), ours}}}});
    }
    // Builds the archive twice, to serve it and to sign it. That relies on the same files giving
    // the same bytes; the map at least keeps their order fixed.
    void publish(const Files& files) { publish(archive_of(files), sign(archive_of(files))); }

    Updater::Options options() {
        return {"org.test", "1.0", fmt::format("http://127.0.0.1:{}/latest.json", server.port()),
                base64_encode(read_file(folder / "ours.pub").value()), programs / "app"};
    }

    // An error from check() ends it here, so the refusals that the tests expect can come from
    // either step.
    Result<> update(const Updater::Options& options) {
        Updater updater(http, options);
        TRY(updater.check({}));
        return updater.download_and_install([&](const UpdateProgress& step) { told.push_back(step); }, {});
    }

    void expect_refusal(const std::string& reason) { expect_refusal(reason, options()); }
    void expect_refusal(const std::string& reason, const Updater::Options& options) {
        const Files before = files_in(programs);
        const Result<> updated = update(options);
        // If the update goes through after all, "installed" stands in for the reason and shows up
        // in the failure message.
        EXPECT_THAT(updated ? "installed" : updated.error().sentence, HasSubstr(reason));
        // Compares everything under programs, not just app, so a file unpacked beside it is
        // noticed too.
        EXPECT_TRUE(files_in(programs) == before) << reason;
    }

    TestFolder folder;
    const fs::path programs = folder / "programs";
    std::mutex lock;
    Files served;
    std::vector<UpdateProgress> told;
    HttpClient http;
    // Declared last and so destroyed first: the handler uses the lock and the map, which have to
    // outlive the server. Port 0 lets the system pick a free one, which options() then asks for.
    HttpServer server = HttpServer::listen(0, [this](const ServedRequest& request, std::stop_token) {
                            const std::lock_guard held(lock);
                            if (!served.contains(request.path)) return ServedResponse{.status = 404};
                            return ServedResponse{.body = served[request.path]};
                        }).value();
};

TEST(Versions, AreComparedNumberByNumber) {
    // 0.10 against 0.9 is the pair that a comparison as text gets wrong, since "1" sorts before
    // "9". 1.0.1 against 1 has a part with no counterpart, and a leading v doesn't count.
    for (const auto& [newer, older] :
         {std::pair{"v0.2.27", "0.2.26"}, {"0.3", "0.2.99"}, {"0.10", "0.9"}, {"1.0.1", "1"}}) {
        EXPECT_TRUE(is_newer_version(newer, older)) << newer;
        EXPECT_FALSE(is_newer_version(older, newer)) << older;
    }
    // Neither is newer than the other, so what follows the plus sign makes no difference.
    EXPECT_FALSE(is_newer_version("0.2.26+build", "0.2.26"));
    EXPECT_FALSE(is_newer_version("0.2.26", "0.2.26+build"));
}

TEST_F(Updates, ReplaceTheFolderAndLeaveNothingBehind) {
    const std::string archive = archive_of(release("2.0"));
    for (const char* how : {"-S", "-Sl"}) { // today's signatures, and those of older versions
        // The leftover lies beside app. The comparison below covers all of programs, so the update
        // has to clear it away.
        lay_out(programs, with(release("1.0"), ".app.update/zizo", "left by a crash"));
        told.clear();
        publish(archive, sign(archive, "ours.key", how));
        const Result<> updated = update(options());
        ASSERT_TRUE(updated) << updated.error().sentence;
        EXPECT_TRUE(files_in(programs) == release("2.0"));
        // Running the script also shows that it is executable once unpacked.
        EXPECT_EQ(run_process({.arguments = {programs / "app/zizo"}}).value().output.text(), "2.0\n");
        // For an archive of 900 bytes this expects a start with 900, a single chunk of 900 and the
        // end.
        EXPECT_EQ(write_record(told),
                  fmt::format(R"([{{"event":"Started","contentLength":{0}}},)"
                              R"({{"event":"Progress","chunkLength":{0}}},{{"event":"Finished"}}])",
                              archive.size()));
    }
}

TEST_F(Updates, AreOfferedOnlyWhenTheyAreNewer) {
    publish(release("2.0"));
    // The manifest says v2.0 and the offer 2.0: the v is dropped on the way.
    EXPECT_EQ(write_record(Updater(http, options()).check({}).value()),
              R"({"version":"2.0","notes":"Better."})");
    Updater::Options current = options();
    current.version = "2.0";
    EXPECT_FALSE(Updater(http, current).check({}).value());
    expect_refusal("No update is on offer", current);
}

TEST_F(Updates, ArentLookedForAtAnotherUsersServer) {
    if (!can_be_another_user()) GTEST_SKIP();
    std::optional<HttpServer> theirs;
    as_another_user([&] {
        // The socket is opened while the process acts as the other user, so the server belongs to
        // them. It does listen, so "unreachable" can't come from a closed port.
        theirs = HttpServer::listen(0, [](const ServedRequest&, std::stop_token) {
                     return ServedResponse{.body = R"({"version":"9"})"};
                 }).value();
    });
    Updater::Options shared = options();
    shared.manifest = fmt::format("http://127.0.0.1:{}/latest.json", theirs->port());
    Updater updater(http, shared);
    EXPECT_EQ(updater.check({}).error().kind, FailureKind::unreachable);
    EXPECT_EQ(updater.download_page(), "");
}

TEST_F(Updates, AreRefusedUnlessOurKeyHasSignedEveryByte) {
    const std::string archive = archive_of(release("2.0")), signature = sign(archive);
    publish(archive.substr(0, archive.size() / 2), signature);
    expect_refusal("doesn't match its signature");
    publish(archive_of(with(release("2.0"), "app/icon.png", "tampered")), signature);
    expect_refusal("doesn't match its signature");
    // Turns "timestamp" into "tamestamp" in the signature's trusted comment. The archive and its
    // own signature still match; what no longer does is minisign's second signature, which covers
    // the comment.
    publish(archive, std::string(signature).replace(signature.find("timestamp"), 4, "tame"));
    expect_refusal("doesn't match its signature");
    publish(archive, "");
    expect_refusal("signature cannot be read");

    minisign({"-G", "-W", "-p", "other.pub", "-s", "other.key"});
    // A valid signature for these very bytes, but made with a key other than the one in the
    // options.
    publish(archive, sign(archive, "other.key"));
    expect_refusal("another key");

    publish(archive, signature, "/gone.zip");
    expect_refusal("404");
    // Plain http is refused here, although the other tests use it with 127.0.0.1.
    publish(archive, signature, "http://updates.invalid/app.zip");
    expect_refusal("no secure address");

    publish(archive, signature);
    Updater::Options keyless = options();
    keyless.public_key.clear();
    expect_refusal("no key", keyless);
}

TEST_F(Updates, AreRefusedWhenWhatIsSignedIsNoGoodRelease) {
    Files incomplete = release("2.0");
    incomplete.erase("app/icon.png");
    // All of these are signed with the right key, so each refusal must come from what is in the
    // archive. The manifest says v2.0 throughout: the first two cases show that the version inside
    // the archive counts as well. The script that exits with 127 stands for a program that can't
    // start on this system, and its error output has to appear in the reason.
    const std::pair<Files, const char*> cases[] = {
        {release("1.0"), "no newer"},
        {release("0.9"), "no newer"},
        {release("2.0", "linux", "org.other"), "another program"},
        {with(release("2.0"), "app/../escaped", ""), "doesn't belong there"},
        {with(release("2.0"), "../escaped", ""), "doesn't belong there"},
        {with(release("2.0"), "/escaped", ""), "doesn't belong there"},
        {with(release("2.0"), "app/zizo", "#!/bin/sh\necho No libnew.so >&2; exit 127"), "No libnew.so"},
        {incomplete, "no whole release"},
    };
    for (const auto& [files, reason] : cases) {
        publish(files);
        expect_refusal(reason);
    }
    // The signature matches, so the bytes get as far as being read as an archive and fail there.
    publish("no archive", sign("no archive"));
    expect_refusal("damaged");
}

TEST_F(Updates, ReplaceNothingThatIsNotTheirs) {
    publish(release("2.0"));
    // release.json doesn't name the letter, and replacing the folder would take it away.
    lay_out(programs, with(release("1.0"), "app/letter.odt", "Dear"));
    expect_refusal("Move \"letter.odt\" out of it");
    // There is no release.json here, so nothing tells which files belong to a release.
    lay_out(programs, {{"app/zizo", "just built"}});
    expect_refusal("not installed from a release");
    lay_out(programs, release("1.0", "package"));
    expect_refusal("package manager");
    EXPECT_TRUE(Updater(http, options()).check({}).value()); // the user is told of it all the same
}

// In a process of its own, which ptrace stops at each system call. False: it was done before that one.
bool killed_at_system_call(int number, const std::function<void()>& work) {
    const pid_t child = ::fork();
    if (child == 0) {
        // Stops before the work begins, so that the parent has hold of the child from the first
        // call on.
        if (::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) == 0) ::raise(SIGSTOP);
        work();
        // Leaves without returning to the test, where the child would remove the folder that the
        // parent still needs.
        std::_Exit(0);
    }
    int status = 0;
    for (int stops = 0; ::waitpid(child, &status, 0) == child && WIFSTOPPED(status); ++stops) {
        // With number 3, stops 0 to 5 are passed: the SIGSTOP, both stops of two calls and the way
        // into the third. At stop 6, on the way out of the third, the child is killed. With number
        // 0 it dies before any work.
        if (stops < 2 * number) // on the way in, and on the way out
            ::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
        else
            ::kill(child, SIGKILL);
    }
    return WIFSIGNALED(status);
}

TEST(AnUpdate, ThatIsKilledAtAnyMomentLeavesOneWholeRelease) {
    const TestFolder folder;
    const fs::path programs = folder / "programs";
    const std::string archive = archive_of(release("2.0"));
    const auto install = [&] {
        (void)replace_installation(programs / "app", archive,
                                   [](const auto&, const auto&) { return Result<>(); });
    };
    std::map<std::string, int> left;
    // The comma lays out version 1.0 anew before each run. The loop ends with the first run that
    // finishes before its kill is due.
    for (int call = 0; lay_out(programs, release("1.0")), killed_at_system_call(call, install); ++call) {
        Files files = files_in(programs);
        // What an interrupted update leaves beside app is allowed; only app itself must be whole.
        std::erase_if(files, [](const auto& file) { return !file.first.starts_with("app/"); });
        ++left[files == release("1.0") ? "old" : files == release("2.0") ? "new" : "broken"];
    }
    // Without ptrace the child never stops and simply finishes, so the very first run ends the
    // loop.
    if (left.empty()) GTEST_SKIP() << "This system doesn't allow ptrace.";
    // The map is sorted, so "new" comes before "old". Both must occur, which shows that kills fell
    // before and after the exchange, and a single "broken" fails the test.
    EXPECT_THAT(left, testing::ElementsAre(testing::Key("new"), testing::Key("old")));
}

} // namespace
} // namespace zizo
