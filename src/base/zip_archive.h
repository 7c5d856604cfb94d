#pragma once

#include "base/descriptor.h"
#include "base/result.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct zip;
struct zip_file;

namespace zizo {

// One entry, read piece by piece: whatever it inflates to, it costs no more than the pieces.
class ZipEntry {
public:
    ZipEntry(ZipEntry&&) noexcept;
    ZipEntry& operator=(ZipEntry&&) noexcept;
    ~ZipEntry();

    // The next bytes, 0 at the end. Damage fails, at the latest at the end, where the checksum is compared.
    Result<std::size_t> read(char* buffer, std::size_t size);

private:
    friend class ZipArchive;
    struct Close {
        void operator()(zip_file* file) const;
    };
    class Inflater;
    ZipEntry(zip_file* file, std::unique_ptr<Inflater> inflater);
    std::unique_ptr<zip_file, Close> file_;
    std::unique_ptr<Inflater> inflater_; // none where the file gives the content itself
};

// A zip file that may come from a stranger. Only its directory is read at first.
class ZipArchive {
public:
    static Result<ZipArchive> open(Descriptor file);

    std::vector<std::string> names() const; // in the order of the directory
    bool has(const std::string& name) const;
    // By its name, or else in any case and with "\\" for "/". None when it isn't there or is unreadable.
    std::optional<ZipEntry> entry(const std::string& name) const;
    // The whole entry; none also when it is damaged or longer than this.
    std::optional<std::string> read(const std::string& name, std::uint64_t most_bytes) const;

private:
    struct Close {
        void operator()(zip* archive) const;
    };
    explicit ZipArchive(zip* archive) : archive_(archive) {}
    std::unique_ptr<zip, Close> archive_;
};

struct ZipContent {
    std::string name; // with "/" between folders
    std::string content;
};

// The bytes of a zip file with these entries in their order. The same entries always give the same bytes.
Result<std::string> write_zip(std::span<const ZipContent> entries);

} // namespace zizo
