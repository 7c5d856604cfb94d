/*
 * Gives a test a desktop with its own settings folder and session bus, and starts real programs on
 * it. AccessibleDesktop changes the environment of the test process itself, and the programs
 * inherit it, so it has to exist before the first of them starts. OpenProgram starts a command
 * line and then asks the desktop for its foreground window until one with the expected title has
 * the focus. The functions between them build such command lines and first write the profile files
 * that keep welcome pages and tips away. OrderForm adds a file through which a test sees what the
 * form holds.
 */
#pragma once

#include "base/files.h"
#include "platform/desktop_windows.h"
#include "support/test_folder.h"
#include "support/virtual_desktop.h"

#include <signal.h>

namespace zizo {

// A virtual desktop with a session of its own, in which programs describe their controls.
class AccessibleDesktop : public VirtualDesktop {
public:
    explicit AccessibleDesktop(Manager manager = Manager::openbox) : VirtualDesktop(manager) {
        set("XDG_RUNTIME_DIR", folder_.path().string());
        set("XDG_CONFIG_HOME",
            (folder_ / "settings").string()); // no program starts with what another one left
        // AT-SPI clients prefer this variable to asking the session bus, so an inherited value
        // would lead the programs to the accessibility bus of another desktop.
        unsetenv("AT_SPI_BUS_ADDRESS");
        // The daemon prints its address on the standard output, which is therefore the only stream
        // with a pipe. With --nofork the process we hold is the daemon itself and not a parent
        // that has already left.
        auto started = ChildProcess::start(
            dies_with_us({"dbus-daemon", "--session", "--nofork", "--nopidfile", "--print-address=1"}),
            {ChildProcess::Stream::nothing, ChildProcess::Stream::pipe, ChildProcess::Stream::nothing});
        if (!started) {
            ADD_FAILURE() << "No session bus can be started";
            return;
        }
        bus_.emplace(std::move(*started));
        const auto address = bus_->read(30s);
        EXPECT_TRUE(address && address->ends_with('\n')) << "the session bus does not tell its address";
        // The address is the text before the first line break: "unix:path=/tmp/x\n" becomes
        // "unix:path=/tmp/x". A failed expectation above does not end the constructor, hence the
        // second look at whether there is an address.
        if (address) set("DBUS_SESSION_BUS_ADDRESS", address->substr(0, address->find('\n')));
        set("QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1");
    }

    // Goes from the oldest entry to the newest, so each name may be set only once: a second entry
    // for it would hold our own value and win. The bus is still there at this point, because
    // members go after this body.
    ~AccessibleDesktop() {
        for (const auto& [name, value] : environment_before_) {
            if (value)
                setenv(name, value->c_str(), 1);
            else
                unsetenv(name);
        }
    }

private:
    // The old value is copied before setenv, which may invalidate the pointer from getenv. A
    // variable that was not set is kept as nullopt and not as an empty string, so that it can be
    // unset again. Only the pointer to the name is kept, so a name has to be a literal or live as
    // long.
    void set(const char* name, const std::string& value) {
        const char* before = getenv(name);
        environment_before_.emplace_back(name, before ? std::optional<std::string>(before) : std::nullopt);
        setenv(name, value.c_str(), 1);
    }

    TestFolder folder_;
    std::vector<std::pair<const char*, std::optional<std::string>>> environment_before_;
    std::optional<ChildProcess> bus_;
};

// A program with a window, as a user has it open. It has the focus when the constructor returns, and ends
// with it.
class OpenProgram {
public:
    // Waits up to a minute. If the program can't be started, process_ stays empty, and then
    // leave() and hang() must not be called.
    OpenProgram(std::vector<std::string> arguments, std::string_view title_part)
        : windows_(desktop_windows()) {
        const auto nothing = ChildProcess::Stream::nothing;
        auto started = ChildProcess::start(VirtualDesktop::dies_with_us(std::move(arguments)),
                                           {nothing, nothing, nothing});
        if (!started) {
            ADD_FAILURE() << started.error().sentence;
            return;
        }
        process_.emplace(std::move(*started));
        // Each try overwrites window_, so after a success it is the window whose title matched.
        // After a failure it is whatever had the foreground last, or 0.
        const auto has_focus = [&] {
            window_ = windows_->foreground();
            return window_ != 0 && windows_->describe(window_).title.contains(title_part);
        };
        EXPECT_TRUE(eventually(has_focus, std::chrono::seconds(60))) << "no window called " << title_part;
    }
    // A program stopped by hang() acts on no signal but SIGKILL until it continues, so it is woken
    // before process_ is destroyed.
    ~OpenProgram() { go_on(); }

