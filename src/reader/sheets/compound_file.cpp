// The Compound File Binary format (CFB, OLE2).
#include "reader/sheets/compound_file.h"

#include "reader/sheets/byte_reader.h"

#include <vector>

namespace zizo {

namespace {

constexpr std::string_view mark = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1";
constexpr std::uint32_t last_sector = 0xFFFFFFFA; // numbers from here on mean that there is no sector
constexpr std::size_t entry_size = 128;

std::uint32_t u32_at(std::string_view bytes, std::size_t at) {
    // Without the limit substr would throw for a place behind the end; this way the reader gives
    // 0.
    return ByteReader(bytes.substr(std::min(at, bytes.size()))).u32();
}

struct Entry {
    std::string name;
    std::uint32_t first_sector = 0, size = 0;
    std::uint32_t left = UINT32_MAX, right = UINT32_MAX, inner = UINT32_MAX; // a folder's entries form a tree
};

class CompoundFile {
public:
    // Needs the whole header of 512 bytes, which read_compound_stream checks before. The file's
    // bytes are not copied and have to outlive this object. The table is read first because chain
    // follows it.
    explicit CompoundFile(std::string_view file)
        : file_(file), sector_size_(file[30] == 12 ? 4096 : 512), small_limit_(u32_at(file, 56)) {
        read_table();
        small_table_ = chain(u32_at(file, 60), SIZE_MAX);
    }

    std::optional<std::string> stream(std::string_view name) const {
        const std::string entries = chain(u32_at(file_, 48), SIZE_MAX);
        const Entry root = entry(entries, 0);
        // In a damaged file the tree may lead back to itself; each entry is visited once.
        std::vector<bool> was_seen(entries.size() / entry_size);
        for (std::vector<std::uint32_t> waiting = {root.inner}; !waiting.empty();) {
            const std::uint32_t number = waiting.back();
            waiting.pop_back();
            if (number >= was_seen.size() || was_seen[number]) continue;
            was_seen[number] = true;
            const Entry found = entry(entries, number);
            // Small streams are not in sectors of their own but in pieces of 64 bytes within the
            // root entry's stream.
            if (equal_ignoring_ascii_case(found.name, name))
                return found.size < small_limit_ ? small_chain(chain(root.first_sector, root.size), found)
                                                 : chain(found.first_sector, found.size);
            // The inner entries are left out, which keeps the search in the top folder. Both sides
            // are searched, so the order of the names does not matter.
            waiting.insert(waiting.end(), {found.left, found.right});
        }
        return std::nullopt;
    }

private:
    static Entry entry(std::string_view entries, std::size_t number) {
        // An entry that does not exist has no name, and its links lead nowhere.
        if (entries.size() / entry_size <= number) return {};
        const std::string_view bytes = entries.substr(number * entry_size, entry_size);
        // The length is in bytes and includes the closing zero: 18 for "Workbook", which makes 9
        // units and 8 letters. The field holds 64 bytes at most.
        const std::size_t letters = std::min<std::size_t>(ByteReader(bytes.substr(64)).u16(), 64) / 2;
        return {.name = ByteReader(bytes).utf16(letters == 0 ? 0 : letters - 1),
                .first_sector = u32_at(bytes, 116),
                .size = u32_at(bytes, 120),
                .left = u32_at(bytes, 68),
                .right = u32_at(bytes, 72),
                .inner = u32_at(bytes, 76)};
    }

    std::string_view sector(std::uint32_t number) const {
        // The header takes the place of one sector, so number 0 begins at 512 or 4096. In 32 bits
        // the product could overflow.
        const std::uint64_t begin = (std::uint64_t(number) + 1) * sector_size_;
        return begin < file_.size() ? file_.substr(begin, sector_size_) : std::string_view();
    }

    // The table says for every sector which one follows. Its own sectors are listed in the header and, when
    // they are many, in sectors chained by their last number.
    void read_table() {
        const auto add = [&](std::string_view list) {
            // Fewer than four bytes would be read as 0, which is a valid sector number. The limit
            // on the table keeps a list that names one sector again and again from filling the
            // memory.
            for (ByteReader numbers(list); numbers.left() >= 4;)
                if (const std::uint32_t number = numbers.u32();
                    number < last_sector && table_.size() * 4 < file_.size())
                    append(table_, sector(number));
        };
        add(file_.substr(76, 436));
        std::uint32_t next = u32_at(file_, 68);
        // The count ends a chain of lists that runs in a circle.
        for (std::size_t lists = file_.size() / sector_size_; next < last_sector && lists > 0; --lists) {
            const std::string_view list = sector(next);
            if (list.size() < sector_size_) return;
            add(list.substr(0, sector_size_ - 4));
            next = u32_at(list, sector_size_ - 4);
        }
    }
    static void append(std::vector<std::uint32_t>& table, std::string_view sector) {
        for (ByteReader numbers(sector); numbers.left() >= 4;)
            table.push_back(numbers.u32());
    }

    // No chain is longer than the file, also when it leads back to its beginning.
    std::string chain(std::uint32_t number, std::size_t size) const {
        std::string content;
        // A size of SIZE_MAX means that the length is unknown, and adding to it would overflow.
        if (size < file_.size()) content.reserve(size + sector_size_);
        while (number < table_.size() && content.size() < std::min(size, file_.size())) {
            const std::string_view piece = sector(number);
            if (piece.empty()) break;
            content += piece;
            number = table_[number];
        }
        // Whole sectors were added: 5000 bytes take ten of 512, and the last 120 bytes go. If the
        // chain breaks off early, the content is shorter than asked for, without an error.
        content.resize(std::min(content.size(), size));
        return content;
    }
    std::string small_chain(std::string_view all, const Entry& entry) const {
        constexpr std::size_t small_size = 64;
        const std::size_t size = std::min<std::size_t>(entry.size, all.size());
        std::string content;
        std::uint32_t number = entry.first_sector;
        // Each round adds at least one byte, so the size also ends a chain that runs in a circle.
        while (std::uint64_t(number) * small_size < all.size() && content.size() < size) {
            content += all.substr(number * small_size, small_size);
            number = u32_at(small_table_, std::size_t(number) * 4);
        }
        content.resize(std::min(content.size(), size));
        return content;
    }

    std::string_view file_;
    std::size_t sector_size_;
    std::uint32_t small_limit_;
    std::vector<std::uint32_t> table_;
    std::string small_table_;
};

} // namespace

bool is_compound_file(std::string_view file) {
    constexpr std::size_t header_size = 512;
    // The constructor reads the header at fixed places, so a shorter file is refused even if it
    // begins with the mark.
    return file.size() >= header_size && file.starts_with(mark);
}

std::optional<std::string> read_compound_stream(std::string_view file, std::string_view name) {
    // None stands for another kind of file as well as for a name that is not there. Each call
    // reads the table anew.
    return is_compound_file(file) ? CompoundFile(file).stream(name) : std::nullopt;
}

} // namespace zizo
