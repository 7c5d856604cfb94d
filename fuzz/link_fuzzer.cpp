// For libFuzzer: every input is what a peer could send, of the kind that FUZZ_FORMAT names. fuzz/run starts
// it.

#include "base/encoding.h"
#include "link/api/agent_api_request.h"
#include "link/desktop_with_peers.h"
#include "link/zizo_files.h"
#include "require.h"

namespace zizo {
namespace {

// The desktop is built on the first call and shared by all later inputs, so what one input changes
// in it is still there for the next. Both flags are set again on each call.
DesktopWithPeers& desktop() {
    static DesktopWithPeers desktop;
    desktop.backend.keeps_requests = desktop.events.keeps = false;
    return desktop;
}

// A frame a line, first from a stranger and then from a linked browser, which has the task "ID" of ours.
void take_frames(std::string_view text) {
    Bridge& bridge = desktop().bridge;
    if (desktop().backend.client.is_signed_in())
        desktop().backend.client.clear_session(); // requests take long
    // The stranger's frames must parse, for `value()` throws otherwise, and must be a pong or say
    // `paired: false` or `ok: false`. A missing key counts as true, so a frame with none of these
    // ends the run.
    const ConnectionId stranger = bridge.connect({[](std::string frame) {
        const Json told = parse_json(frame).value();
        require(told["type"] == "pong" || told.value("paired", true) == false ||
                    told.value("ok", true) == false,
                "a stranger is only refused");
    }});
    const ConnectionId browser =
        bridge.connect({[](std::string frame) { require(Json::accept(frame), "a frame is JSON"); }});
    bridge.connections.link(browser, "code");
    const std::string id = bridge.delegations.tool_delegate_to_browser("main", "Look", {}, {}).value();
    // The id is made only now, after the browser is linked, so an input can't know it. Writing
    // "ID" lets it name the waiting task all the same.
    const std::string frames = replace_all(std::string(text), "ID", id);
    // Each line goes to the stranger first and then to the browser, so the stranger's second line
    // already meets what the browser's first has changed.
    for (const std::string_view frame : split_lines(frames))
        for (const ConnectionId from : {stranger, browser})
            bridge.bridge_dispatch(from, std::string(frame));
    bridge.disconnect(browser);
    bridge.disconnect(stranger);
    // With 0s there is no waiting: the disconnect above must itself have ended the task.
    require(bridge.delegations.collect(id, 0s, {}).has_value(), "a task ends with its browser");
}

void take_file_blocks(std::string_view bytes) {
    const std::string text = to_valid_utf8(bytes);
    // Where the last block ended. Blocks may touch, as 0 to 5 and 5 to 9 do, but may neither
    // overlap nor be empty.
    std::size_t end = 0;
    for (const ZizoFileBlock& block : parse_zizo_file_blocks(text)) {
        require(end <= block.start && block.start < block.end && block.end <= text.size(),
                "blocks lie in order");
        end = block.end;
    }
    require(is_valid_utf8(mark_browser_files(text)), "a marked text is UTF-8");
    const fs::path name = sanitize_file_name(text);
    require(name == name.filename() && !name.string().starts_with('.') && name.string().size() <= 255,
            "a file stays in its folder");
    (void)base64_decode_std(text);
}

void take_request(std::string_view bytes) {
    static const AgentApiInfo api = desktop().api.agent_api_set(true, false);
    const std::string whole = replace_all(std::string(bytes), "TOKEN", api.token);
    std::size_t given = 0;
    const auto request = read_agent_api_request([&] {
        // Pieces have 1 to 97 bytes, depending on the input's size: 200 bytes come 7 at a time. At
        // the end `given` equals the size, and `substr` yields the empty piece.
        const std::string piece = whole.substr(given, 1 + whole.size() % 97);
        given += piece.size();
        return piece;
    });
    if (!request) return;
    // Stopped before the call, so that a handler that heeds the token doesn't wait.
    std::stop_source no_waiting;
    no_waiting.request_stop();
    const std::string reply = desktop().api.agent_api_handle(*request, {}, no_waiting.get_token());
    // A request with an Origin header must get a 4xx even when it has the token.
    require(reply.starts_with("HTTP/1.1 4") || (whole.contains(api.token) && !request->header("origin")),
            "only who has the token is served");
}

} // namespace
} // namespace zizo

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
    static const std::string_view format = std::getenv("FUZZ_FORMAT") ? std::getenv("FUZZ_FORMAT") : "";
    // A format that is unset or unknown is taken as file blocks.
    const auto take = format == "frames" ? zizo::take_frames
                      : format == "http" ? zizo::take_request
                                         : zizo::take_file_blocks;
    take({bytes, size});
    return 0;
}
