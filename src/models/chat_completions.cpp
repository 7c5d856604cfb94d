// The chat-completions API: messages, tool calls and streamed deltas.
#include "models/chat_completions.h"

#include "base/text.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <utility>

namespace zizo {

namespace {

constexpr std::string_view picture_note =
    "[A screenshot was attached here, but you are a text-only model and cannot see images. Use the text "
    "tools instead: read_app_content, get_screen_context, find_elements, list_windows.]";

std::string joined(const std::vector<std::string>& texts) { return join(texts, "\n"); }

// ---- The conversation

class Conversation {
public:
    Conversation(std::string_view system, Sight sight)
        : messages_{{{"role", "system"}, {"content", system}}}, sight_(sight) {}

    void add(const Json& content) {
        const Json& parts = list_member(content, "parts");
        if (text_member(content, "role") == "model")
            add_model_turn(parts);
        else
            add_user_turn(parts);
    }
    std::vector<Json> messages() && { return std::move(messages_); }

private:
    void add_model_turn(const Json& parts) {
        unanswered_.clear();
        std::vector<std::string> texts;
        Json calls = Json::array();
        for (const Json& part : parts) {
            if (const Json* call = member(part, "functionCall")) calls.push_back(tool_call(*call));
            if (auto text = text_member(part, "text")) texts.push_back(std::move(*text));
        }
        Json message = {{"role", "assistant"}, {"content", joined(texts)}};
        if (!calls.empty()) message["tool_calls"] = std::move(calls);
        messages_.push_back(std::move(message));
    }

    Json tool_call(const Json& call) {
        const std::string name = text_member(call, "name").value_or("tool"), id = next_id();
        const Json* arguments = member(call, "args");
        unanswered_.emplace_back(id, name);
        return {{"id", id},
                {"type", "function"},
                {"function", {{"name", name}, {"arguments", arguments ? write_json(*arguments) : "{}"}}}};
    }

    // Results first, each a message of its own, then one message of all that was said and shown.
    void add_user_turn(const Json& parts) {
        std::vector<std::string> texts;
        Json shown = Json::array();
        for (const Json& part : parts) {
            if (const Json* response = member(part, "functionResponse")) {
                add_result(*response);
            } else if (const Json* data = member(part, "inlineData")) {
                shown.push_back(attachment(*data));
            } else if (auto text = text_member(part, "text")) {
                texts.push_back(std::move(*text));
            }
        }
        std::string text = joined(texts);
        if (!shown.empty() && sight_ == Sight::none) {
            text += text.empty() ? "" : "\n";
            text += picture_note;
            shown.clear();
        }
        if (is_blank(text) && shown.empty()) return;
        Json content = text;
        if (!shown.empty()) {
            if (!is_blank(text)) shown.insert(shown.begin(), Json{{"type", "text"}, {"text", text}});
            content = std::move(shown);
        }
        messages_.push_back({{"role", "user"}, {"content", std::move(content)}});
    }

    void add_result(const Json& response) {
        const std::string name = text_member(response, "name").value_or("tool");
        const Json* result = member(response, "response");
        messages_.push_back({{"role", "tool"},
                             {"tool_call_id", id_of_call(name)},
                             {"name", name},
                             {"content", result ? write_json(*result) : "{}"}});
    }

    std::string id_of_call(std::string_view name) {
        const auto call = std::ranges::find(unanswered_, name, &std::pair<std::string, std::string>::second);
        if (call == unanswered_.end()) return next_id();
        std::string id = std::move(call->first);
        unanswered_.erase(call);
        return id;
    }

    static Json attachment(const Json& data) {
        const std::string type = text_member(data, "mimeType").value_or("");
        const std::string bytes = text_member(data, "data").value_or("");
        if (type.starts_with("audio/"))
            return {{"type", "input_audio"}, {"input_audio", {{"data", bytes}, {"format", type.substr(6)}}}};
        return {{"type", "image_url"}, {"image_url", {{"url", "data:" + type + ";base64," + bytes}}}};
    }

    std::string next_id() { return "call_" + std::to_string(++calls_); }

