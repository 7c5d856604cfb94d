#pragma once

#include <filesystem>
#include <optional>

// The user's folders by the XDG base directories, as far as our own state needs them.
namespace zizo {

std::optional<std::filesystem::path> home_folder();
std::optional<std::filesystem::path> config_folder();
// Where our settings and state lie; made with access for the owner alone. None: no home can be had.
std::optional<std::filesystem::path> state_folder();

std::optional<std::filesystem::path> folder_variable(const char* name); // a relative path counts as absent

} // namespace zizo
