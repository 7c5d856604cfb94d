/*
 * Decides which calls in a reply count. Calls sent twice are dropped first; only if no proper call
 * is left is the end of the text read for written ones, which then replace the reply's parts or
 * leave them as they are. What was decided stays in the run: whether its model writes calls, and
 * which written ones wait for being repeated.
 */
#include "agent/run/model/settled_calls.h"

#include "agent/safety/call_reading.h"
#include "base/text.h"
#include "models/written_calls.h"

#include <algorithm>
#include <cctype>

namespace zizo {

namespace {

// Null for a call without a name too. The pointer leads into the part, so it must not be used
// after the part was moved.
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
            // The whole call is compared, with its id. Two equal calls with different ids are both
            // kept, and so are those without an id.
            if (std::ranges::find(seen, *call) != seen.end()) continue;
            seen.push_back(*call);
        }
        kept.push_back(std::move(part));
    }
    parts = std::move(kept);
}

// The conversation is JSON, and whoever quotes from it may break the lines anew.
std::string without_punctuation(std::string_view json) {
    // Keeps letters, digits, brackets, braces and all bytes beyond ASCII, so that spacing, quotes
    // and escapes make no difference: {"a": "x\ny"} becomes {axy}.
    std::string kept;
    for (std::size_t at = 0; at < json.size(); ++at) {
        const auto sign = static_cast<unsigned char>(json[at]);
        if (sign == '\\') {
            // A run of backslashes counts as one, because JSON quoted within JSON is escaped
            // several times.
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

bool is_quoted(const Run& run, std::string_view written) {
    return std::ranges::any_of(run.history.pieces(), [&](std::string_view piece) {
        return !piece.starts_with(R"({"inlineData")") && without_punctuation(piece).contains(written);
    });
}

// Thoughts are left out, so a call that the model only thinks about is not made.
std::string said_in(const Json& parts) {
    std::string text;
    for (const Json& part : parts)
        if (bool_member(part, "thought") != true) text += text_member(part, "text").value_or("");
    return strip_think_tags(text);
}

// An example of a call looks like one. So the first that would change anything has to be written once more,
// after the model was told how to show one.
bool is_surely_meant(const Run& run, std::span<const CompletedCall> calls) {
    const auto changes_more_than_its_own = [&](const CompletedCall& written) {
        ToolCall call{written.name, parse_json(written.arguments).value_or(Json::object())};
        if (const Tool* tool = run.find_tool(written.name)) call.tool = &tool->record;
        return call.tool->effect > Effect::own && does_more_than_look(call);
    };
    // One call that changes something holds back all of them, until the model has shown that it
    // writes its calls or was asked for one.
    return run.writes_calls || run.asked_for_a_call || std::ranges::none_of(calls, changes_more_than_its_own);
}

void take_written_calls(Run& run, Json& parts) {
    const std::string said = said_in(parts);
    const auto written = calls_at_the_end(said, run.offered.names);
    if (!written || !written->all_readable) return;
    std::vector<CompletedCall> calls;
    std::vector<std::string> texts;
    for (const WrittenCall& call : written->calls) {
        const std::string tool = offered_name(call.name, run.offered.names);
        texts.push_back(without_punctuation(call.written));
        // The model's first writing may by now stand in the conversation, and its second would
        // pass for a quotation of it. Calls that were held back are therefore exempt.
        const bool was_shown = std::ranges::find(run.shown_calls, texts.back()) != run.shown_calls.end();
        // All or nothing: one call that is not offered or is quoted leaves the whole reply as
        // text.
        if (!run.offered.has(tool) || (!was_shown && is_quoted(run, texts.back()))) return;
        calls.push_back({tool, call.arguments});
    }
    if (!is_surely_meant(run, calls)) {
        // Kept in the reduced form, so the repetition may differ in spacing and quotes.
        run.shown_calls = std::move(texts);
        return;
    }
    run.writes_calls = true;
    run.asked_for_a_call = false;
    run.shown_calls.clear();
    parts = agent_parts(written->text, calls);
}

} // namespace

void settle_calls(Run& run, Json& reply) {
    if (!reply.is_object() || !reply.contains("parts") || !reply["parts"].is_array()) return;
    Json& parts = reply["parts"];
    drop_repeated_calls(parts);
    // A proper call settles it, and a written one beside it stays text.
    if (std::ranges::any_of(parts, call_in))
        run.asked_for_a_call = false;
    else
        take_written_calls(run, parts);
}

} // namespace zizo
