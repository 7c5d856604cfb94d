#include "models/context_window.h"

#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <utility>

namespace zizo {

namespace {

constexpr std::string_view removal_note =
    "[Earlier steps were removed to fit the model's context window. Re-check anything you depend on - read "
    "files again rather than assuming.]";

// A message with what it weighs, which is asked again after every change.
struct WeighedMessage {
    explicit WeighedMessage(Json json)
        : message(std::move(json)), role(text_member(message, "role").value_or("")),
          length(count_characters(content())) {
        if (const Json* calls = member(message, "tool_calls")) overhead += write_json(*calls).size();
    }

    std::string_view content() const {
        const Json* text = member(message, "content");
        return text && text->is_string() ? text->get_ref<const std::string&>() : std::string_view();
    }

    void shorten(std::size_t head, std::size_t tail, std::span<const std::string> kept = {}) {
        constexpr std::string_view trimmed = "\n...[trimmed to fit the model's context window]...\n";
        constexpr std::size_t longest_kept = 3000;
        const std::string_view begin = first_characters(content(), head),
                               end = last_characters(content(), tail);
        std::string middle;
        for (const std::string& text : kept)
            if (!begin.contains(text) && !end.contains(text) && !middle.contains(text) &&
                content().contains(text))
                middle.append(shorten_middle(text, longest_kept)).append(trimmed);
        message["content"] = fmt::format("{}{}{}{}", begin, trimmed, middle, end);
        const std::size_t before = std::exchange(length, count_characters(content()));
        is_short = length >= before;
    }

    void shorten_answer(std::string_view answer) {
        constexpr std::size_t most = 400;
        const std::size_t at = content().find(answer);
        if (at == std::string_view::npos) return;
        message["content"] =
            std::string(content()).replace(at, answer.size(), truncate_chars_note(answer, most));
        length = count_characters(content());
    }

    Json message;
    std::string role;
    std::size_t length, overhead = 16;
    bool is_short = false; // as it can be
};

using WeighedMessages = std::vector<WeighedMessage>;

std::size_t tokens_of(const WeighedMessages& messages) {
    std::size_t characters = 0;
    for (const WeighedMessage& each : messages)
        characters += each.length + each.overhead;
    return characters / characters_of_a_token;
}

// ---- Each makes one change, or none and says so

bool shorten_a_result(WeighedMessages& messages) {
    const auto found = std::ranges::find_if(
        messages, [](const WeighedMessage& each) { return each.role == "tool" && each.length > 1100; });
    if (found != messages.end()) found->shorten(500, 500);
    return found != messages.end();
}

bool drop_oldest_step(WeighedMessages& messages) {
    if (std::ranges::count(messages, "assistant", &WeighedMessage::role) < 2) return false;
    const bool is_noted = std::ranges::any_of(
        messages, [](const WeighedMessage& each) { return each.content().starts_with(removal_note); });
    const auto step = std::ranges::find(messages, "assistant", &WeighedMessage::role);
    messages.erase(step,
                   std::find_if(step + 1, messages.end(), [](auto& each) { return each.role != "tool"; }));
    if (is_noted) return true;
    const bool has_task = messages.size() >= 2 && messages[1].role == "user";
    messages.emplace(messages.begin() + (has_task ? 2 : 1),
                     Json{{"role", "user"}, {"content", removal_note}});
    return true;
}

bool shorten_a_request(WeighedMessages& messages, std::span<const std::string> kept) {
    for (WeighedMessage& each : messages | std::views::drop(1)) {
        if (each.role != "user" || each.length <= 5200 || each.is_short) continue;
        each.shorten(1500, 3500, kept);
        return true;
    }
    return false;
}

bool shorten_the_longest(WeighedMessages& messages, std::span<const std::string> kept) {
    WeighedMessage* longest = nullptr;
    for (WeighedMessage& each : messages | std::views::drop(1))
        if (each.role != "system" && each.length > 3000 && !each.is_short &&
            (!longest || each.length >= longest->length))
            longest = &each;
    if (longest) longest->shorten(1200, 1200, kept);
    return longest != nullptr;
}

} // namespace

bool trim_to_context_window(std::vector<Json>& messages, std::size_t extra_tokens, std::size_t budget,
                            std::span<const std::string> kept, std::span<const std::string> earlier_answers) {
    constexpr int most_changes = 400;
    WeighedMessages weighed;
    for (Json& message : messages)
        weighed.emplace_back(std::move(message));

    const auto fits = [&] { return tokens_of(weighed) + extra_tokens <= budget; };
    const auto first_turn = std::ranges::find(weighed, "user", &WeighedMessage::role);
    for (const std::string& answer : earlier_answers | std::views::drop(1) | std::views::reverse)
        if (first_turn != weighed.end() && !fits()) first_turn->shorten_answer(answer);
    for (int changes = 0; changes < most_changes && !fits(); ++changes)
        if (!shorten_a_result(weighed) && !drop_oldest_step(weighed) && !shorten_a_request(weighed, kept) &&
            !shorten_the_longest(weighed, kept))
            break;

    messages.clear();
    for (WeighedMessage& each : weighed)
        messages.push_back(std::move(each.message));
    return fits();
}

} // namespace zizo
