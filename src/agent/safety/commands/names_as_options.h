#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// "tar czf a.tgz *" where a file is called "--checkpoint-action=exec=sh run.sh": the program takes that for
// an option, as it may take "@list" for a list of files, and "run.sh |" for a command. Whoever named the
// files then says what it does.
struct NameAsOption {
    std::string pattern; // as it stands in the line
    std::filesystem::path file;
};
std::optional<NameAsOption> name_taken_for_option(std::string_view line, const std::filesystem::path& folder);

} // namespace zizo
