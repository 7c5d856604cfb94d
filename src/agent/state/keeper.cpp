#include "agent/state/keeper.h"

#include "agent/state/paths.h"
#include "agent/state/throw_away.h"
#include "base/file_identity.h"
#include "base/file_names.h"
#include "base/files.h"
#include "base/process_tree.h"
#include "base/program_folder.h"
#include "base/text.h"
#include "platform/folders.h"
#include "workspace/git/git.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <functional>
#include <map>
#include <string_view>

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

bool is_folder(const fs::path& path) {
    std::error_code unknown;
    return fs::symlink_status(path, unknown).type() == fs::file_type::directory;
}

// Of the folders in which it lay. None: its own is still there.
fs::path topmost_gone(const fs::path& path, const FileChanges& changes) {
    fs::path gone;
    for (fs::path folder = path.parent_path(); !is_there(changes.place_now(folder));
         folder = folder.parent_path())
        gone = folder;
    return gone;
}

struct Notes {
    using Places = std::map<std::string, fs::path>; // by the number of what lay there
    Places lost, lost_folders, replaced_by_git, suspected, created, moved_from, moved_to;
    std::map<std::string, std::int64_t> lost_at, written_until;
    std::set<std::string> numbers; // of all that any program was at
};

Notes read_notes(const fs::path& folder) {
    Notes notes;
    std::error_code unreadable;
    for (fs::directory_iterator entry(folder, unreadable), end; !unreadable && entry != end;
         entry.increment(unreadable)) {
        const std::string number = entry->path().stem(), kind = entry->path().extension();
        notes.numbers.insert(number);
        if (kind == ".done") notes.written_until[number] = identity_of(*entry, LastLink::stays).written_at;
        if (kind.empty() || kind == ".more" || kind == ".done") continue;
        std::error_code unknown;
        const fs::path place = fs::read_symlink(*entry, unknown).lexically_normal();
        if (kind == ".of" || kind == ".dir" || kind == ".git" || kind == ".may")
            notes.lost_at[number] = identity_of(*entry, LastLink::stays).changed_at;
        auto& places = kind == ".of"                       ? notes.lost
                       : kind == ".dir"                    ? notes.lost_folders
                       : kind == ".git"                    ? notes.replaced_by_git
                       : kind == ".may"                    ? notes.suspected
                       : kind == ".new" || kind == ".name" ? notes.created
                       : kind == ".was"                    ? notes.moved_from
                                                           : notes.moved_to;
        places.emplace(number, place);
    }
    std::erase_if(notes.moved_to, [&](const auto& move) { return !notes.moved_from.contains(move.first); });
    return notes;
}

// Those whose copies hold what nobody has committed. What goes through a filter is another on the disk than
// in the repository, which has it all the same.
Notes::Places uncommitted(const fs::path& repository, const Notes::Places& replaced, const fs::path& copies) {
    const auto ask = [&](std::vector<std::string> question, std::string_view input) {
        const auto answer = run_git(repository, std::move(question), 5s, {}, input);
        return answer && answer->succeeded() ? answer->output.head : std::string();
    };
    std::string names, paths;
    for (const auto& [number, path] : replaced) {
        names += (copies / number).native() + '\n';
        paths += path.native() + '\0';
    }
    const std::string hashes = ask({"hash-object", "--no-filters", "--stdin-paths"}, names),
                      objects = ask({"cat-file", "--batch-check"}, hashes),
                      filters = ask({"check-attr", "-z", "--stdin", "filter"}, paths);
    const auto object = split_lines(objects);
    const auto filter = split(filters, std::string_view("\0", 1)); // the path, "filter", and which
    Notes::Places unknown;
    for (std::size_t i = 0; const auto& place : replaced) {
        const bool is_known = i < object.size() && !object[i].ends_with(" missing"),
                   is_filtered = 3 * i + 2 < filter.size() && filter[3 * i + 2] != "unspecified";
        if (!is_known && !is_filtered) unknown.insert(place);
        ++i;
    }
    return unknown;
}

