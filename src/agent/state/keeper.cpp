#include "agent/state/keeper.h"

#include "agent/state/file_copies.h"
#include "agent/state/journal.h"
#include "agent/state/made_anew.h"
#include "agent/state/paths.h"
#include "base/all_cores.h"
#include "base/encoding.h"
#include "base/file_names.h"
#include "base/process_tree.h"
#include "base/program_folder.h"
#include "base/text.h"
#include "platform/folders.h"
#include "workspace/git/git.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <ranges>
#include <string_view>

namespace zizo {

using keeper::Deed;
using keeper::Number;
using keeper::number_of;

namespace {

constexpr std::uint64_t most_on_suspicion = 64 * 1024 * 1024;

// What is built for tests stands one folder further down. The loader takes a blank or a colon for the end of
// a name: from such a place it comes by a link.
fs::path library(const fs::path& folder) {
    constexpr const char* name = "zizo-keeper.so";
    const fs::path beside = program_folder() / name, link = folder.parent_path() / name,
                   file = is_there(beside) ? beside : program_folder().parent_path() / name;
    if (file.native().find_first_of(" :") == std::string::npos) return file;
    std::error_code ignored;
    fs::remove(link, ignored);
    fs::create_symlink(file, link, ignored);
    return link;
}

std::string added_to(const char* variable, const std::string& more) {
    const char* before = std::getenv(variable);
    return before && *before ? fmt::format("{}:{}", before, more) : more;
}

Result<> begin_journal(const fs::path& folder) {
    TRY(make_private_folder(folder));
    return append_to_file(folder / keeper::journal_name, "");
}

std::optional<struct statx> look_at(const fs::path& path) {
    struct statx found{};
    const int failed =
        ::statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME, &found);
    return failed ? std::nullopt : std::optional(found);
}

bool is_machine_code(const fs::path& file) {
    using namespace std::string_view_literals;
    const std::string begin = read_file(file, 8).value_or("");
    return begin.starts_with("\177ELF"sv) || begin.starts_with("!<arch>"sv);
}

fs::path real_home() { return real_path(user_folder(UserFolder::home).value_or("/")); }

std::string name_of_copy(const Number& number) {
    keeper::CopyName name;
    keeper::name_copy(name, number);
    return name;
}

// ---- What was done

// What was somewhere when the call began, by its path then.
struct Loss {
    int mode;
    // Of a file that has lost its content or its place, with the name that it had at last.
    Number number{};
    std::int64_t written_at = 0;
    std::string last_name{};
    std::string replaced_by{}; // one of his that got this name, as it was called before
    bool is_sure = false;

    bool is_file() const { return number != Number(); }
};
using Lost = std::map<std::string, Loss>;

// Those whose copies hold what nobody has committed. What goes through a filter is another on the disk than
// in the repository, which has it all the same.
Lost uncommitted(const Lost& replaced, const fs::path& copies) {
    std::map<fs::path, Lost> by_repository;
    for (const auto& [path, loss] : replaced)
        if (is_there(copies / name_of_copy(loss.number)))
            by_repository[repository_around(path)].emplace(path, loss);
    Lost unknown = std::move(by_repository[""]);
    by_repository.erase("");
    for (const auto& [repository, losses] : by_repository) {
        const auto ask = [&](std::vector<std::string> question, std::string_view input) {
            const auto answer = run_git(repository, std::move(question), 5s, {}, input);
            return answer && answer->succeeded() ? answer->output.head : std::string();
        };
        std::string names, paths;
        for (const auto& [path, loss] : losses) {
            names += (copies / name_of_copy(loss.number)).native() + '\n';
            paths += path + '\0';
        }
        const std::string hashes = ask({"hash-object", "--no-filters", "--stdin-paths"}, names),
                          objects = ask({"cat-file", "--batch-check"}, hashes),
                          filters = ask({"check-attr", "-z", "--stdin", "filter"}, paths);
        const auto object = split_lines(objects);
        const auto filter = split(filters, std::string_view("\0", 1)); // the path, "filter", and which
        for (std::size_t i = 0; const auto& loss : losses) {
            const bool is_known = i < object.size() && !object[i].ends_with(" missing"),
                       is_filtered = 3 * i + 2 < filter.size() && filter[3 * i + 2] != "unspecified";
            if (!is_known && !is_filtered) unknown.insert(loss);
            ++i;
        }
    }
    return unknown;
}

// Takes the names of files through all that was done to them.
class Replay {
public:
    struct Place {
        // What lies there was called so when the command began; "": it has made that, or nothing is there.
        std::string before;
        Number number{};
    };

