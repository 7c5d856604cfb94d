/*
 * Keeps the terminals by id and turns what they do into events for the page. Spawning hangs up on
 * the id's old session, starts a new one and puts its writer, reader and emitter on the workers;
 * the emitter's job reports the output and finally the exit. Writing, resizing and pausing look a
 * session up under lock_ but use it after the lock is released, through a shared pointer that
 * keeps it alive if it is killed meanwhile. Where both locks are needed, starting_ is taken before
 * lock_.
 */
#include "workspace/terminals/terminals.h"

#include "base/files.h"
#include "base/process_tree.h"
#include "platform/folders.h"
#include "workspace/terminals/pty_session.h"

#include <algorithm>
#include <thread>

namespace zizo {

namespace {

struct PtyOutput {
    std::string id, data;

    FIELDS(PtyOutput, id, data)
};

struct PtyExit {
    std::string id;
    std::optional<std::uint32_t> code;

    FIELDS(PtyExit, id, code)
};

// A folder that wasn't named becomes an empty path, which is no directory, so home is next. The
// error code keeps an unreadable folder from throwing. Empty if neither exists.
fs::path starting_folder(const std::optional<std::string>& wanted) {
    std::error_code unknown;
    for (const fs::path& folder : {fs::path(wanted.value_or("")), user_folder(UserFolder::home).value_or("")})
        if (fs::is_directory(folder, unknown)) return folder;
    return {};
}

} // namespace

Result<ShellInfo> PtyState::pty_spawn(const std::string& id, const std::optional<std::string>& cwd,
                                      std::uint16_t cols, std::uint16_t rows,
                                      const std::optional<std::string>& shell) {
    const fs::path folder = starting_folder(cwd); // may wait for a disk
    const auto shells = list_shells();
    const std::lock_guard starting(starting_);
    pty_kill(id);
    const auto named = std::ranges::find(shells, shell.value_or(""), &ShellInfo::id);
    // There is a front, as list_shells begins with the login shell.
    const ShellInfo& chosen = named == shells.end() ? shells.front() : *named;

    const auto session = TRY(PtySession::start(chosen, folder, {cols, rows}));
    const auto not_read = [this] {
        events_.emit(
            "notice",
            std::string("The program in the terminal isn't reading what was pasted. Ctrl+C drops it."));
    };
    // The jobs share the session, so it outlives its entry in sessions_. If one can't be run, the
    // hang-up ends those that were.
    if (!workers_.run(
            [session, not_read](std::stop_token stop) { session->pty_writer_thread(not_read, stop); }) ||
        !workers_.run([session](std::stop_token stop) { session->pty_reader_thread(stop); }) ||
        !workers_.run([this, id, session](std::stop_token stop) { serve(id, *session, stop); })) {
        session->hang_up();
        return fail("Could not attach to the terminal: " + system_error_text(EAGAIN));
    }
    // starting_ is still held, so even when a shell ends at once, serve finds the new entry before
    // it reports.
    const std::lock_guard held(lock_);
    sessions_[id] = session;
    return chosen;
}

void PtyState::serve(const std::string& id, PtySession& session, std::stop_token stop) {
    const auto code = session.pty_emitter_thread(
        [&](std::string text) {
            events_.emit_json_and_wait("pty-output", write_record(PtyOutput{id, std::move(text)}));
        },
        stop);
    // A restart is a kill and a start under the same id: the new terminal must not hear of the old one's end.
    constexpr auto time_for_a_restart = 60ms;
    std::this_thread::sleep_for(time_for_a_restart);
    const std::lock_guard starting(starting_);
    // After a plain kill the id has no holder and the exit is reported. After a restart another
    // session holds it, and the old one's exit is kept quiet.
    if (const auto holder = find(id); !holder || holder.get() == &session)
        events_.emit("pty-exit", PtyExit{id, code});
}

Result<> PtyState::pty_write(const std::string& id, const std::string& data) {
    const auto session = find(id);
    if (!session) return fail("That terminal isn't running.");
    return session->write(data);
}

Result<> PtyState::pty_resize(const std::string& id, std::uint16_t cols, std::uint16_t rows) {
    const auto session = find(id);
    return session ? session->resize({cols, rows}) : Result<>{};
}

void PtyState::pty_pause(const std::string& id, bool paused) {
    if (const auto session = find(id)) session->pause_output(paused);
}

void PtyState::pty_kill(const std::string& id) {
    const std::lock_guard held(lock_);
    if (const auto removed = sessions_.extract(id)) removed.mapped()->hang_up();
}

std::map<std::string, bool> PtyState::pty_busy(const std::vector<std::string>& ids) const {
    std::unique_lock held(lock_);
    // Works on a copy, so that looking through the processes doesn't hold up other calls.
    auto asked = sessions_;
    held.unlock();
    if (!ids.empty())
        std::erase_if(asked, [&](const auto& session) { return !std::ranges::count(ids, session.first); });
    if (asked.empty()) return {};

    const auto parents = processes_with_children();
    std::map<std::string, bool> busy;
    for (const auto& [id, session] : asked) {
        const auto shell = session->running_shell();
        // A terminal that has ended but is still listed is reported as not busy.
        busy[id] = shell && parents.contains(*shell);
    }
    return busy;
}

std::shared_ptr<PtySession> PtyState::find(const std::string& id) const {
    const std::lock_guard held(lock_);
    const auto found = sessions_.find(id);
    return found == sessions_.end() ? nullptr : found->second;
}

} // namespace zizo
