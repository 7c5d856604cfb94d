#pragma once

#include "agent/origins.h"
#include "agent/safety/commands/command_line.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// What a command hands to others can't be taken back.
namespace zizo {

// A mail, in the user's name.
bool sends_mail(const PlainCommand& command);

// What programs keep from everybody but the user: a key, a password store, a browser's profile, our own
// settings. Of "~/.ssh/*", what lies there.
bool is_secret(const std::filesystem::path& path);

// "sending ~/.ssh/id_ed25519 to example.org", where a line does that. An earlier one may have packed it: the
// origins tell of what a file was made.
std::optional<std::string> sending_of_secrets(const CommandLine& line, const Origins& origins);

struct MadeOfSecret {
    std::filesystem::path file, secret;
};
// After the line has run, what it has packed or written anew into other files.
std::vector<MadeOfSecret> files_made_of_secrets(const CommandLine& line, const Origins& origins);

} // namespace zizo