    explicit Replay(const fs::path& folder) {
        const std::string journal = read_file(folder / keeper::journal_name).value_or("");
        Deed deed;
        for (std::size_t at = 0; at + sizeof deed < journal.size(); at += deed.size) {
            std::memcpy(&deed, journal.data() + at, sizeof deed);
            if (deed.size < sizeof deed + 2 || deed.size > journal.size() - at ||
                journal[at + deed.size - 1] != 0)
                break; // the disk was full
            const std::string path = journal.data() + at + sizeof deed;
            replay(deed, path, journal.data() + at + sizeof deed + path.size() + 1);
        }
        Lost first = uncommitted(replaced_by_git_, folder);
        for (auto& [path, loss] : first)
            if (const auto known = lost.find(path); known != lost.end() && !known->second.is_file())
                loss.mode = known->second.mode;
        first.merge(lost);
        lost = std::move(first);
    }

    // Somebody else may have gone on with what the programs have left, or have saved his own there. Another
    // time alone is what `touch` gives a file.
    bool is_written_by_others(const struct statx& file) const {
        const auto left = last_writing_.find(number_of(file));
        if (is_any_suspected_ || left == last_writing_.end()) return !is_any_suspected_;
        const Deed& last = left->second;
        return last.kind == Deed::has_written && last.written_at < keeper::written_at(file);
    }

    // A repository that git had made, and that is gone again, with all that lay in it.
    bool was_in_passing_repository(const fs::path& path) const {
        for (fs::path folder = path; !made_by_git.empty() && folder.has_relative_path();
             folder = folder.parent_path())
            if (made_by_git.contains(folder) &&
                (folder.filename() == ".git" || made_by_git.contains(folder / ".git")))
                return !is_there(folder);
        return false;
    }

    using Places = std::map<std::string, Place, std::less<>>;
    Places places;
    Lost lost;
    std::set<std::string> stayed; // since another had the name that it was to get
    std::set<fs::path> made_by_git;

private:
    void replay(const Deed& deed, const std::string& path, const std::string& origin) {
        Deed& last = last_writing_.try_emplace(deed.number, deed).first->second;
        const bool is_told_late = last.kind == Deed::has_written && last.written_at > deed.written_at;
        if (deed.kind == Deed::writes || (deed.kind == Deed::has_written && !is_told_late)) last = deed;
        if (deed.kind == Deed::writes || deed.kind == Deed::removes || deed.kind == Deed::sets_mode)
            lose(deed, path);
        if (deed.whom == Deed::git && deed.kind == Deed::makes) made_by_git.insert(path);
        if (deed.whom != Deed::the_task) return;
        // It may have failed, also where a folder isn't empty.
        if (deed.kind == Deed::removes && !S_ISDIR(deed.mode)) places[path] = {};
        if (deed.kind == Deed::renames || deed.kind == Deed::carries) move(origin, path, deed);
        if (deed.kind == Deed::stays) stayed.insert(path);
        if (deed.kind == Deed::names) other_names_.try_emplace(deed.number, name_before(origin));
        if (deed.kind == Deed::makes || deed.kind == Deed::names) places[path] = {"", deed.number};
    }

    void lose(const Deed& deed, const std::string& path) {
        // What is written there may be written under another name too.
        const auto other = deed.kind == Deed::writes ? other_names_.find(deed.number) : other_names_.end();
        const std::string before = other != other_names_.end() ? other->second : name_before(path);
        const auto known = lost.find(before);
        const bool is_by_git = deed.whom == Deed::git, is_sure = deed.whom != Deed::the_user;
        if (before.empty() || (is_by_git && known != lost.end() && known->second.is_file())) return;
        is_any_suspected_ = is_any_suspected_ || !is_sure;
        Loss& loss = (is_by_git ? replaced_by_git_ : lost).try_emplace(before, Loss{deed.mode}).first->second;
        loss.is_sure = loss.is_sure || is_sure;
        if (deed.kind == Deed::sets_mode || S_ISDIR(deed.mode)) return;
        loss.last_name = path;
        lost_at_[path] = &loss;
        if (loss.is_file()) return;
        loss.number = deed.number;
        loss.written_at = deed.written_at;
    }

