/*
 * Shortens text and JSON replies that are too long for the model and keeps the whole in a file
 * that the shortened form names. Each cutter first writes the full text through spill_output, then
 * cuts, and adds the pointer sentence only if the file could be written. For a JSON reply, the
 * part that weighs most is searched and cut again and again, until the reply fits or a cut no
 * longer makes its part shorter. Lengths of text are counted in characters, not bytes.
 */
#include "agent/tools/output_spill.h"

#include "agent/state/paths.h"
#include "base/encoding.h"
#include "base/files.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>

namespace zizo {

namespace {

constexpr std::string_view folder_name = "vedid-av-agent-spill";

Result<fs::path> spill_folder() {
    // A failure returns here, before the static below is reached, so the clean-up waits for the
    // first call that gets a folder.
    fs::path folder = TRY(private_temporary_folder(folder_name));
    // At the first use alone: while the program runs, a model may still read what it wrote.
    [[maybe_unused]] static const bool cleaned = (remove_old_files(folder, 24h, system_clock()), true);
    return folder;
}

std::string file_name(std::string_view name) {
    // Only ASCII-style letters, digits and underscores survive, so a name such as "a/b.c" gives
    // the stem "abc" and cannot lead out of the folder. The 16 random bytes keep files of the same
    // name apart.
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

// What is said in it, without the signs that JSON needs for that.
std::size_t length_of(const Json& value) {
    if (value.is_string()) return count_characters(value.get_ref<const std::string&>());
    if (!value.is_structured()) return write_json(value).size();
    // Two is added for each member, as a rough price for what separates them; an object also pays
    // for its member names.
    std::size_t length = 0;
    for (const auto& [name, member] : value.items())
        length += length_of(member) + (value.is_object() ? name.size() : 0) + 2;
    return length;
}

// The part that is long by itself, and not by what one of its members holds.
Json& longest_part(Json& value) {
    if (!value.is_structured() || value.empty()) return value;
    const auto longest = std::ranges::max_element(value, {}, length_of);
    // An object is always entered, since its members cannot be dropped. A list is entered only if
    // one member holds more than half of it; otherwise the list itself is the part to cut.
    const bool holds_most = value.is_object() || length_of(*longest) > length_of(value) / 2;
    return holds_most ? longest_part(*longest) : value;
}

std::string member_on_a_line(const Json& member) {
    return (member.is_string() ? member.get<std::string>() : write_json(member)) + "\n";
}

// The rest is in a file, with a line for each.
void cut_list(std::string_view name, Json& list, std::size_t most) {
    // The file gets all members, also those that stay in the list, and must be written before the
    // erase below.
    std::string lines;
    for (const Json& member : list)
        lines += member_on_a_line(member);
    const auto file = spill_output(name, lines);
    const std::size_t all = list.size();
    std::size_t length = 0, kept = 0;
    // Counts as length_of does. With members of 100 characters and a limit of 1'000, each costs
    // 102: nine make 918 and stay, the tenth would make 1'020.
    while (kept < all && (length += length_of(list[kept]) + 2) <= most)
        ++kept;
    list.erase(list.begin() + std::ptrdiff_t(kept), list.end());
    list.push_back(fmt::format("… {} more.{}", all - kept, file ? " " + pointer_to(*file, lines) : ""));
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
    // A match runs from a slash to ".txt" without spaces or double quotes, so a path is found
    // inside a sentence or inside JSON. It must contain the folder's name, which keeps other text
    // files out.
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
    // Without a file there is nothing to point to, so the text only gets the note that it was cut.
    if (!file) return truncate_chars_note(text, most);
    return std::string(first_characters(text, most)) + "\n…\n" + pointer_to(*file, text);
}

void spill_large_reply(std::string_view name, Json& reply, std::size_t most) {
    constexpr std::size_t pointer = 300;
    for (std::size_t length; (length = length_of(reply)) > most;) {
        Json& part = longest_part(reply);
        // The 300 leaves room for the pointer that the cut adds. For a reply of 40'000 with a
        // limit of 30'000 and a longest string of 25'000, the excess is 10'300 and 14'700
        // characters of the string are left.
        const std::size_t before = length_of(part), excess = length - most + pointer;
        const std::size_t left = before - std::min(excess, before);
        if (part.is_array())
            cut_list(name, part, left);
        else if (part.is_string())
            part = spill_large_output(name, part.get<std::string>(), left);
        // Every further turn needs a part that became shorter, which is what makes the loop end.
        // Numbers and empty containers are not cut at all and leave here too.
        if (length_of(part) >= before) return; // it is made of many small ones
    }
}

} // namespace zizo
