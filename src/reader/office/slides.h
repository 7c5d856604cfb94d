#pragma once

#include "base/record.h"
#include "base/result.h"
#include "reader/office/office_package.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What the slides of a PowerPoint presentation say.
namespace zizo {

struct SlideLine {
    std::string text;        // with a line feed for each line break
    std::uint32_t level = 0; // of the outline, 0 to 8

    FIELDS(SlideLine, text, level)
};

struct SlideInfo {
    std::uint64_t number = 0; // an unreadable slide keeps its number, and isn't there
    std::optional<std::string> title;
    std::vector<SlideLine> lines;
    std::optional<std::string> notes;
    std::uint32_t images = 0;

    FIELDS(SlideInfo, number, title, lines, notes, images)
};

Result<std::vector<SlideInfo>> pptx_parse(const OfficePackage& package);
Result<std::vector<SlideInfo>> doc_read_pptx_worker(const std::string& path);

} // namespace zizo
