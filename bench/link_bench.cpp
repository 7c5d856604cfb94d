#include "link/desktop_with_peers.h"
#include "link/zizo_files.h"
#include "measure.h"

#include <fstream>

using namespace zizo;

namespace {

void measure_frames() {
    DesktopWithPeers desktop;
    PretendedExtension browser(desktop);
    const auto echo = WebSocketServer::listen(
        any_free_port, [](const ServedRequest&) { return std::nullopt; },
        [](WebSocket socket, const ServedRequest&, std::stop_token stop) {
            for (auto got = socket.receive(60s, stop); got && *got; got = socket.receive(60s, stop))
                (void)socket.send((*got)->data);
        });
    WebSocket bare = WebSocket::connect(fmt::format("ws://127.0.0.1:{}", echo->port()), {}).value();
    const auto times = compare(
        2000, [&] { browser.ask("status_request", {{"id", "a"}}); },
        [&] {
            (void)bare.send("a");
            (void)bare.receive(60s);
        });
    print_row("browser link: a frame there and back", fmt::format("{:.2f} ms", median(times.ours)), "1 ms",
              fmt::format("a bare WebSocket echo {:.2f} ms", median(times.theirs)));
}

// A closing line stands at the end, too short for any of them: each would be searched for up to there.
void measure_unclosed_blocks() {
    constexpr std::size_t size = 64 * 1024 * 1024;
    std::string alike, ever_shorter;
    while (alike.size() < size)
        alike += "````zizo-file\n";
    for (std::size_t length = 8200; length > 3; --length)
        ever_shorter += std::string(length, '`') + "zizo-file\n" + std::string(length - 1, '`') + "x\n";
    double slowest = 0;
    for (std::string* text : {&alike, &ever_shorter}) {
        *text += "```";
        slowest =
            std::max(slowest, median(times_of(3, [&] { *text = mark_browser_files(std::move(*text)); })));
    }
    print_row("browser link: 64 MiB of unclosed file blocks", fmt::format("{:.0f} ms", slowest), "1000 ms");
}

double megabytes(std::string_view what) {
    const std::string status = read_file("/proc/self/status").value();
    return std::atof(status.c_str() + status.find(what) + what.size()) / 1024;
}

// With a file, as the browser sends it at the end of a task.
void measure_a_large_message() {
    DesktopWithPeers desktop;
    PretendedExtension browser(desktop);
    const auto hand_over = [&](std::size_t size) {
        const std::string id =
            desktop.bridge.delegations.tool_delegate_to_browser("main", "Look", {}, {}).value();
        const std::string message = write_json(
            {{"type", "result"},
             {"id", id},
             {"ok", true},
             {"result", "```zizo-file\n{\"name\":\"a\",\"b64\":\"" + std::string(size, 'A') + "\"}\n```"}});
        const double before = megabytes("VmRSS:");
        std::ofstream("/proc/self/clear_refs") << 5; // the peak begins anew
        browser.send_text(message);
        const auto result = desktop.bridge.delegations.tool_check_browser_task(id, 60s, {});
        require(result && result->contains("saved to"), "the file has not arrived");
        const double peak = megabytes("VmHWM:");
        browser.heard();
        return std::pair(peak - before, megabytes("VmRSS:") - before);
    };
    hand_over(1000); // whose code is read then
    constexpr std::size_t size = 60'000'000;
    const auto [for_a_moment, afterwards] = hand_over(size);
    print_row("browser link: a message of 60 MB, of its size for a moment",
              fmt::format("{:.1f} times", for_a_moment / (size / 1024.0 / 1024)), "5 times");
    print_row("browser link: the same, afterwards", fmt::format("{:.0f} MB", afterwards), "0 MB");
}

} // namespace

int main() {
    measure_frames();
    measure_a_large_message();
    measure_unclosed_blocks();
}
