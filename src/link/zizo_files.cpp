/*
 * Finds the file blocks in a text and puts a one-line note in place of each. The text goes through
 * parse_zizo_file_blocks(), which pairs opening and closing fences and reads the record between
 * them, and with_notes() then copies what lies around the blocks. When files are to be saved, the
 * note is made by save(), which decodes the content and writes it under a free name, and a card
 * without the content is added to the run's files.
 */
#include "link/zizo_files.h"

#include "base/encoding.h"
#include "base/file_names.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <deque>

namespace zizo {

namespace {

constexpr std::string_view file_language = "zizo-file";

// A line that begins with at least three backticks.
struct Fence {
    // Offsets into the whole text. `end` is the start of the next line, or the text's size if no
    // line follows.
    std::size_t start, end; // with its line feed
    std::size_t backticks;
    std::string_view language; // empty: it may close a block
};

// `from` is the start of a line.
std::optional<Fence> next_fence(std::string_view text, std::size_t from) {
    // Looks at one line per round. "````zizo-file" gives four backticks and the language
    // "zizo-file".
    for (std::size_t found; (found = text.find("```", from)) != std::string_view::npos;) {
        // On the first line rfind() gives npos, and npos + 1 is 0.
        const std::size_t start = text.rfind('\n', found) + 1;
        from = std::min(text.find('\n', found), text.size() - 1) + 1;
        // Backticks behind other text on their line are no fence, and the rest of that line is
        // passed over.
        if (!is_blank(text.substr(start, found - start))) continue;
        const std::size_t behind = std::min(text.find_first_not_of('`', found), text.size());
        return Fence{start, from, behind - found, trim(text.substr(behind, from - behind))};
    }
    return std::nullopt;
}

// The closing lines that no later one equals in length. The first of them after a place is the longest that
// is still to come, so an opening line that is never closed costs no search.
std::deque<Fence> longest_closing_fences(std::string_view text) {
    std::deque<Fence> longest;
    for (auto fence = next_fence(text, 0); fence; fence = next_fence(text, fence->end)) {
        if (!fence->language.empty()) continue;
        // Lengths 3, 5, 4, 4 leave 5 and the last 4: the lengths fall strictly from front to back.
        // parse_zizo_file_blocks() relies on that when it looks at the front alone.
        while (!longest.empty() && longest.back().backticks <= fence->backticks)
            longest.pop_back();
        longest.push_back(*fence);
    }
    return longest;
}

// Long base64 may be wrapped.
std::string joined_lines(std::string_view text) {
    std::string joined;
    for (const std::string_view line : split(text, "\n"))
        joined += trim(line);
    return joined;
}

std::optional<ZizoFile> read_body(std::string_view body) {
    body = trim(body);
    // Joining only concerns bodies of several lines. Blanks at the ends of their lines are lost,
    // even within a string. What cannot be parsed becomes a null record.
    const Json record = parse_json(body.contains('\n') ? joined_lines(body) : body).value_or(Json());
    auto file = from_json_value<ZizoFile>(record);
    // Without a name or a path there is nothing to call the file by, so the block counts as
    // unreadable.
    if (!file || (is_blank(file->name) && is_blank(file->path))) return std::nullopt;
    return std::move(*file);
}

std::string with_notes(std::string text, const std::function<std::string(ZizoFileBlock&)>& note) {
    auto blocks = parse_zizo_file_blocks(text);
    if (blocks.empty()) return text;
    std::string noted;
    std::size_t copied = 0;
    for (ZizoFileBlock& block : blocks) {
        noted.append(text, copied, block.start - copied);
        // The block's end lies behind the line feed of its closing fence, so the note brings its
        // own.
        noted += "[file: " + note(block) + "]\n";
        copied = block.end;
    }
    return noted.append(text, copied);
}

std::string human_file_size(std::uint64_t bytes) {
    constexpr std::uint64_t kilobyte = 1024, megabyte = kilobyte * kilobyte;
    // 1023 gives "1023 B", 1536 gives "1.5 KB".
    if (bytes < kilobyte) return fmt::format("{} B", bytes);
    if (bytes < megabyte) return fmt::format("{:.1f} KB", double(bytes) / kilobyte);
    return fmt::format("{:.1f} MB", double(bytes) / megabyte);
}

std::string described(const ZizoFile& file) {
    return fmt::format("{}, {}{}", sanitize_file_name(file.name, file.path), human_file_size(file.bytes),
                       file.saved ? " - saved to " + *file.saved : "");
}

fs::path zizo_files_default_dir() {
    return user_folder(UserFolder::documents).value_or(temporary_folder()) / "Zizo";
}

// "report-2.pdf", within the 255 bytes that a name can have.
std::string with_suffix(std::string_view name, const std::string& suffix) {
    // Without a dot the whole name is the stem. The ending takes at most 200 bytes and the longest
    // suffix, a dash and a UUID, 37, so 255 - ending.size() cannot wrap around.
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    const std::string ending = suffix + std::string(first_bytes(name.substr(dot), 200));
    return std::string(first_bytes(name.substr(0, dot), 255 - ending.size())) + ending;
}

Result<std::string> save_file_bytes(const fs::path& folder, const std::string& name, std::string_view bytes) {
    constexpr int most_numbers = 9999;
    std::error_code failure;
    fs::create_directories(folder, failure);
    if (failure)
        return fail(
            fmt::format("Could not create {}: {}", folder.string(), system_error_text(failure.value())));
    // Tries "report.pdf", then "report-1.pdf" up to "report-9999.pdf", and then random names, so
    // that a crowded folder does not make the search endless.
    for (int number = 0;; ++number) {
        const std::string suffix = number > most_numbers ? random_uuid() : std::to_string(number);
        const fs::path path = folder / (number == 0 ? name : with_suffix(name, "-" + suffix));
        if (name_is_taken(path)) continue;
        const auto created = create_file(path, bytes);
        if (created) return path.string();
        if (!name_is_taken(path)) // or else somebody was faster
            return fail(fmt::format("Could not write {}: {}", path.string(), created.error().sentence));
    }
}

// Gives what to say of it.
std::string save(ZizoFile& file, const std::optional<std::string>& folder) {
    if (!file.b64 || is_blank(*file.b64))
        return described(file) + " - too large to transfer; it stays in the browser's workspace";
    const auto saved = zizo_file_save(sanitize_file_name(file.name, file.path), *file.b64, folder);
    if (!saved) return described(file) + " - could not be saved: " + saved.error().sentence;
    // Must be set before described() is called, which names the place, and before
    // save_browser_files() makes the card.
    file.saved = *saved;
    return described(file);
}

std::string card_of(const ZizoFile& file) {
    // The empty b64 is left out of the record, which keeps the content out of the run's answer.
    const ZizoFile without_content{file.name, file.path, file.bytes, {}, file.saved};
    return fmt::format("```{}\n{}\n```\n", file_language, write_record(without_content));
}

// Its ending tells other programs what it is.
std::string shortened(std::string_view name) {
    constexpr std::size_t most_characters = 150, most_bytes = 250, longest_ending = 16;
    if (first_characters(name, most_characters) == name && name.size() <= most_bytes)
        return std::string(name);
    // A name of 200 letters and ".pdf" keeps 146 letters and the ending. What follows the last dot
    // counts as an ending only up to 16 bytes with the dot, so both subtractions stay above zero.
    const std::size_t dot = name.rfind('.');
    const std::string_view ending =
        dot != name.npos && name.size() - dot <= longest_ending ? name.substr(dot) : std::string_view();
    const std::string_view begin = first_characters(name, most_characters - ending.size());
    return std::string(first_bytes(begin, most_bytes - ending.size())).append(ending);
}

} // namespace

std::vector<ZizoFileBlock> parse_zizo_file_blocks(std::string_view text) {
    std::vector<ZizoFileBlock> blocks;
    std::deque<Fence> closing = longest_closing_fences(text);
    for (auto fence = next_fence(text, 0); fence && !closing.empty(); fence = next_fence(text, fence->end)) {
        // Closing lines up to this fence are behind us. The front is now the longest that is still
        // to come: if it is too short for this opening line, every later one is too.
        while (!closing.empty() && closing.front().start < fence->end)
            closing.pop_front();
        // Only the line is skipped, not a whole block in another language, so a file block inside
        // one is found as well.
        if (fence->language != file_language || closing.empty() ||
            closing.front().backticks < fence->backticks)
            continue;
        const Fence opening = *fence;
        // A closing line that is long enough is known to follow, so next_fence() cannot come back
        // empty here. Shorter fences and those with a language belong to the body.
        while (!fence->language.empty() || fence->backticks < opening.backticks)
            fence = next_fence(text, fence->end);
        blocks.push_back(
            {read_body(text.substr(opening.end, fence->start - opening.end)), opening.start, fence->end});
    }
    return blocks;
}

std::string save_browser_files(RunFiles& run_files, std::string_view run_id, std::string text) {
    auto folder = run_files.project_folder(run_id);
    // A project folder that is gone is not made anew: the file goes to the default folder.
    if (std::error_code unknown; folder && !fs::is_directory(*folder, unknown)) folder.reset();
    return with_notes(std::move(text), [&](ZizoFileBlock& block) -> std::string {
        if (!block.file) return "unreadable attachment from the browser - ignored";
        std::string note = save(*block.file, folder);
        // A file that was too large to send gets a card as well, without a place. One whose saving
        // failed gets only the note.
        const bool stays_there = is_blank(block.file->b64.value_or(""));
        if (block.file->saved || stays_there) run_files.add_file_line(run_id, card_of(*block.file));
        return note;
    });
}

std::string mark_browser_files(std::string text) {
    return with_notes(std::move(text), [](const ZizoFileBlock& block) {
        return block.file ? described(*block.file) : "unreadable attachment";
    });
}

std::string sanitize_file_name(std::string_view name, std::string_view path) {
    constexpr std::u32string_view forbidden = U"<>:\"|?*\u2028\u2029";
    // The path stands in for a blank name, and of either only the last part counts, behind a slash
    // or a backslash: "docs/plan.md" gives "plan.md".
    if (is_blank(name)) name = path;
    std::string safe;
    for (const char32_t character : to_characters(trim(name.substr(name.find_last_of("/\\") + 1)))) {
        // It will also be read in a file manager, which shows "invoice<U+202E>fdp.desktop" as a PDF.
        const bool is_bad = forbidden.contains(character) || is_control(character) || deceives(character);
        append_character(safe, is_bad ? U'_' : character);
    }
    // ".profile" becomes "profile", and ".." becomes empty and so gets the default name.
    safe.erase(0, safe.find_first_not_of(". "));
    safe.erase(safe.find_last_not_of(". ") + 1);
    return safe.empty() ? "zizo-file.txt" : shortened(safe);
}

Result<std::string> zizo_file_save(const std::string& name, const std::string& b64,
                                   const std::optional<std::string>& dir) {
    // Decoded first, so that unreadable content creates neither a folder nor a file.
    const std::string bytes = TRY(base64_decode_std(b64));
    const fs::path folder = dir && !is_blank(*dir) ? fs::path(*dir) : zizo_files_default_dir();
    return save_file_bytes(folder, sanitize_file_name(name), bytes);
}

} // namespace zizo
