#include "local-backend/answers.h"

#include "base/regular_expression.h"
#include "base/text.h"
#include "local-backend/rules.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr std::string_view prompt_version = "local-1";
constexpr std::size_t most_of_a_conversation = 60'000; // bytes; small models hold little more
constexpr std::ptrdiff_t most_pictures = 2;

// As the agent's conversation has it, so that one conversion serves both.
Json turns(const Json& conversation) {
    std::size_t size = 0;
    std::ptrdiff_t pictures = 0;
    Json newest_first = Json::array();
    for (auto message = conversation.rbegin(); message != conversation.rend(); ++message) {
        const std::string text = text_member(*message, "content").value_or("");
        size += text.size();
        if (size > most_of_a_conversation && !newest_first.empty()) break;
        Json parts = Json::array({{{"text", text}}});
        const std::string picture = text_member(*message, "picture").value_or("");
        const std::size_t data = picture.find(";base64,");
        if (picture.starts_with("data:") && data != std::string::npos && ++pictures <= most_pictures)
            parts.push_back(
                {{"inlineData",
                  {{"mimeType", picture.substr(5, data - 5)}, {"data", picture.substr(data + 8)}}}});
        const bool is_users = text_member(*message, "role") != "assistant";
        newest_first.push_back({{"role", is_users ? "user" : "model"}, {"parts", parts}});
    }
    if (newest_first.back()["role"] == "model")
        newest_first.erase(newest_first.size() - 1); // its question is cut off
    std::ranges::reverse(newest_first);
    return newest_first;
}

std::string chat_instruction(std::string_view known) {
    constexpr std::string_view instruction = R"(You are Zizo, the assistant of a desktop program.
Answer in the user's language, briefly and to the point, in Markdown. Say so when you don't know something.
Here you can only answer. What should be done on the computer, the user gives you as a task in the Agent mode.
It is {}.)";
    std::string text = fmt::format(instruction, local_time_text(system_clock().now(), "%A %Y-%m-%d %H:%M"));
    if (!known.empty()) text += fmt::format("\n\n{}", known);
    return text;
}

std::string agent_instruction(const Json& request) {
    std::string text = text_member(request, "system").value_or("");
    const Json* context = member(request, "promptContext");
    const auto environment = context ? text_member(*context, "environment") : std::nullopt;
    if (environment && !is_blank(*environment)) text += "\n\n" + *environment;
    return text;
}

// Small models write "functions.readFile" for read_file.
std::string offered_name(const std::string& written, const Json& tools) {
    const auto key = [](std::string_view name) {
        std::string letters = lower_case_ascii(name.substr(name.find_last_of(".:/") + 1));
        std::erase_if(
            letters, [](char character) { return character == '_' || character == '-' || character == ' '; });
        return letters;
    };
    std::string meant = written;
    for (const Json& tool : tools) {
        const std::string name = text_member(tool, "name").value_or("");
        if (name == written) return written;
        if (key(name) == key(written)) meant = name;
    }
    return meant;
}

// What the server says, for people to read.
std::string reason(const Failure& failure) {
    const auto body = parse_json(failure.sentence);
    if (!body) return truncate_ellipsis(trim(failure.sentence), 160);
    const Json* error = member(*body, "error");
    auto message = text_member(error ? *error : *body, "message");
    if (!message) message = text_member(*body, "error");
    return truncate_ellipsis(message.value_or(""), 160);
}

// What the program is told, and with which status: it signs the user out on a 401, shortens its conversation
// on a 413 and tries again after a 429 and the like.
Failure worded(const Failure& failure) {
    if (failure.kind == FailureKind::stopped) return failure;
    const auto with = [&](int status, std::string sentence) {
        return Failure{std::move(sentence), FailureKind::http_status, status, failure.retry_after};
    };
    if (failure.kind == FailureKind::unreachable)
        return with(502,
                    "The model cannot be reached. Is its server running at the address in ZIZO_MODEL_URL?");
    if (failure.kind == FailureKind::timed_out) return with(504, "The model took too long to answer.");
    if (failure.status == 401 || failure.status == 403)
        return with(400, "The model's server does not accept the key in ZIZO_MODEL_KEY.");
    if (failure.kind != FailureKind::http_status)
        return with(502, "The model's server did not answer properly: " + reason(failure));
    static const RegularExpression too_long("context (length|size|window)|too many tokens",
                                            RegularExpression::Case::ignored);
    const bool is_too_long = failure.status == 413 || too_long.found_in(failure.sentence);
    const bool may_pass = failure.status == 429 || failure.status >= 500;
    return with(is_too_long ? 413
                : may_pass  ? failure.status
                            : 400,
                fmt::format("The model's server refused ({}): {}", failure.status, reason(failure)));
}

