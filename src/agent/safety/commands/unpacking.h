#pragma once

#include "agent/safety/commands/command_line.h"

#include <filesystem>
#include <vector>

namespace zizo {

bool unpacks(const PlainCommand& command); // tar xf, unzip, jar xf, python3 -m zipfile -e
bool packs(const PlainCommand& command);   // tar cf, zip, 7z a

// Where a command puts what it downloads or unpacks: "-C FOLDER", "--output=FILE", else where it runs.
std::vector<std::filesystem::path> destinations_of(const PlainCommand& command);

// The files that a command takes out of archives, none of which its line names.
std::vector<std::filesystem::path> files_unpacked_by(const PlainCommand& command);

} // namespace zizo
