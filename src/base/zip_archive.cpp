// ZIP archives by libzip, with ISA-L to inflate.
#include "base/zip_archive.h"

#include "base/text.h"

#include <isa-l/igzip_lib.h>

#include <algorithm>
#include <array>
#include <zip.h>

namespace zizo {

namespace {

// By the exact name, or else as office programs compare. -1: there is none.
zip_int64_t index_of(const ZipArchive& archive, zip_t* files, const std::string& name) {
    // The exact name wins; otherwise "xl/styles.xml" also finds "XL\Styles.xml".
    const zip_int64_t exact = zip_name_locate(files, name.c_str(), ZIP_FL_ENC_RAW);
    if (exact >= 0) return exact;
    const auto all = archive.names();
    const auto found = std::ranges::find_if(all, [&](std::string other) {
        std::ranges::replace(other, '\\', '/');
        return equal_ignoring_ascii_case(other, name);
    });
    return found == all.end() ? -1 : found - all.begin();
}

std::unexpected<Failure> zip_failure(zip_error_t& error) {
    // Copied first, since zip_error_fini() frees the text.
    const std::string sentence = zip_error_strerror(&error);
    zip_error_fini(&error);
    return fail(sentence);
}

Result<std::size_t> read_bytes(zip_file_t* file, void* buffer, std::size_t size) {
    const zip_int64_t count = zip_fread(file, buffer, size);
    if (count < 0) return fail(zip_file_strerror(file));
    return static_cast<std::size_t>(count);
}

Result<> add_entries(zip_t* archive, std::span<const ZipContent> entries) {
    // DOS dates pack the day, the month << 5 and the years since 1980 << 9, so January 1 of year 0
    // is 33. A fixed date keeps the time of writing out of the archive.
    constexpr zip_uint16_t first_day = 1 << 5 | 1; // 1980-01-01
    // A regular file with rw-r--r--; Unix modes go in the upper 16 bits, so 0x81A4 becomes
    // 0x81A40000.
    constexpr zip_uint32_t file_mode = 0100644;
    for (const ZipContent& entry : entries) {
        // The 0 says that libzip doesn't free the bytes. It reads them in zip_close(), so the
        // entries must live until then.
        zip_source_t* source = zip_source_buffer(archive, entry.content.data(), entry.content.size(), 0);
        const zip_int64_t index =
            source ? zip_file_add(archive, entry.name.c_str(), source, ZIP_FL_ENC_UTF_8) : -1;
        if (index < 0) zip_source_free(source);
        if (index < 0 || zip_set_file_compression(archive, index, ZIP_CM_DEFLATE, 0) != 0 ||
            zip_file_set_dostime(archive, index, 0, first_day, 0) != 0 ||
            zip_file_set_external_attributes(archive, index, 0, ZIP_OPSYS_UNIX, file_mode << 16) != 0)
            return fail(zip_strerror(archive));
    }
    return {};
}

Result<std::string> read_source(zip_source_t* source) {
    std::string bytes;
    zip_stat_t about;
    if (zip_source_stat(source, &about) == 0) bytes.resize(about.size);
    if (zip_source_open(source) != 0) return fail(zip_error_strerror(zip_source_error(source)));
    // One read asks for the whole archive; fewer bytes than the size count as a failure.
    const zip_int64_t read = zip_source_read(source, bytes.data(), bytes.size());
    zip_source_close(source);
    if (read != static_cast<zip_int64_t>(bytes.size()))
        return fail(zip_error_strerror(zip_source_error(source)));
    return bytes;
}

} // namespace

void ZipEntry::Close::operator()(zip_file* file) const { zip_fclose(file); }
void ZipArchive::Close::operator()(zip* archive) const { zip_discard(archive); }

// libzip can inflate too, but ISA-L needs a third of the time, and a large sheet is a hundred megabytes.
class ZipEntry::Inflater {
public:
    explicit Inflater(std::uint32_t checksum) : checksum_(checksum) {
        isal_inflate_init(&state_);
        // Set after isal_inflate_init(), which resets it. The data is raw deflate without a
        // header, and the checksum is still reckoned along the way.
        state_.crc_flag = ISAL_GZIP_NO_HDR; // which has the checksum of zip
    }