Notes::Places uncommitted(const Notes::Places& replaced, const fs::path& copies) {
    std::map<fs::path, Notes::Places> by_repository;
    for (const auto& [number, path] : replaced)
        if (is_there(copies / number)) by_repository[repository_around(path)].emplace(number, path);
    Notes::Places unknown;
    for (const auto& [repository, places] : by_repository)
        unknown.merge(repository.empty() ? Notes::Places(places) : uncommitted(repository, places, copies));
    return unknown;
}

// As the library names it.
std::string number_of(const fs::path& path) {
    const FileIdentity identity = identity_of(path, LastLink::stays);
    return fmt::format("{:x}-{:x}-{:x}", major(identity.device), minor(identity.device), identity.number);
}

// Behind each of them a folder around it may have been moved.
void follow_folders(Notes& notes) {
    int names_left = 20'000;
    Notes::Places found;
    const auto look_into = [&](const fs::path& folder) {
        std::error_code unreadable;
        if (fs::symlink_status(folder, unreadable).type() != fs::file_type::directory) return;
        for (fs::recursive_directory_iterator entry(folder, unreadable), end;
             !unreadable && entry != end && --names_left > 0; entry.increment(unreadable))
            found.emplace(number_of(*entry), *entry);
    };
    const auto has_gone = [](const auto& place) { return !name_is_taken(place.second); };
    if (std::ranges::none_of(notes.created, has_gone) && std::ranges::none_of(notes.moved_to, has_gone))
        return;
    for (const auto* places : {&notes.created, &notes.moved_to})
        for (const auto& [number, path] : *places)
            look_into(path);
    for (auto* places : {&notes.created, &notes.moved_to})
        for (auto& [number, path] : *places)
            if (const auto now = found.find(number); !name_is_taken(path) && now != found.end())
                path = now->second;
}

// What lay at each place when the command began.
std::map<fs::path, std::string> first_lost(const Notes& notes, const Notes::Places& lost) {
    std::map<fs::path, std::string> firsts;
    for (const auto& [number, path] : lost) {
        const auto moved = notes.moved_from.find(number);
        const auto [first, is_new] =
            firsts.emplace(moved == notes.moved_from.end() ? path : moved->second, number);
        if (!is_new && notes.lost_at.at(number) < notes.lost_at.at(first->second)) first->second = number;
    }
    return firsts;
}

// What a program puts there is its own, but for the note that it leaves with what it has thrown away.
bool is_beside_settings(const fs::path& path) {
    const fs::path inner = path.lexically_relative(user_folder(UserFolder::home).value_or("/"));
    return inner.native().starts_with(".") && !inner.native().starts_with("..") && inner.has_parent_path() &&
           !inner.native().contains("/Trash/");
}

// Somebody else may have gone on with what the programs have left, or have saved his own there.
bool is_written_by_others(const fs::path& path, const Notes& notes) {
    std::error_code unknown;
    if (!is_there(path) || (fs::is_symlink(path, unknown) && notes.numbers.contains(number_of(path))))
        return false;
    const fs::path file = real_path(path);
    const std::string number = number_of(file);
    const auto until = notes.written_until.find(number);
    return !notes.numbers.contains(number) || (until != notes.written_until.end() &&
                                               identity_of(file, LastLink::stays).written_at > until->second);
}

// Which of the files from before the command lies there now, by another name.
std::optional<std::string> moved_there(const Notes& notes, const fs::path& path) {
    const std::string number = number_of(path);
    const auto from = notes.moved_from.find(number);
    const bool was_moved = from != notes.moved_from.end() && from->second != path && name_is_taken(path);
    return was_moved ? std::optional(number) : std::nullopt;
}