    std::vector<Json> messages_;
    Sight sight_;
    int calls_ = 0;
    std::deque<std::pair<std::string, std::string>> unanswered_; // id and tool name, the oldest first
};

// ---- Tools

Json compact_schema_value(const Json& value, std::size_t most) {
    if (!value.is_structured()) return value;
    Json compact = value;
    for (auto& [key, entry] : compact.items()) {
        const bool is_description = value.is_object() && key == "description" && entry.is_string();
        entry = is_description ? Json(shorten_description(entry.get_ref<const std::string&>(), most))
                               : compact_schema_value(entry, most);
    }
    return compact;
}

bool needs_sight(std::string_view tool) {
    static constexpr std::string_view tools[] = {"click", "double_click", "scroll", "capture_screen"};
    return is_one_of(tool, tools);
}

// ---- The answer

std::optional<Json> object_in(std::string_view text) {
    auto value = parse_json(text);
    if (value && value->is_string()) value = parse_json(value->get_ref<const std::string&>());
    if (value && value->is_object()) return std::move(*value);
    return std::nullopt;
}

// Models put fences and sentences around what should be an object.
Json cleaned_arguments(std::string_view given) {
    if (is_blank(given)) return Json::object();
    const auto from_to = [&](char first, char last) {
        const std::size_t begin = std::min(given.find(first), given.size());
        return given.substr(begin, given.rfind(last) + 1 - begin);
    };
    for (const std::string_view text : {given, from_to('{', '}'), from_to('"', '"')})
        if (auto object = object_in(text)) return std::move(*object);
    return {{"_unparsed_arguments", first_characters(given, 300)}};
}

// A tag that an answer only speaks of stands in quotes: "`</think>` ends them".
std::size_t end_of_thoughts(std::string_view text) {
    constexpr std::string_view closing = "</think>", quotes = "`'\"";
    for (std::size_t at = text.find(closing); at != text.npos; at = text.find(closing, at + 1)) {
        const std::size_t end = at + closing.size();
        const bool is_quoted =
            at > 0 && end < text.size() && text[at - 1] == text[end] && quotes.contains(text[end]);
        if (!is_quoted) return end;
    }
    return text.npos;
}

} // namespace

std::vector<Json> gemini_to_openai_messages(std::string_view system, const Json& contents, Sight sight) {
    Conversation conversation(system, sight);
    if (contents.is_array()) {
        for (const Json& content : contents)
            conversation.add(content);
    }
    return std::move(conversation).messages();
}

std::string shorten_description(std::string_view text, std::size_t most) {
    const std::string_view whole = trim(text), head = first_characters(whole, most);
    if (head.size() == whole.size()) return std::string(whole);
    const std::size_t sentence = head.rfind(". ");
    if (sentence != std::string_view::npos && sentence >= most / 3)
        return std::string(head.substr(0, sentence + 1));
    const std::size_t word = head.rfind(' ');
    return std::string(word != std::string_view::npos && word > most / 2 ? head.substr(0, word) : head) +
           "...";
}

Json openai_tool_decls(const Json& declarations, std::size_t description_limit,
                       std::size_t parameter_description_limit, Sight sight) {
    Json tools = Json::array();
    if (!declarations.is_array()) return tools;
    for (const Json& declaration : declarations) {
        const auto name = text_member(declaration, "name");
        if (!name || (sight == Sight::none && needs_sight(*name))) continue;
        const Json* parameters = member(declaration, "parameters");
        const Json none = {{"type", "object"}, {"properties", Json::object()}};
        const std::string description = text_member(declaration, "description").value_or("");
        tools.push_back({{"type", "function"},
                         {"function",
                          {{"name", *name},
                           {"description", shorten_description(description, description_limit)},
                           {"parameters", compact_schema_value(parameters ? *parameters : none,
                                                               parameter_description_limit)}}}});
    }
    return tools;
}

std::string strip_think_tags(std::string_view text) {
    constexpr std::string_view opening = "<think>";
    std::string rest(text);
    // Some servers put the tag that opens the thoughts into the question.
    for (std::size_t end; (end = end_of_thoughts(rest)) != rest.npos;) {
        const std::size_t begin = rest.find(opening);
        rest.erase(begin < end ? begin : 0, begin < end ? end - begin : end);
    }
    // They may be cut off.
    const std::string_view said = trim(rest);
    const std::size_t unended = said.starts_with(opening) ? 0 : said.find("\n<think>");
    return std::string(trim(said.substr(0, unended)));
}

Json agent_parts(std::string_view text, const std::vector<CompletedCall>& calls) {
    const std::string said = strip_think_tags(text);
    Json parts = Json::array();
    if (!said.empty()) parts.push_back({{"text", said}});
    for (const CompletedCall& call : calls) {
        if (is_blank(call.name)) continue;
        parts.push_back(
            {{"functionCall", {{"name", call.name}, {"args", cleaned_arguments(call.arguments)}}}});
    }
    return parts;
}

std::string offered_name(const std::string& written, std::span<const std::string> offered) {
    const auto key = [](std::string_view name) {
        std::string letters = lower_case_ascii(name.substr(name.find_last_of(".:/") + 1));
        std::erase_if(
            letters, [](char character) { return character == '_' || character == '-' || character == ' '; });
        return letters;
    };
    if (std::ranges::find(offered, written) != offered.end()) return written;
    const auto meant = std::ranges::find(offered, key(written), key);
    return meant == offered.end() ? written : *meant;
}

} // namespace zizo
