// MCP's stdio transport: a child process, and one JSON-RPC message a line.
#include "agent/mcp/server_processes.h"
#include "agent/mcp/transport.h"
#include "agent/state/keeper.h"
#include "base/encoding.h"
#include "base/login_environment.h"
#include "base/process.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <condition_variable>
#include <mutex>
#include <thread>

namespace zizo {

namespace {

using Deadline = std::chrono::steady_clock::time_point;

Milliseconds left_until(Deadline deadline) {
    return std::max(0ms, std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now()));
}

// The last lines on a server's standard error, which mostly say why it failed. Its pipe is emptied all the
// time: a full one would stop the server.
class StderrTail {
public:
    StderrTail(ChildProcess& child, const McpServerConfig& config)
        : config_(config), reader_([this, &child](std::stop_token stop) { read(child, stop); }) {}

    // Of a server that has ended, the last line may still be under way.
    void wait_for_end() const {
        std::unique_lock held(lock_);
        changed_.wait_for(held, 500ms, [this] { return has_ended_; });
    }

    std::string suffix() const {
        const std::lock_guard held(lock_);
        return lines_.empty() ? "" : " - server said: " + truncate_ellipsis_n(join(lines_, " | "), 400);
    }

private:
    void read(ChildProcess& child, const std::stop_token& stop) {
        constexpr std::size_t longest_line = 16 * 1024; // far more than is shown: no secret is cut in two
        std::string line;
        while (true) {
            const auto piece = child.read_error(1h, stop);
            if (!piece && piece.error().kind == FailureKind::timed_out) continue;
            if (!piece || piece->empty()) break;
            const auto parts = split(*piece, "\n");
            for (const std::string_view& part : parts) {
                line += part.substr(0, longest_line - line.size());
                if (&part != &parts.back()) add(std::exchange(line, {}));
            }
        }
        add(line);
        const std::lock_guard held(lock_);
        has_ended_ = true;
        changed_.notify_all();
    }

    void add(std::string_view line) {
        if (is_blank(line)) return;
        std::string shown = truncate_ellipsis_n(without_secrets(to_valid_utf8(trim(line)), config_), 200);
        const std::lock_guard held(lock_);
        lines_.push_back(std::move(shown));
        if (lines_.size() > 6) lines_.erase(lines_.begin());
    }

    const McpServerConfig config_;
    mutable std::mutex lock_;
    mutable std::condition_variable changed_;
    std::vector<std::string> lines_;
    bool has_ended_ = false;
    std::jthread reader_;
};

class StdioTransport final : public McpTransport {
public:
    StdioTransport(ChildProcess child, const McpServerConfig& config, std::filesystem::path place_of_keeper)
        : place_of_keeper_(std::move(place_of_keeper)), child_(std::move(child)), tail_(child_, config) {}
    // A server may save what it has when its input ends. The tree has also what a launcher like npx leaves
    // behind.
    ~StdioTransport() override {
        child_.close_input();
        child_.wait(1200ms);
        child_.end_tree(300ms);
    }

    Result<Json> exchange(const Json& request, Milliseconds limit, std::stop_token stop) override {
        const Deadline deadline = std::chrono::steady_clock::now() + limit;
        TRY(send(request, deadline, stop));
        auto reply = read_reply(request, deadline, stop);
        if (!reply && reply.error().kind != FailureKind::other) cancel(request);
        return reply;
    }

    void notify(const Json& notification, std::stop_token stop) override {
        (void)send(notification, std::chrono::steady_clock::now() + 10s, stop);
    }

    bool is_alive() const override { return !is_broken_ && !child_.exit_code(); }
    std::string last_words() const override { return tail_.suffix(); }
    std::filesystem::path place_of_keeper() const override { return place_of_keeper_; }

private:
    Result<> send(const Json& message, Deadline deadline, const std::stop_token& stop) {
        const auto written = child_.write(write_json(message) + "\n", left_until(deadline), stop);
        if (written) return {};
        is_broken_ = true; // half a line may stand in its input
        if (written.error().kind != FailureKind::other) return given_up(written.error());
        tail_.wait_for_end();
        if (child_.wait(100ms)) return fail("the server exited" + last_words());
        return fail(fmt::format("write error: {}{}", written.error().sentence, last_words()));
    }

