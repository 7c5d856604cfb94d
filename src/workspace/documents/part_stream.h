#pragma once

#include "base/result.h"
#include "workspace/documents/xml_reader.h"
#include "workspace/zip_archive.h"

#include <cstdint>
#include <string>

namespace zizo {

// One part of a zip file, of any length, read piece by piece.
class PartStream {
public:
    static Result<PartStream> open(const ZipArchive& archive, const std::string& name);

    // 0 at the end, and where it cannot go on: then finish() tells why.
    std::size_t read(char* buffer, std::size_t size);
    Result<> finish(); // reads what is left, since only the end shows whether all of it was sound
    XmlReader xml() {  // the stream must stay where it is meanwhile
        return XmlReader([this](char* buffer, std::size_t size) { return read(buffer, size); });
    }

private:
    explicit PartStream(ZipEntry entry) : entry_(std::move(entry)) {}
    ZipEntry entry_;
    std::uint64_t bytes_ = 0;
    std::string failure_;
};

Result<> xml_is_sound(const XmlReader& reader); // so far

} // namespace zizo
