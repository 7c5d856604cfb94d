#pragma once

#include "base/json.h"
#include "base/process.h"
#include "net/web_socket.h"
#include "support/test_folder.h"
#include "support/virtual_desktop.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// One page of the running program, driven as a developer would from the browser's console.
class DrivenPage {
public:
    explicit DrivenPage(WebSocket connection) : connection_(std::move(connection)) {}

    // The value of a script in the page; a promise is waited for. A script that throws fails the test.
    Json run(std::string_view script);
    // Waits until a script in the page gives something true.
    void wait_until(std::string_view script);

    std::string text(std::string_view selector); // what stands there
    void click(std::string_view selector);       // with the mouse, at its middle, once it is there
    void type(std::string_view text);            // where the focus is
    void press(std::string_view key);            // "Enter", "Escape", "Tab"
    void collect_garbage();                      // of all pages: they share a process
    // A picture of the page for a developer's eyes, when ZIZO_PICTURES names a folder.
    void picture(std::string_view name);

private:
    Json ask(std::string_view method, const Json& parameters);

    WebSocket connection_;
    int last_id_ = 0;
};

std::uint16_t free_port();

// The real program on a virtual desktop, with a home of its own. Ends with the test.
class RunningProgram {
public:
    struct Options {
        Environment environment;
        std::uint16_t backend_port = 9;   // of the test's own backend on this machine; nobody answers at 9
        const TestFolder* home = nullptr; // to start again where another run has ended
        std::filesystem::path program{};  // another copy than the one in the build folder
    };
    RunningProgram();
    explicit RunningProgram(const Options& options);

    DrivenPage& page(std::string_view window); // "main", "overlay", ...
    std::filesystem::path settings_folder() const { return home() / ".config" / "vedid-av"; }
    std::filesystem::path home() const { return home_->path(); }
    const ProcessSpec& spec() const { return spec_; } // how it was started, to start it a second time

    bool has_stored(std::string_view text) const; // the pages' local storage has it on the disk

    std::string log() const;                   // what it wrote on its standard error stream
    void let_go_of_pages() { pages_.clear(); } // they are as without us until page() is called again
    int quit();                                // as from the tray; the exit code
    void kill();
    ChildProcess& process() { return *process_; }

private:
    std::optional<TestFolder> own_home_;
    const TestFolder* home_;
    ProcessSpec spec_;
    std::optional<ChildProcess> process_;
    std::string debugging_address_;
    std::map<std::string, std::unique_ptr<DrivenPage>, std::less<>> pages_;
};

} // namespace zizo
