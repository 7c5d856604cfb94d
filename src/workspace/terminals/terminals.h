#pragma once

#include "base/result.h"
#include "base/workers.h"
#include "platform/events.h"
#include "workspace/terminals/shells.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>

namespace zizo {

class PtySession;

// The terminals of the workspace, by ids that the page chooses. What they say comes as "pty-output", and
// after the last of it "pty-exit". They run on the workers, and get their hang-up when those finish.
class PtyState {
public:
    PtyState(Events& events, Workers& workers) : events_(events), workers_(workers) {}

    // Takes the place of a terminal with this id. Without such a folder it starts at home, without such a
    // shell the first one.
    Result<ShellInfo> pty_spawn(const std::string& id, const std::optional<std::string>& cwd,
                                std::uint16_t cols, std::uint16_t rows,
                                const std::optional<std::string>& shell);
    Result<> pty_write(const std::string& id, const std::string& data); // never waits for the program
    Result<> pty_resize(const std::string& id, std::uint16_t cols, std::uint16_t rows);
    // Back-pressure: a page that is behind with drawing holds the output up, and with it the program.
    void pty_pause(const std::string& id, bool paused);
    void pty_kill(const std::string& id);
    // Whether the shell runs a program, for each of them that is known; for all when none is named.
    std::map<std::string, bool> pty_busy(const std::vector<std::string>& ids) const;

private:
    std::shared_ptr<PtySession> find(const std::string& id) const;
    void serve(const std::string& id, PtySession& session, std::stop_token stop);

    Events& events_;
    Workers& workers_;
    std::mutex starting_; // from the end of an id's old terminal until its new one is there
    mutable std::mutex lock_;
    std::map<std::string, std::shared_ptr<PtySession>> sessions_; // an ended one stays until it is killed
};

} // namespace zizo
