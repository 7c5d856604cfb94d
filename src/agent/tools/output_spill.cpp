#include "agent/tools/output_spill.h"

#include "base/encoding.h"
#include "base/files.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <cctype>

namespace zizo {

namespace {

constexpr std::string_view folder_name = "vedid-av-agent-spill";
constexpr auto kept_for = std::chrono::hours(24);

void remove_old_files(const fs::path& folder) {
    std::error_code ignored;
    const auto now = fs::file_time_type::clock::now();
    for (fs::directory_iterator entry(folder, ignored), end; !ignored && entry != end;
         entry.increment(ignored)) {
        std::error_code unreadable;
        const auto written = entry->last_write_time(unreadable);
        if (!unreadable && now - written > kept_for && !entry->is_directory(unreadable))
            fs::remove(entry->path(), unreadable);
    }
}

Result<fs::path> spill_folder() {
    fs::path folder = TRY(private_temporary_folder(folder_name));
    // At the first use alone: while the program runs, a model may still read what it wrote.
    [[maybe_unused]] static const bool cleaned = (remove_old_files(folder), true);
    return folder;
}

std::string file_name(std::string_view name) {
    constexpr std::size_t longest = 24;
    std::string stem;
    for (const char letter : name)
        if (stem.size() < longest && (std::isalnum(static_cast<unsigned char>(letter)) || letter == '_'))
            stem += letter;
    return fmt::format("{}-{}.txt", stem, hex_encode(random_bytes(16)));
}

std::string pointer_to(const fs::path& file, std::string_view text) {
    return fmt::format("[Full output: {} chars, saved to {} - read_file it with offset/limit to page through "
                       "it, or search_in_files to find something in it.]",
                       count_characters(text), file.string());
}

} // namespace

std::optional<fs::path> spill_output(std::string_view name, std::string_view text) {
    const auto folder = spill_folder();
    if (!folder) return std::nullopt;
    fs::path file = *folder / file_name(name);
    if (!replace_file(file, text, Access::only_the_owner, SafeFrom::crashes)) return std::nullopt;
    return file;
}

std::vector<std::string> spilled_files_in(std::string_view text) {
    static const RegularExpression name(fmt::format(R"(/[^\s"]*{}[^\s"]*\.txt)", folder_name));
    std::vector<std::string> files;
    for (const auto& match : name.find_all(text))
        files.emplace_back(text.substr(match.begin, match.end - match.begin));
    return files;
}

std::string cap_output_with_spill(std::string_view name, std::string_view text, std::size_t most) {
    if (count_characters(text) <= most) return std::string(text);
    const auto file = spill_output(name, text);
    return shorten_middle(text, most) + (file ? "\n" + pointer_to(*file, text) : "");
}

std::string spill_large_output(std::string_view name, std::string_view text, std::size_t most) {
    if (count_characters(text) <= most) return std::string(text);
    const auto file = spill_output(name, text);
    if (!file) return truncate_chars_note(text, most);
    return std::string(first_characters(text, most)) + "\n…\n" + pointer_to(*file, text);
}

} // namespace zizo
