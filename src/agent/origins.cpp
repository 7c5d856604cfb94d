#include "agent/origins.h"

#include <sys/stat.h>

#include <algorithm>
#include <fcntl.h>
#include <ranges>

namespace zizo {

namespace {

// When it was made, and when its content last changed: what is copied over a file leaves that as old as it
// was, and what is put into a folder leaves that the user's. A file system that does not know the first tells
// when anything about it changed.
struct Times {
    std::int64_t born = 0, written = 0;
    std::uint64_t number = 0;
};

std::int64_t now_by(clockid_t clock) {
    struct timespec now{};
    ::clock_gettime(clock, &now);
    return now.tv_sec * 1'000'000'000 + now.tv_nsec;
}

std::optional<Times> times_of(const std::filesystem::path& path) {
    const auto nanoseconds = [](const struct statx_timestamp& time) {
        return time.tv_sec * 1'000'000'000 + time.tv_nsec;
    };
    struct statx found{};
    if (::statx(AT_FDCWD, path.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &found) != 0) return std::nullopt;
    const bool knows_birth = found.stx_mask & STATX_BTIME;
    const std::int64_t born = nanoseconds(knows_birth ? found.stx_btime : found.stx_ctime);
    return Times{born, S_ISDIR(found.stx_mode) ? born : nanoseconds(found.stx_mtime), found.stx_ino};
}

} // namespace

std::int64_t begin_of_arrivals() { return now_by(CLOCK_REALTIME_COARSE); }
std::int64_t end_of_arrivals() { return now_by(CLOCK_REALTIME); }

void Origins::go_on_from(KnownOrigins earlier) {
    const std::lock_guard held(lock_);
    known_.arrivals = std::move(earlier.arrivals);
}

void Origins::arrived(Arrival arrival) {
    constexpr std::size_t most = 500;
    const std::lock_guard held(lock_);
    auto& arrivals = known_.arrivals;
    if (arrivals.size() >= most) arrivals.erase(arrivals.begin());
    arrivals.push_back(std::move(arrival));
}

void Origins::arrived_as(Arrival arrival, const std::filesystem::path& file) {
    if (arrival.source.empty() && !of(file)) return; // it is known as the task's own
    const auto times = times_of(file);
    if (!times) return;
    arrival.begin = arrival.end = times->born;
    arrival.number = times->number;
    arrival.names.clear();
    arrived(std::move(arrival));
}

void Origins::allow(std::string_view source) {
    const std::lock_guard held(lock_);
    for (Arrival& arrival : known_.arrivals)
        arrival.may_run = arrival.may_run || arrival.source == source;
}

std::optional<Arrival> Origins::of(const std::filesystem::path& file) const {
    const auto times = times_of(file);
    if (!times || !are_known()) return std::nullopt;
    std::error_code unknown;
    const std::filesystem::path real = std::filesystem::canonical(file, unknown);
    const std::string name = real.filename(), folder = real.parent_path() / "";
    const std::lock_guard held(lock_);
    const auto newest_first = known_.arrivals | std::views::reverse;
    const auto found = std::ranges::find_if(newest_first, [&](const Arrival& arrival) {
        const auto came_then = [&](std::int64_t time) {
            return arrival.begin <= time && time <= arrival.end;
        };
        return (came_then(times->born) || came_then(times->written)) &&
               (arrival.number == 0 || arrival.number == times->number) &&
               (arrival.names.empty() || std::ranges::count(arrival.names, name) > 0 ||
                std::ranges::count(arrival.names, folder) > 0);
    });
    const bool is_own = found == newest_first.end() || found->source.empty();
    return is_own ? std::nullopt : std::optional(*found);
}

bool Origins::are_known() const {
    const std::lock_guard held(lock_);
    return !known_.arrivals.empty();
}

void Origins::note_read(std::string source) {
    const std::lock_guard held(lock_);
    known_.last_read = std::move(source);
}

std::string Origins::last_read() const {
    const std::lock_guard held(lock_);
    return known_.last_read;
}

KnownOrigins Origins::known() const {
    const std::lock_guard held(lock_);
    return known_;
}

} // namespace zizo
