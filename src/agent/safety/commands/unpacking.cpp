/*
 * Works out from a command line where a download or an unpacking puts its files, and which files
 * would come out of the archives named there. The tests for packing and unpacking go by program
 * and arguments alone; only files_unpacked_by opens archives, and it joins each name inside to
 * each place that destinations_of gives. The last list of names is shared by all threads.
 */
#include "agent/safety/commands/unpacking.h"

#include "agent/safety/commands/programs.h"
#include "base/file_identity.h"
#include "base/file_names.h"
#include "base/files.h"
#include "base/process.h"
#include "base/text.h"
#include "base/zip_archive.h"

#include <algorithm>
#include <fcntl.h>
#include <mutex>
#include <utility>

namespace zizo {

namespace {

constexpr std::string_view seven_zips = "7z 7za 7zr 7zz";

std::vector<std::string> read_names(const fs::path& archive, const std::string& program) {
    // O_NONBLOCK keeps the open from hanging on a named pipe that nobody writes to. What is no zip
    // goes to 7-Zip or tar, which get two seconds; of their output the first MiB is kept. A failed
    // listing gives no names.
    Descriptor file(::open(archive.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file) return {};
    if (const auto zip = ZipArchive::open(std::move(file))) return zip->names();
    std::vector<std::string> question = {"tar", "--list", "--file", archive};
    std::string_view before_name = "";
    if (is_listed(program, seven_zips)) {
        question = {program, "l", "-slt", "-ba", "--", archive};
        before_name = "Path = ";
    }
    const auto listed =
        run_process({.arguments = std::move(question)}, {.limit = 2s, .keep_head = 1 << 20, .keep_tail = 0});
    std::vector<std::string> names;
    if (listed)
        for (const std::string_view line : split_lines(listed->output.head))
            if (line.starts_with(before_name)) names.emplace_back(line.substr(before_name.size()));
    return names;
}

// A line is looked at again and again before it runs.
std::vector<std::string> names_in(const fs::path& archive, const std::string& program) {
    // Only the last archive is kept, by the identity of the file behind a link. The lock is held
    // while the archive is read, so a second thread waits for the result.
    static std::mutex lock;
    static std::pair<FileIdentity, std::vector<std::string>> last;
    const FileIdentity identity = identity_of(archive, LastLink::is_followed);
    const std::lock_guard held(lock);
    if (last.first != identity) last = {identity, read_names(archive, program)};
    return last.second;
}

constexpr std::string_view by_letter = "tar bsdtar jar";

// "tar xzf", or "-xzf"
bool has_letter(const PlainCommand& command, std::string_view letter, std::string_view long_name) {
    // Without a dash only the first argument can hold the letters: "xzf" has "x", while "file.txz"
    // further back does not count.
    const std::string first = command.arguments.empty() ? "" : command.arguments.front();
    return command.has_switch(letter, long_name) || (!first.starts_with('-') && first.contains(letter));
}

} // namespace

bool packs(const PlainCommand& command) {
    if (is_listed(command.program, by_letter)) return has_letter(command, "c", "--create");
    if (is_listed(command.program, seven_zips)) return command.has_argument("a");
    return command.program == "zip" && command.operands().size() > 1;
}

bool unpacks(const PlainCommand& command) {
    if (is_listed(command.program, by_letter) || is_listed(command.program, seven_zips))
        return has_letter(command, "x", "--extract");
    const bool is_module = command.has_argument("zipfile tarfile");
    return command.program == "unzip" || (is_module && command.has_switch("e", "--extract"));
}

std::vector<fs::path> destinations_of(const PlainCommand& command) {
    constexpr std::string_view options =
        "-C -d -o -O -P of --directory --output --output-dir --output-document --directory-prefix --dir";
    const bool is_unpacked = unpacks(command);
    std::vector<fs::path> places;
    // The folder it works in stays in the list even when an option names another, so callers get
    // both.
    if (is_unpacked) places.push_back(command.folder);
    if (!is_unpacked && !does(command.program, fetches) &&
        !is_listed(command.program, "dd desktop-file-install"))
        return places;
    for (std::size_t at = 0; at < command.arguments.size(); ++at) {
        // "of=/tmp/a" splits into the option "of" and, from position 3 on, the path. "-C out"
        // takes the next argument, and a "-C" at the very end gives nothing.
        const std::string_view word = command.arguments[at], option = word.substr(0, word.find('='));
        if (is_listed(command.program, seven_zips) && word.starts_with("-o"))
            places.push_back(path_in(command.folder, word.substr(2)));
        if (!is_listed(option, options)) continue;
        if (option.size() < word.size())
            places.push_back(path_in(command.folder, word.substr(option.size() + 1)));
        else if (at + 1 < command.arguments.size())
            places.push_back(path_in(command.folder, command.arguments[at + 1]));
    }
    return places;
}

std::vector<fs::path> files_unpacked_by(const PlainCommand& command) {
    std::vector<fs::path> files;
    if (!unpacks(command)) return files;
    std::vector<fs::path> places = destinations_of(command), archives;
    // An argument that is a file on the disk counts as an archive and a folder as a place,
    // whatever switch stands before it. Both are looked up from started_in, while destinations_of
    // goes by folder.
    for (const std::string& argument : command.arguments) {
        const fs::path path = path_in(command.started_in, argument);
        if (leads_to_file(path)) archives.push_back(path);
        if (leads_to_folder(path)) places.push_back(path);
    }
    for (const fs::path& archive : archives) {
        const auto names = names_in(archive, command.program);
        for (const fs::path& place : places) {
            // Leading slashes go, so "/etc/a" unpacked in "out" becomes "out/etc/a". For a name of
            // slashes alone, min turns npos into the length, and nothing is left of it.
            const std::string folder = (place / "").native();
            for (const std::string& name : names) // which may begin with a slash
                files.emplace_back(folder + name.substr(std::min(name.find_first_not_of('/'), name.size())));
        }
    }
    return files;
}

} // namespace zizo
