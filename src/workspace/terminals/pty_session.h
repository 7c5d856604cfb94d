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

// A shell in a pseudo-terminal. Three threads serve it, so that it is read while the page takes the last
// batch, and Ctrl+C gets through however much it says. Nothing else here waits.
class PtySession {
public:
    static Result<std::shared_ptr<PtySession>> start(const ShellInfo& shell,
                                                     const std::filesystem::path& folder, TerminalSize size);
    PtySession(Descriptor master, ChildProcess shell);

    // The three return when the shell has ended or is hung up on. At most one batch waits between reader and
    // emitter, so a slow `show` slows the program down.
    void pty_reader_thread(std::stop_token stop);
    // `not_read` is called once for input that has waited for a while.
    void pty_writer_thread(const std::function<void()>& not_read, std::stop_token stop);
    // Hands on the output in batches of whole characters. Returns the exit code.
    std::optional<std::uint32_t> pty_emitter_thread(const std::function<void(std::string)>& show,
                                                    std::stop_token stop);

    Result<> write(std::string_view input); // all of it is queued, or none
    Result<> resize(TerminalSize size);
    void pause_output(bool paused);
    void hang_up() { closing_.request_stop(); }
    std::optional<pid_t> running_shell() const;

private:
    std::string read_piece(int stopped);
    bool take_batch(std::string& batch, std::stop_token stop);
    void drop_unread_input();
    std::optional<std::uint32_t> finish(bool hung_up);

    ChildProcess shell_;
    Descriptor shell_ended_; // can be read from then
    std::stop_source closing_;

    mutable std::mutex lock_;
    std::condition_variable_any changed_;
    Descriptor master_;
    std::string input_;  // not yet taken by the terminal
    std::string output_; // not yet taken by the emitter
    bool output_ended_ = false, paused_ = false;
};

} // namespace zizo
