/*
 * Holds two searches for the model, one for names and one for lines of text. Both walk folders
 * with a `look` function that gathers finds in lists of its own, chooses the folders to enter, and
 * returns a report; only the report changes the shared result and says whether to go on. The
 * search for text first lists the files, then reads them on all cores and joins the lines in the
 * order of that list. Paths that the guard configuration denies are left out of both results.
 */
#include "agent/tools/files/file_search.h"

#include "agent/safety/guard_rules.h"
#include "agent/state/paths.h"
#include "base/all_cores.h"
#include "base/descriptor.h"
#include "base/file_names.h"
#include "base/file_text.h"
#include "base/files.h"
#include "base/folder_walk.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "base/text_finder.h"
#include "base/text_in_file.h"
#include "platform/folders.h"
#include "workspace/documents/plain_text.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <fcntl.h>
#include <fnmatch.h>
#include <unistd.h>

namespace zizo {

namespace {

using Kind = FolderEntry::Kind;

// What the system makes up as it is read: endless, and nothing of the user's.
bool is_made_up(std::string_view folder) { return folder == "/proc" || folder == "/sys" || folder == "/dev"; }

// Unlike is_made_up this covers what lies below the folders too, since a root may be given deep
// inside them.
bool lies_in_made_up(const fs::path& root) {
    return path_within_dir(root, "/proc") || path_within_dir(root, "/sys");
}

// Where we keep copies and records of the user's work, which would be found before the work itself. Whoever
// asks for a folder in there gets it.
std::string own_folder() { return app_data_dir().value_or("").string(); }

ToolOutcome no_such_folder(const fs::path& root) {
    return tool_error(fmt::format("{} does not exist.", root.string()));
}

// Below the root folder "/" the name "proc" has to give "/proc" and not "//proc", or the
// comparisons with fixed paths would fail.
std::string joined(std::string_view folder, std::string_view name) {
    return std::string(folder).append(folder.ends_with('/') ? "" : "/").append(name);
}

// ---- find_files

constexpr std::size_t most_paths = 60, most_entries = 40'000;

// Slow to search, and useless.
constexpr std::string_view passed_over[] = {"node_modules",       "$recycle.bin", "windows",
                                            "appdata/local/temp", ".git",         "target"};

// By what stands in the path below the root: that one was asked for.
bool is_searched_by_name(const fs::path& root, const std::string& folder) {
    // With the root "/home/a/target" the folder "/home/a/target/src" leaves "/src", which is
    // searched, though "target" is on the list.
    const std::string below = lower_case(std::string_view(folder).substr(root.native().size()));
    return !is_made_up(folder) &&
           std::ranges::none_of(passed_over, [&](std::string_view part) { return below.contains(part); });
}

// A part of the name, or the whole with "*" and "?" in it.
class WantedName {
public:
    // "report" is a part and fits "my-report.txt". "*.pdf" is a pattern for the whole name: it
    // fits "Plan.PDF" but not "plan.pdf.bak". Without a "*" the pattern stays empty, which is how
    // `fits` tells the two apart.
    explicit WantedName(std::string_view written)
        : part_(composed_name(written)),
          pattern_(written.contains('*') ? lower_case(composed_name(written)) : "") {}
    bool fits(std::string_view name) const {
        // An ASCII part is looked for in the name as it is; for any other both sides go through
        // composed_name, so that they are compared in the same form.
        if (pattern_.empty()) return part_.found_in(part_.is_ascii() ? name : composed_name(name));
        // Without further flags "*" takes a dot at the start too, so "*.json" fits
        // ".eslintrc.json".
        return ::fnmatch(pattern_.c_str(), lower_case(composed_name(name)).c_str(), 0) == 0;
    }

private:
    TextFinder part_;
    std::string pattern_;
};

struct NameSearch {
    std::vector<std::string> found;
    std::vector<std::string> left_out; // folders that may be the user's own
    std::size_t looked_at = 0;
};

NameSearch find_files_walk(const fs::path& root, const WantedName& wanted, const GuardConfig& config,
                           std::stop_token stop) {
    const std::string ours = own_folder();
    NameSearch search;

    // Touches nothing shared: matches and folders left out stay in local lists, which then move
    // into the report.
    const auto look = [&](const std::string& folder, std::span<const FolderEntry> entries,
                          std::vector<std::string_view>& enter) -> FolderReport {
        std::vector<std::string> matches, left_out;
        for (const auto& [name, kind] : entries) {
            const std::string path = joined(folder, name);
            // Neither told nor entered. Only entries below the root are compared, so the folder
            // can still be the root itself.
            if (path == ours) continue;
            // More than 60 from one folder could never be shown. The guard is asked last, and so
            // only about names that fit.
            if (matches.size() < most_paths && wanted.fits(name) &&
                !is_path_denied(config, "find_files", path))
                matches.push_back(path);
            if (kind != Kind::folder) continue;
            // A part on the list also counts inside a longer name: "targets" is not entered
            // because of "target". But it is not itself on the list and may be the user's own, so
            // it is noted for `unseen` to name.
            if (is_searched_by_name(root, path))
                enter.push_back(name);
            else if (!is_made_up(path) && !is_one_of(name, passed_over))
                left_out.push_back(path);
        }
        return [&search, count = entries.size(), matches = std::move(matches),
                left_out = std::move(left_out)]() mutable {
            std::ranges::move(matches, std::back_inserter(search.found));
            std::ranges::move(left_out, std::back_inserter(search.left_out));
            // All entries count, whether they fit or not, so a search that finds little ends as
            // well. A folder is counted as a whole, and the sum can go past 40,000.
            search.looked_at += count;
            return search.found.size() < most_paths && search.looked_at < most_entries;
        };
    };
    walk_folders(root, look, stop);
    // The last report may have brought more than there was room for.
    search.found.resize(std::min(search.found.size(), most_paths));
    return search;
}

// What may lie beyond the result, or nothing.
std::string unseen(const NameSearch& search) {
    // Gives one reason only. A search that was cut short comes before the folders left out, of
    // which five are named at most.
    constexpr std::size_t most_named = 5;
    if (search.found.size() == most_paths)
        return fmt::format("Ended with the first {} - give more of the name, or a root.", most_paths);
    if (search.looked_at >= most_entries)
        return fmt::format("Only {} names were looked at - search again with a root nearer to it.",
                           search.looked_at);
    if (search.left_out.empty()) return "";
    const auto end = search.left_out.begin() + std::min(search.left_out.size(), most_named);
    return fmt::format("Not searched, unless given as root: {}",
                       to_valid_utf8(join(std::vector(search.left_out.begin(), end), ", ")));
}

ToolOutcome find_files_tool(const ToolCallContext& context, const ToolArguments& arguments,
                            const GuardConfig& config) {
    const auto name = arguments.trimmed("name_contains");
    if (!name) return tool_error("name_contains is required");
    // Only single names are compared, never whole paths, so just the last part of what was written
    // is of use.
    const fs::path last = fs::path(*name).filename(); // of "**/*.pdf"
    const fs::path root = arguments.trimmed("root") ? resolve_agent_path(arguments.text("root"))
                                                    : user_folder(UserFolder::home).value_or("/");
    if (!is_there(root)) return no_such_folder(root);

    const NameSearch search =
        find_files_walk(root, WantedName(last.empty() ? *name : last.native()), config, context.stop);
    // A stopped walk has seen only some of the folders, so its finds are not passed off as the
    // result.
    if (context.stop.stop_requested()) return tool_error("Stopped.");
    std::vector<std::string> matches;
    // Made valid only now: the walk and the guard need the path with its real bytes, JSON needs
    // UTF-8.
    for (const std::string& path : search.found)
        matches.push_back(to_valid_utf8(path));
    const std::size_t count = matches.size();
    Json data = {{"count", count}, {"matches", std::move(matches)}};
    if (std::string note = unseen(search); !note.empty()) data["note"] = std::move(note);
    return {.text = fmt::format("{} match(es)", count),
            .data = std::move(data),
            .amount = counted(count, "match", "es")};
}

// ---- search_in_files

constexpr std::size_t most_files = 20'000, most_lines = 80, longest_line = 200;
// In bytes. FileReader sizes its memory by this, and may_be_searched refuses a single larger file.
constexpr std::size_t largest_file = 1'500'000;

// Goes by the exact name, unlike is_searched_by_name: "build" is passed over, "build-notes" is
// entered. The root is not asked about, so a search in a build folder itself works.
bool is_searched_by_content(std::string_view folder, std::string_view name, std::string_view ours) {
    static constexpr std::string_view slow_and_useless[] = {"node_modules", ".git",  "target",      "dist",
                                                            "build",        ".next", "__pycache__", ".venv"};
    return std::ranges::find(slow_and_useless, name) == std::end(slow_and_useless) &&
           !is_made_up(joined(folder, name)) && joined(folder, name) != ours;
}

struct FoundFile {
    std::string path;
    Kind kind;
};

// In the order of the walk; one more than are searched, to tell that there are more.
std::vector<FoundFile> files_below(const fs::path& root, std::stop_token stop) {
    if (lies_in_made_up(root)) return {};
    // The note about a long output sends the model to search in that one file.
    if (leads_to_file(root)) return {{root, Kind::file}};
    const std::string ours = own_folder();
    std::vector<FoundFile> files;
    const auto look = [&](const std::string& folder, std::span<const FolderEntry> entries,
                          std::vector<std::string_view>& enter) -> FolderReport {
        std::vector<FoundFile> here;
        for (const auto& [name, kind] : entries)
            if (kind != Kind::folder)
                here.push_back({joined(folder, name), kind});
            else if (is_searched_by_content(folder, name, ours))
                enter.push_back(name);
        // Going on while there are no more than 20,000 lets the list grow past the limit, which is
        // the sign that files were left out.
        return [&files, here = std::move(here)]() mutable {
            std::ranges::move(here, std::back_inserter(files));
            return files.size() <= most_files;
        };
    };
    walk_folders(root, look, stop);
    // Cut to 20,001. The one too many is not searched, but it makes search_in_files_walk say that
    // it stopped early.
    files.resize(std::min(files.size(), most_files + 1));
    return files;
}

// Reads files one after the other into the same memory.
class FileReader {
public:
    // Nothing when it is too large or cannot be read. It need not be text: only a large one is looked at
    // first.
    std::string_view read(const FoundFile& file) {
        // The result points into the memory of this reader and holds only until the next read. An
        // empty one stands for an empty file as well as for one that is passed over.
        if (file.kind == Kind::other) return {};
        // O_NONBLOCK keeps this from waiting at a named pipe that nobody writes to, where a link
        // may lead. O_NOCTTY keeps a terminal from becoming that of this process.
        const Descriptor opened(::open(file.path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
        if (!opened || (file.kind == Kind::link && !is_regular(opened.get()))) return {};
        constexpr std::size_t first_piece = 64 * 1024;
        const std::string_view beginning = read_until(opened.get(), 0, first_piece);
        // Less than was asked for means that the file has ended, so this is all of it.
        if (beginning.size() < first_piece) return beginning;
        if (!holds_text(beginning)) return {};
        // Goes on behind the first piece, both in the memory and in the file. Asking for one byte
        // more than is allowed tells a file of exactly 1,500,000 bytes, which is taken, from a
        // larger one.
        const std::string_view whole = read_until(opened.get(), first_piece, largest_file + 1);
        return whole.size() > largest_file ? std::string_view() : whole;
    }

private:
    static bool is_regular(int file) {
        struct stat found;
        return ::fstat(file, &found) == 0 && S_ISREG(found.st_mode);
    }

    // Fills the memory from `length` up to `end` and returns all from its beginning, the earlier
    // pieces included. A read may bring less than was asked for, hence the loop; one that a signal
    // broke off is tried again, and any other failure gives up the whole file.
    std::string_view read_until(int file, std::size_t length, std::size_t end) {
        while (length < end) {
            const auto count = ::read(file, bytes_.get() + length, end - length);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0) return {};
            if (count == 0) break;
            length += count;
        }
        return {bytes_.get(), length};
    }

    // Not cleared first, as only bytes that were read are ever returned. No caller may pass an
    // `end` beyond this size.
    std::unique_ptr<char[]> bytes_ = std::make_unique_for_overwrite<char[]>(largest_file + 1);
};

// Letter by letter, or as grep would take it.
class WantedText {
public:
    explicit WantedText(std::string_view query) : letters_(query) {}
    static std::optional<WantedText> as_pattern(std::string_view query) {
        // Only these signs make a query a pattern. "foo.bar" or "f(x)" has none of them and is
        // searched letter by letter alone.
        if (query.find_first_of("|*^\\") == std::string_view::npos) return std::nullopt;
        auto pattern = RegularExpression::parse(query, RegularExpression::Case::ignored);
        if (!pattern || pattern->found_in("")) return std::nullopt; // "a || b" would be anywhere
        WantedText wanted(query);
        wanted.pattern_ = std::move(*pattern);
        return wanted;
    }
    // A pattern never counts as ASCII, so is_decoded_first has text that is not UTF-8 decoded
    // before the pattern sees it.
    bool is_ascii() const { return !pattern_ && letters_.is_ascii(); }
    // A quick look at the whole text, which spares splitting it into lines when the letters are
    // nowhere in it. A pattern is meant for single lines, so with one every text passes.
    bool may_be_in(std::string_view text) const { return pattern_ || letters_.found_in(text); }
    bool is_in_line(std::string_view line) const {
        return pattern_ ? pattern_->found_in(line) : letters_.found_in(line);
    }

private:
    TextFinder letters_;
    std::optional<RegularExpression> pattern_;
};

// The letters of ASCII are the same in every encoding but UTF-16.
bool is_decoded_first(std::string_view text, const WantedText& wanted) {
    if (encoding_of(text).kind != FileEncoding::Kind::utf8) return true;
    // A letter such as "é" is one byte in Latin-1 and two in UTF-8, so it would be missed in the
    // raw bytes. With an ASCII query the decoding can wait until something is found.
    return !wanted.is_ascii() && holds_text(text) && !is_valid_utf8(text);
}

std::vector<std::string> matching_lines(const std::string& path, std::string_view text,
                                        const WantedText& wanted) {
    std::vector<std::string> found;
    std::string decoded;
    // `decoded` owns the letters that `text` then points to, so it has to live as long as the loop
    // below.
    if (is_decoded_first(text, wanted)) text = decoded = text_in_file(text);
    if (!wanted.may_be_in(text) || !holds_text(text)) return found;
    // Comes into play when an ASCII query was found in raw bytes: the lines are about to be shown,
    // and for that they have to be UTF-8.
    if (!is_valid_utf8(text)) text = decoded = text_in_file(text);
    std::size_t number = 0;
    for (const std::string_view line : split_lines(text)) {
        ++number;
        if (!wanted.is_in_line(line)) continue;
        // The path stands before the first line of a file alone.
        found.push_back(fmt::format("{}:{}: {}", found.empty() ? to_valid_utf8(path) : "", number,
                                    first_characters(trim(line), longest_line)));
        // One file can fill the whole answer, and no more than that is ever shown.
        if (found.size() == most_lines) break;
    }
    return found;
}

struct ContentSearch {
    std::vector<std::string> lines;
    std::vector<std::string> documents; // whose text is not searched
    bool stopped_early = false;
};

// Expects the extension in lower case and without its dot, as extension_filter returns it.
bool has_extension(const fs::path& path, const std::string& extension) {
    return lower_case(path.extension().string()) == "." + extension;
}

ContentSearch search_in_files_walk(const fs::path& folder, const WantedText& wanted,
                                   const std::string& extension, const GuardConfig& config,
                                   std::stop_token stop) {
    const std::vector<FoundFile> files = files_below(folder, stop);
    const auto is_wanted = [&](const FoundFile& file) {
        return extension.empty() || has_extension(file.path, extension);
    };
    const std::size_t searched = std::min(files.size(), most_files);

    // Files are taken in their order. So whenever enough was found, no later file can matter.
    std::vector<std::vector<std::string>> lines_of(searched);
    // `next` deals out the files, so each place in lines_of is written by one thread only and
    // needs no lock; the list has its full size before the threads start. `found` tells all of
    // them when to end.
    std::atomic<std::size_t> next = 0, found = 0;
    on_all_cores([&] {
        FileReader reader;
        while (found < most_lines && !stop.stop_requested()) {
            // A place that was taken is always finished, even when the limit is reached meanwhile.
            // So no gap is left before the last hit, and the lines shown do not depend on which
            // thread was faster.
            const std::size_t at = next++;
            if (at >= searched) return;
            if (!is_wanted(files[at]) || is_document(files[at].path)) continue;
            lines_of[at] = matching_lines(files[at].path, reader.read(files[at]), wanted);
            // Asked only about files with hits, which are few. The lines go before they are
            // counted, or denied ones would use up the limit and end the search too soon.
            if (!lines_of[at].empty() && is_path_denied(config, "search_in_files", files[at].path))
                lines_of[at].clear();
            found += lines_of[at].size();
        }
    });

    ContentSearch result{.stopped_early = files.size() > searched};
    // The documents are named whether or not lines were found, so that the model knows which files
    // its query was not tried on.
    for (const FoundFile& file : std::span(files).first(searched))
        if (is_document(file.path) && is_wanted(file) &&
            !is_path_denied(config, "search_in_files", file.path))
            result.documents.push_back(to_valid_utf8(file.path));
    for (std::size_t at = 0; at < searched && result.lines.size() < most_lines; ++at) {
        std::ranges::move(lines_of[at], std::back_inserter(result.lines));
        if (result.lines.size() >= most_lines) result.stopped_early = at + 1 < files.size();
    }
    // The last file may have brought more lines than there was room for.
    result.lines.resize(std::min(result.lines.size(), most_lines));
    return result;
}

// One file that was asked for is not passed over in silence.
Result<> may_be_searched(const fs::path& root) {
    std::error_code unknown;
    // A folder passes here without a look; its files are judged one by one as they are read.
    if (lies_in_made_up(root) || !leads_to_file(root)) return {};
    if (fs::file_size(root, unknown) > largest_file)
        return fail(fmt::format("{} is too large for search_in_files", root.string()), "- use grep.");
    const auto text = read_file(root, largest_file);
    // FileReader and matching_lines would give nothing for such a file, and the answer "No
    // matches." would mislead the model.
    if (is_document(root.native()) || (text && !holds_text(*text)))
        return fail(fmt::format("{} is no plain text", root.string()), "- read_file tells what it holds.");
    return {};
}

std::string extension_filter(const ToolArguments& arguments) {
    const std::string written = arguments.trimmed("extension").value_or("");
    std::string_view extension = written;
    // "*.CPP", ".cpp" and "cpp" all end up as "cpp". Nothing written leaves an empty text, which
    // lets every file through.
    while (extension.starts_with("*."))
        extension.remove_prefix(2);
    while (extension.starts_with("."))
        extension.remove_prefix(1);
    return lower_case(extension);
}

// A blank and a sentence, or nothing.
std::string note_of_documents(const std::vector<std::string>& documents) {
    constexpr std::size_t most_named = 5;
    if (documents.empty()) return "";
    const auto named = std::span(documents).first(std::min(documents.size(), most_named));
    // Seven documents give the count of seven, the first five paths and then "…".
    return fmt::format(" {} left out, which read_file reads: {}{}", counted(documents.size(), "document"),
                       join(named, ", "), documents.size() > most_named ? ", …" : "");
}

ToolOutcome search_in_files_tool(const ToolCallContext& context, const ToolArguments& arguments,
                                 const GuardConfig& config) {
    const auto folder = arguments.trimmed("folder"), query = arguments.trimmed("query");
    if (!folder || !query) return tool_error("search_in_files needs 'folder' and 'query'");

    const fs::path root = resolve_agent_path(*folder);
    if (!is_there(root)) return no_such_folder(root);

    if (const auto text = may_be_searched(root); !text) return tool_error(text.error().sentence);

    const auto search = [&](const WantedText& wanted) {
        return search_in_files_walk(root, wanted, extension_filter(arguments), config, context.stop);
    };
    // The query is taken letter by letter first. Only when that finds no line is it tried as a
    // pattern, so "a*b" in a formula is found as written. The second search takes the place of the
    // first, with its documents and its early stop.
    ContentSearch found = search(WantedText(*query));
    if (const auto pattern = WantedText::as_pattern(*query); pattern && found.lines.empty())
        found = search(*pattern);
    // Before the result is looked at: after a stop, no lines might only mean that the search had
    // not come to them.
    if (context.stop.stop_requested()) return tool_error("Stopped.");
    const auto& [lines, documents, stopped_early] = found;
    if (lines.empty()) {
        constexpr std::string_view none = "No matches.";
        // The model is told when files were left out, so that it does not take this for proof that
        // the text is nowhere.
        const std::string_view said =
            stopped_early ? "No matches in the files scanned - narrow the folder or add an extension filter."
                          : none;
        return {.text = std::string(none),
                .data = {{"result", std::string(said) + note_of_documents(documents)}}};
    }
    std::string result = join(lines, "\n");
    if (stopped_early) result += "\n…(stopped early - narrow the search for more)";
    // The note starts with a blank, which is cut off here behind the "…". It is empty without
    // documents, and substr(1) of an empty text would throw, hence the condition.
    if (!documents.empty()) result += "\n…" + note_of_documents(documents).substr(1);
    return {.text = fmt::format("{} match{}", lines.size(), lines.size() == 1 ? "" : "es"),
            .data = {{"result", std::move(result)}},
            .amount = counted(lines.size(), "match", "es")};
}

} // namespace

// Both tools keep a reference to `settings`, which therefore has to outlive the ToolSet. The
// configuration is asked for at each call and not once here, so that the tools do not hold on to
// an old one.
void add_file_search_tools(ToolSet& tools, const GuardSettings& settings) {
    tools.add("find_files", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return find_files_tool(context, arguments, settings.load_guard_config());
    });
    tools.add("search_in_files", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return search_in_files_tool(context, arguments, settings.load_guard_config());
    });
}

} // namespace zizo
