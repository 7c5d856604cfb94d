#include "reader/office/part_stream.h"

#include <fmt/format.h>

#include <array>

namespace zizo {

Result<PartStream> PartStream::open(const ZipArchive& archive, const std::string& name,
                                    std::uint64_t most_bytes) {
    auto entry = archive.entry(name);
    if (!entry) return fail(fmt::format("{} is missing or unreadable", name));
    return PartStream(std::move(*entry), most_bytes);
}

std::size_t PartStream::read(char* buffer, std::size_t size) {
    if (!failure_.empty()) return 0;
    const auto count = entry_.read(buffer, size);
    if (!count) failure_ = count.error().sentence;
    bytes_ += count.value_or(0);
    if (bytes_ > most_bytes_) failure_ = "It is too large";
    return failure_.empty() ? *count : 0;
}

Result<> PartStream::finish() {
    for (std::array<char, 64 * 1024> rest; read(rest.data(), rest.size()) > 0;) {
    }
    if (!failure_.empty()) return fail(failure_);
    return {};
}

Result<> xml_is_sound(const XmlReader& reader) {
    if (reader.found_damage()) return fail("Its XML is damaged");
    return {};
}

} // namespace zizo