    WindowId window() const { return window_; }
    std::string title() const { return windows_->describe(window_).title; }
    // SIGKILL can't be caught: the program saves nothing and says goodbye to nobody, as in a
    // crash.
    void leave() const { kill(process_->id(), SIGKILL); }
    // SIGSTOP can't be caught either. The process stays and so does its window, but it answers
    // nothing until go_on().
    void hang() const { kill(process_->id(), SIGSTOP); }
    void go_on() const {
        // The destructor comes here even when the program never started.
        if (process_) kill(process_->id(), SIGCONT);
    }

private:
    std::unique_ptr<DesktopWindows> windows_;
    std::optional<ChildProcess> process_;
    WindowId window_ = 0;
};

// How to start a browser that has never been used.
inline std::vector<std::string> browser_with(const TestFolder& folder, const std::string& address) {
    // Chromium refuses to run as root with its sandbox. The basic password store keeps it from
    // asking a keyring, and the data directory lies in the test's folder, so the profile is new
    // with each new folder.
    return {"chromium",        "--no-sandbox",           "--no-first-run",
            "--disable-gpu",   "--password-store=basic", "--user-data-dir=" + (folder / "browser").string(),
            "--app=" + address};
}

// Likewise, without a welcome and without a way to the network.
inline std::vector<std::string> firefox_with(const TestFolder& folder,
                                             const std::vector<std::string>& pages) {
    // Firefox reads user.js at every start, and it overrides what the profile says. Without DNS no
    // host name is resolved, while pages from files still open. The file is written here and not
    // by the program, so the folder has to stay until the program has ended.
    EXPECT_TRUE(create_file(folder / "profile/user.js", R"(
        user_pref("browser.aboutwelcome.enabled", false);
        user_pref("browser.preonboarding.enabled", false);
        user_pref("browser.shell.checkDefaultBrowser", false);
        user_pref("browser.startup.homepage_override.mstone", "ignore");
        user_pref("datareporting.policy.dataSubmissionEnabled", false);
        user_pref("network.connectivity-service.enabled", false);
        user_pref("network.dns.disabled", true);
        user_pref("termsofuse.bypassNotification", true);)"));
    // HOME leads into the folder too, for what Firefox keeps outside its profile. With --no-remote
    // it doesn't hand its pages to an instance that is already running.
    std::vector<std::string> start = {"env",         "HOME=" + folder.path().string(),
                                      "firefox-esr", "--no-remote",
                                      "--profile",   folder / "profile"};
    start.insert(start.end(), pages.begin(), pages.end());
    return start;
}

// LibreOffice, likewise. What it opens is "--writer", "--calc" or a file.
inline std::vector<std::string> office_with(const TestFolder& folder, const std::string& opened) {
    // LibreOffice looks for this file under "user" in its installation folder, which is the one
    // that -env:UserInstallation names below. The two have to agree, or the settings are ignored.
    EXPECT_TRUE(create_file(folder / "user/registrymodifications.xcu", R"(
        <items xmlns:oor="http://openoffice.org/2001/registry">
        <item oor:path="/org.openoffice.Office.Common/Misc"><prop oor:name="ShowTipOfTheDay">
            <value>false</value></prop></item>
        <item oor:path="/org.openoffice.Setup/Product"><prop oor:name="ooSetupLastVersion">
            <value>99</value></prop></item>
        </items>)"));
    return {"env",         "SAL_USE_VCLPLUGIN=gtk3",
            "soffice",     "--nologo",
            "--norestore", "-env:UserInstallation=file://" + folder.path().string(),
            opened};
}

// The program of tests/support/programs/form.cpp.
class OrderForm : public OpenProgram {
public:
    explicit OrderForm(const TestFolder& folder)
        : OpenProgram({TEST_FORM, (folder / "form").string()}, "Order form"), file_(folder / "form") {}

    // "customer=Ann": waits until the form holds it. The notes are the last field and may have several lines.
    bool comes_to_hold(std::string_view field) const {
        // The line breaks on both sides make it compare whole lines: "customer=An" isn't found in
        // "customer=Ann", and the first and last line count as well. A field of several lines,
        // "notes=a\nb", is found as one piece. A file that isn't there yet counts as not holding
        // it.
        return eventually([&] {
            const auto content = read_file(file_);
            return content && ("\n" + *content + "\n").contains("\n" + std::string(field) + "\n");
        });
    }
    std::string content() const { return read_file(file_).value_or("(nothing)"); }

private:
    std::filesystem::path file_;
};

} // namespace zizo
