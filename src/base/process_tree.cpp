/*
 * Finds process trees in /proc and ends them, or tells what they listen on. Each question takes a
 * new listing of the processes and picks members by parent, session and the mark inherited in the
 * environment, so no list of members is kept between calls. Signals go through pidfds, and the
 * same handles are then polled to learn when the processes have ended. Notes on the disk carry a
 * mark and a root over to a later run, and a file lock tells whether the writer of a note still
 * holds it.
 */
#include "base/process_tree.h"

#include "base/clock.h"
#include "base/files.h"
#include "base/folder_entries.h"
#include "base/running_process.h"
#include "base/text.h"

#include <fmt/format.h>
#include <sys/file.h>

#include <algorithm>
#include <charconv>
#include <fcntl.h>
#include <poll.h>
#include <random>
#include <signal.h>
#include <span>
#include <sstream>
#include <thread>

namespace zizo {

namespace {

// A snapshot: a process that ends between the listing and the look at it is left out.
std::vector<RunningProcess> running_processes() {
    std::vector<RunningProcess> processes;
    for (const fs::path& entry : entries_in("/proc")) {
        const std::string name = entry.filename();
        pid_t id = 0;
        const auto number = std::from_chars(name.data(), name.data() + name.size(), id);
        // The whole name has to be a number, as /proc also holds entries such as "self" and "net".
        if (number.ec != std::errc() || number.ptr != name.data() + name.size()) continue;
        if (const auto process = running_process(id)) processes.push_back(*process);
    }
    return processes;
}

// A process that changes its program has no environment for some microseconds. One that was started without
// any never gets one.
bool may_change_its_program(pid_t id) {
    std::error_code none; // as with the system's own threads
    // A link that can't be read gives an empty path, so a process that has ended counts as "no"
    // too.
    return !fs::read_symlink(fmt::format("/proc/{}/exe", id), none).empty();
}

// Each variable ends with a NUL.
std::string environment_of(pid_t id) {
    // 50 looks with 100 µs between them: a process that really has no environment costs at least 5
    // ms before it is taken to have none.
    constexpr int looks = 50;
    for (int look = 0; look < looks; ++look) {
        auto environment = read_file(fmt::format("/proc/{}/environ", id));
        if (!environment) return "";
        if (!environment->empty()) return std::move(*environment);
        if (!may_change_its_program(id)) return "";
        std::this_thread::sleep_for(100us);
    }
    return "";
}

// Only a hit at the start or right after a NUL is a variable's beginning. For "A" in "BA=1", NUL,
// "A=2" the first hit at 1 follows a "B", so the search goes on to 5 and the value is "2".
std::optional<std::string> variable_of(const std::string& environment, std::string_view name) {
    const std::string begin = fmt::format("{}=", name);
    std::size_t at = environment.find(begin);
    while (at != environment.npos && at > 0 && environment[at - 1] != '\0')
        at = environment.find(begin, at + 1);
    if (at == environment.npos) return std::nullopt;
    at += begin.size();
    // Without a closing NUL the length is too large, and substr() cuts it to what is there.
    return environment.substr(at, environment.find('\0', at) - at);
}

bool carries_mark(pid_t id, std::string_view mark) {
    return environment_of(id).contains(fmt::format("{}={}", tree_variable, mark));
}

// With root 0 only the mark and descent from a marked process count.
std::vector<RunningProcess> tree_members(pid_t root, std::string_view mark) {
    std::vector<RunningProcess> others = running_processes(), members;
    std::set<pid_t> found;
    // A 0 must not get in here: the system's first process has 0 as its parent, and everything
    // would follow from it.
    if (root) found.insert(root);
    const auto belongs = [&](const RunningProcess& process) {
        return found.contains(process.id) || found.contains(process.parent) ||
               (root && process.session == root) || carries_mark(process.id, mark);
    };
    // A child may be listed before its parent, so look again until nobody is added.
    for (std::size_t before = SIZE_MAX; before != others.size();) {
        before = others.size();
        // The test also moves the process into `members`, and later ones in the same pass can
        // already belong through it. Listed as 30 (child of 20), 20 (child of 10), 10 with root
        // 10: the first pass takes 20 and 10, the second 30, the third nobody, which ends the
        // loop.
        std::erase_if(others, [&](const RunningProcess& process) {
            if (!belongs(process)) return false;
            found.insert(process.id);
            members.push_back(process);
            return true;
        });
    }
    return members;
}

// Something to wait for its end with; empty when it is gone already or not ours to end.
Descriptor send_signal(const RunningProcess& process, int signal) {
    // The handle comes first, the comparison after it. Once open it stays with one process, so a
    // start time that still fits proves that it is the one listed. The other way round the number
    // could change hands in between.
    Descriptor handle(::pidfd_open(process.id, 0));
    const auto still = running_process(process.id);
    if (!handle || !still || still->start_time != process.start_time) return {};
    if (::pidfd_send_signal(handle.get(), signal, nullptr, 0) != 0) return {};
    return handle;
}

// Holds handles only for those that the signal reached, so an empty result means that there was
// nobody left whom we could signal.
std::vector<Descriptor> send_signal_to_tree(pid_t root, std::string_view mark, int signal) {
    std::vector<Descriptor> reached;
    for (const RunningProcess& process : tree_members(root, mark))
        if (Descriptor handle = send_signal(process, signal)) reached.push_back(std::move(handle));
    return reached;
}

// Fields are counted from 0, so `inode_field` 9 is the tenth word of a line. The tables' heading
// lines drop out because their fourth word is no such state.
struct SocketTable {
    const char* path;
    std::string_view listens; // in the fourth field
    std::size_t inode_field;
};
constexpr SocketTable network[] = {{"/proc/net/tcp", "0A", 9}, {"/proc/net/tcp6", "0A", 9}},
                      this_machine[] = {{"/proc/net/unix", "00010000", 6}};

// As a process's descriptors name them: "socket:[12345]".
std::set<std::string> listening_sockets(std::span<const SocketTable> tables) {
    std::set<std::string> sockets;
    for (const auto& [path, listens, inode_field] : tables) {
        const std::string table = read_file(path).value_or("");
        for (const std::string_view line : split_lines(table))
            if (const auto fields = split_words(line); fields.size() > inode_field && fields[3] == listens)
                sockets.insert(fmt::format("socket:[{}]", fields[inode_field]));
    }
    return sockets;
}

// A descriptor closed meanwhile reads as an empty name, which is never in the set.
bool has_open(pid_t id, const std::set<std::string>& sockets) {
    return std::ranges::any_of(entries_in(fmt::format("/proc/{}/fd", id)), [&](const fs::path& file) {
        std::error_code closed;
        return sockets.contains(fs::read_symlink(file, closed).string());
    });
}

// As it would be typed, but for quotes.
std::string command_of(pid_t id) {
    // The line variable goes first, since a shell's line is not among its arguments. Otherwise the
    // arguments are joined: "git", NUL, "log", NUL becomes "git log".
    if (auto line = variable_of(environment_of(id), line_variable)) return std::move(*line);
    std::string command = read_file(fmt::format("/proc/{}/cmdline", id)).value_or("");
    std::ranges::replace(command, '\0', ' ');
    return command.substr(0, command.find_last_not_of(' ') + 1);
}

// 0 when it has ended, and its number may be another's.
pid_t root_in_note(const fs::path& note) {
    RunningProcess noted;
    std::istringstream(read_file(note).value_or("")) >> noted.id >> noted.start_time;
    const auto now = running_process(noted.id);
    // The root must lead its own session, and so its own group, because end_process_tree() kills
    // the group of that number. With 0 the tree is still found by its mark.
    return now && now->start_time == noted.start_time && now->session == now->id ? now->id : 0;
}

} // namespace

// Always 16 digits, as the zeros in front are kept. end_abandoned_trees() knows notes by this
// length.
std::string new_tree_mark() {
    std::random_device random;
    return fmt::format("{:08x}{:08x}", random(), random());
}

std::vector<Descriptor> ask_process_tree_to_end(pid_t root, std::string_view mark) {
    return send_signal_to_tree(root, mark, SIGTERM);
}

// All share one deadline, so waiting for them in turn takes no longer than waiting for the
// slowest. A pidfd becomes readable when its process ends. Rounding up keeps a last fraction of a
// millisecond from becoming no wait at all.
void wait_for_ends(const std::vector<Descriptor>& processes, std::chrono::steady_clock::time_point deadline) {
    for (const Descriptor& process : processes) {
        const auto left = std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now());
        pollfd end{process.get(), POLLIN, 0};
        ::poll(&end, 1, std::max<int>(left.count(), 0));
    }
}

