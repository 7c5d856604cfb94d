/*
 * Answers what a file tree and previews ask of the disk: listings, searches by name, facts about a
 * file, and its content as text or as a data URL. Listing and searching share entries_by_name,
 * which filters and sorts one folder; Search walks down a tree with it and puts off what is
 * hidden. The reading functions check sizes against fixed limits, and fs_read_newer_text builds on
 * fs_read_text_file to return only what was added. Failures come back as results with a sentence,
 * most of them naming the path as the caller gave it.
 */
#include "workspace/files/file_browser.h"

#include "base/encoding.h"
#include "base/file_names.h"
#include "base/text.h"
#include "base/text_in_file.h"
#include "platform/folders.h"
#include "workspace/documents/plain_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <functional>
#include <tuple>
#include <utility>

namespace zizo {

namespace {

constexpr std::array<std::string_view, 6> folders_of_tools = {"node_modules", ".git",         "target",
                                                              "dist",         "dist-firefox", "__pycache__"};

constexpr std::uint64_t largest_text = 32 * 1024 * 1024, largest_preview = 25 * 1024 * 1024;

// Opening the folder is the test, as a link can point to one that is gone or closed to the user.
bool can_be_listed(const fs::path& folder) {
    std::error_code error;
    const fs::directory_iterator opened(folder, error);
    return !error;
}

// None for what belongs to tools, for links that lead nowhere, and for what is neither file nor folder.
std::optional<DirEntryInfo> classify_dir_entry(const fs::directory_entry& entry) {
    std::error_code unknown;
    DirEntryInfo info{entry.path().filename().string(), entry.path().string(), entry.is_directory(unknown)};
    // Both questions follow links, so a link to a file counts as a file. Files leave here, before
    // the names of tool folders are compared: a file called "dist" is still shown.
    if (!info.is_dir) return entry.is_regular_file(unknown) ? std::optional(info) : std::nullopt;
    const bool is_left_out =
        is_one_of(info.name, folders_of_tools) || (entry.is_symlink(unknown) && !can_be_listed(entry.path()));
    return is_left_out ? std::nullopt : std::optional(info);
}

bool is_hidden(const DirEntryInfo& entry) { return entry.name.starts_with('.'); }

// The system tells the entries in no order that anybody could follow. Each one that is looked at counts
// against `allowed`.
Result<std::vector<DirEntryInfo>> entries_by_name(const fs::path& folder, std::size_t& allowed) {
    std::error_code error;
    std::vector<std::pair<std::string, DirEntryInfo>> entries; // by their names in lower case
    // Entries that are left out use up `allowed` as well, so a huge folder ends the loop even if
    // nothing in it is kept.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end && allowed > 0;
         entry.increment(error), --allowed)
        if (auto info = classify_dir_entry(*entry)) {
            std::string key = lower_case(info->name);
            entries.emplace_back(std::move(key), std::move(*info));
        }
    // An error halfway keeps what was read so far; it is a failure only if there is nothing to
    // show.
    if (error && entries.empty()) return fail(system_error_text(error.value()));
    // The real name settles ties: "README" and "readme" have the same key, and "README" comes
    // first each time.
    std::ranges::sort(entries, {},
                      [](const auto& entry) { return std::tie(entry.first, entry.second.name); });
    std::vector<DirEntryInfo> sorted;
    for (auto& [key, info] : entries)
        sorted.push_back(std::move(info));
    return sorted;
}

// One search over one tree, with a query that has to be in lower case already. The allowance, the
// limit and the list of hidden entries are shared by all folders of the walk.
class Search {
public:
    Search(std::string query, std::size_t limit, std::stop_token stop)
        : query_(std::move(query)), limit_(limit), stop_(std::move(stop)) {}

