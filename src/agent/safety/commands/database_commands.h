#pragma once

#include "agent/safety/commands/command_line.h"

namespace zizo {

// Whether a command drops, resets or empties a database: in SQL, or as the frameworks call it ("db:drop",
// "migrate reset"). What names the test environment is made anew by every test.
bool empties_database(const PlainCommand& command);

} // namespace zizo
