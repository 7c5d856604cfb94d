#pragma once

#include <string>
#include <string_view>

// Everything of other people that the own model stands on. docs/connect-a-model.md tells what is confirmed.
namespace zizo {

struct OwnModelAddresses {
    std::string kaggle = "https://www.kaggle.com/api/v1";
    std::string relay = "https://ntfy.sh"; // on which the notebook tells how far it is
    // For the notebook.
    std::string model_hub = "https://huggingface.co";
    std::string ollama_release = "https://github.com/ollama/ollama/releases/latest";
    std::string tunnel_release = "https://github.com/cloudflare/cloudflared/releases/latest";
    std::string tunnel_domain = "trycloudflare.com";
};

struct ModelPreset {
    std::string_view name, repository;
    std::string_view tag_for_two_gpus, tag_for_one_gpu;
    // How the name of one file of the repository ends. Empty: the tag tells it.
    std::string_view file_for_two_gpus{}, file_for_one_gpu{};
};

inline constexpr ModelPreset model_presets[] = {
    {"quality", "hf.co/huihui-ai/Huihui-Qwen3.8-27B-abliterated-GGUF", "UD-Q5_K_XL", "UD-IQ3_S"},
    {"fast", "hf.co/huihui-ai/Huihui-Qwen3.6-35B-A3B-Claude-4.7-Opus-abliterated-MTP-GGUF", "Q4_K", "Q2_K",
     "-ggml-model-Q4_K.gguf", "-ggml-model-Q2_K.gguf"},
};

// The first one for a name that none has.
constexpr const ModelPreset& model_preset_lookup(std::string_view name) {
    for (const ModelPreset& preset : model_presets)
        if (preset.name == name) return preset;
    return model_presets[0];
}

} // namespace zizo
