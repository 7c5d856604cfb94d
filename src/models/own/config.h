#pragma once

#include "base/record.h"
#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// What the user has set for his own model, and the rules that it keeps.
namespace zizo {

struct ResearchConfig {
    std::string kaggle_username{}, kaggle_token{}, hf_token{};
    std::string kernel_slug = "zizo-research-model", preset = "quality";
    std::uint32_t idle_minutes = 45, max_minutes = 240; // after which the server ends itself
    bool auto_start = true, thinking = false;
    std::string chat_model = "gemini"; // or "my_ai"
    bool enabled = true, agent_tool = true;
    float temperature = 0.7f, top_p = 0.9f;
    std::uint32_t max_answer_tokens = 0; // 0: no limit
    std::string system_prompt{};
    std::uint32_t context_tokens = 0; // 0: as many as the server's memory allows

    std::string access_key{};     // that the server wants of us
    std::string last_url{};       // of the last server that answered
    std::uint32_t server_ctx = 0; // its context window, when it has told it

    bool chat_uses_own_model() const { return enabled && chat_model == "my_ai" && !kaggle_token.empty(); }
    bool offers_agent_tool() const { return enabled && agent_tool && !kaggle_token.empty(); }

    static constexpr auto fields() {
        using C = ResearchConfig;
        const auto all = [](auto... each) { return record(each.or_default()...); };
        return all(field("kaggle_username", &C::kaggle_username), field("kaggle_token", &C::kaggle_token),
                   field("hf_token", &C::hf_token), field("kernel_slug", &C::kernel_slug),
                   field("preset", &C::preset), field("idle_minutes", &C::idle_minutes),
                   field("max_minutes", &C::max_minutes), field("auto_start", &C::auto_start),
                   field("thinking", &C::thinking), field("chat_model", &C::chat_model),
                   field("enabled", &C::enabled), field("agent_tool", &C::agent_tool),
                   field("temperature", &C::temperature), field("top_p", &C::top_p),
                   field("max_answer_tokens", &C::max_answer_tokens),
                   field("system_prompt", &C::system_prompt), field("context_tokens", &C::context_tokens),
                   field("access_key", &C::access_key), field("last_url", &C::last_url),
                   field("server_ctx", &C::server_ctx));
    }
};

inline constexpr std::string ResearchConfig::*research_secrets[] = {
    &ResearchConfig::kaggle_token, &ResearchConfig::hf_token, &ResearchConfig::access_key};

// What is absent stays as it is.
struct ConfigUpdate {
    std::optional<std::string> kaggle_username{}, kaggle_token{}, hf_token{}, kernel_slug{}, preset{};
    std::optional<std::uint32_t> idle_minutes{}, max_minutes{};
    std::optional<bool> auto_start{}, thinking{};
    std::optional<std::string> chat_model{};
    std::optional<bool> enabled{}, agent_tool{};
    std::optional<float> temperature{}, top_p{};
    std::optional<std::uint32_t> max_answer_tokens{};
    std::optional<std::string> system_prompt{};
    std::optional<std::uint32_t> context_tokens{};

    static constexpr auto fields() {
        using U = ConfigUpdate;
        return record(field("kaggle_username", &U::kaggle_username), field("kaggle_token", &U::kaggle_token),
                      field("hf_token", &U::hf_token), field("kernel_slug", &U::kernel_slug),
                      field("preset", &U::preset), field("idle_minutes", &U::idle_minutes),
                      field("max_minutes", &U::max_minutes), field("auto_start", &U::auto_start),
                      field("thinking", &U::thinking), field("chat_model", &U::chat_model),
                      field("enabled", &U::enabled), field("agent_tool", &U::agent_tool),
                      field("temperature", &U::temperature), field("top_p", &U::top_p),
                      field("max_answer_tokens", &U::max_answer_tokens),
                      field("system_prompt", &U::system_prompt), field("context_tokens", &U::context_tokens));
    }
};

// The settings as pages may see them: of a secret only that it is there.
struct ResearchConfigView : ResearchConfig {
    explicit ResearchConfigView(const ResearchConfig& config);

    bool has_kaggle_token, has_hf_token, has_server;
    std::string kaggle_token_hint;

    static constexpr auto fields() {
        using V = ResearchConfigView;
        return record(
            field("kaggle_username", &V::kaggle_username), field("has_kaggle_token", &V::has_kaggle_token),
            field("kaggle_token_hint", &V::kaggle_token_hint), field("has_hf_token", &V::has_hf_token),
            field("kernel_slug", &V::kernel_slug), field("preset", &V::preset),
            field("idle_minutes", &V::idle_minutes), field("max_minutes", &V::max_minutes),
            field("auto_start", &V::auto_start), field("thinking", &V::thinking),
            field("chat_model", &V::chat_model), field("enabled", &V::enabled),
            field("agent_tool", &V::agent_tool), field("temperature", &V::temperature),
            field("top_p", &V::top_p), field("max_answer_tokens", &V::max_answer_tokens),
            field("system_prompt", &V::system_prompt), field("context_tokens", &V::context_tokens),
            field("has_server", &V::has_server));
    }
};

// Applies the update up to its first refusal. Numbers are brought into their ranges; a missing access key is
// made.
Result<> kaggle_config_validate(ResearchConfig& config, const ConfigUpdate& update);
std::string clean_pasted_token(std::string_view pasted); // also out of a line like TOKEN="..."

std::string my_ai_model_label(const ResearchConfig& config); // "Example-7B (quality)"
// For what others wrote and we pass on: a server may repeat what it was sent.
std::string without_secrets(std::string text, const ResearchConfig& config);

} // namespace zizo
