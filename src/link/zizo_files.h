#pragma once

#include "agent/state/project.h"
#include "base/files.h"
#include "base/record.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The browser sends files inside its texts, each as a fenced code block "zizo-file" with one JSON record.
namespace zizo {

struct ZizoFile {
    std::string name, path;         // the path in the browser's workspace stands in for a missing name
    std::uint64_t bytes = 0;        // as declared
    std::optional<std::string> b64; // none: it was too large to be sent

    static constexpr auto fields() {
        return record(
            field("name", &ZizoFile::name).or_default(), field("path", &ZizoFile::path).or_default(),
            field("bytes", &ZizoFile::bytes).or_default(), field("b64", &ZizoFile::b64).or_default());
    }
};

struct ZizoFileBlock {
    std::optional<ZizoFile> file; // none: unreadable
    std::size_t start = 0, end = 0;
};

std::vector<ZizoFileBlock> parse_zizo_file_blocks(std::string_view text); // in linear time, whatever the text

// Both give the text with a line in place of each block. The files go into the run's project folder, or else
// to Documents/Zizo, and their blocks come to the end of the run's answer, where pages show them as cards.
std::string save_browser_files(RunFiles& run_files, std::string_view run_id, std::string_view text);
std::string mark_browser_files(std::string_view text); // saves nothing

std::string sanitize_file_name(std::string_view name, std::string_view path = {});
// Under a name of its own if that one is taken; gives the path.
Result<std::string> zizo_file_save(const std::string& name, const std::string& b64,
                                   const std::optional<std::string>& dir);

} // namespace zizo