    std::string name_before(std::string_view path) const {
        for (std::size_t end = path.size(); end > 0 && end != path.npos; end = path.rfind('/', end - 1))
            if (const auto place = places.find(path.substr(0, end)); place != places.end())
                return place->second.before.empty() ? ""
                                                    : place->second.before + std::string(path.substr(end));
        return std::string(path);
    }

    // With all that lay in it.
    auto take_out(const std::string& path) {
        constexpr char behind_slash = '/' + 1;
        const auto begin = places.lower_bound(path + '/'), end = places.lower_bound(path + behind_slash);
        std::vector<std::pair<std::string, Place>> inner(begin, end);
        places.erase(begin, end);
        return inner;
    }

    void move(const std::string& from, const std::string& to, const Deed& deed) {
        const Place itself{name_before(from), deed.number};
        auto inner = take_out(from);
        places[from] = {};
        if (deed.kind == Deed::carries)
            inner.clear(); // that has gone there before its folder
        else
            take_out(to);
        stayed.erase(from);
        lost_at_.erase(from); // it has only been written anew
        if (const auto loss = lost_at_.find(to); loss != lost_at_.end() && !itself.before.empty()) {
            loss->second->replaced_by = itself.before;
            lost_at_.erase(loss);
        }
        places[to] = itself;
        for (const auto& [path, inner_place] : inner)
            places[to + path.substr(from.size())] = inner_place;
    }

