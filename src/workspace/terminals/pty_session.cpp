// UNIX 98 pseudo-terminals.
#include "workspace/terminals/pty_session.h"

#include "base/files.h"
#include "base/process_tree.h"
#include "base/text.h"
#include "base/waiting.h"

#include <fmt/format.h>
#include <sys/ioctl.h>
#include <sys/wait.h>

#include <array>
#include <fcntl.h>
#include <poll.h>
#include <termios.h>

namespace zizo {

namespace {

// Four full reads make a full batch. The reader only goes on below full_batch, so output_ holds at
// most 262,143 + 65,536 = 327,679 bytes.
constexpr std::size_t longest_read = 65'536, full_batch = 262'144, most_waiting_input = 16 * 1024 * 1024;
constexpr auto batch_window = 6ms;
constexpr int killed = 1; // the exit code, whatever the signal was

// Smaller sizes are raised and not refused: a page that reports 0 x 0 while hidden gets 2 rows of
// 10 columns.
Result<> set_size(int master, TerminalSize size) {
    const winsize cells{.ws_row = std::max<std::uint16_t>(size.rows, 2),
                        .ws_col = std::max<std::uint16_t>(size.columns, 10)};
    if (::ioctl(master, TIOCSWINSZ, &cells) != 0) return fail(system_error_text(errno));
    return {};
}

struct OpenedTerminal {
    Descriptor master;
    fs::path child_side;
};

Result<OpenedTerminal> open_terminal(TerminalSize size) {
    // Without O_NOCTTY it could become the controlling terminal of this process. O_NONBLOCK
    // matters because reads and writes happen with lock_ held: they have to come back with EAGAIN
    // instead of waiting.
    Descriptor master(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK));
    std::array<char, 64> name{};
    termios modes;
    if (!master || ::unlockpt(master.get()) != 0 ||
        ::ptsname_r(master.get(), name.data(), name.size()) != 0 || ::tcgetattr(master.get(), &modes) != 0)
        return fail(system_error_text(errno));
    modes.c_iflag |= IUTF8; // or Backspace would take one byte of a character
    ::tcsetattr(master.get(), TCSANOW, &modes);
    TRY(set_size(master.get(), size));
    return OpenedTerminal{std::move(master), name.data()};
}

// The bytes at the end that begin a character whose rest is still to come.
std::size_t unfinished_bytes(std::string_view bytes) {
    // Looks back for the last byte that begins a character. Three steps are enough, as a character
    // has at most four bytes. After E2 82, the start of a euro sign, the second step finds E2,
    // which needs 3 bytes, and the result is 2.
    for (std::size_t count = 1; count <= std::min<std::size_t>(3, bytes.size()); ++count) {
        const auto byte = static_cast<unsigned char>(bytes[bytes.size() - count]);
        if ((byte & 0xC0) == 0x80) continue;
        const std::size_t needed = byte > 0xF4    ? 1
                                   : byte >= 0xF0 ? 4
                                   : byte >= 0xE0 ? 3
                                   : byte >= 0xC2 ? 2
                                                  : 1;
        // A complete character, or a byte that can't begin one, holds nothing back.
        return needed > count ? count : 0;
    }
    return 0;
}

// Asks without waiting, as the timeout is 0. For a pidfd the answer is whether the process has
// ended.
bool can_be_read(int descriptor) {
    pollfd wait{descriptor, POLLIN, 0};
    return ::poll(&wait, 1, 0) > 0;
}

// Only a key pressed alone counts, not the same byte within a paste. The modes are asked for each
// time because programs change them: with ISIG off, Ctrl+C is input like any other.
bool interrupts(std::string_view input, int master) {
    termios modes;
    return input.size() == 1 && ::tcgetattr(master, &modes) == 0 && (modes.c_lflag & ISIG) &&
           static_cast<cc_t>(input.front()) == modes.c_cc[VINTR];
}

} // namespace

Result<std::shared_ptr<PtySession>> PtySession::start(const ShellInfo& shell, const fs::path& folder,
                                                      TerminalSize size) {
    auto terminal = open_terminal(size);
    if (!terminal) return fail("Could not open a terminal: " + terminal.error().sentence);

    ProcessSpec spec{{shell.program},
                     folder,
                     {{"TERM", "xterm-256color"}, {"COLORTERM", "truecolor"}, {"TERM_PROGRAM", "Zizo"}}};
    if (shell.kind == "powershell") spec.arguments.push_back("-NoLogo");
    constexpr auto stream = ChildProcess::Stream::terminal;
    auto started = ChildProcess::start(spec, {stream, stream, stream, terminal->child_side});
    if (!started) return fail(fmt::format("Could not start {}: {}", shell.label, started.error().sentence));

    auto session = std::make_shared<PtySession>(std::move(terminal->master), std::move(*started));
    // The constructor can't return an error, so a failed pidfd_open shows up here as an empty
    // descriptor.
    if (!session->shell_ended_) return fail("Could not attach to the terminal: " + system_error_text(errno));
    return session;
}

