// What a run costs beside its model and its tools: the time from a reply of the model to the next request, in
// a run of 400 steps whose conversation is as long as it may get, with a screenshot in every step.

#include "support/agent_at_work.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {
namespace {

using SteadyClock = std::chrono::steady_clock;
using Times = std::vector<double>; // in milliseconds

constexpr std::size_t steps = 395;

double since(SteadyClock::time_point start) {
    return std::chrono::duration<double, std::milli>(SteadyClock::now() - start).count();
}

double median(std::span<const double> times) {
    Times sorted(times.begin(), times.end());
    std::ranges::sort(sorted);
    return sorted[sorted.size() / 2];
}

std::shared_ptr<const Picture> screenshot() {
    Pixels pixels({1280, 720});
    for (std::size_t i = 0; i < pixels.count(); ++i)
        pixels.row(0)[i] = std::uint32_t(i * 2654435761u); // noise, which makes a large JPEG
    return std::make_shared<Picture>(jpeg_picture(pixels, 1280, 30).value());
}

class AgentStepBench {
public:
    AgentStepBench() {
        agent_.backend.keeps_requests = false;
        agent_.tools.add("read_file",
                         [this](const ToolCallContext&, const ToolArguments&) { return read(); });
        agent_.backend.on("POST /api/agent/step",
                          [this](const ServedRequest& request) { return answer(request); });
    }

    void measure() {
        const RunEnd end = agent_.run("/goal read everything");
        const double sending = time_to_send();
        const std::span<const double> times(between_);
        fmt::print("from the model's reply to the next request, steps 1 to 50 of {} | {:.1f} ms, {:.1f} ms "
                   "of them for "
                   "sending {} KB | 3 ms and sending | -\n",
                   times.size(), median(times.first(50)), sending, largest_request_ / 1024);
        fmt::print("the same, the last 50 steps ({}) | {:.1f} ms | as the first | -\n",
                   end.kind == RunEnd::Kind::done ? "it came to its end" : end.text, median(times.last(50)));
    }

private:
    ToolOutcome read() {
        const auto start = SteadyClock::now();
        ToolOutcome outcome = tool_ok(fmt::format("{} {}", reads_++, std::string(19'900, 'x')));
        outcome.image = picture_;
        in_tool_ = since(start);
        return outcome;
    }

    ServedResponse answer(const ServedRequest& request) {
        if (reads_ > 0) between_.push_back(since(replied_) - in_tool_);
        largest_request_ = std::max(largest_request_, request.body.size());
        const Json part = reads_ < steps
                              ? ScriptedModel::call("read_file", {{"path", fmt::format("/{}", reads_)}})
                              : Json{{"text", "They say x."}};
        const auto reply = ScriptedBackend::reply(write_json({{"parts", {part}}}));
        replied_ = SteadyClock::now();
        return reply;
    }

    // What the way to the server on this machine and its reading take.
    double time_to_send() {
        SteadyClock::time_point start;
        Times times;
        agent_.backend.on("POST /api/nothing", [&](const ServedRequest&) {
            times.push_back(since(start));
            return ScriptedBackend::reply("{}");
        });
        const std::string body(largest_request_, 'x');
        for (int i = 0; i < 50; ++i) {
            start = SteadyClock::now();
            (void)agent_.backend.client.send({.path = "/api/nothing", .written_body = body}, {});
        }
        return median(times);
    }

    HurriedClock clock_;
    AgentAtWork agent_{clock_};
    const std::shared_ptr<const Picture> picture_ = screenshot();

    std::size_t reads_ = 0, largest_request_ = 0;
    double in_tool_ = 0;
    SteadyClock::time_point replied_;
    Times between_;
};

} // namespace
} // namespace zizo

int main() { zizo::AgentStepBench().measure(); }