    Result<std::size_t> read(zip_file_t* deflated, char* buffer, std::size_t size) {
        state_.next_out = reinterpret_cast<std::uint8_t*>(buffer);
        // A call may thus give less than was asked for; avail_out has 32 bits.
        const std::uint32_t room = state_.avail_out = std::min<std::size_t>(size, INT32_MAX);
        // Input left in piece_ is used up before more is read, and once the last block is finished
        // each further call returns 0.
        while (state_.avail_out > 0 && state_.block_state != ISAL_BLOCK_FINISH) {
            if (state_.avail_in == 0) {
                state_.next_in = piece_.data();
                state_.avail_in = TRY(read_bytes(deflated, piece_.data(), piece_.size()));
            }
            const auto before = std::pair(state_.avail_in, state_.avail_out);
            const bool is_sound = isal_inflate(&state_) == ISAL_DECOMP_OK;
            // Data that is cut off brings no input and no output without being an error to ISA-L;
            // without this test the loop would never end.
            const bool is_stuck = before == std::pair(state_.avail_in, state_.avail_out) &&
                                  state_.block_state != ISAL_BLOCK_FINISH;
            if (!is_sound || is_stuck) return fail("Its compressed data is damaged");
        }
        // The checksum is known only at the end, so earlier reads hand out bytes not yet checked:
        // a caller must read on until 0 or a failure.
        if (state_.block_state == ISAL_BLOCK_FINISH && state_.crc != checksum_)
            return fail("Its compressed data is damaged");
        return room - state_.avail_out;
    }

private:
    std::uint32_t checksum_;
    // next_in points into piece_, so an Inflater must stay where it is; ZipEntry holds it by
    // pointer and can move.
    inflate_state state_;
    std::array<std::uint8_t, 32 * 1024> piece_;
};

ZipEntry::ZipEntry(zip_file* file, std::unique_ptr<Inflater> inflater)
    : file_(file), inflater_(std::move(inflater)) {}
ZipEntry::ZipEntry(ZipEntry&&) noexcept = default;
ZipEntry& ZipEntry::operator=(ZipEntry&&) noexcept = default;
ZipEntry::~ZipEntry() = default;

Result<std::size_t> ZipEntry::read(char* buffer, std::size_t size) {
    return inflater_ ? inflater_->read(file_.get(), buffer, size) : read_bytes(file_.get(), buffer, size);
}

Result<ZipArchive> ZipArchive::open(Descriptor file) {
    int code = 0;
    zip_t* archive = zip_fdopen(file.get(), 0, &code);
    if (!archive) {
        zip_error_t error;
        zip_error_init_with_code(&error, code);
        return zip_failure(error);
    }
    // libzip has the descriptor only after a success; before that, file closes it.
    file.release();
    return ZipArchive(archive);
}

std::vector<std::string> ZipArchive::names() const {
    std::vector<std::string> names;
    const zip_int64_t count = zip_get_num_entries(archive_.get(), 0);
    for (zip_int64_t index = 0; index < count; ++index)
        if (const char* name = zip_get_name(archive_.get(), index, ZIP_FL_ENC_RAW)) names.emplace_back(name);
    return names;
}

bool ZipArchive::has(const std::string& name) const { return index_of(*this, archive_.get(), name) >= 0; }

std::optional<ZipEntry> ZipArchive::entry(const std::string& name) const {
    zip_stat_t about;
    // A -1 from index_of() becomes a huge unsigned index, which fails here like an entry that
    // isn't there.
    if (zip_stat_index(archive_.get(), index_of(*this, archive_.get(), name), 0, &about) != 0)
        return std::nullopt;
    // Deflated data is fetched raw for the Inflater, which then has to check the crc itself; empty
    // entries and other methods go through libzip.
    const bool is_deflated = about.comp_method == ZIP_CM_DEFLATE && about.size > 0;
    zip_file_t* file = zip_fopen_index(archive_.get(), about.index, is_deflated ? ZIP_FL_COMPRESSED : 0);
    if (!file) return std::nullopt;
    return ZipEntry(file, is_deflated ? std::make_unique<ZipEntry::Inflater>(about.crc) : nullptr);
}

std::optional<std::string> ZipArchive::read(const std::string& name, std::uint64_t most_bytes) const {
    zip_stat_t about;
    if (zip_stat_index(archive_.get(), index_of(*this, archive_.get(), name), 0, &about) != 0 ||
        about.size > most_bytes)
        return std::nullopt;
    std::optional<ZipEntry> found = entry(name);
    if (!found) return std::nullopt;
    // The size that the directory tells may be a lie, so it only says with how much room to begin.
    std::string content(about.size + 1, '\0');
    // The extra byte leaves room for the read that returns 0. Told 10 but holding 30, with
    // most_bytes 25, the buffer goes from 11 to 22 to 26; the 26th byte passes the limit and ends
    // the loop with nothing.
    for (std::size_t size = 0; size <= most_bytes;) {
        if (size == content.size()) content.resize(std::min(most_bytes + 1, size * 2));
        const auto count = found->read(content.data() + size, content.size() - size);
        if (!count) return std::nullopt;
        size += *count;
        if (*count > 0) continue;
        content.resize(size);
        return content;
    }
    return std::nullopt;
}

Result<std::string> write_zip(std::span<const ZipContent> entries) {
    zip_error_t error;
    zip_error_init(&error);
    zip_source_t* target = zip_source_buffer_create(nullptr, 0, 0, &error);
    if (!target) return zip_failure(error);
    zip_t* archive = zip_open_from_source(target, ZIP_TRUNCATE, &error);
    if (!archive) {
        zip_source_free(target);
        return zip_failure(error);
    }

    // Closing or discarding the archive gives up its hold on the source; this second one keeps the
    // bytes for read_source().
    zip_source_keep(target);
    const std::unique_ptr<zip_source_t, decltype(&zip_source_free)> kept(target, &zip_source_free);
    Result<> done = add_entries(archive, entries);
    // Compressing and writing happen here. A failed zip_close() leaves the archive open, so it is
    // discarded below.
    if (done && zip_close(archive) != 0) done = fail(zip_strerror(archive));
    if (!done) {
        zip_discard(archive);
        return std::unexpected(done.error());
    }
    return read_source(target);
}

} // namespace zizo
