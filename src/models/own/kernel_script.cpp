#include "models/own/kernel_script.h"

#include "base/embedded_file.h"
#include "base/json.h"
#include "base/text.h"

#include <fmt/format.h>

EMBED_FILE(kernel_script, "models/own/kernel_script.py")
EMBED_FILE(key_proxy, "models/own/kernel_script.proxy.py")

namespace zizo {

std::string kaggle_kernel_script(const ResearchConfig& config, const OwnModelAddresses& addresses,
                                 std::string_view topic) {
    const ModelPreset& preset = model_preset_lookup(config.preset);
    const Json values = {{"TOPIC", topic},
                         {"API_KEY", config.access_key},
                         {"HF_TOKEN", config.hf_token},
                         {"MODEL_REPO", preset.repository},
                         {"TAG_2GPU", preset.tag_for_two_gpus},
                         {"TAG_1GPU", preset.tag_for_one_gpu},
                         {"FILE_2GPU", preset.file_for_two_gpus},
                         {"FILE_1GPU", preset.file_for_one_gpu},
                         {"IDLE", config.idle_minutes},
                         {"MAX", config.max_minutes},
                         {"CTX", config.context_tokens},
                         {"RELAY", addresses.relay},
                         {"MODEL_HUB", addresses.model_hub},
                         {"OLLAMA_RELEASE", addresses.ollama_release},
                         {"TUNNEL_RELEASE", addresses.tunnel_release},
                         {"TUNNEL_DOMAIN", addresses.tunnel_domain},
                         {"PROXY_PROGRAM", key_proxy()}};
    std::string script(kernel_script());
    // Texts and numbers of JSON are those of Python too: no value can become code.
    for (const auto& [name, value] : values.items())
        script = replace_all(std::move(script), fmt::format("\"__{}__\"", name), write_json(value));
    return script;
}

} // namespace zizo
