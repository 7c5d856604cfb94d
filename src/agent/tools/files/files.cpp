/*
 * Lets a model read, write, edit, delete and list files, through five executors that refuse an
 * empty path and resolve the given one before a tool function sees it. Reading decodes the file to
 * text, cuts it to what fits in one reply, and reports which lines were seen. The three tools that
 * change files take a FileTurn before they read the old content and hold it until they return.
 * That old content decides the encoding of what is written and is compared with the new text for
 * the line counts.
 */
#include "agent/tools/files/files.h"

#include "agent/state/paths.h"
#include "agent/tools/files/changed_lines.h"
#include "agent/tools/files/document_words.h"
#include "agent/tools/files/how_to_make.h"
#include "agent/tools/files/snippet.h"
#include "base/file_names.h"
#include "base/file_text.h"
#include "base/file_turn.h"
#include "base/files.h"
#include "base/text.h"
#include "base/text_in_file.h"
#include "workspace/documents/documents.h"
#include "workspace/documents/plain_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <unistd.h>

namespace zizo {

namespace {

constexpr std::uint64_t mebibyte = 1024 * 1024;
// Limits what read_file takes in, and also which old texts are kept for line counts on a write or
// delete. Editing has its own, larger limit.
constexpr std::uint64_t largest_text = 20 * mebibyte;
constexpr std::uint64_t largest_edited = 256 * mebibyte;
constexpr std::size_t most_characters = 20'000; // that a model reads at once

constexpr std::string_view edit_needs = "edit_file needs 'path' and a non-empty 'old_text'";

ToolOutcome could_not(std::string_view what, const fs::path& path, std::string_view why) {
    return tool_error(fmt::format("could not {} {}: {}", what, path.string(), why));
}

// Follows links, so it gives the size of the file a link leads to.
std::uint64_t size_of(const fs::path& path) { return identity_of(path, LastLink::is_followed).size; }

// ---- read_file

std::string how_to_change(std::string_view bytes) {
    // An older character set is named as recognised from the bytes; where none is, the sentence
    // offers utf-16.
    const std::string older = older_character_set(bytes);
    return fmt::format("change it with a command that names its encoding, such as python3 with open(path, "
                       "encoding=\"{}\", newline=\"\").",
                       older.empty() ? "utf-16" : older);
}

// Presence of the bytes depends on the maker. read_text sets them for plain text and leaves them
// out for documents, while read_edited sets them just for text in an older encoding, which tells
// edit_file to encode again.
struct TextRead {
    std::string text;
    std::optional<std::string> bytes{}; // of a document there is no need of them
};

// The text, or the sentence for the model.
Result<TextRead> read_text(const fs::path& path, std::stop_token stop) {
    // Decided by the path, before the file is opened here. Documents leave at this point, so the
    // folder and size checks below hold for plain text alone.
    if (document_kind(path) != DocumentKind::plain_text) {
        auto text = extract_document_text(path, std::move(stop));
        if (!text) return fail(fmt::format("could not read {}: {}", path.string(), text.error().sentence));
        return TextRead{std::move(*text)};
    }
    if (leads_to_folder(path))
        return fail(fmt::format("{} is a folder", path.string()), "- use list_directory.");
    // Whole mebibytes are shown, rounded down: a file one byte over the limit is refused as 20 MB.
    if (const std::uint64_t size = size_of(path); size > largest_text)
        return fail(fmt::format("{} is {} MB - too large to read whole;", path.string(), size / mebibyte),
                    "use a command (grep / head -n).");
    const auto bytes = read_file(path, largest_text);
    if (!bytes) return fail(fmt::format("could not read {}: {}", path.string(), bytes.error().sentence));
    // Reached when the name did not mark the file as a document, so the advice is to change the
    // name.
    if (bytes->starts_with("%PDF-"))
        return fail(
            fmt::format("{} is a PDF, and can be read under a name that ends in .pdf.", path.string()));
    // The order picks the most useful refusal: pictures first, then files with no known way to
    // read them, then documents for which a command can be offered.
    if (!holds_text(*bytes)) {
        const std::string other_way = how_to_read(path, *bytes);
        if (!picture_type(path).empty())
            return fail(path.string() + " is a picture.", "open_app shows it in its screenshot.");
        if (other_way.empty()) return fail(path.string() + " is a binary file (no text to read).");
        return fail(path.string() + " is a document.", "Its text: " + other_way);
    }
    // The raw bytes go along because the decoded text no longer shows which encoding the file had.
    return TextRead{text_in_file(*bytes), *bytes};
}

std::string some_lines(const std::vector<std::string_view>& lines, std::uint64_t offset,
                       std::optional<std::uint64_t> limit) {
    // Both ends are clamped, and the limit is held against the lines that remain, so a huge limit
    // cannot overflow the sum. With 10 lines, offset 8 and limit 5 give begin 8 and end 8 + min(5,
    // 2) = 10. Offset 50 gives 10 and 10, an empty text.
    const std::uint64_t begin = std::min<std::uint64_t>(offset, lines.size());
    const std::uint64_t end =
        begin + std::min<std::uint64_t>(limit.value_or(lines.size()), lines.size() - begin);
    return fmt::format("{}", fmt::join(lines.begin() + begin, lines.begin() + end, "\n"));
}

// Where to go on, after the last whole line that was shown.
std::string how_to_read_on(std::string_view content, std::uint64_t offset) {
    // Each line break in the shown part closes one whole line. With offset 100 and 40 breaks
    // shown, the next offset is 140, so the line that was cut is read again from its start. With
    // no break at all an offset cannot help, hence the command that goes on within the line; sed
    // counts lines from one, hence offset + 1.
    const auto lines = std::ranges::count(first_characters(content, most_characters), '\n');
    return lines > 0 ? fmt::format("Content was cut. Read on with offset={}.", offset + lines)
                     : fmt::format("Content was cut within a line. Read on with run_command: sed -n {}p FILE "
                                   "| cut -c {}-",
                                   offset + 1, most_characters + 1);
}

// Of what was cut, whole lines alone were seen.
SeenText seen_lines(const fs::path& path, const FileIdentity& state, std::string_view content,
                    std::uint64_t offset, bool whole, std::size_t all_lines) {
    // The range runs from first_line up to, but not including, end, both counted from zero. The
    // test for a cut must stay the same as in read_file_tool, or lines would count as seen that
    // the reply left out.
    SeenText seen{.file = path, .state = state, .first_line = offset, .all_lines = all_lines};
    if (count_characters(content) > most_characters)
        seen.end = offset + std::ranges::count(first_characters(content, most_characters), '\n');
    else
        seen.end = whole ? all_lines : offset + split_lines(content).size();
    return seen;
}

ToolOutcome read_file_tool(const fs::path& path, const ToolArguments& arguments, std::stop_token stop) {
    // Taken before the read: if the file changes meanwhile, the record holds the earlier state and
    // not one whose text was not shown.
    const FileIdentity state = identity_of(path, LastLink::is_followed);
    const auto read = read_text(path, std::move(stop));
    if (!read) return tool_error(read.error().sentence);

    const std::string& text = read->text;
    const auto lines = split_lines(text);
    const std::uint64_t offset = arguments.count("offset").value_or(0);
    const auto limit = arguments.count("limit");
    // A full read passes the text on untouched. Joining lines again would put a plain line break
    // between them and none after the last.
    const bool whole = offset == 0 && !limit;
    const std::string content = whole ? text : some_lines(lines, offset, limit);

    Json data = {{"path", path.string()},
                 {"content", truncate_chars_note(content, most_characters)},
                 {"total_lines", lines.size()}};
    // The offset counts from zero and start_line from one: offset 100 gives start_line 101.
    if (!whole) data["start_line"] = offset + 1;
    if (count_characters(content) > most_characters)
        data["note"] = how_to_read_on(content, offset);
    else if (!lines.empty() && offset >= lines.size())
        data["note"] = fmt::format("Nothing stands there: the last line has offset={}.", lines.size() - 1);
    if (const std::string words = how_to_read(path, read->bytes.value_or("")); !words.empty())
        data["note"] = "Its words without the codes: " + words;
    if (const std::string older = older_character_set(read->bytes.value_or("")); !older.empty())
        data["encoding_note"] = fmt::format(
            "The file is not UTF-8 but, by its letters, {}. write_file and edit_file keep that; else {}",
            older, how_to_change(*read->bytes));
    return {.text = fmt::format("Read {} ({} lines)", path.string(), lines.size()),
            .data = std::move(data),
            .seen = seen_lines(path, state, content, offset, whole, lines.size()),
            .amount = counted(lines.size(), "line")};
}

// ---- write_file

// What was there before, as far as it matters: its text, if it is not too long to compare, and the encoding
// in which it goes on.
struct Before {
    bool existed = false;
    FileEncoding encoding{};
    std::optional<std::string> bytes{}, text{};