    void look_in(const fs::path& root) {
        walk(root, 0);
        // By their names first: what lies in a cache may use up all that is allowed.
        while (!hidden_.empty()) {
            // Taken out first, because entering these folders adds to hidden_ while the loop runs.
            // What is hidden further down waits for the next round.
            const auto hidden = std::exchange(hidden_, {});
            for (const auto& [entry, depth] : hidden)
                match(entry);
            for (const auto& [entry, depth] : hidden)
                enter(entry, depth);
        }
    }
    std::vector<DirEntryInfo> take_found() { return std::move(found_); }
    // Reaching the limit of results or being stopped does not count as giving up.
    bool gave_up() const { return allowed_ == 0 || went_too_deep_; }

private:
    void walk(const fs::path& folder, int depth) {
        // The root has depth 0, so folders down to depth 8 are listed. Links to folders are
        // followed, and this bound also ends a link that leads back to a folder above it.
        constexpr int deepest = 8;
        went_too_deep_ = went_too_deep_ || depth > deepest;
        if (depth > deepest || allowed_ == 0 || is_over()) return;
        const auto entries = entries_by_name(folder, allowed_);
        // A folder that cannot be read is passed over, so that it does not end the whole search.
        if (!entries) return;
        for (const DirEntryInfo& entry : *entries) {
            if (is_hidden(entry)) {
                // The depth is that of the folder around the entry; enter() adds the 1 later, as
                // it does for the others.
                hidden_.emplace_back(entry, depth);
                continue;
            }
            match(entry);
            enter(entry, depth);
        }
    }
    void match(const DirEntryInfo& entry) {
        // The loop in walk() runs on after the search is over, so the limit has to be checked for
        // each match.
        if (!is_over() && lower_case(entry.name).contains(query_)) found_.push_back(entry);
    }
    void enter(const DirEntryInfo& entry, int depth) {
        if (entry.is_dir) walk(entry.path, depth + 1);
    }
    bool is_over() const { return found_.size() >= limit_ || stop_.stop_requested(); }

    const std::string query_;
    const std::size_t limit_;
    const std::stop_token stop_;
    std::size_t allowed_ = 20'000; // entries
    bool went_too_deep_ = false;
    std::vector<DirEntryInfo> found_;
    std::vector<std::pair<DirEntryInfo, int>> hidden_; // with their depths, for after all others
};

std::unexpected<Failure> could_not(std::string_view what, const std::string& path, std::string_view reason) {
    return fail(fmt::format("Could not {} {}: {}", what, path, reason));
}

// FNV-1a of UTF-16 units, as the pages' numbers have it.
std::int32_t checksum(std::u16string_view text) {
    std::uint32_t sum = 0x811C9DC5;
    for (const char16_t unit : text)
        sum = (sum ^ unit) * 0x01000193;
    return static_cast<std::int32_t>(sum);
}

bool reads_as_text(std::string_view head) {
    // The head can stop in the middle of a letter, so one or two broken characters are let pass;
    // three make it binary. Tabs and line ends are control characters too, but count as white
    // space.
    constexpr int most_broken = 2;
    const auto is_broken = [](char32_t letter) {
        return letter == U'\uFFFD' || (is_control(letter) && !is_white_space(letter));
    };
    return holds_text(head) &&
           std::ranges::count_if(to_characters(text_in_file(head)), is_broken) <= most_broken;
}

} // namespace

Result<std::string> fs_home_dir() {
    const auto home = user_folder(UserFolder::home);
    if (!home) return fail("Could not determine your home directory.");
    return home->string();
}

// Works on the path alone, without a look at the disk. "/a/b/" gives "/a", while "/" and a bare
// "a" give nothing.
std::optional<std::string> fs_parent_dir(const std::string& path) {
    fs::path child(path);
    if (!child.has_filename()) child = child.parent_path(); // "a/b/" names the same folder as "a/b"
    const fs::path parent = child.parent_path();
    if (parent.empty() || parent == child) return std::nullopt;
    return parent.string();
}

Result<std::vector<DirEntryInfo>> fs_list_dir(const std::string& path) {
    std::size_t all = SIZE_MAX;
    auto entries = entries_by_name(path_shown_as(path), all);
    if (!entries) return could_not("open", path, entries.error().sentence);
    // Both partitions keep the order by name, and the later one weighs more. ".config/", ".env",
    // "b.txt", "src/" become ".config/", "src/", ".env", "b.txt" and then "src/", "b.txt",
    // ".config/", ".env".
    std::ranges::stable_partition(*entries, &DirEntryInfo::is_dir);
    std::ranges::stable_partition(*entries, std::not_fn(is_hidden));
    return entries;
}

