// What a run costs beside its model and its tools: the time from a reply of the model to the next request, in
// a run of 400 steps whose conversation is as long as it may get, with a screenshot in every step.

#include "measure.h"
#include "support/agent_at_work.h"

namespace zizo {
namespace {

// The number of read_file calls before the model closes with a text. measure() takes the first and
// the last 50 intervals, so it must not fall below 50.
constexpr std::size_t steps = 395;

std::shared_ptr<const Picture> screenshot() {
    Pixels pixels({1280, 720});
    // Runs over all 921,600 pixels through the pointer to the first row, which requires that the
    // rows follow each other without gaps.
    for (std::size_t i = 0; i < pixels.count(); ++i)
        pixels.row(0)[i] = std::uint32_t(i * 2654435761u); // noise, which makes a large JPEG
    return std::make_shared<Picture>(jpeg_picture(pixels, 1280, 30).value());
}

// answer() plays the server and read() the tool, and they share the clock readings below. An
// interval runs from the end of one answer() to the beginning of the next, less the time that
// read() took in between.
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
        // The run comes first, because time_to_send() needs the size of the largest request. That
        // time is then taken off the intervals, which contain the sending as well.
        const RunEnd end = agent_.run("/goal read everything");
        const double sending = time_to_send();
        const auto row = [&](std::string_view which, auto first, auto last) {
            print_row(fmt::format("from the model's reply to the next request, {} steps of {}", which, steps),
                      fmt::format("{:.1f} ms, and {:.1f} ms to send {} KB", median({first, last}) - sending,
                                  sending, largest_request_ / 1024),
                      "3 ms, and sending");
        };
        // After a failed run there may be fewer than 50 intervals, and the iterators below would
        // leave the vector.
        if (end.kind != RunEnd::Kind::done) return print_row("a run of 395 steps", end.text, "its end");
        row("the first 50", between_.begin(), between_.begin() + 50);
        row("the last 50", between_.end() - 50, between_.end());
    }

private:
    ToolOutcome read() {
        const Stopwatch watch;
        // The number at the front makes each result different, and reads_ also tells answer() when
        // to stop.
        ToolOutcome outcome = tool_ok(fmt::format("{} {}", reads_++, std::string(19'900, 'x')));
        outcome.screenshot = Screenshot{.picture = picture_};
        in_tool_ = watch.milliseconds();
        return outcome;
    }

    ServedResponse answer(const ServedRequest& request) {
        // Before the first read there is no earlier reply to measure from, so the first request is
        // left out.
        if (reads_ > 0) between_.push_back(since_reply_.milliseconds() - in_tool_);
        largest_request_ = std::max(largest_request_, request.body.size());
        const Json part = reads_ < steps
                              ? ScriptedModel::call("read_file", {{"path", fmt::format("/{}", reads_)}})
                              : Json{{"text", "They say x."}};
        const auto reply = ScriptedBackend::reply(write_json({{"parts", {part}}}));
        // Started only after the reply has been written as JSON, so that this work is not charged
        // to the agent.
        since_reply_ = Stopwatch();
        return reply;
    }

    // The way to the server on this machine, and its reading.
    double time_to_send() {
        Stopwatch watch;
        std::vector<double> times;
        // The time is taken when the request has arrived, so the way back of the answer does not
        // count.
        agent_.backend.on("POST /api/nothing", [&](const ServedRequest&) {
            times.push_back(watch.milliseconds());
            return ScriptedBackend::reply("{}");
        });
        const std::string body(largest_request_, 'x');
        for (int i = 0; i < 50; ++i) {
            // Started anew for each sending; the handler reads this same stopwatch through its
            // reference.
            watch = Stopwatch();
            (void)agent_.backend.client.send({.path = "/api/nothing", .written_body = body}, {});
        }
        return median(times);
    }

    HurriedClock clock_;
    AgentAtWork agent_{clock_};
    // Made once and shared by all results, which keeps drawing and compressing out of the run.
    const std::shared_ptr<const Picture> picture_ = screenshot();

    std::size_t reads_ = 0, largest_request_ = 0;
    double in_tool_ = 0;
    Stopwatch since_reply_;
    std::vector<double> between_;
};

} // namespace
} // namespace zizo

int main() { zizo::AgentStepBench().measure(); }
