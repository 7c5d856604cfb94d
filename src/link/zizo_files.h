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
// They are saved as they arrive: what goes on from here has a note in place of each block, and never its
// content.
namespace zizo {

struct ZizoFile {
    std::string name, path;             // the path in the browser's workspace stands in for a missing name
    std::uint64_t bytes = 0;            // as declared
    std::optional<std::string> b64;     // none: it was too large to be sent
    std::optional<std::string> saved{}; // of one that is here: where

    static constexpr auto fields() {
        return record(field("name", &ZizoFile::name).or_default(),
                      field("path", &ZizoFile::path).or_default(),
                      field("bytes", &ZizoFile::bytes).or_default(), field("b64", &ZizoFile::b64).left_out(),
                      field("saved", &ZizoFile::saved).left_out());
    }
};

struct ZizoFileBlock {
    std::optional<ZizoFile> file; // none: unreadable
    std::size_t start = 0, end = 0;
};

std::vector<ZizoFileBlock> parse_zizo_file_blocks(std::string_view text); // in linear time, whatever the text

// Both give the text with a line in place of each block. The files go into the run's project folder, or else
// to Documents/Zizo. Blocks that tell where they are come to the end of the run's answer, which pages show as
// cards.
std::string save_browser_files(RunFiles& run_files, std::string_view run_id, std::string text);
std::string mark_browser_files(std::string text); // saves nothing

std::string sanitize_file_name(std::string_view name, std::string_view path = {});
// Under a name of its own if that one is taken; gives the path.
Result<std::string> zizo_file_save(const std::string& name, const std::string& b64,
                                   const std::optional<std::string>& dir);

} // namespace zizo
