#pragma once

#include "agent/tools/tool.h"
#include "net/http_client.h"

namespace zizo {

// download_file: from any web address straight to a file, which is there whole or not at all.
void add_download_tool(ToolSet& tools, HttpClient& http);

} // namespace zizo
