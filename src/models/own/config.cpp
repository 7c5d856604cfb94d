#include "models/own/config.h"

#include "base/encoding.h"
#include "base/text.h"
#include "models/own/outside.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace zizo {

namespace {

// Of ASCII letters, digits and these marks alone.
bool name_chars_ok(std::string_view name, std::size_t shortest, std::size_t longest, std::string_view marks) {
    const auto is_allowed = [marks](char character) {
        return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z') ||
               (character >= '0' && character <= '9') || marks.contains(character);
    };
    return name.size() >= shortest && name.size() <= longest && std::ranges::all_of(name, is_allowed);
}

std::uint32_t none_or_within(std::uint32_t value, std::uint32_t least, std::uint32_t most) {
    return value == 0 ? 0 : std::clamp(value, least, most);
}

Result<> update_account(ResearchConfig& config, const ConfigUpdate& update) {
    if (update.kaggle_username) {
        config.kaggle_username = trim(*update.kaggle_username);
        if (!config.kaggle_username.empty() && !name_chars_ok(config.kaggle_username, 2, 60, "-_"))
            return fail(
                "The Kaggle username can only contain letters, digits, - and _ (it is the name in your "
                "profile URL).");
    }
    if (update.kaggle_token) config.kaggle_token = clean_pasted_token(*update.kaggle_token);
    if (update.hf_token) {
        config.hf_token = clean_pasted_token(*update.hf_token);
        if (!name_chars_ok(config.hf_token, 0, SIZE_MAX, "-_."))
            return fail("That does not look like a Hugging Face token (letters, digits, - _ . only).");
    }
    return {};
}

Result<> update_server(ResearchConfig& config, const ConfigUpdate& update) {
    if (update.kernel_slug) {
        config.kernel_slug = lower_case(trim(*update.kernel_slug));
        if (!name_chars_ok(config.kernel_slug, 3, 50, "-"))
            return fail("The kernel name must be 3-50 characters: lowercase letters, digits and dashes.");
    }
    if (update.preset) {
        config.preset = *update.preset;
        if (model_preset_lookup(config.preset).name != config.preset) return fail("Unknown model preset.");
    }
    if (update.idle_minutes) config.idle_minutes = std::clamp(*update.idle_minutes, 5u, 240u);
    if (update.max_minutes) config.max_minutes = std::clamp(*update.max_minutes, 15u, 720u);
    if (update.context_tokens) config.context_tokens = none_or_within(*update.context_tokens, 2048, 32768);
    config.auto_start = update.auto_start.value_or(config.auto_start);
    return {};
}

Result<> update_use(ResearchConfig& config, const ConfigUpdate& update) {
    if (update.chat_model) {
        config.chat_model = *update.chat_model;
        if (config.chat_model != "gemini" && config.chat_model != "my_ai")
            return fail("Unknown model choice.");
        if (config.chat_model == "my_ai" && config.kaggle_token.empty())
            return fail("Add your Kaggle token first (Settings -> My AI model), then choose My AI.");
    }
    config.enabled = update.enabled.value_or(config.enabled);
    config.agent_tool = update.agent_tool.value_or(config.agent_tool);
    return {};
}

Result<> update_answers(ResearchConfig& config, const ConfigUpdate& update) {
    config.thinking = update.thinking.value_or(config.thinking);
    if (update.temperature) {
        if (!std::isfinite(*update.temperature)) return fail("Temperature must be a number.");
        config.temperature = std::clamp(*update.temperature, 0.0f, 2.0f);
    }
    if (update.top_p) {
        if (!std::isfinite(*update.top_p)) return fail("Top-p must be a number.");
        config.top_p = std::clamp(*update.top_p, 0.05f, 1.0f);
    }
    if (update.max_answer_tokens)
        config.max_answer_tokens = none_or_within(*update.max_answer_tokens, 64, 16384);
    if (update.system_prompt) config.system_prompt = first_characters(trim(*update.system_prompt), 4000);
    return {};
}

std::string hint_at(std::string_view token) {
    if (token.empty()) return "";
    return fmt::format("…{}", count_characters(token) < 8 ? "" : last_characters(token, 4));
}

} // namespace

ResearchConfigView::ResearchConfigView(const ResearchConfig& config)
    : ResearchConfig(config), has_kaggle_token(!config.kaggle_token.empty()),
      has_hf_token(!config.hf_token.empty()), has_server(!config.last_url.empty()),
      kaggle_token_hint(hint_at(config.kaggle_token)) {}

Result<> kaggle_config_validate(ResearchConfig& config, const ConfigUpdate& update) {
    for (const auto apply : {update_account, update_server, update_use, update_answers})
        TRY(apply(config, update));
    if (config.kaggle_token.empty() && config.chat_model == "my_ai") config.chat_model = "gemini";
    if (config.access_key.empty()) config.access_key = hex_encode(random_bytes(32));
    return {};
}

std::string clean_pasted_token(std::string_view pasted) {
    constexpr std::string_view quotes = "'\"";
    std::string_view token = trim(pasted.substr(pasted.rfind('=') + 1));
    token = token.substr(0, token.find_last_not_of(quotes) + 1);
    token.remove_prefix(std::min(token.find_first_not_of(quotes), token.size()));
    return std::string(trim(token));
}

std::string my_ai_model_label(const ResearchConfig& config) {
    constexpr std::string_view format = "-GGUF";
    const ModelPreset& preset = model_preset_lookup(config.preset);
    std::string_view name = preset.repository.substr(preset.repository.rfind('/') + 1);
    while (name.ends_with(format))
        name.remove_suffix(format.size());
    return fmt::format("{} ({})", name, preset.name);
}

std::string without_secrets(std::string text, const ResearchConfig& config) {
    constexpr std::size_t shortest = 8; // less is no secret, and stands in every other word
    for (const auto secret : research_secrets)
        if ((config.*secret).size() >= shortest)
            text = replace_all(std::move(text), config.*secret, "[redacted]");
    return text;
}

} // namespace zizo
