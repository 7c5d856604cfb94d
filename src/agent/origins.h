#pragma once

#include "base/record.h"

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zizo {

// What a call has brought to this machine from outside, or made of it.
struct Arrival {
    std::string source;               // "https://example.org/game.zip"
    std::int64_t begin = 0, end = 0;  // Unix nanoseconds: what came up meanwhile is meant,
    std::uint64_t number = 0;         // or the one file that has this inode
    std::vector<std::string> names{}; // of something that goes on: only what is called so
    bool may_run = false; // a project that was cloned to be worked on, or what the user has allowed

    static constexpr auto fields() {
        return record(FOR_EACH(FIELD_OF_ITS_NAME, Arrival, source, begin, end),
                      FOR_EACH(FIELD_OR_DEFAULT, Arrival, number, names, may_run));
    }
    bool operator==(const Arrival&) const = default;
};

// As a checkpoint keeps it.
struct KnownOrigins {
    std::vector<Arrival> arrivals{};
    std::string last_read{};

    FIELDS_OR_DEFAULTS(KnownOrigins, arrivals, last_read)
    bool operator==(const KnownOrigins&) const = default;
};

// Where the files of a task are from, and what strangers have told it. It goes by the time of a file's birth,
// which stays when it is moved, renamed or made executable. From any thread.
class Origins {
public:
    explicit Origins(KnownOrigins known = {}) : known_(std::move(known)) {}

    void go_on_from(KnownOrigins earlier); // the task before it in the same conversation: "now start it"

    void arrived(Arrival arrival);
    void arrived_as(Arrival arrival, const std::filesystem::path& file); // that one alone
    void allow(std::string_view source); // what came from there may run from now on

    std::optional<Arrival> of(const std::filesystem::path& file) const; // or folder; none: it is from here
    bool are_known() const; // else no file needs to be asked about

    // A page, a mail, a stranger's file: what the task notes from now on may be their words.
    void note_read(std::string source);
    std::string last_read() const; // empty: nothing yet

    KnownOrigins known() const;

private:
    mutable std::mutex lock_;
    KnownOrigins known_;
};

// Now, as files are stamped: their clock ticks slowly, and nothing that comes up after `begin` may seem
// older.
std::int64_t begin_of_arrivals();
std::int64_t end_of_arrivals();

} // namespace zizo