FoundEntries fs_search_files(const std::string& root, const std::string& query,
                             std::optional<std::uint32_t> limit, std::stop_token stop) {
    // Every name contains an empty text, so a blank query would match everything.
    if (is_blank(query)) return {};
    // No limit means 30, 0 becomes 1 and 500 becomes 100. The query is put in lower case because
    // match() compares it with names in lower case.
    Search search(lower_case(trim(query)), std::clamp(limit.value_or(30), 1u, 100u), std::move(stop));
    search.look_in(root);
    return {search.take_found(), search.gave_up()};
}

Result<FileInfo> fs_file_info(const std::string& shown) {
    const std::string path = path_shown_as(shown);
    std::error_code error;
    if (fs::is_directory(path, error)) return fail(path + " is a folder");
    // If the first question failed, the second is not asked, so that its answer cannot replace the
    // error.
    const std::uint64_t size = error ? 0 : fs::file_size(path, error);
    if (error) return could_not("open", path, system_error_text(error.value()));
    // Good for comparing with an earlier value only: the clock of file times need not start where
    // the system clock does.
    const std::int64_t modified =
        duration_cast<std::chrono::microseconds>(fs::last_write_time(path, error).time_since_epoch()).count();

    // With a known kind the content is not looked at here, and crlf stays false.
    if (const auto kind = preview_kind(path); !kind.empty())
        return FileInfo{size, std::string(kind), false, modified};

    constexpr std::uint64_t looked_at = 8192;
    const auto head = read_file(path, looked_at);
    if (!head) return could_not("read", path, head.error().sentence);
    // Both forms are searched, since in UTF-16 a zero byte stands between "\r" and "\n" and the
    // raw bytes do not show the pair. Only the head counts: a first line end behind 8192 bytes is
    // not noticed.
    return FileInfo{size, reads_as_text(*head) ? "text" : "binary",
                    head->contains("\r\n") || text_in_file(*head).contains("\r\n"), modified};
}

Result<std::string> fs_read_text_file(const std::string& path) {
    // One byte more than is allowed tells a file that is too large from one of exactly 32 MB,
    // without reading all of it.
    const auto bytes = read_file(path_shown_as(path), largest_text + 1);
    if (!bytes) return could_not("read", path, bytes.error().sentence);
    if (bytes->size() > largest_text) return could_not("read", path, "it is larger than 32 MB.");
    return text_in_file(*bytes);
}

Result<NewerText> fs_read_newer_text(const std::string& path, std::uint64_t length, std::int64_t sum) {
    std::error_code error;
    // Asked first, so that a missing file is an answer of its own and not a failure to read.
    if (fs::status(path_shown_as(path), error).type() == fs::file_type::not_found)
        return NewerText{.missing = true};
    std::string text = TRY(fs_read_text_file(path));
    const std::u16string units = to_utf16(text);
    // A file that became shorter cannot have grown from the known text. This also keeps `length`
    // in range for the last substr, which would throw beyond the end.
    if (length > units.size()) return NewerText{false, std::move(text)};
    const std::u16string_view known = std::u16string_view(units).substr(0, length);
    if (checksum(known) != sum) return NewerText{false, std::move(text)};
    // If "abc" is known and the file holds "abcd", this gives "d". An unchanged file counts as
    // grown by an empty text.
    return NewerText{true, from_utf16(std::u16string_view(units).substr(length))};
}

Result<std::string> fs_read_data_url(const std::string& shown) {
    const std::string path = path_shown_as(shown);
    std::error_code error;
    const std::uint64_t size = fs::file_size(path, error);
    if (error) return fail(system_error_text(error.value()));
    // Checked before reading. Base64 makes four characters of every three bytes, so 25 MB already
    // become more than 33 MB of text.
    if (size > largest_preview) return fail("Too large to preview (over 25 MB).");
    const auto bytes = read_file(path, largest_preview);
    if (!bytes) return could_not("read", path, bytes.error().sentence);
    std::string type = picture_type(path);
    // Pictures come first, then PDF; for the rest the type says no more than that these are bytes.
    if (type.empty())
        type = document_kind(path) == DocumentKind::pdf ? "application/pdf" : "application/octet-stream";
    return fmt::format("data:{};base64,{}", type, base64_encode(*bytes));
}

} // namespace zizo