    // A server that is still at it would go on with what the user has stopped, or what is called anew.
    void cancel(const Json& request) {
        const Json cancelled = {{"jsonrpc", "2.0"},
                                {"method", "notifications/cancelled"},
                                {"params", {{"requestId", request.at("id")}}}};
        (void)send(cancelled, std::chrono::steady_clock::now() + 20ms, {});
    }

    // Between the messages stand logs, and late replies to earlier requests.
    Result<Json> read_reply(const Json& request, Deadline deadline, const std::stop_token& stop) {
        while (true) {
            const std::string line = TRY(read_line(deadline, stop));
            if (!trim_start(line).starts_with('{')) continue;
            auto message = parse_json(line);
            if (!message) continue;
            if (is_mcp_reply_to(*message, request)) return message;
            if (const auto answer = answer_to_mcp_server(*message)) TRY(send(*answer, deadline, stop));
        }
    }

    // Half a line outlasts a time-out.
    Result<std::string> read_line(Deadline deadline, const std::stop_token& stop) {
        std::size_t end = unread_.find('\n', begin_);
        while (end == std::string::npos) {
            unread_.erase(0, std::exchange(begin_, 0));
            const std::size_t searched = unread_.size();
            unread_ += TRY(read_piece(deadline, stop));
            end = unread_.find('\n', searched);
        }
        const std::size_t begin = std::exchange(begin_, end + 1);
        return unread_.substr(begin, end - begin);
    }

    Result<std::string> read_piece(Deadline deadline, const std::stop_token& stop) {
        if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        if (left_until(deadline) == 0ms) return fail("timed out" + last_words(), FailureKind::timed_out);
        if (unread_.size() > longest_mcp_message) {
            is_broken_ = true;
            unread_ = {};
            return fail("read error: the answer is larger than 64 MiB");
        }
        auto piece = child_.read(left_until(deadline), stop);
        if (piece && !piece->empty()) return piece;
        if (!piece && piece.error().kind != FailureKind::other) return given_up(piece.error());
        is_broken_ = true;
        if (!piece) return fail("read error: " + piece.error().sentence);
        tail_.wait_for_end();
        return fail("the server exited" + last_words());
    }

    std::unexpected<Failure> given_up(const Failure& why) const {
        return fail(why.kind == FailureKind::stopped ? "Stopped." : "timed out" + last_words(), why.kind);
    }

    const std::filesystem::path place_of_keeper_;
    ChildProcess child_;
    StderrTail tail_;
    std::string unread_;
    std::size_t begin_ = 0; // of the next line in it
    bool is_broken_ = false;
};

} // namespace

Result<std::unique_ptr<McpTransport>> start_mcp_program(const McpServerConfig& config, std::stop_token stop) {
    // What the user has installed for himself, as with nvm or pipx, is on the PATH of his shell alone.
    ProcessSpec spec{.arguments = config.args,
                     .environment = config.env,
                     .whole_environment = login_environment(std::move(stop))};
    spec.arguments.insert(spec.arguments.begin(), config.command);
    spec.environment.merge(environment_of_server(config));
    // Not in a temporary folder, as all that lies beside it counts as ours.
    constexpr std::uint64_t most_kept = 512 * 1024 * 1024; // of one call
    const auto ours = app_data_dir();
    const std::filesystem::path place =
        ours ? *ours / "undo" / ("server-" + random_uuid()) : std::filesystem::path();
    if (ours) spec.environment.merge(environment_to_keep_in(place, most_kept));
    auto child = ChildProcess::start(spec);
    if (!child)
        return fail(fmt::format("couldn't start '{}': {} - is it installed and on PATH?", config.command,
                                child.error().sentence));
    return std::make_unique<StdioTransport>(std::move(*child), config, place);
}

} // namespace zizo