bool end_process_tree(pid_t root, std::string_view mark, Milliseconds time_to_save) {
    if (time_to_save > 0ms)
        wait_for_ends(ask_process_tree_to_end(root, mark), std::chrono::steady_clock::now() + time_to_save);
    constexpr auto longest = 3s;
    // Counted from here, after the time to save, so a call can take about that time and three
    // seconds more.
    const auto deadline = std::chrono::steady_clock::now() + longest;

    // The group at one blow, so that what starts new processes all the time cannot run away from us.
    if (root) ::kill(-root, SIGKILL);
    // Each round lists the tree anew, since a member may have started another between the listing
    // and its own death. Only a round that reaches nobody ends it with success.
    while (std::chrono::steady_clock::now() < deadline) {
        const auto dying = send_signal_to_tree(root, mark, SIGKILL);
        if (dying.empty()) return true;
        wait_for_ends(dying, deadline);
    }
    return false;
}

// The tables are read once for all members. Sockets within this machine don't count here, unlike
// in serves_others().
bool process_tree_listens(pid_t root, std::string_view mark) {
    const auto sockets = listening_sockets(network);
    return std::ranges::any_of(tree_members(root, mark),
                               [&](const RunningProcess& process) { return has_open(process.id, sockets); });
}

std::set<pid_t> processes_with_children() {
    std::set<pid_t> parents;
    for (const RunningProcess& process : running_processes())
        parents.insert(process.parent);
    return parents;
}

