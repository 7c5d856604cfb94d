#include "agent/tools/file_text.h"

#include "base/text.h"

#include <algorithm>
#include <span>
#include <unordered_map>
#include <vector>

namespace zizo {

namespace {

using Kind = FileEncoding::Kind;

std::size_t low_byte(Kind kind) { return kind == Kind::utf16_little ? 0 : 1; }

bool is_latin_utf16(std::string_view bytes) {
    constexpr std::size_t looked_at = 400;
    if (bytes.size() < 4) return false;
    bytes = bytes.substr(0, looked_at);
    for (std::size_t at = 1; at < bytes.size(); at += 2)
        if (bytes[at] != '\0') return false;
    return true;
}

// Equal lines get equal numbers.
class NumberedLines {
public:
    std::vector<std::uint32_t> of(std::string_view text) {
        std::vector<std::uint32_t> numbers;
        for (const std::string_view line : split_lines(text))
            numbers.push_back(numbers_.try_emplace(line, numbers_.size()).first->second);
        return numbers;
    }

private:
    std::unordered_map<std::string_view, std::uint32_t> numbers_;
};

std::size_t longest_common_subsequence(std::span<const std::uint32_t> left,
                                       std::span<const std::uint32_t> right) {
    std::vector<std::uint32_t> above(right.size() + 1), row(right.size() + 1);
    for (const std::uint32_t line : left) {
        for (std::size_t at = 0; at < right.size(); ++at)
            row[at + 1] = line == right[at] ? above[at] + 1 : std::max(above[at + 1], row[at]);
        std::swap(above, row);
    }
    return above.back();
}

} // namespace

FileEncoding encoding_of(std::string_view bytes) {
    if (bytes.starts_with("\xEF\xBB\xBF")) return {Kind::utf8, 3};
    if (bytes.starts_with("\xFF\xFE")) return {Kind::utf16_little, 2};
    if (bytes.starts_with("\xFE\xFF")) return {Kind::utf16_big, 2};
    return {is_latin_utf16(bytes) ? Kind::utf16_little : Kind::utf8, 0};
}

std::string decode_file_text(std::string_view bytes) {
    const FileEncoding encoding = encoding_of(bytes);
    bytes.remove_prefix(encoding.mark_bytes);
    if (encoding.kind == Kind::utf8) return to_valid_utf8(bytes);

    const std::size_t low = low_byte(encoding.kind);
    std::u16string units(bytes.size() / 2, u'\0');
    for (std::size_t at = 0; at < units.size(); ++at)
        units[at] = static_cast<char16_t>(static_cast<unsigned char>(bytes[2 * at + low]) |
                                          static_cast<unsigned char>(bytes[2 * at + 1 - low]) << 8);
    return from_utf16(units);
}

std::string encode_file_text(std::string_view text, Kind kind) {
    if (kind == Kind::utf8) return std::string(text);
    const std::size_t low = low_byte(kind);
    const std::u16string units = to_utf16(text);
    std::string bytes(units.size() * 2, '\0');
    for (std::size_t at = 0; at < units.size(); ++at) {
        bytes[2 * at + low] = static_cast<char>(units[at] & 0xFF);
        bytes[2 * at + 1 - low] = static_cast<char>(units[at] >> 8);
    }
    return bytes;
}

std::optional<ToolOutcome::ChangedLines> line_change_counts(std::string_view before, std::string_view after) {
    constexpr std::size_t most_pairs = 4'000'000;
    NumberedLines numbered;
    const auto old_lines = numbered.of(before), new_lines = numbered.of(after);
    if (!new_lines.empty() && old_lines.size() > most_pairs / new_lines.size()) return std::nullopt;
    const std::size_t kept = longest_common_subsequence(old_lines, new_lines);
    return ToolOutcome::ChangedLines{new_lines.size() - kept, old_lines.size() - kept};
}

} // namespace zizo
