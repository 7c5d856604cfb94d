#include "agent/run/prompt/conversation.h"

#include "agent/tools/output_spill.h"
#include "base/text.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace zizo {

namespace {

constexpr std::string_view compaction_note = "[EARLIER WORK - compacted";
constexpr std::string_view too_much_at_once = "…[cut: too much at once - get the rest by itself]";
constexpr std::string_view dropped_screenshot = "[earlier screenshot omitted to keep the request small]";

Json text_part(std::string_view text) { return {{"text", text}}; }

Json* function_response_body(Json& part) {
    if (!part.is_object()) return nullptr;
    const auto answer = part.find("functionResponse");
    if (answer == part.end() || !answer->is_object()) return nullptr;
    const auto body = answer->find("response");
    return body == answer->end() ? nullptr : &*body;
}

std::string text_or_json(const Json& value) {
    return value.is_string() ? value.get<std::string>() : write_json(value);
}

// What stays of a tool's result that is no longer new.
Json shortened_result(Json response) {
    constexpr std::size_t short_enough = 600;
    if (response.is_object()) response.erase("run_status"); // a newer one holds
    if (write_json(response).size() <= short_enough + short_enough / 2) return response;
    if (const Json* error = member(response, "error"))
        return {{"error", truncate_ellipsis(text_or_json(*error), short_enough)}, {"trimmed", true}};
    const std::string text = tool_result_text(response);
    Json shortened = {{"result_preview", truncate_ellipsis(text, short_enough)}};
    if (const auto files = spilled_files_in(text); !files.empty())
        shortened["full_output"] = files;
    else
        shortened["trimmed"] =
            "older result shortened to save space - re-run the tool if you need it in full";
    return shortened;
}

std::string output_text(const Json& result) {
    const std::string output = text_member(result, "stdout").value_or(""),
                      error = text_member(result, "stderr").value_or("");
    const std::string_view said = trim(output), complained = trim(error);
    if (said.empty() && complained.empty()) return "(no output)";
    if (said.empty()) return std::string(complained);
    if (complained.empty()) return std::string(said);
    return std::string(complained) + "\n" + std::string(said);
}

} // namespace

std::string tool_result_text(const Json& result) {
    if (const Json* error = member(result, "error")) return text_or_json(*error);
    if (member(result, "stdout") || member(result, "stderr")) return output_text(result);
    if (const Json* output = member(result, "output")) return text_or_json(*output);
    if (const Json* value = member(result, "result")) return text_or_json(*value);
    return write_json(result);
}

bool Conversation::Part::is_picture() const { return value.is_object() && value.contains("inlineData"); }

bool Conversation::Turn::has_results() const {
    return !of_model && std::ranges::any_of(parts, [](const Part& part) {
        return member(part.value, "functionResponse") != nullptr;
    });
}

void Conversation::add_turn(bool of_model, std::vector<Json> parts) {
    Turn& turn = turns_.emplace_back(of_model);
    for (Json& part : parts)
        turn.parts.emplace_back(std::move(part));
}

void Conversation::add_user_turn(std::vector<Json> parts) { add_turn(false, std::move(parts)); }
void Conversation::add_model_turn(std::vector<Json> parts) { add_turn(true, std::move(parts)); }

Conversation::Part& Conversation::add_to_user(Json part) {
    if (turns_.empty() || turns_.back().of_model) turns_.emplace_back(false);
    return turns_.back().parts.emplace_back(std::move(part));
}

void Conversation::add_note(std::string_view text) { add_to_user(text_part(text)); }
void Conversation::add_screenshot(Json picture) { add_to_user(std::move(picture)); }
void Conversation::add_attachment(Json picture) { add_to_user(std::move(picture)).attached = true; }

std::vector<std::size_t> Conversation::tool_result_turn_indexes() const {
    std::vector<std::size_t> indexes;
    for (std::size_t i = 0; i < turns_.size(); ++i)
        if (turns_[i].has_results()) indexes.push_back(i);
    return indexes;
}