    std::map<Number, Deed> last_writing_;       // by any of them
    std::map<Number, std::string> other_names_; // before: of files that got one more
    Lost replaced_by_git_;                      // before anybody else did
    std::map<std::string, Loss*> lost_at_;      // by their last names, which nothing of his has since
    bool is_any_suspected_ = false;
};

// ---- What is different since

// What a program puts there is its own, but for the note that it leaves with what it has thrown away.
bool is_beside_settings(std::string_view path, const std::string& home) {
    return path.starts_with(home + "/.") && path.find('/', home.size() + 2) != path.npos &&
           !path.contains("/Trash/");
}

bool has_other_rights(const std::optional<struct statx>& present, int mode) {
    if (!present) return S_ISDIR(mode); // with what lay in it, it comes back
    return (present->stx_mode & S_IFMT) == (mode & S_IFMT) && present->stx_mode != mode;
}

void add_moved(FileChanges& changes, const Replay::Places& places) {
    std::map<fs::path, fs::path> moved; // a folder before what lies in it
    for (const auto& [path, place] : places)
        if (!place.before.empty() && name_is_taken(path)) moved.emplace(place.before, path);
    for (const auto& [from, to] : moved)
        if (to != changes.place_now(from)) {
            changes.moved.emplace(from, to);
            changes.files.push_back({.path = from, .now = to, .is_moved = true});
        }
}

void add_changed(FileChanges& changes, const Replay& replay, const fs::path& copies) {
    std::vector<FileChange> found;
    for (const auto& [before, loss] : replay.lost)
        found.push_back({.path = before,
                         .now = changes.place_now(before),
                         .mode = loss.mode,
                         .is_suspected = !loss.is_sure});
    each_on_all_cores(found, [&](FileChange& change) {
        const Loss& loss = replay.lost.at(change.path);
        const auto present = look_at(change.now);
        if (!has_other_rights(present, loss.mode)) change.mode.reset();
        if (!loss.is_file()) return;
        const fs::path copy = copies / name_of_copy(loss.number);
        // Where there was no room at first, a later copy holds only what the call had left of it.
        if (const auto kept = look_at(copy); kept && S_ISREG(kept->stx_mode) &&
                                             number_of(*kept) != loss.number &&
                                             keeper::written_at(*kept) > loss.written_at)
            ::unlink(copy.c_str());
        const bool is_in_place = present && number_of(*present) == loss.number,
                   is_untouched = is_in_place && keeper::written_at(*present) == loss.written_at,
                   is_as_it_was =
                       have_same_content(change.now, copy) || (is_untouched && !name_is_taken(copy));
        if (!is_as_it_was) change.copy = copy;
        change.has_other_names = is_in_place && present->stx_nlink > 1;
        change.was_written_by_others = present && replay.is_written_by_others(*present);
    });
    for (FileChange& change : found) {
        if (!change.was_written_by_others) changes.rewritten.insert(changes.rewritten.end(), change.path);
        if ((!change.copy.empty() || change.mode) && !replay.was_in_passing_repository(change.path))
            changes.files.push_back(std::move(change));
    }
}

void add_made(FileChanges& changes, const Replay& replay, bool by_programs) {
    std::set<std::string> replaced;
    for (const auto& [before, loss] : replay.lost)
        if (loss.is_file()) replaced.insert(changes.place_now(before));
    std::vector<FileChange> found;
    for (const auto& [path, place] : replay.places | std::views::reverse)
        if (place.before.empty() && place.number != Number() && (!replaced.contains(path) || is_folder(path)))
            found.push_back({.path = path});
    const std::string home = real_home();
    each_on_all_cores(found, [&](FileChange& change) {
        const std::string& path = change.path.native();
        const auto present = look_at(path);
        const bool gets_old_folder_back =
                       present && S_ISDIR(present->stx_mode) && changes.moved.contains(change.path),
                   may_be_code = present && ((present->stx_mode & S_IXUSR) || path.ends_with(".o") ||
                                             path.ends_with(".a"));
        change.is_machine_code = by_programs && may_be_code && is_machine_code(path);
        if (!present || gets_old_folder_back || (by_programs && is_beside_settings(path, home)))
            change.path.clear();
        else
            change.was_written_by_others = replay.is_written_by_others(*present);
    });
    for (FileChange& change : found)
        if (!change.path.empty()) {
            changes.made.push_back(change.path);
            if (!change.is_machine_code) changes.files.push_back(std::move(change));
        }
}

// What has replaced a file may have moved on, as where each photo gets the number of the next.
void add_collisions(FileChanges& changes, const Replay& replay) {
    for (const FileChange& change : changes.files) {
        if (change.copy.empty() || change.is_suspected) continue;
        const Loss& loss = replay.lost.at(change.path);
        if (loss.replaced_by.empty() || loss.replaced_by == change.path) continue;
        const bool is_in_its_place = changes.place_now(loss.replaced_by) == changes.place_now(change.path);
        changes.collisions.push_back({change.path, loss.replaced_by, loss.last_name, is_in_its_place});
    }
}

bool is_build_output(const FileChange& change) {
    const std::string path = change.path.lexically_relative(repository_around(change.path));
    return name_is_taken(change.place()) ? is_made_by_build(path) : is_surely_made_by_build(path);
}

// The next build makes it anew. Who takes back a letter doesn't mean what a test has made for itself.
void leave_out_build_output(std::vector<FileChange>& files) {
    // What is only changed counts by its own name: in a tool's folder it may be the user's.
    std::erase_if(files, [](const FileChange& change) {
        return change.is_made()
                   ? is_made_in_passing(change.path.native())
                   : name_is_taken(change.path) && is_made_in_passing(change.path.filename().native());
    });
    std::vector<fs::path> paths;
    for (const FileChange& change : files) // a folder that is gone looks like a file
        if (!change.is_moved)
            paths.push_back(S_ISDIR(change.mode.value_or(0)) ? change.path / "" : change.path);
    const auto ignored = ignored_by_git(paths, real_home());
    std::erase_if(files, [&](const FileChange& change) {
        return !change.is_moved && (ignored.contains(change.path) || ignored.contains(change.path / "")) &&
               (change.is_made() || is_build_output(change));
    });
}

// ---- What our own tools do

void note(const fs::path& folder, Deed::Kind kind, const struct statx& file, const fs::path& path) {
    const std::string paths = path.native() + std::string(2, 0);
    const Deed deed = deed_on(file, kind, Deed::the_task, paths.size());
    const std::string head(reinterpret_cast<const char*>(&deed), sizeof deed);
    (void)append_to_file(folder / keeper::journal_name, head + paths); // or its copy has failed too
}

} // namespace

fs::path FileChanges::place_now(const fs::path& place) const {
    for (fs::path at = place; !moved.empty() && at.has_relative_path(); at = at.parent_path())
        if (const auto move = moved.find(at); move != moved.end())
            return at == place ? move->second : move->second / place.lexically_relative(at);
    return place;
}