// The variable only leads to the marks. The members are then gathered by mark, so a process that
// has dropped the variable but kept the mark is still counted.
std::vector<RunningTree> process_trees_with(std::string_view variable, std::string_view value) {
    std::set<std::string> marks;
    for (const RunningProcess& process : running_processes()) {
        const std::string environment = environment_of(process.id);
        // A missing variable differs from every value, also from an empty one.
        if (variable_of(environment, variable) != value) continue;
        if (const auto mark = variable_of(environment, tree_variable)) marks.insert(*mark);
    }
    std::vector<RunningTree> trees;
    for (const std::string& mark : marks) {
        const auto members = tree_members(0, mark);
        // The tree may have ended since its mark was read.
        if (members.empty()) continue;
        RunningTree& tree = trees.emplace_back(mark);
        for (const RunningProcess& process : members)
            tree.processes.insert(process.id);
        tree.command = command_of(std::ranges::min(members, {}, &RunningProcess::start_time).id);
    }
    return trees;
}

bool serves_others(const RunningTree& tree) {
    std::set<std::string> sockets = listening_sockets(network);
    sockets.merge(listening_sockets(this_machine));
    return std::ranges::any_of(tree.processes, [&](pid_t id) { return has_open(id, sockets); });
}

TreeNote::TreeNote(const fs::path& folder, std::string_view mark) : path_(folder / mark) {
    if (!make_private_folder(folder)) return;
    // O_EXCL leaves a note that already exists alone, and then this object does nothing. The lock
    // belongs to the open file, which a forked child shares: O_CLOEXEC keeps a program that we
    // start from holding it after us.
    file_ = Descriptor(::open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (file_) ::flock(file_.get(), LOCK_EX);
}

// Unlinks only a note that it made itself.
TreeNote::~TreeNote() {
    if (file_) ::unlink(path_.c_str());
}

// Writes for example "4321 98765". The start time lets root_in_note() tell this process from a
// later one with the same number.
void TreeNote::name_root(pid_t root) {
    if (const auto process = running_process(root); process && file_)
        ::dprintf(file_.get(), "%s", fmt::format("{} {}", root, process->start_time).c_str());
}

void end_abandoned_trees(const fs::path& folder) {
    const char* our_own = ::getenv(tree_variable); // when one of them has started us
    for (const fs::path& note : entries_in(folder)) {
        const std::string mark = note.filename();
        // Ending the tree that we belong to would end us as well.
        if (mark.size() != new_tree_mark().size() || (our_own && mark == our_own)) continue;
        const Descriptor file(::open(note.c_str(), O_RDWR | O_CLOEXEC));
        // The attempt must not block: a lock still held means that somebody looks after this tree.
        if (!file || ::flock(file.get(), LOCK_EX | LOCK_NB) != 0) continue;
        end_process_tree(root_in_note(note), mark);
        ::unlink(note.c_str());
    }
}

} // namespace zizo
