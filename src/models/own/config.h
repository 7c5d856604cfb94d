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

    FIELDS_OR_DEFAULTS(ResearchConfig, kaggle_username, kaggle_token, hf_token, kernel_slug, preset,
                       idle_minutes, max_minutes, auto_start, thinking, chat_model, enabled, agent_tool,
                       temperature, top_p, max_answer_tokens, system_prompt, context_tokens, access_key,
                       last_url, server_ctx)
};

inline constexpr std::string ResearchConfig::* research_secrets[] = {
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

    FIELDS(ConfigUpdate, kaggle_username, kaggle_token, hf_token, kernel_slug, preset, idle_minutes,
           max_minutes, auto_start, thinking, chat_model, enabled, agent_tool, temperature, top_p,
           max_answer_tokens, system_prompt, context_tokens)
};

// The settings as pages may see them: of a secret only that it is there.
struct ResearchConfigView : ResearchConfig {
    explicit ResearchConfigView(const ResearchConfig& config);

    bool has_kaggle_token, has_hf_token, has_server;
    std::string kaggle_token_hint;

    FIELDS(ResearchConfigView, kaggle_username, has_kaggle_token, kaggle_token_hint, has_hf_token,
           kernel_slug, preset, idle_minutes, max_minutes, auto_start, thinking, chat_model, enabled,
           agent_tool, temperature, top_p, max_answer_tokens, system_prompt, context_tokens, has_server)
};

// Applies the update up to its first refusal. Numbers are brought into their ranges; a missing access key is
// made.
Result<> kaggle_config_validate(ResearchConfig& config, const ConfigUpdate& update);
std::string clean_pasted_token(std::string_view pasted); // also out of a line like TOKEN="..."

std::string my_ai_model_label(const ResearchConfig& config); // "Example-7B (quality)"
// For what others wrote and we pass on: a server may repeat what it was sent.
std::string without_secrets(std::string text, const ResearchConfig& config);

} // namespace zizo
