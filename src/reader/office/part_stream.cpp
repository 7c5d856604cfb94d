/*
 * Reads one zip part piece by piece, under a size limit, and feeds it to an XML reader as UTF-8.
 * The reader pulls bytes through Utf8Source, which pulls them from PartStream::read, so all of
 * them share one position in the part. A failed read looks like the end to the reader, so after
 * parsing, the caller needs finish() for the zip data as well as xml_is_sound for the XML.
 */
#include "reader/office/part_stream.h"

#include "base/file_text.h"

#include <fmt/format.h>

#include <array>
#include <optional>

namespace zizo {

namespace {

// A part as UTF-8, which nearly all are already.
class Utf8Source {
public:
    explicit Utf8Source(PartStream& part) : part_(part) {}

    std::size_t operator()(char* buffer, std::size_t size) {
        // The first piece decides the encoding for the whole part; its mark is cut off before
        // decoding.
        if (!kind_) {
            const std::size_t count = part_.read(buffer, size);
            const FileEncoding encoding = encoding_of({buffer, count});
            kind_ = encoding.kind;
            if (kind_ != FileEncoding::Kind::utf8)
                decode(std::string_view(buffer, count).substr(encoding.mark_bytes));
            else
                return count;
        }
        if (kind_ == FileEncoding::Kind::utf8) return part_.read(buffer, size);
        while (decoded_.empty()) {
            const std::size_t count = part_.read(buffer, size);
            if (count == 0) return 0;
            decode({buffer, count});
        }
        // Decoding can make a piece longer, since two bytes of UTF-16 may become three of UTF-8;
        // what doesn't fit waits for the next call.
        const std::size_t count = decoded_.copy(buffer, size);
        decoded_.erase(0, count);
        return count;
    }

private:
    // Half a unit, and the first of a surrogate pair, wait for the next piece.
    void decode(std::string_view piece) {
        const bool is_little = kind_ == FileEncoding::Kind::utf16_little;
        waiting_ += piece;
        std::size_t whole = waiting_.size() / 2 * 2;
        // The high byte of the last unit tells whether it opens a surrogate pair, 0xD8 to 0xDB. In
        // little-endian order, 3D D8 is held back until 00 DE completes U+1F600.
        if (whole > 0 && (waiting_[whole - (is_little ? 1 : 2)] & 0xFC) == 0xD8) whole -= 2;
        decoded_ = decode_file_text((is_little ? "\xFF\xFE" : "\xFE\xFF") + waiting_.substr(0, whole));
        waiting_.erase(0, whole);
    }

    PartStream& part_;
    std::optional<FileEncoding::Kind> kind_;
    std::string waiting_, decoded_;
};

} // namespace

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
    // Exactly most_bytes_ is still allowed. The piece that passes the limit is withheld, and later
    // calls return 0 at once.
    if (bytes_ > most_bytes_) failure_ = "It is too large";
    return failure_.empty() ? *count : 0;
}

Result<> PartStream::finish() {
    for (std::array<char, 64 * 1024> rest; read(rest.data(), rest.size()) > 0;) {
    }
    if (!failure_.empty()) return fail(failure_);
    return {};
}

XmlReader PartStream::xml() { return XmlReader(Utf8Source(*this)); }

Result<> xml_is_sound(const XmlReader& reader) {
    if (reader.found_damage()) return fail("Its XML is damaged");
    return {};
}

} // namespace zizo
