#pragma once

#include "base/descriptor.h"
#include "base/process.h"
#include "workspace/terminals/shells.h"

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

namespace zizo {

struct TerminalSize {
    std::uint16_t columns, rows;
};

// A shell in a pseudo-terminal. Two threads serve it, one for each direction, so that Ctrl+C gets through
// however much it says. Nothing else here waits.
class PtySession {
public:
    static Result<std::shared_ptr<PtySession>> start(const ShellInfo& shell,
                                                     const std::filesystem::path& folder, TerminalSize size);
    PtySession(Descriptor master, ChildProcess shell);

    // Hands on the output in batches of whole characters, until the shell has ended or is hung up on. Nothing
    // is read while `show` runs, so a slow reader slows the program down. Returns the exit code.
    std::optional<std::uint32_t> carry_output(const std::function<void(std::string)>& show,
                                              std::stop_token stop);
    void carry_input(std::stop_token stop); // returns with the other

    Result<> write(std::string_view input); // all of it is queued, or none
    Result<> resize(TerminalSize size);
    void pause_output(bool paused);
    void hang_up() { closing_.request_stop(); }
    std::optional<pid_t> running_shell() const;

private:
    enum class Output { goes_on, ended };
    Output collect_batch(std::string& batch, int stopped);
    void drop_unread_input();
    std::optional<std::uint32_t> finish(bool hung_up);

    ChildProcess shell_;
    Descriptor shell_ended_; // can be read from then
    std::stop_source closing_;

    mutable std::mutex lock_;
    std::condition_variable_any changed_;
    Descriptor master_; // only carry_output() closes it, and so needs no lock to read
    std::string input_; // not yet taken by the terminal
    bool paused_ = false;
};

} // namespace zizo
