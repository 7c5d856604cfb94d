#pragma once

#include <optional>
#include <string>
#include <string_view>

// The older Office formats keep their parts in a small file system inside one file. Nothing in Debian reads
// it without a desktop's libraries around it.
namespace zizo {

bool is_compound_file(std::string_view file);
// A stream of the top folder, by its name in any letter case. The folders below hold embedded documents.
std::optional<std::string> read_compound_stream(std::string_view file, std::string_view name);

} // namespace zizo
