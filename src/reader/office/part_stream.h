#pragma once

#include "base/result.h"
#include "base/zip_archive.h"
#include "reader/office/xml_reader.h"

#include <cstdint>
#include <string>

namespace zizo {

// One part of a zip file, of any length, read piece by piece.
class PartStream {
public:
    // The largest real sheets are twenty times the largest file that we open. A bomb is a thousand times.
    static constexpr std::uint64_t largest = 2ull * 1024 * 1024 * 1024;
    static Result<PartStream> open(const ZipArchive& archive, const std::string& name,
                                   std::uint64_t most_bytes = largest);

    // 0 at the end, and where it cannot go on: then finish() tells why.
    std::size_t read(char* buffer, std::size_t size);
    Result<> finish(); // reads what is left, since only the end shows whether all of it was sound
    XmlReader xml();   // in UTF-8 or UTF-16; the stream must stay where it is meanwhile

private:
    PartStream(ZipEntry entry, std::uint64_t most_bytes)
        : entry_(std::move(entry)), most_bytes_(most_bytes) {}
    ZipEntry entry_;
    std::uint64_t most_bytes_, bytes_ = 0;
    std::string failure_;
};

Result<> xml_is_sound(const XmlReader& reader); // so far

} // namespace zizo
