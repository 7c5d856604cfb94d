#include "link/desktop_with_peers.h"
#include "link/zizo_files.h"
#include "measure.h"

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
        2000,
        [&] {
            browser.ask("status_request", {{"id", "a"}});
        },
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
    for (const std::string& text : {alike + "```", ever_shorter + "```"})
        slowest = std::max(slowest, median(times_of(3, [&] { mark_browser_files(text); })));
    print_row("browser link: 64 MiB of unclosed file blocks", fmt::format("{:.0f} ms", slowest), "1000 ms");
}

} // namespace

int main() {
    measure_frames();
    measure_unclosed_blocks();
}