void Conversation::trim_results(std::size_t keep, std::size_t least_saved) {
    std::vector<std::pair<Part*, Part>> shorter;
    std::size_t saved = 0;
    const auto indexes = tool_result_turn_indexes();
    for (std::size_t i = 0; i + keep < indexes.size(); ++i) {
        for (Part& part : turns_[indexes[i]].parts) {
            if (part.trimmed || !function_response_body(part.value)) continue;
            Part trimmed = part;
            Json& response = *function_response_body(trimmed.value);
            response = shortened_result(response);
            trimmed.write();
            trimmed.trimmed = true;
            saved += part.text.size() - std::min(part.text.size(), trimmed.text.size());
            shorter.emplace_back(&part, std::move(trimmed));
        }
    }
    if (saved < least_saved) return;
    for (auto& [part, trimmed] : shorter)
        *part = std::move(trimmed);
}

bool Conversation::halve_newest_results() {
    constexpr std::size_t short_enough = 600;
    const auto newest = std::ranges::find_if(turns_ | std::views::reverse, &Turn::has_results);
    std::vector<Json*> pieces;
    if (newest != turns_.rend())
        for (Part& part : newest->parts)
            if (Json* response = function_response_body(part.value))
                for (Json& piece : *response)
                    pieces.push_back(&piece);
    std::size_t longest = 0;
    for (const Json* piece : pieces)
        longest = std::max(longest, count_characters(text_or_json(*piece)));
    if (longest <= short_enough) return false;
    for (Json* piece : pieces)
        if (const std::string text = text_or_json(*piece); count_characters(text) > longest / 2)
            *piece = std::string(first_characters(text, longest / 2)).append(too_much_at_once);
    std::ranges::for_each(newest->parts, &Part::write);
    return true;
}

void Conversation::drop_old_screenshots(std::size_t keep, std::size_t most) {
    std::size_t count = 0;
    for (const Turn& turn : turns_)
        count += std::ranges::count_if(turn.parts,
                                       [](const Part& part) { return part.is_picture() && !part.attached; });
    if (count <= most) return;
    for (Turn& turn : turns_ | std::views::reverse) {
        for (Part& part : turn.parts | std::views::reverse) {
            if (!part.is_picture() || part.attached) continue;
            if (keep > 0)
                --keep;
            else
                part = Part(text_part(dropped_screenshot));
        }
    }
}

bool Conversation::compact(std::string_view summary, bool force) {
    constexpr std::size_t usual_keep = 8, forced_keep = 4, always_above = 20, large = 120'000;
    const auto results = tool_result_turn_indexes();
    const std::size_t keep = force ? forced_keep : usual_keep;
    if (results.size() <= keep) return false;
    if (!force && results.size() <= always_above && size_without_images() < large) return false;

    // The turns that stay begin with a turn of the model, which the oldest result that stays answers.
    std::size_t first_kept = results[results.size() - keep] - 1;
    while (first_kept >= 2 && !turns_[first_kept].of_model)
        --first_kept;
    if (first_kept < 2) return false;
    turns_.erase(turns_.begin() + 1, turns_.begin() + std::ptrdiff_t(first_kept));

    auto& task = turns_.front().parts;
    std::erase_if(task, [](const Part& part) {
        return text_member(part.value, "text").value_or("").starts_with(compaction_note);
    });
    task.emplace_back(text_part(std::string(compaction_note) +
                                " to save space. This is the authoritative record of what already happened; "
                                "do not redo completed steps.]\n" +
                                std::string(summary)));
    return true;
}

std::size_t Conversation::size_without_images() const {
    std::size_t size = 0;
    for (const Turn& turn : turns_)
        for (const Part& part : turn.parts)
            if (!part.is_picture()) size += part.text.size();
    return size;
}

std::vector<std::string_view> Conversation::pieces() const {
    std::vector<std::string_view> pieces = {"["};
    for (const Turn& turn : turns_) {
        pieces.push_back(R"({"parts":[)");
        for (const Part& part : turn.parts) {
            if (&part != &turn.parts.front()) pieces.push_back(",");
            pieces.push_back(part.text);
        }
        pieces.push_back(turn.of_model ? R"(],"role":"model"})" : R"(],"role":"user"})");
        if (&turn != &turns_.back()) pieces.push_back(",");
    }
    pieces.push_back("]");
    return pieces;
}

} // namespace zizo
