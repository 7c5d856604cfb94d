#pragma once

#include "agent/state/checkpoint.h"

#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A task as it was left, for those that follow it in the same conversation.
struct PastTask {
    std::string id;           // of its mandate
    std::string source;       // the run's id
    std::string user;         // whose it is; empty: it is not known
    std::string start;        // of the program: beyond it the run's id means another place
    std::string conversation; // in the user's history; empty until it has been filed there
    std::string task;
    std::string status; // as in a checkpoint, or "done"
    std::uint64_t updated_at_ms = 0;
    RunLedger ledger;
    std::vector<UserAnswer> answers;
    KnownOrigins origins;

    static constexpr auto fields() {
        return record(FOR_EACH(FIELD_OF_ITS_NAME, PastTask, id, source, user, start, conversation, task,
                               status, updated_at_ms, ledger, answers),
                      field("origins", &PastTask::origins).or_default());
    }
};

// Where a task belongs: to a conversation of its user's, and before that is filed to the run's place in this
// start. The next user finds the same places.
struct TaskPlace {
    std::string source, conversation, user;
};

// One file for each task, for three days, like the copies of the files that it has changed. From any thread.
class PastTasks {
public:
    explicit PastTasks(fs::path folder, Clock& clock = system_clock());

    void keep(const Mandate& mandate, const TaskPlace& place, std::string_view task, std::string_view status,
              const RunLedger& ledger);
    void was_filed(std::string_view id, const std::string& conversation);
    void moved(const std::string& earlier, const std::string& now); // the conversation has another id
    // One that the end of the program has cut off before that: its chat has come back at the same place.
    void came_back(std::string_view id);

    std::vector<PastTask> at(const TaskPlace& place) const; // the newest first
    // The ids of a task and of those before it in the same conversation, the newest first.
    std::vector<std::string> in_conversation_of(const std::string& id) const;
    bool was_interrupted(const std::string& id) const;
    void remove_old() const;

private:
    fs::path file_of(std::string_view id) const;
    std::vector<PastTask> all() const; // with the lock held

    const fs::path folder_;
    Clock& clock_;
    const std::string start_;
    std::uint64_t last_kept_ = 0; // so that two of the same millisecond have an order
    mutable std::mutex lock_;     // of the files
};

} // namespace zizo