    bool had_older_encoding() const { return bytes && !older_character_set(*bytes).empty(); }
    // Nothing if a letter is missing there.
    std::optional<std::string> in_its_encoding(const std::string& content) const {
        // The old bytes serve as the model for an older encoding; otherwise the kind found by
        // encoding_of decides.
        return had_older_encoding() ? encode_for_file(content, *bytes)
                                    : encode_file_text(content, encoding.kind);
    }
};

Before look_before_writing(const fs::path& path) {
    Before before{.existed = is_there(path)};
    // A new file has an empty text, not a missing one, so its line counts are still made. For an
    // existing file, a missing text means that it could not be read or is too long, and no counts
    // are given.
    if (!before.existed) before.text = "";
    if (auto bytes = read_file(path, largest_text)) {
        // Zeros alone are no text in UTF-16.
        if (!bytes->starts_with('\0')) before.encoding = encoding_of(*bytes);
        if (size_of(path) <= largest_text) before.text = text_in_file(*bytes);
        // Moved last, since the lines above still read the bytes.
        before.bytes = std::move(*bytes);
    }
    return before;
}

ToolOutcome written_file(const fs::path& path, std::string_view verb, bool created,
                         const fs::path& created_folder) {
    // Asked of the disk after the write, so it counts encoded bytes, which can differ from the
    // length of the text given.
    const std::uint64_t size = size_of(path);
    std::string message = fmt::format("{} {} - now {} bytes on disk.", verb, path.string(), size);
    if (!created_folder.empty()) message += fmt::format(" (Created the folder {}.)", created_folder.string());
    message += path_within_dir(path, agent_scratch_dir())
                   ? " This is your private scratch folder (emptied after three days) - write to an absolute "
                     "path the user can see if they should keep it."
                   : " Tell the user this exact path.";
    return {.text = fmt::format("{} {} ({} bytes)", verb, path.string(), size),
            .data = {{"result", std::move(message)},
                     {"path", path.string()},
                     {"bytes", size},
                     {"created", created}},
            .amount = counted(size, "byte")};
}

// Many texts end without one, and what is added is meant as a line of its own.
std::string_view break_before(const std::string& text, std::string_view added) {
    // The length is given because a view made from the bare literal would stop at the zero.
    constexpr std::string_view ends("\n\0", 2); // of a line, and of what is no text
    // "a" followed by "b" needs a break; "a\n" followed by "b" does not, nor does "a" followed by
    // "\r\nb", which brings its own.
    if (text.empty() || ends.contains(text.back()) || added.empty() || added.find_first_of("\r\n") == 0)
        return "";
    return "\n";
}

ToolOutcome lacks_letters(const fs::path& path, std::string_view bytes) {
    return could_not("write", path,
                     fmt::format("it is {}, which lacks some of these letters. Do without them, or write "
                                 "another file: a new one is UTF-8.",
                                 older_character_set(bytes)));
}

ToolOutcome write_file_tool(const fs::path& path, const ToolArguments& arguments) {
    if (!is_made_of_text(path))
        return tool_error(
            fmt::format("Not written: write_file writes plain text, and no program could open that as {}.",
                        path.filename().string()),
            fmt::format("Change an existing file of this kind with a command. {}", how_to_make(path)));
    const std::string given = arguments.text("content");
    const bool append = arguments.flag("append");
    // Held until the function returns, so the look at the old content, the write and the size
    // reported afterwards fall within one turn.
    const FileTurn turn(path);
    const Before before = look_before_writing(path);
    // Empty for an overwrite, and also for an append to a file too long to hold as text; in both
    // cases no line break is added.
    const std::string kept = append ? before.text.value_or("") : "";
    const std::string_view line_break = break_before(kept, given);
    // The whole text as it will read, needed for the line counts. Appending "b" to "a" gives kept
    // "a", a line break, and after "a\nb", if no line ends are adapted.
    const std::string after =
        replace_whole_text(before.text.value_or(""), fmt::format("{}{}{}", kept, line_break, given));
    // The part to write, "\nb" in that example. The cut relies on replace_whole_text giving the
    // kept part back at its old length.
    const std::string content = after.substr(kept.size());
    // UTF-16 becomes UTF-8 where the whole text is new. What knows an older encoding often knows no other.
    const auto written = append || before.had_older_encoding() ? before.in_its_encoding(content) : content;
    if (!written) return lacks_letters(path, *before.bytes);

    fs::path created_folder;
    // Comes after the encoding check, so a refusal there leaves no new folder behind. Several
    // levels may be made, but the direct parent is the one reported.
    if (const fs::path parent = path.parent_path(); !is_there(parent)) {
        std::error_code failure;
        fs::create_directories(parent, failure);
        if (failure) return could_not("create folder", parent, system_error_text(failure.value()));
        created_folder = parent;
    }
    // An append to an existing file hands over the new part alone, so the old content need not be
    // written again.
    const Result<> done =
        append && before.existed ? append_to_file(path, *written) : write_into_file(path, *written);
    if (!done) return could_not("write", path, done.error().sentence);

    const std::string_view verb = append ? "Appended to" : before.existed ? "Overwrote" : "Created";
    ToolOutcome outcome = written_file(path, verb, !before.existed, created_folder);
    if (before.text) outcome.changed_lines = line_change_counts(*before.text, after);
    // Overwriting with identical bytes is no change, nor is appending nothing. A new file counts
    // even when empty, and so does an overwrite whose old bytes could not be read.
    outcome.changed = !before.existed || (append ? !content.empty() : before.bytes != *written);
    if (!line_break.empty())
        outcome.data["note"] = "The file did not end with a line break, so one was put before your text.";
    // Cannot displace the note above: a line break is put in for appends alone, and this is for
    // overwrites.
    if (!append && content.contains("\r\n") && !given.contains("\r\n"))
        outcome.data["note"] = "Its lines end as on Windows, as before. `sed -i 's/\\r$//'` changes that.";
    if (!append && (before.encoding.mark_bytes > 0 || before.encoding.kind != FileEncoding::Kind::utf8))
        outcome.data["encoding_note"] = "The file had another encoding, and is plain UTF-8 now.";
    return outcome;
}

// ---- edit_file

std::string is_packed(const fs::path& document) {
    return "It is a document, whose text lies packed among pictures and styles. " +
           how_to_change_words(document);
}

// With its bytes if they are in an older encoding, in which it then goes on.
Result<TextRead> read_edited(const fs::path& path) {
    // A missing file is not refused as a document but left to the checks below.
    if (!is_made_of_text(path) && is_there(path)) return fail(is_packed(path));
    if (size_of(path) > largest_edited) return fail(system_error_text(EFBIG));
    std::string bytes = TRY(read_file(path, largest_edited));
    if (!holds_text(bytes) && !how_to_read(path, bytes).empty()) return fail(is_packed(path));
    // Bytes are left out here, which tells edit_file_tool to write its text as it stands.
    if (is_valid_utf8(bytes) && encoding_of(bytes).kind == FileEncoding::Kind::utf8)
        return TextRead{std::move(bytes)};
    std::string text = text_in_file(bytes);
    // An older encoding is accepted if the decoded text encodes back to exactly the same bytes.
    // Without that, changing one word could alter letters elsewhere in the file. A zero byte rules
    // it out, as found in UTF-16 text with Latin letters.
    const bool comes_back =
        !older_character_set(bytes).empty() && !bytes.contains('\0') && encode_for_file(text, bytes) == bytes;
    if (!comes_back) return fail("Not valid UTF-8 text", "- " + how_to_change(bytes));
    return TextRead{std::move(text), std::move(bytes)};
}

// Where only the blanks are others, its lines save a step.
ToolOutcome not_found(const fs::path& path, std::string_view text, std::string_view snippet) {
    std::string there = lines_with(text, snippet);
    // The second try is for a snippet that was copied together with line numbers.
    if (there.empty()) there = lines_with(text, without_line_numbers(snippet));
    return tool_error(
        fmt::format("old_text was not found in {}", path.string()),
        there.empty() || there.size() > most_characters
            ? "- read_file it again and copy the snippet exactly (whitespace matters)."
            : fmt::format("- copy the snippet exactly (whitespace matters). These are its lines:\n{}",
                          there));
}

ToolOutcome edit_file_tool(const fs::path& path, const ToolArguments& arguments) {
    const std::string old_text = arguments.text("old_text");
    // Checked before the file is touched, as an empty snippet has no one place in a text.
    if (old_text.empty()) return tool_error(std::string(edit_needs));
    const FileTurn turn(path);
    const auto before = read_edited(path);
    if (!before) return could_not("read", path, before.error().sentence);

    // Works in memory; the file stays as it was until the checks below have passed. Three matches
    // without replace_all end in an error that names the 3, with nothing written.
    const auto [after, count] = replace_snippet(before->text, old_text, arguments.text("new_text"));
    if (count == 0) return not_found(path, before->text, old_text);
    if (count > 1 && !arguments.flag("replace_all"))
        return tool_error(fmt::format("old_text appears {} times in {}", count, path.string()),
                          "- include more surrounding lines to make it unique, or set replace_all.");

    // Returned as an error, so the model does not take an edit without effect for a finished one.
    if (after == before->text)
        return tool_error(
            fmt::format("Nothing was changed in {}: it reads the same with new_text.", path.string()));

    const auto written = before->bytes ? encode_for_file(after, *before->bytes) : after;
    if (!written) return lacks_letters(path, *before->bytes);
    if (const auto done = write_into_file(path, *written); !done)
        return could_not("write", path, done.error().sentence);
    ToolOutcome outcome =
        tool_ok(fmt::format("Edited {} ({} replacement{}).", path.string(), count, count > 1 ? "s" : ""));
    outcome.amount = counted(count, "replacement");
    outcome.changed_lines = line_change_counts(before->text, after);
    outcome.changed = true;
    return outcome;
}

// ---- delete_file and list_directory

ToolOutcome delete_file_tool(const fs::path& path, const ToolArguments&) {
    const FileTurn turn(path);
    // Read first, since the content is gone after the unlink. If it is too large or cannot be
    // read, the deletion still goes ahead, just without line counts.
    const auto before = size_of(path) <= largest_text ? read_file(path, largest_text) : fail("");
    if (::unlink(path.c_str()) != 0) return could_not("delete", path, system_error_text(errno));
    ToolOutcome outcome = tool_ok(fmt::format("Deleted {}.", path.string()));
    outcome.changed = true;
    if (before && is_valid_utf8(*before)) outcome.changed_lines = line_change_counts(*before, "");
    return outcome;
}

ToolOutcome list_directory_tool(const fs::path& path, const ToolArguments&) {
    std::vector<std::string> names;
    std::error_code failure;
    // Errors arrive in failure instead of being thrown, and it is tested before the entry is used.
    // A failure midway discards the names gathered so far and reports the error.
    for (fs::directory_iterator entry(path, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        // Kept apart from failure, so an entry whose type cannot be told is listed without a slash
        // and does not end the listing. Links are not followed here: a link to a folder gets no
        // slash either.
        std::error_code unknown;
        const bool is_folder = entry->symlink_status(unknown).type() == fs::file_type::directory;
        // File names may hold bytes that are not UTF-8, which JSON text does not allow.
        names.push_back(to_valid_utf8(entry->path().filename().string()) + (is_folder ? "/" : ""));
    }
    if (failure) return could_not("list", path, system_error_text(failure.value()));
    // A directory is iterated in no particular order; sorting makes the reply repeatable.
    std::ranges::sort(names);
    // Taken now because the names are moved away below.
    const std::size_t count = names.size();
    return {.text = fmt::format("{} items in {}", count, path.string()),
            .data = {{"entries", std::move(names)}, {"count", count}},
            .amount = counted(count, "item")};
}

using PathTool = ToolOutcome (*)(const fs::path& path, const ToolArguments&);

// The executor keeps a copy of the view, not of its characters, so otherwise must point to text
// that outlives it, as a literal does.
ToolExecutor with_path(PathTool tool, std::string_view otherwise = "no path provided") {
    return [=](const ToolCallContext&, const ToolArguments& arguments) {
        const std::string written = arguments.text("path");
        return written.empty() ? tool_error(std::string(otherwise))
                               : tool(resolve_agent_path(written), arguments);
    };
}

} // namespace

void add_file_tools(ToolSet& tools) {
    // Built by hand because it needs the stop token of the call, for which PathTool has no
    // parameter.
    tools.add("read_file", [](const ToolCallContext& context, const ToolArguments& arguments) {
        const std::string written = arguments.text("path");
        return written.empty() ? tool_error("no path provided")
                               : read_file_tool(resolve_agent_path(written), arguments, context.stop);
    });
    tools.add("write_file", with_path(write_file_tool));
    // Has its own sentence, so that a call without a path learns of both arguments at once.
    tools.add("edit_file", with_path(edit_file_tool, edit_needs));
    tools.add("delete_file", with_path(delete_file_tool));
    tools.add("list_directory", with_path(list_directory_tool));
}

} // namespace zizo
