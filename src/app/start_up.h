#pragma once

#include "app/services.h"
#include "platform/single_instance.h"
#include "shell/command_table.h"

namespace zizo {

// What happens at the start, when something happens to a window, and at the end.
ShellHooks program_hooks(Services& services, const CommandTable& table, SingleInstance& instance);

} // namespace zizo