std::vector<FileChanges::Collision> collisions_in(const Notes& notes) {
    std::vector<FileChanges::Collision> collisions;
    for (const auto& [number, place] : notes.lost) {
        const auto move = notes.moved_to.find(number);
        const bool was_moved = move != notes.moved_to.end();
        const fs::path& name = was_moved ? move->second : place;
        if (const auto left = moved_there(notes, name); left && *left != number)
            collisions.push_back(
                {was_moved ? notes.moved_from.at(number) : place, notes.moved_from.at(*left), name});
    }
    return collisions;
}

FileChanges read_changes(const fs::path& folder) {
    Notes notes = read_notes(folder);
    notes.lost.merge(uncommitted(notes.replaced_by_git, folder));
    const Notes::Places seen = notes.lost;
    FileChanges changes;
    changes.are_complete = notes.suspected.empty();
    notes.lost.merge(notes.suspected);
    follow_folders(notes);
    // What was changed besides comes back from its copy.
    std::map<fs::path, fs::path> moved;
    for (const auto& [number, path] : notes.moved_to)
        if (!notes.lost.contains(number) && name_is_taken(path))
            moved.emplace(notes.moved_from.at(number), path);
    for (const auto& [from, to] : moved)
        if (to != changes.place_now(from)) changes.moved.emplace(from, to);
    std::map<fs::path, fs::path> trees;
    const auto put_into_tree = [&](const fs::path& gone, const fs::path& path, const std::string& number) {
        const auto [tree, is_new] = trees.try_emplace(gone, folder / fmt::format("tree-{}", trees.size()));
        const bool is_sure = seen.contains(number) || notes.lost_folders.contains(number);
        if (is_new) changes.lost.push_back({gone, tree->second, !is_sure});
        const fs::path place = path == gone ? tree->second : tree->second / path.lexically_relative(gone);
        std::error_code not_kept;
        fs::create_directories(place.parent_path(), not_kept);
        fs::rename(folder / number, place, not_kept);
    };
    for (const auto& [path, number] : first_lost(notes, notes.lost_folders))
        if (const fs::path now = changes.place_now(path);
            !is_folder(now) || notes.created.contains(number_of(now))) {
            const fs::path gone = topmost_gone(path / "", changes);
            put_into_tree(gone.empty() ? path : gone, path, number);
        }
    std::set<fs::path> replaced;
    for (const auto& [path, number] : first_lost(notes, notes.lost)) {
        const fs::path copy = folder / number, gone = topmost_gone(path, changes),
                       now = changes.place_now(path);
        replaced.insert(now);
        if (is_machine_code(copy) || have_same_content(now, copy)) continue;
        if (gone.empty()) {
            const bool is_in_place = number_of(real_path(now)) == number;
            const fs::path place = is_in_place && number_of(now) != number ? real_path(path) : path;
            changes.lost.push_back({place, copy, !seen.contains(number)});
            if (is_in_place) changes.written_in_place.insert(place);
            continue;
        }
        put_into_tree(gone, path, number);
    }
    const auto gets_old_folder_back = [&](const fs::path& path) {
        return changes.moved.contains(path) && is_folder(path);
    };
    const auto add_created = [&](const fs::path& path) {
        const auto moved = moved_there(notes, path); // and is moved back, unless it comes back from its copy
        if (name_is_taken(path) && !replaced.contains(path) && !gets_old_folder_back(path) &&
            (!moved || notes.lost.contains(*moved)) && !is_machine_code(path) && !is_beside_settings(path))
            changes.created.push_back(path);
    };
    for (const auto& [number, path] : notes.created)
        add_created(path);
    for (const auto& [number, path] : notes.moved_to)
        if (notes.lost.contains(number)) add_created(path);
    changes.collisions = collisions_in(notes);
    std::ranges::sort(changes.created, std::greater()); // what lies in a folder before the folder
    for (const auto* places :
         {&notes.lost, &notes.replaced_by_git, &notes.created, &notes.moved_from, &notes.moved_to})
        for (const auto& [number, path] : *places)
            changes.places.insert({path, real_path(path)});
    const auto look_for_others = [&](const fs::path& path, const fs::path& now) {
        if (changes.are_complete && is_written_by_others(now, notes))
            changes.written_by_others.insert({path, real_path(path)});
    };
    for (const auto& [number, path] : notes.lost)
        look_for_others(path, changes.place_now(path));
    for (const auto& [number, path] : notes.created)
        look_for_others(path, path);
    return changes;
}

