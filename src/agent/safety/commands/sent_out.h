#pragma once

#include "agent/safety/commands/command_line.h"

#include <optional>
#include <string>

// What a command hands to others can't be taken back.
namespace zizo {

// A mail, in the user's name.
bool sends_mail(const PlainCommand& command);

// "sending ~/.ssh/id_ed25519 to example.org", where a line does that with a file that programs keep from
// everybody but the user: a key, a password store, a browser's profile, our own settings.
std::optional<std::string> sending_of_secrets(const CommandLine& line);

} // namespace zizo
