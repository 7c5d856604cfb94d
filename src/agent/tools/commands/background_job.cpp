#include "agent/tools/commands/background_job.h"

#include "base/text.h"

#include <algorithm>
#include <csignal>

namespace zizo {

namespace {

constexpr std::size_t kept_output = 512 * 1024, largest_pipe = 64 * 1024;
constexpr auto for_ever = Milliseconds::max();

} // namespace

std::optional<bool> BackgroundJob::Look::ended_well() const {
    constexpr int stopped = -1, interrupted = 128 + SIGINT, terminated = 128 + SIGTERM;
    const int code = exit_code.value_or(stopped);
    if (running || code == stopped || code == interrupted || code == terminated) return std::nullopt;
    return code == 0;
}

BackgroundJob::BackgroundJob(Description description, ChildProcess process, const Clock& clock)
    : description(std::move(description)), clock_(clock), started_(clock.steady_now()),
      process_(std::move(process)), follower_([this](std::stop_token stop) { follow(stop); }) {}

BackgroundJob::~BackgroundJob() { stop(); }

void BackgroundJob::follow(std::stop_token stop) {
    {
        std::stop_source ended;
        const std::jthread watcher([&] {
            process_.wait(for_ever, stop);
            ended.request_stop();
        });
        while (read_piece(for_ever, ended.get_token()) > 0)
            continue;
    }
    // What it left behind may hold the stream open, so its own last words are what the pipe now has.
    for (std::size_t left = largest_pipe, count; left > 0 && (count = read_piece(0ms)) > 0;)
        left -= std::min(left, count);
    const auto [exit_code, remark, found_nothing] =
        description.request.exit_codes.judge(process_.exit_code().value_or(-1));
    {
        const std::lock_guard held(lock_);
        newest_output_ += remark;
        output_end_ += remark.size();
        drop_old_output();
        newest_output_.shrink_to_fit(); // it is remembered for a while
        exit_code_ = stopped_ ? -1 : exit_code;
        ended_ = true;
    }
    changed_.notify_all();
    if (description.has_ended) description.has_ended();
    process_.close_input();
    while (read_piece(for_ever, stop) > 0)
        continue;
}

std::size_t BackgroundJob::read_piece(Milliseconds limit, std::stop_token stop) {
    const auto piece = process_.read(limit, std::move(stop));
    if (!piece || piece->empty()) return 0;
    {
        const std::lock_guard held(lock_);
        newest_output_ += *piece;
        if (newest_output_.size() > 2 * kept_output) drop_old_output();
        output_end_ += piece->size();
        last_output_ = std::chrono::steady_clock::now();
    }
    changed_.notify_all();
    return piece->size();
}

void BackgroundJob::drop_old_output() {
    if (newest_output_.size() > kept_output) newest_output_.erase(0, newest_output_.size() - kept_output);
}

bool BackgroundJob::note_state() {
    if (ended_ && !end_seen_) end_seen_ = clock_.steady_now();
    return !ended_;
}

BackgroundJob::Look BackgroundJob::look(std::uint64_t from, const std::optional<std::string>& awaited) {
    std::unique_lock held(lock_);
    const std::uint64_t kept = std::min(newest_output_.size(), kept_output),
                        wanted = output_end_ - std::min(from, output_end_);
    std::string text = newest_output_.substr(newest_output_.size() - std::min(kept, wanted));
    Look now{.end = output_end_, .running = note_state(), .exit_code = exit_code_};
    held.unlock();
    text = without_colours(to_valid_utf8(text));
    now.matched = awaited && !awaited->empty() && text.contains(*awaited);
    now.text = without_progress(std::move(text));
    return now;
}

BackgroundJob::Look BackgroundJob::wait_output(std::uint64_t from, Milliseconds limit,
                                               const std::optional<std::string>& awaited,
                                               std::stop_token stop) {
    constexpr Milliseconds longest = 60s, pause = 400ms, between_looks = 80ms;
    const Time deadline = std::chrono::steady_clock::now() + std::min(limit, longest);
    while (true) {
        Look now = look(from, awaited);
        const bool is_over = stop.stop_requested() || std::chrono::steady_clock::now() >= deadline;
        if (now.matched || !now.running || is_over) return now;

        std::unique_lock held(lock_);
        const auto has_ended = [&] { return ended_; };
        const auto something_happened = [&] { return ended_ || output_end_ != now.end; };
        const Time wake = awaited || is_blank(now.text) ? deadline : std::min(deadline, last_output_ + pause);
        if (!changed_.wait_until(held, stop, wake, something_happened)) return now;
        // More will follow at once, and each look has to go through all of it.
        changed_.wait_until(held, stop, std::min(deadline, std::chrono::steady_clock::now() + between_looks),
                            has_ended);
    }
}

std::uint64_t BackgroundJob::output_end() const {
    const std::lock_guard held(lock_);
    return output_end_;
}

std::uint64_t BackgroundJob::read_until() const {
    const std::lock_guard held(lock_);
    return read_until_;
}

void BackgroundJob::was_read(const Look& look) {
    const std::lock_guard held(lock_);
    read_until_ = look.end;
    is_end_read_ |= !look.running;
}

Result<> BackgroundJob::write(std::string_view input, std::stop_token stop) {
    constexpr auto patience = 5s;
    auto written = process_.write(input, patience, std::move(stop));
    if (!written && written.error().kind == FailureKind::timed_out)
        return fail("it does not read its input", FailureKind::timed_out);
    return written;
}

bool BackgroundJob::stop() {
    {
        const std::lock_guard held(lock_);
        if (ended_) return true;
        stopped_ = true;
    }
    process_.end_tree(800ms); // a server gets to close its files
    std::unique_lock held(lock_);
    return changed_.wait_for(held, 1s, [&] { return ended_; });
}

bool BackgroundJob::is_running() {
    const std::lock_guard held(lock_);
    return note_state();
}

void BackgroundJob::note_ready() {
    const std::lock_guard held(lock_);
    was_ready_ = true;
}

std::optional<BackgroundJob::Time> BackgroundJob::end_seen() const {
    const std::lock_guard held(lock_);
    return end_seen_;
}

JobSummary BackgroundJob::summary() {
    const std::lock_guard held(lock_);
    const auto age = std::chrono::duration_cast<std::chrono::seconds>(clock_.steady_now() - started_);
    const bool is_running = note_state();
    const Look end{.running = is_running, .exit_code = exit_code_};
    return {.job_id = description.id,
            .name = description.name,
            .command = truncate_ellipsis(std::string(trim(description.request.line->text())), 120),
            .cwd = description.request.line->folder().string(),
            .pid = process_.id(),
            .running = is_running,
            .exit_code = exit_code_,
            .seconds = age.count(),
            .source = description.source,
            .unread_bytes = output_end_ - std::min(read_until_, output_end_),
            .mandate = description.mandate,
            .has_failed_unread = !is_end_read_ && end.ended_well() == false,
            .is_server = was_ready_ || (is_running && process_.listens())};
}

} // namespace zizo
