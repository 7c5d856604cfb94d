#pragma once

#include "base/json.h"

#include <string>
#include <string_view>

// A reply of which the model's road says that more was to come.
namespace zizo {

bool is_cut_off(const Json& reply);
// Within a text. What has called a tool goes on with the results, and a call that is cut off has to be made
// anew.
bool can_go_on(const Json& reply);

std::string said_in(const Json& reply);
Json put_together(std::string_view said, Json rest);

} // namespace zizo