std::string could_not_keep(const fs::path& path, const Failure& why) {
    return fmt::format("could not snapshot {} for undo: {}", to_valid_utf8(path.native()), why.sentence);
}

Environment environment_to_keep_in(const fs::path& folder, std::uint64_t most_bytes) {
    const std::string file = library(folder);
    if (!is_there(file)) return {};
    return {{"LD_PRELOAD", added_to("LD_PRELOAD", file)},
            {keeper_variable, real_path(folder)},
            {"ZIZO_KEPT_BYTES", std::to_string(most_bytes)},
            // Programs that are built with this sanitizer want it to be loaded first.
            {"ASAN_OPTIONS", added_to("ASAN_OPTIONS", "verify_asan_link_order=0")}};
}

Keeper::Keeper(const fs::path& folder, Watches watches, std::uint64_t room)
    : folder_(real_path(folder)), taken_(folder_.native() + "-taken"), watches_(watches),
      begun_(begin_journal(folder_)), bytes_left_(room),
      bytes_left_on_suspicion_(std::min(room, most_on_suspicion)) {}

Keeper::~Keeper() {
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
    fs::remove_all(taken_, ignored);
}

Result<> Keeper::can_keep() const {
    const bool lacks_library = watches_programs() && environment().empty();
    return begun_ && lacks_library ? fail("a part of the program is missing") : begun_;
}

Result<> Keeper::keep(const ChangedPath& changed) {
    const bool is_sure = changed.how != ChangedPath::How::may_change;
    std::uint64_t& bytes_left = is_sure ? bytes_left_ : bytes_left_on_suspicion_;
    // What is written to a link comes to lie where that points.
    const bool is_deleted = changed.how == ChangedPath::How::deleted;
    const fs::path path = is_deleted ? real_place(changed.path) : real_path(changed.path);
    const auto present = look_at(path);
    if (present && S_ISDIR(present->stx_mode)) return {};
    named_[path] = present.has_value();
    if (!present) return {};
    const fs::path copy = folder_ / name_of_copy(number_of(*present)); // also of its other names
    Result<> kept;
    if (present->stx_size > bytes_left)
        kept = fail(fmt::format("There is no room to keep a copy of {}, so this change cannot be undone with "
                                "undo_edit.",
                                to_valid_utf8(path.native())));
    else if (const auto copied = copy_for_later(path, copy); !copied && !name_is_taken(copy))
        kept = fail(could_not_keep(path, copied.error()));
    else
        bytes_left -= present->stx_size;
    if (!kept && !is_sure) return {};
    note(folder_, Deed::writes, *present, path);
    return watches_programs() ? Result<>() : kept; // they may keep it yet
}

Environment Keeper::environment() const {
    if (!watches_programs()) return {};
    Environment environment = environment_to_keep_in(folder_, bytes_left_);
    if (!environment.empty() && goes_on()) environment.emplace("ZIZO_KEPT_FOR", "task");
    return environment;
}

bool Keeper::is_in_use() const { return !process_trees_with(keeper_variable, folder_.native()).empty(); }

FileChanges Keeper::changes() {
    for (const auto& [path, was_there] : named_)
        if (const auto present = look_at(path))
            note(folder_, was_there ? Deed::has_written : Deed::makes, *present, path);
    std::error_code ignored;
    fs::remove_all(taken_, ignored);
    if (goes_on() && begin_journal(taken_)) // at one blow: a program may be writing its notes
        (void)::renameat2(AT_FDCWD, folder_.c_str(), AT_FDCWD, taken_.c_str(), RENAME_EXCHANGE);
    else
        fs::rename(folder_, taken_, ignored);
    const Replay replay(taken_);
    const bool by_programs = watches_programs();
    FileChanges changes;
    add_moved(changes, replay.places);
    add_changed(changes, replay, taken_);
    add_made(changes, replay, by_programs);
    std::ranges::copy_if(replay.made_by_git, std::back_inserter(changes.made_by_git), name_is_taken);
    add_collisions(changes, replay);
    std::ranges::copy_if(replay.stayed, std::back_inserter(changes.stayed), name_is_taken);
    if (by_programs) leave_out_build_output(changes.files);
    for (FileChange& change : changes.files)
        change.is_named = named_.contains(change.path);
    named_.clear();
    return changes;
}

} // namespace zizo