// shell_ is declared before shell_ended_ and so is already filled when its id is read. The order
// of these members has to stay.
PtySession::PtySession(Descriptor master, ChildProcess shell)
    : shell_(std::move(shell)), shell_ended_(::pidfd_open(shell_.id(), 0)), master_(std::move(master)) {}

void PtySession::pty_reader_thread(std::stop_token stop) {
    const AnyStop closing(closing_.get_token(), std::move(stop));
    const StopDescriptor stopped(closing.token());
    // What the shell left behind may go on for ever. Its own last words are no more than a terminal holds.
    for (std::size_t after_the_shell = 0; after_the_shell < full_batch;) {
        const std::string piece = read_piece(stopped.get());
        if (piece.empty()) break;
        // Counts only what arrives once the shell has ended, so a living shell may write without
        // limit.
        if (can_be_read(shell_ended_.get())) after_the_shell += piece.size();
        std::unique_lock held(lock_);
        const bool is_first = output_.empty();
        output_ += piece;
        // The first piece wakes the emitter and a full batch cuts its collecting short. Pieces
        // between the two needn't wake it.
        if (is_first || output_.size() >= full_batch) changed_.notify_all();
        // While the reader waits here the terminal fills up, and the program in it blocks on its
        // next write.
        changed_.wait(held, closing.token(), [this] { return output_.size() < full_batch; });
    }
    // Reached on every way out of the loop, since the emitter would otherwise wait for more
    // output.
    const std::lock_guard held(lock_);
    output_ended_ = true;
    changed_.notify_all();
}

// Empty at the end of the output.
std::string PtySession::read_piece(int stopped) {
    std::array<char, longest_read> piece;
    std::unique_lock held(lock_);
    // The lock is given up during poll so that input and resizing go on. finish may close master_
    // in that time, which is why it is looked at again after each wait.
    while (master_) {
        std::array<pollfd, 3> waits{
            {{master_.get(), POLLIN, 0}, {shell_ended_.get(), POLLIN, 0}, {stopped, POLLIN, 0}}};
        held.unlock();
        ::poll(waits.data(), waits.size(), -1);
        held.lock();
        if (waits[2].revents || !master_) break;
        const auto count = ::read(master_.get(), piece.data(), piece.size());
        if (count > 0) return std::string(piece.data(), count);
        // Reading comes before this check, so what a shell wrote before it ended is still fetched,
        // until nothing is left. EAGAIN from a living shell only means another wait.
        if (waits[1].revents || count == 0 || (errno != EAGAIN && errno != EINTR)) break;
    }
    return {};
}

std::optional<std::uint32_t> PtySession::pty_emitter_thread(const std::function<void(std::string)>& show,
                                                            std::stop_token stop) {
    const AnyStop closing(closing_.get_token(), std::move(stop));
    std::string batch;
    for (bool more_comes = true; more_comes;) {
        more_comes = take_batch(batch, closing.token());
        // After a hang-up, what is still in the batch isn't shown.
        if (closing.token().stop_requested()) return finish(true);
        // If a batch ends after the first byte of a two-byte character, that byte stays in front
        // of the next batch. The last batch is shown whole, as nothing can complete it.
        const std::size_t whole = batch.size() - (more_comes ? unfinished_bytes(batch) : 0);
        if (whole > 0) show(to_valid_utf8(std::string_view(batch).substr(0, whole)));
        batch.erase(0, whole);
    }
    // A program may close its terminal and go on.
    const StopDescriptor stopped(closing.token());
    std::array<pollfd, 2> waits{{{shell_ended_.get(), POLLIN, 0}, {stopped.get(), POLLIN, 0}}};
    while (::poll(waits.data(), waits.size(), -1) < 0 && errno == EINTR) {
    }
    // If only the stop woke the poll, the shell is still running and has to be hung up on. If both
    // are ready, the shell's own end counts.
    return finish(!waits[0].revents);
}

// False when it is the last.
bool PtySession::take_batch(std::string& batch, std::stop_token stop) {
    std::unique_lock held(lock_);
    // The end counts as well as output, or an empty last batch would be waited for without end. A
    // pause holds back both.
    changed_.wait(held, stop, [this] { return !paused_ && (output_ended_ || !output_.empty()); });
    // Collects for up to 6 ms, so that many small writes reach the page as one. A pause that
    // begins now doesn't stop this batch.
    changed_.wait_for(held, stop, batch_window,
                      [this] { return output_ended_ || output_.size() >= full_batch; });
    // Appended, because the batch may still begin with an unfinished character.
    batch += std::exchange(output_, {});
    changed_.notify_all();
    return !output_ended_;
}

