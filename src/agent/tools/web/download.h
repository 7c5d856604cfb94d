#pragma once

#include "agent/safety/guard_settings.h"
#include "agent/tool.h"
#include "net/http_client.h"

namespace zizo {

// download_file: from any web address straight to a file, which is there whole or not at all. Takes
// nothing from where the user's rules deny it, also when it is sent there on the way.
void add_download_tool(ToolSet& tools, HttpClient& http, const GuardSettings& settings);

} // namespace zizo
