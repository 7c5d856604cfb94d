/*
 * Runs a bridge and an agent API on loopback sockets over a scripted backend, with run() in the
 * agent's place: it notes the prompt under the task's source and blocks until end_run() names that
 * source or a stop arrives. PretendedExtension is the browser's side, a WebSocket client that
 * pairs and then reads frames in a short text form. The workers' threads and the test's own thread
 * meet in started and ended, both under lock. connection_to and raw_exchange talk bare TCP to a
 * port instead.
 */
#pragma once

#include "base/text.h"
#include "base/waiting.h"
#include "link/api/agent_api.h"
#include "link/bridge_server.h"
#include "net/web_socket.h"
#include "settings/window_preferences.h"
#include "support/eventually.h"
#include "support/recorded_shell.h"
#include "support/scripted_backend.h"
#include "support/test_clock.h"
#include "support/test_home.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>
#include <set>

namespace zizo {

// Port 0 lets the system pick a free port, so the real one has to be read back, as from
// link_info().
inline constexpr std::uint16_t any_free_port[] = {0};

// The bridge and the agent API on real sockets, before an agent whose runs last until the test ends them.
struct DesktopWithPeers {
    // Returns after waiting for both listeners, since PretendedExtension connects to whatever port
    // link_info() gives at that moment.
    DesktopWithPeers() {
        backend.sign_in();
        workers.run([this](std::stop_token stop) { bridge_listen(bridge, any_free_port, stop); });
        workers.run([this](std::stop_token stop) { api.agent_api_listen(any_free_port, stop); });
        eventually([this] { return bridge.link_info().port != 0 && api.agent_api_info().running; });
    }
    // The workers finish while every member still lives: bridge and api are declared after
    // workers, so they would otherwise be destroyed first, with the listeners still using them.
    ~DesktopWithPeers() { workers.finish(60s); }

    // A source stays in ended for good. Ending it before its run starts, or starting it again
    // later, makes that run answer at once.
    void end_run(const std::string& source) {
        const std::lock_guard held(lock);
        ended.insert(source);
        changed.notify_all();
    }
    std::map<std::string, std::string> prompts() { // of the runs that have started
        const std::lock_guard held(lock);
        return started;
    }
    // Two things can stop a run: the task's own registration, which ends just this one, and the
    // token that comes with the call.
    Result<std::string> run(const PeerTask& task, std::stop_token stop) {
        const AnyStop either(task.registration->stop(), std::move(stop));
        std::unique_lock held(lock);
        // Appended, not assigned: a second run for the same source makes the text longer, which is
        // how tests notice it.
        started[task.source] += task.prompt;
        // The wait returns the predicate's last value, so a source that has been ended gets its
        // answer even if a stop came as well.
        if (changed.wait(held, either.token(), [&] { return ended.contains(task.source); }))
            return "Answer of " + task.source;
        return fail("Stopped.", FailureKind::stopped);
    }

    // Guards started and ended.
    std::mutex lock;
    std::condition_variable_any changed;
    std::map<std::string, std::string> started;
    std::set<std::string> ended;
    std::atomic<int> shown = 0, calls_heard = 0; // shown: bars and files

    // The order matters from here on: members are built from those above them, up to services, the
    // bridge that takes them and the API that takes the bridge.
    TestHome home;
    TestClock clock;
    ScriptedBackend backend;
    RecordedEvents events;
    RecordedWindows windows;
    Workers workers;
    HistoryWriter history{backend.client, events, workers, backend.folder(), clock};
    WindowPreferences preferences{backend.folder(), events, windows};
    UsageEvents usage_events{backend.client, preferences, workers, "0.2.26", backend.folder()};
    Session session{backend.client,
                    [this](const AuthChange& change) { events.emit("auth-changed", change); }};
    RunRegistries runs;
    RunFiles files;
    const LinkServices services{
        .workers = workers,
        .events = events,
        .secrets = backend.secrets,
        .backend = backend.client,
        .history = history,
        .session = session,
        .usage_events = usage_events,
        .runs = runs,
        .files = files,
        .run_task = [this](PeerTask task, std::stop_token stop) { return run(task, std::move(stop)); },
        .reveal_in_explorer = [this](const std::string&) { return ++shown, Result<>(); },
        .show_pilot_bar = [this] { ++shown; },
        .listen_to_call = [this](std::string, std::stop_token) { return ++calls_heard, Result<>(); },
        .folder = backend.folder(),
        .version = "0.2.26",
        .clock = clock};
    Bridge bridge{services};
    AgentApi api{bridge};
};

// The extension's end of a connection.
class PretendedExtension {
public:
    // What pairing brings is read and dropped, so a test's first next() sees only later frames.
    // With pairs false the test sends hello itself and can look at what follows it.
    explicit PretendedExtension(DesktopWithPeers& desktop, bool pairs = true)
        : socket_(WebSocket::connect("ws://127.0.0.1:" + std::to_string(desktop.bridge.link_info().port), {})
                      .value()) {
        if (pairs) ask("hello", {{"pairCode", desktop.bridge.link_info().pair_code}});
        heard();
    }

    void send(std::string_view type, Json frame = Json::object()) {
        frame["type"] = type;
        send_text(write_json(frame));
    }
    // Whoever hangs up meanwhile is noticed with what should come next.
    void send_text(std::string_view text) { (void)socket_.send(text); }
    Json next() { return parse_json(socket_.receive(60s).value().value().data).value(); }
    // Takes the very next frame for the answer, so nothing else may be on its way; where something
    // may be, use heard().
    Json ask(std::string_view type, Json frame = Json::object()) {
        return send(type, std::move(frame)), next();
    }

    // "desktop_queued c 1": what came before the answer to a ping, by which time all that was sent is dealt
    // with.
    std::vector<std::string> heard() {
        // An empty list proves silence without waiting for a timeout, because frames keep their
        // order on the socket and the pong comes last.
        std::vector<std::string> frames;
        for (Json frame = ask("ping"); frame["type"] != "pong"; frame = next())
            frames.push_back(in_short(frame));
        return frames;
    }
    // Joins the type and those of the listed keys that are present, in this order: strings bare,
    // other values as JSON. An empty string still adds its blank, hence "status d queued " with a
    // space at the end.
    static std::string in_short(const Json& frame) {
        std::string text = frame["type"];
        for (const char* key : {"id", "position", "status", "step", "message", "text", "result", "error"})
            if (const Json* value = member(frame, key))
                text += " " + (value->is_string() ? value->get<std::string>() : value->dump());
        return text;
    }
    void leave() { socket_.close(); }

private:
    WebSocket socket_;
};

inline Descriptor connection_to(std::uint16_t port) {
    Descriptor connection(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
    connect(connection.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
    return connection;
}

// All that the server says to these bytes.
inline std::string raw_exchange(std::uint16_t port, std::string_view request) {
    const Descriptor connection = connection_to(port);
    // Without MSG_NOSIGNAL, writing to a peer that has hung up would raise SIGPIPE and end the
    // whole test program.
    send(connection.get(), request.data(), request.size(), MSG_NOSIGNAL);
    std::string reply;
    char piece[4096];
    // Reads until the server closes (0) or an error comes (-1), so the request must be one after
    // which the server hangs up.
    for (ssize_t count; (count = recv(connection.get(), piece, sizeof piece, 0)) > 0;)
        reply.append(piece, count);
    return reply;
}

} // namespace zizo