// As with any terminal, closing it sends a hang-up, and what the user started with nohup lives on.
std::optional<std::uint32_t> PtySession::finish(bool hung_up) {
    // The reader and the writer are told to stop before master_ closes under the lock, so neither
    // uses a closed descriptor.
    closing_.request_stop();
    {
        const std::lock_guard held(lock_);
        master_.close();
        input_ = {};
    }
    if (hung_up) {
        constexpr auto time_to_leave = 1s;
        // The shell has one second to leave after the hang-up and another after SIGKILL. Then it
        // is let go, so a stuck process can't hold this thread.
        if (!shell_.wait(time_to_leave)) ::pidfd_send_signal(shell_ended_.get(), SIGKILL, nullptr, 0);
        if (!shell_.wait(time_to_leave)) shell_.let_go();
        return killed;
    }
    siginfo_t end{};
    // WNOWAIT leaves the ended process to be reaped by shell_ below. The details are needed to
    // tell "exit 3", which gives 3, from death by a signal, which gives 1.
    const bool is_known = ::waitid(P_PID, shell_.id(), &end, WEXITED | WNOWAIT) == 0;
    shell_.exit_code(); // reaps it
    if (!is_known) return std::nullopt;
    return end.si_code == CLD_EXITED ? end.si_status : killed;
}

void PtySession::pty_writer_thread(const std::function<void()>& not_read, std::stop_token stop) {
    constexpr int patience = 2000; // milliseconds
    bool has_told = false;
    const AnyStop closing(closing_.get_token(), std::move(stop));
    const StopDescriptor stopped(closing.token());
    std::unique_lock held(lock_);
    // The wait also returns true when a stop comes while input is left, so the stop is asked for
    // separately.
    while (changed_.wait(held, closing.token(), [this] { return !input_.empty(); }) &&
           !closing.token().stop_requested()) {
        const auto count = ::write(master_.get(), input_.data(), input_.size());
        if (count >= 0) {
            // The terminal may take only part of a long paste; the rest stays for the next round.
            input_.erase(0, count);
        } else if (errno == EAGAIN) {
            std::array<pollfd, 2> waits{{{master_.get(), POLLOUT, 0}, {stopped.get(), POLLIN, 0}}};
            held.unlock();
            // Waits without the lock, so Ctrl+C can still get to input_. After the one notice
            // there is no more time limit.
            if (::poll(waits.data(), waits.size(), has_told ? -1 : patience) == 0) {
                has_told = true;
                not_read();
            }
            held.lock();
            if (waits[0].revents & POLLHUP) input_.clear(); // nobody is left who could read it
        } else if (errno != EINTR) {
            input_.clear();
        }
        // Once everything is taken or dropped, the next input that gets stuck is told of again.
        if (input_.empty()) has_told = false;
    }
}

Result<> PtySession::write(std::string_view input) {
    const std::lock_guard held(lock_);
    if (!master_) return {}; // as typing into a terminal whose shell has ended
    if (!input_.empty() && interrupts(input, master_.get())) drop_unread_input();
    // The limit is for old and new input together: with 10 MiB waiting, another 7 MiB is refused
    // whole.
    if (input_.size() + input.size() > most_waiting_input)
        return fail("That is more than the program in this terminal is reading. Nothing of it was sent.");
    input_ += input;
    changed_.notify_all();
    return {};
}

// An interrupt drops it anyway, but would never arrive behind a paste that nobody reads.
void PtySession::drop_unread_input() {
    // Needs lock_ held. Clearing input_ isn't enough: what the terminal has taken but the program
    // hasn't read is flushed from both sides.
    input_.clear();
    const Descriptor child_side(::ioctl(master_.get(), TIOCGPTPEER, O_RDWR | O_NOCTTY | O_CLOEXEC));
    ::tcflush(master_.get(), TCOFLUSH);
    ::tcflush(child_side.get(), TCIFLUSH);
}

Result<> PtySession::resize(TerminalSize size) {
    const std::lock_guard held(lock_);
    return master_ ? set_size(master_.get(), size) : Result<>{};
}

void PtySession::pause_output(bool paused) {
    const std::lock_guard held(lock_);
    paused_ = paused;
    changed_.notify_all();
}

// finish closes master_ before it reaps the shell, so an id that may already belong to another
// process isn't given out.
std::optional<pid_t> PtySession::running_shell() const {
    const std::lock_guard held(lock_);
    return master_ ? std::optional(shell_.id()) : std::nullopt;
}

} // namespace zizo