// Not what lies where nobody keeps anything, or what a build makes anew.
void leave_out_throw_away(FileChanges& changes) {
    const auto name_of = [](const FileChanges::Loss& loss) {
        return is_folder(loss.copy) ? loss.path / "" : loss.path;
    };
    std::vector<fs::path> paths = changes.created;
    std::ranges::transform(changes.lost, std::back_inserter(paths), name_of);
    const auto ignored = ignored_by_git(paths, user_folder(UserFolder::home).value_or("/"));
    std::erase_if(changes.created,
                  [&](const fs::path& path) { return is_throw_away(path) || ignored.contains(path); });
    std::erase_if(changes.lost, [&](const FileChanges::Loss& loss) {
        return is_throw_away(loss.path) ||
               (ignored.contains(name_of(loss)) &&
                is_named_as_made_anew(loss.path.lexically_relative(repository_around(loss.path))));
    });
    std::erase_if(changes.moved, [](const auto& move) { return is_throw_away(move.first); });
}

} // namespace

fs::path FileChanges::place_now(const fs::path& place) const {
    for (fs::path at = place; at.has_relative_path(); at = at.parent_path())
        if (const auto move = moved.find(at); move != moved.end())
            return at == place ? move->second : move->second / place.lexically_relative(at);
    return place;
}

Environment environment_to_keep_in(const fs::path& folder, std::uint64_t most_bytes) {
    const std::string file = library();
    // The loader takes these for the end of a name.
    if (file.find_first_of(" :") != std::string::npos || !is_there(file)) return {};
    return {{"LD_PRELOAD", added_to("LD_PRELOAD", file)},
            {keeper_variable, folder},
            {"ZIZO_KEPT_BYTES", std::to_string(most_bytes)},
            // Programs that are built with this sanitizer want it to be loaded first.
            {"ASAN_OPTIONS", added_to("ASAN_OPTIONS", "verify_asan_link_order=0")}};
}

Keeper::Keeper(fs::path folder, Watches watches)
    : folder_(std::move(folder)), taken_(folder_.native() + "-taken"), watches_(watches) {
    (void)make_private_folder(folder_);
}

Keeper::~Keeper() {
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
    fs::remove_all(taken_, ignored);
}

Environment Keeper::environment(std::uint64_t most_bytes) const {
    Environment environment = environment_to_keep_in(folder_, most_bytes);
    if (!environment.empty() && watches_ == Watches::what_goes_on_behind_it)
        environment.emplace("ZIZO_KEPT_FOR", "task");
    return environment;
}

bool Keeper::is_in_use() const { return !process_trees_with(keeper_variable, folder_.native()).empty(); }

FileChanges Keeper::changes(Then then) {
    std::error_code ignored;
    fs::remove_all(taken_, ignored);
    if (then == Then::ends)
        fs::rename(folder_, taken_, ignored);
    else if (make_private_folder(taken_)) // at one blow: a program may be writing its notes
        (void)::renameat2(AT_FDCWD, folder_.c_str(), AT_FDCWD, taken_.c_str(), RENAME_EXCHANGE);
    FileChanges changes = read_changes(taken_);
    changes.made = changes.created;
    leave_out_throw_away(changes);
    if (watches_ == Watches::a_call)
        for (FileChanges::Loss& loss : changes.lost)
            loss.is_suspected = false;
    if (environment(0).empty() || !is_there(taken_)) changes.are_complete = false;
    return changes;
}

} // namespace zizo