bool may_be_about_pictures(const Failure& failure) {
    static constexpr int other_reasons[] = {401, 403, 404, 408, 413, 429, 502, 503, 504};
    return failure.kind == FailureKind::http_status &&
           std::ranges::find(other_reasons, failure.status) == std::end(other_reasons);
}

bool shows_pictures(const std::vector<Json>& messages) {
    return std::ranges::any_of(messages, [](const Json& message) { return message["content"].is_array(); });
}

} // namespace

Answers::Answers(HttpClient& http, std::optional<Model> model) : http_(http), model_(std::move(model)) {}

Result<Completion> Answers::ask(const std::function<std::vector<Json>(Sight)>& messages, const Json& tools,
                                const OnPiece& on_piece, std::stop_token stop) {
    const auto ask_once = [&](Sight sight, std::vector<Json> said) {
        Json request = {{"messages", std::move(said)}};
        if (!model_->name.empty()) request["model"] = model_->name;
        const Json offered = openai_tool_decls(tools, SIZE_MAX, SIZE_MAX, sight);
        if (!offered.empty()) request["tools"] = offered;
        const auto take = [&](CompletionPiece kind, std::string_view piece) {
            if (kind == CompletionPiece::text) on_piece(piece);
        };
        return complete_chat(http_, model_->server, std::move(request), take, stop);
    };
    const Sight sight = sees_ ? Sight::pictures : Sight::none;
    auto said = messages(sight);
    const bool shown = shows_pictures(said);
    auto completion = ask_once(sight, std::move(said));
    if (!completion && shown && may_be_about_pictures(completion.error())) {
        const Failure first = completion.error();
        completion = ask_once(Sight::none, messages(Sight::none));
        if (completion)
            sees_ = false;
        else
            completion = std::unexpected(first);
    }
    if (!completion) return std::unexpected(worded(completion.error()));
    return completion;
}

Result<std::string> Answers::chat(const Json& conversation, std::string_view known, std::stop_token stop) {
    if (!model_) return answer_by_rules(conversation.back()["content"].get_ref<const std::string&>());
    const Json contents = turns(conversation);
    const auto messages = [&](Sight sight) {
        return gemini_to_openai_messages(chat_instruction(known), contents, sight);
    };
    const Completion completion = TRY(ask(
        messages, Json::array(), [](std::string_view) {}, stop));
    std::string answer = strip_think_tags(completion.text);
    if (answer.empty()) return fail("The model answered nothing. Please try again.");
    return answer;
}

Result<Json> Answers::agent_step(const Json& request, std::stop_token stop) {
    const Json& contents = list_member(request, "contents");
    const Json& tools = list_member(request, "tools");
    if (!model_)
        return Json{{"parts", agent_turn_by_rules(contents, tools)},
                    {"promptVersion", prompt_version},
                    {"modelUsed", "rules"}};

    const auto messages = [&](Sight sight) {
        return gemini_to_openai_messages(agent_instruction(request), contents, sight);
    };
    Completion completion = TRY(ask(
        messages, tools, [](std::string_view) {}, stop));
    Json parts = agent_parts(completion.text, std::move(completion.calls));
    for (Json& part : parts) {
        if (part.contains("functionCall")) {
            Json& name = part["functionCall"]["name"];
            name = offered_name(name.get<std::string>(), tools);
        }
    }
    return Json{{"parts", parts},
                {"promptVersion", prompt_version},
                {"modelUsed", completion.model.empty() ? model_->name : completion.model}};
}

Result<std::string> Answers::agent_answer(const Json& request, const OnPiece& on_piece,
                                          std::stop_token stop) {
    const Json& contents = list_member(request, "contents");
    if (!model_) {
        const Json parts = agent_turn_by_rules(contents, Json::array());
        std::string answer = text_member(parts[0], "text").value_or("");
        on_piece(answer);
        return answer;
    }
    const auto messages = [&](Sight sight) {
        return gemini_to_openai_messages(agent_instruction(request), contents, sight);
    };
    // Some models begin with their thoughts, which nobody wants to read along.
    constexpr std::string_view end_of_thoughts = "</think>";
    std::string beginning;
    bool is_answering = false;
    const auto hand_on = [&](std::string_view piece) {
        if (is_answering) return on_piece(piece);
        beginning += piece;
        const std::size_t thoughts = beginning.find(end_of_thoughts);
        const std::string_view said = trim_start(std::string_view(beginning).substr(
            thoughts == std::string::npos ? 0 : thoughts + end_of_thoughts.size()));
        is_answering = !said.empty() && !said.starts_with('<');
        if (is_answering) on_piece(said);
    };
    return strip_think_tags(TRY(ask(messages, Json::array(), hand_on, stop)).text);
}

} // namespace zizo
