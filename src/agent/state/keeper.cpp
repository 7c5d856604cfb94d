#include "agent/state/keeper.h"

#include "agent/origins.h"
#include "agent/state/file_identity.h"
#include "base/files.h"
#include "base/program_folder.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <map>
#include <string_view>
#include <thread>

namespace zizo {

namespace {

// What is built for tests stands one folder further down.
fs::path library() {
    const fs::path beside = program_folder() / "zizo-keeper.so";
    return is_there(beside) ? beside : program_folder().parent_path() / "zizo-keeper.so";
}

std::string added_to(const char* variable, const std::string& more) {
    const char* before = std::getenv(variable);
    return before && *before ? fmt::format("{}:{}", before, more) : more;
}

// The next build makes it anew.
bool is_machine_code(const fs::path& file) {
    using namespace std::string_view_literals;
    const std::string begin = read_file(file, 8).value_or("");
    return begin.starts_with("\177ELF"sv) || begin.starts_with("!<arch>"sv);
}

bool have_same_content(const fs::path& file, const fs::path& other) {
    std::error_code unknown;
    if (fs::file_size(file, unknown) != fs::file_size(other, unknown) || unknown) return false;
    const auto content = read_file(file), same = read_file(other);
    return content && same && *content == *same;
}

// Of the folders in which it lay. None: its own is still there.
fs::path topmost_gone(const fs::path& path) {
    fs::path gone;
    for (fs::path folder = path.parent_path(); !is_there(folder); folder = folder.parent_path())
        gone = folder;
    return gone;
}

struct Notes {
    using Places = std::map<std::string, fs::path>; // by the number of what lay there
    Places lost, created, moved_from, moved_to;
    std::map<std::string, std::int64_t> lost_at;
};

Notes read_notes(const fs::path& folder) {
    Notes notes;
    std::error_code unreadable;
    for (fs::directory_iterator entry(folder, unreadable), end; !unreadable && entry != end;
         entry.increment(unreadable)) {
        std::error_code is_copy;
        const fs::path place = fs::read_symlink(*entry, is_copy).lexically_normal();
        if (is_copy) continue;
        const std::string number = entry->path().stem(), kind = entry->path().extension();
        if (kind == ".of") notes.lost_at[number] = identity_of(*entry, LastLink::stays).changed_at;
        auto& places = kind == ".of"    ? notes.lost
                       : kind == ".new" ? notes.created
                       : kind == ".was" ? notes.moved_from
                                        : notes.moved_to;
        places.emplace(number, place);
    }
    return notes;
}

// What lay at each place when the command began.
std::map<fs::path, std::string> first_lost(const Notes& notes) {
    std::map<fs::path, std::string> firsts;
    for (const auto& [number, path] : notes.lost) {
        const auto moved = notes.moved_from.find(number);
        const auto [first, is_new] =
            firsts.emplace(moved == notes.moved_from.end() ? path : moved->second, number);
        if (!is_new && notes.lost_at.at(number) < notes.lost_at.at(first->second)) first->second = number;
    }
    return firsts;
}

} // namespace

Keeper::Keeper(fs::path folder) : folder_(std::move(folder)) {
    (void)make_private_folder(folder_);
    // Files may be stamped by a clock that ticks every few milliseconds: what the command makes shall be
    // younger than all that was there.
    since_ = end_of_arrivals() + 1;
    while (begin_of_arrivals() < since_)
        std::this_thread::sleep_for(std::chrono::microseconds(200));
}

Keeper::~Keeper() {
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
}

Environment Keeper::environment(std::uint64_t most_bytes) const {
    const std::string file = library();
    // The loader takes these for the end of a name.
    if (file.find_first_of(" :") != std::string::npos || !is_there(file)) return {};
    return {{"LD_PRELOAD", added_to("LD_PRELOAD", file)},
            {"ZIZO_KEPT_IN", folder_},
            {"ZIZO_KEPT_SINCE", std::to_string(since_)},
            {"ZIZO_KEPT_BYTES", std::to_string(most_bytes)},
            // Programs that are built with this sanitizer want it to be loaded first.
            {"ASAN_OPTIONS", added_to("ASAN_OPTIONS", "verify_asan_link_order=0")}};
}

FileChanges Keeper::changes() const {
    const Notes notes = read_notes(folder_);
    FileChanges changes;
    std::map<fs::path, fs::path> trees;
    const auto lost = first_lost(notes);
    for (const auto& [path, number] : lost) {
        const fs::path copy = folder_ / number, gone = topmost_gone(path);
        if (is_machine_code(copy) || have_same_content(path, copy)) continue;
        if (gone.empty()) {
            changes.lost.push_back({path, copy});
            continue;
        }
        const auto [tree, is_new] = trees.try_emplace(gone, folder_ / fmt::format("tree-{}", trees.size()));
        if (is_new) changes.lost.push_back({gone, tree->second});
        const fs::path place = tree->second / path.lexically_relative(gone);
        std::error_code not_kept;
        fs::create_directories(place.parent_path(), not_kept);
        fs::rename(copy, place, not_kept);
    }
    const auto add_created = [&](const fs::path& path) {
        if (is_there(path) && !lost.contains(path) && !is_machine_code(path)) changes.created.push_back(path);
    };
    for (const auto& [number, path] : notes.created)
        add_created(path);
    for (const auto& [number, path] : notes.moved_to) {
        const fs::path from = notes.moved_from.at(number);
        if (notes.lost.contains(number))
            add_created(path); // it was changed besides, and comes back from its copy
        else if (path != from && is_there(path))
            changes.moved.emplace_back(from, path);
    }
    std::ranges::sort(changes.created, std::greater()); // what lies in a folder before the folder
    return changes;
}

} // namespace zizo
