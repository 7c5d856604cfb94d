#include "agent/run/model/settled_calls.h"

#include "base/text.h"
#include "models/written_calls.h"

#include <algorithm>
#include <cctype>

namespace zizo {

namespace {

const Json* call_in(const Json& part) {
    const Json* call = member(part, "functionCall");
    return call && !is_blank(text_member(*call, "name").value_or("")) ? call : nullptr;
}

// One that was sent twice, and not one that the model makes twice.
void drop_repeated_calls(Json& parts) {
    std::vector<Json> seen;
    Json kept = Json::array();
    for (Json& part : parts) {
        const Json* call = call_in(part);
        if (call && text_member(*call, "id")) {
            if (std::ranges::find(seen, *call) != seen.end()) continue;
            seen.push_back(*call);
        }
        kept.push_back(std::move(part));
    }
    parts = std::move(kept);
}

// The conversation is JSON, and whoever quotes from it may break the lines anew.
std::string without_punctuation(std::string_view json) {
    std::string kept;
    for (std::size_t at = 0; at < json.size(); ++at) {
        const auto sign = static_cast<unsigned char>(json[at]);
        if (sign == '\\') {
            at = std::min(json.find_first_not_of('\\', at), json.size());
            if (at == json.size()) break;
            if (json[at] == 'u')
                at += 4;
            else if (!std::string_view("nrtbf").contains(json[at]))
                --at;
        } else if (sign >= 0x80 || std::isalnum(sign) || std::string_view("{}[]").contains(json[at])) {
            kept += json[at];
        }
    }
    return kept;
}

bool is_quoted(const Run& run, const WrittenCall& call) {
    const std::string written = without_punctuation(call.written);
    return std::ranges::any_of(run.history.pieces(), [&](std::string_view piece) {
        return !piece.starts_with(R"({"inlineData")") && without_punctuation(piece).contains(written);
    });
}

std::string said_in(const Json& parts) {
    std::string text;
    for (const Json& part : parts)
        if (bool_member(part, "thought") != true) text += text_member(part, "text").value_or("");
    return strip_think_tags(text);
}

void take_written_calls(const Run& run, Json& parts) {
    const std::string said = said_in(parts);
    const auto written = calls_at_the_end(said);
    if (!written || !written->all_readable) return;
    std::vector<CompletedCall> calls;
    for (const WrittenCall& call : written->calls) {
        const std::string tool = offered_name(call.name, run.offered.names);
        if (!run.offered.has(tool) || is_quoted(run, call)) return;
        calls.push_back({tool, call.arguments});
    }
    parts = agent_parts(written->text, calls);
}

} // namespace

void settle_calls(Run& run, Json& reply) {
    if (!reply.is_object() || !reply.contains("parts") || !reply["parts"].is_array()) return;
    Json& parts = reply["parts"];
    drop_repeated_calls(parts);
    if (std::ranges::any_of(parts, call_in)) {
        run.calls_properly = true;
        run.asked_for_a_call = false;
    } else if (!run.calls_properly) {
        take_written_calls(run, parts);
    }
}

} // namespace zizo
