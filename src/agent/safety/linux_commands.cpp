/*
 * Judges a command line that has already been taken apart into single commands, and names the
 * reason why it is destructive or risky on Linux. Both public functions go through a table that
 * pairs a reason with a test, and the first rule that some command meets gives the answer. The
 * tests look at the program, its switches and its paths, which are first resolved against the
 * folder that the command works in. A fork bomb shows only in the line as a whole and is therefore
 * tested apart from the tables, as are the marks that the reading of the line has left. No state
 * is kept between calls.
 */
#include "agent/safety/linux_commands.h"

#include "base/text.h"
#include "platform/folders.h"

#include <algorithm>

namespace zizo {

namespace fs = std::filesystem;

namespace {

using Names = std::string_view[];

// Compares whole arguments, so "-l" is not found in "-la". For switches that may stand together
// there is has_switch.
bool has_argument(const PlainCommand& command, std::span<const std::string_view> wanted) {
    return std::ranges::any_of(command.arguments,
                               [&](const std::string& argument) { return is_one_of(argument, wanted); });
}

// A switch by its letter, also among others: "-rf".
bool has_switch(const PlainCommand& command, char letter, std::string_view long_name) {
    return std::ranges::any_of(command.arguments, [&](const std::string& argument) {
        // Long options are kept out of the search by letter, or "--verbose" would count as having
        // an "r". They have to match the long name in full.
        return argument == long_name ||
               (argument.starts_with('-') && !argument.starts_with("--") && argument.contains(letter));
    });
}

// Gives an empty view if there are only switches. Otherwise the view points into the command's own
// arguments, so it must not be kept longer than the command.
std::string_view first_operand(const PlainCommand& command) {
    const auto operand = std::ranges::find_if(
        command.arguments, [](const std::string& argument) { return !argument.starts_with('-'); });
    return operand == command.arguments.end() ? std::string_view() : *operand;
}

// The root, a folder that stands in it, a home, or another disk as it is mounted for the user.
bool is_whole_drive_or_home(const fs::path& path) {
    const auto home = user_folder(UserFolder::home);
    if (home && (path == *home || path == home->parent_path())) return true;
    static constexpr Names mounts = {"media", "run"};
    // The root counts as a part of its own and is taken off: "/" has depth 0, "/usr" 1 and
    // "/media/ann/disk" 3. Only from depth 1 on is there a second part to read.
    const auto depth = std::distance(path.begin(), path.end()) - 1;
    const std::string top = depth > 0 ? std::next(path.begin())->string() : "";
    // Covers the root and what stands directly in it. /tmp is left out, since emptying it loses
    // nothing that is meant to last.
    if (depth <= 1) return top != "tmp";
    // "/mnt/disk" counts and "/mnt/disk/a" does not. "/run/media/ann/disk" has depth 4 and is the
    // deepest that counts, while "/run/user/1000" fails for want of "media/".
    return (top == "mnt" && depth == 2) ||
           (is_one_of(top, mounts) && path.string().contains("media/") && depth <= 4);
}

// "/", "~", "../..", "$HOME/*" and all that means the same.
bool means_whole_drive_or_home(const PlainCommand& command, std::string_view operand) {
    if (operand.empty() || operand.starts_with('-')) return false;
    fs::path path = path_in(command.folder, operand);
    static constexpr Names everything = {"*", ".*", "?*", ".[!.]*", "", "."};
    while (path.has_relative_path() && is_one_of(path.filename().string(), everything))
        path = path.parent_path();
    if (path.filename() == "…") return false; // some of what lies in a folder (command_line.cpp)
    std::error_code unknown;
    // Follows links and "..", also where the end of the path doesn't exist. The path as written is
    // tested as well, and if resolving fails it alone decides.
    const fs::path real = fs::weakly_canonical(path, unknown);
    return is_whole_drive_or_home(path) || (!unknown && is_whole_drive_or_home(real));
}

bool touches_whole_drive_or_home(const PlainCommand& command) {
    return std::ranges::any_of(command.arguments, [&](const std::string& operand) {
        return means_whole_drive_or_home(command, operand);
    });
}

bool is_disk(const fs::path& path) {
    static constexpr Names disks = {"sd", "hd", "vd", "xvd", "nvme", "mmcblk", "dm-", "md", "disk", "mapper"};
    // Only what lies directly in /dev, or below its folders for disks and mapped devices, can be a
    // disk. This also makes sure that the path has the third part that is read next.
    if (path.parent_path() != "/dev" && !path.string().starts_with("/dev/disk/") &&
        !path.string().starts_with("/dev/mapper/"))
        return false;
    const std::string name = std::next(path.begin(), 2)->string();
    // Compares beginnings, so partitions count too: "/dev/sda1" starts with "sd". For
    // "/dev/disk/by-id/x" the part that is read is "disk", and "/dev/null" fits none of them.
    return std::ranges::any_of(disks, [&](std::string_view disk) { return name.starts_with(disk); });
}

bool ends_the_session(const PlainCommand& command) {
    static constexpr Names programs = {"shutdown", "reboot", "poweroff", "halt"};
    static constexpr Names managers = {"systemctl", "loginctl"};
    static constexpr Names verbs = {"poweroff",    "reboot", "halt",     "kexec",
                                    "soft-reboot", "rescue", "emergency"};
    static constexpr Names targets = {"reboot.target", "poweroff.target", "halt.target"};
    // The run levels that halt the machine, take it to single-user mode and restart it.
    static constexpr Names levels = {"0", "1", "6"};
    // "shutdown -c" calls off a shutdown that was planned, so it ends nothing.
    if (is_one_of(command.program, programs)) return !has_argument(command, Names{"--help", "-c"});
    if (is_one_of(command.program, managers)) {
        const std::string_view verb = first_operand(command);
        // These verbs are harmless by themselves and count only together with a target that stops
        // the machine, as in "systemctl isolate reboot.target".
        const bool goes_to_a_target = verb == "start" || verb == "isolate";
        return is_one_of(verb, verbs) || (goes_to_a_target && has_argument(command, targets));
    }
    return (command.program == "init" || command.program == "telinit") &&
           is_one_of(first_operand(command), levels);
}

bool repartitions(const PlainCommand& command) {
    static constexpr Names programs = {"fdisk",  "sfdisk", "cfdisk",     "gdisk",  "sgdisk",
                                       "parted", "mkswap", "blkdiscard", "mke2fs", "cryptsetup"};
    // One of these words anywhere among the arguments is enough to take the call for a mere look,
    // as in "parted /dev/sda print".
    static constexpr Names only_looks = {"-l",    "--list", "-d",     "--dump",
                                         "print", "status", "isLuks", "--help"};
    // Without such a switch wipefs can be used just to list the signatures it finds, so its name
    // alone is not enough.
    if (command.program == "wipefs") return has_switch(command, 'a', "--all");
    return is_one_of(command.program, programs) && !has_argument(command, only_looks);
}

bool writes_to_disk(const PlainCommand& command) {
    static constexpr Names programs = {"dd", "tee", "cp", "mv", "shred", "badblocks", "truncate"};
    const auto names_disk = [&](std::string_view word) {
        // For dd only the output counts: "if=/dev/sda" reads from the disk, "of=/dev/sda"
        // overwrites it. The three signs of "of=" are cut off before the rest is read as a path.
        if (command.program == "dd" && !word.starts_with("of=")) return false;
        return is_disk(path_in(command.folder, word.substr(word.starts_with("of=") ? 3 : 0)));
    };
    // A redirection writes to the disk whichever program it belongs to, so it is tested before the
    // program's name.
    if (std::ranges::any_of(command.writes,
                            [&](const std::string& file) { return is_disk(path_in(command.folder, file)); }))
        return true;
    if (!is_one_of(command.program, programs)) return false;
    // cp and mv only take from the paths before the last, so a disk among those is not written to.
    // For the other programs any argument may be the one that is written.
    const bool only_the_last = command.program == "cp" || command.program == "mv";
    return only_the_last ? !command.arguments.empty() && names_disk(command.arguments.back())
                         : std::ranges::any_of(command.arguments, names_disk);
}

bool deletes_whole_drive_or_home(const PlainCommand& command) {
    // rm takes both letters for the same thing, and has_switch tells capitals from small letters,
    // so both are asked for.
    const bool deletes = command.program == "rm" &&
                         (has_switch(command, 'r', "--recursive") || has_switch(command, 'R', "--recursive"));
    const bool empties =
        command.program == "rsync" && std::ranges::any_of(command.arguments, [](const std::string& argument) {
            return argument.starts_with("--del");
        });
    // The last argument can be read without a test of its own, because an argument with "--del"
    // was found just before.
    return (deletes && touches_whole_drive_or_home(command)) ||
           (empties &&
            means_whole_drive_or_home(command, command.arguments.back())); // not where it copies from
}

bool changes_all_of_drive_or_home(const PlainCommand& command) {
    static constexpr Names programs = {"chmod", "chown", "chgrp"};
    // Only the capital letter counts here, since "chmod -r" takes away the right to read and does
    // not go into folders.
    const bool changes = is_one_of(command.program, programs) && has_switch(command, 'R', "--recursive");
    if (command.program != "mv" || command.arguments.empty())
        return changes && touches_whole_drive_or_home(command);
    PlainCommand moved = command; // into the home folder is no harm
    if (!has_switch(command, 't', "--target-directory")) moved.arguments.pop_back();
    return touches_whole_drive_or_home(moved);
}

bool becomes_administrator(const PlainCommand& command) {
    static constexpr Names programs = {"doas", "pkexec", "su", "run0"};
    return is_one_of(command.program, programs);
}

bool changes_services(const PlainCommand& command) {
    // What these verbs change outlasts a restart. "start" and "stop" are not among them, as they
    // leave alone what starts with the machine.
    static constexpr Names verbs = {"enable", "disable", "mask",     "unmask",
                                    "link",   "edit",    "reenable", "preset"};
    // "crontab -l" only shows the table. Any other call may replace it, also from standard input,
    // where no argument tells of it.
    if (command.program == "crontab") return !has_argument(command, Names{"-l"});
    return (command.program == "systemctl" && is_one_of(first_operand(command), verbs)) ||
           command.program == "at";
}

bool writes_system_files(const PlainCommand& command) {
    static constexpr Names programs = {"tee", "ln", "install", "truncate", "touch", "dd"};
    static constexpr Names folders = {"etc", "usr", "boot", "bin", "sbin", "lib", "lib64", "proc", "sys"};
    const auto is_system_file = [&](std::string_view word) {
        const fs::path path = path_in(command.folder, word.substr(word.starts_with("of=") ? 3 : 0));
        // "/etc/hosts" has three parts and counts, "/etc" alone has two and does not. A relative
        // path counts as well if the command's folder leads it there.
        return std::distance(path.begin(), path.end()) > 2 &&
               is_one_of(std::next(path.begin())->string(), folders);
    };
    // sed and perl print their result unless they are told to edit in place, so for them the
    // switch is needed, alone or among others as in "-pi".
    const bool changes =
        is_one_of(command.program, programs) ||
        ((command.program == "sed" || command.program == "perl") && has_switch(command, 'i', "--in-place"));
    if (std::ranges::any_of(command.writes, is_system_file)) return true;
    if (!changes || command.arguments.empty()) return false;
    // A link to a system file, or a copy, leaves it as it is.
    const bool changes_the_last = (command.program == "ln" || command.program == "install") &&
                                  !has_switch(command, 't', "--target-directory");
    // "ln -s /etc/hosts a" is judged by "a" and passes, "install a /usr/bin/a" by its last path
    // and does not. With -t the folder may stand anywhere, so all arguments are tested.
    return changes_the_last ? is_system_file(command.arguments.back())
                            : std::ranges::any_of(command.arguments, is_system_file);
}

bool ends_all_programs(const PlainCommand& command) {
    static constexpr Names programs = {"pkill", "killall"};
    // As the last of several arguments, "-1" means all processes that the user may signal, as in
    // "kill -9 -1". Alone it would be a signal without a target, hence the count.
    if (command.program == "kill") return command.arguments.size() > 1 && command.arguments.back() == "-1";
    // With a name these programs end only what is called so; the switch chooses by user instead.
    return is_one_of(command.program, programs) && has_switch(command, 'u', "--user");
}

// What `find` or `xargs` hands on, from a folder that is named by its path.
bool deletes_found_files(const PlainCommand& command) {
    static constexpr Names programs = {"rm", "shred", "unlink", "truncate"};
    // The sign at the end stands for some of what lies in the folder. Only a path from the root or
    // the home folder counts, so clearing files found in the working folder does not.
    return is_one_of(command.program, programs) &&
           std::ranges::any_of(command.arguments, [](std::string_view operand) {
               return operand.ends_with("/…") && (operand.starts_with('/') || operand.starts_with('~'));
           });
}

bool pushes_by_force(const PlainCommand& command) {
    return command.program == "git" && first_operand(command) == "push" &&
           (has_switch(command, 'f', "--force") ||
            std::ranges::any_of(command.arguments, [](std::string_view argument) {
                // A leading plus forces a single branch, as in "git push origin +main". With
                // --mirror the other side is made the same as this one, and loses what only it
                // has.
                return argument.starts_with('+') || argument == "--mirror";
            }));
}

bool discards_work(const PlainCommand& command) {
    if (command.program != "git") return false;
    const std::string_view verb = first_operand(command);
    // "git clean -fdn" only shows what would go, so the dry run outweighs the force.
    if (verb == "clean") return has_switch(command, 'f', "--force") && !has_switch(command, 'n', "--dry-run");
    // "git checkout ." puts back all files below the folder. Reading the last argument is possible
    // because the verb itself is one.
    return verb == "checkout" && (has_switch(command, 'f', "--force") || command.arguments.back() == ".");
}

// f() { f | f & }; f
bool is_fork_bomb(const CommandLine& line) {
    return std::ranges::any_of(line.commands, [&](const PlainCommand& command) {
        const auto calls_itself = [&](const PlainCommand& other) {
            return other.program == command.program && other.arguments.empty();
        };
        // A command has to be fed by one of its own name, and more than three calls without
        // arguments have to be in the line, so "cat | cat" is not enough. An empty name is left
        // out, or it would equal the empty name of a missing feeder.
        return command.fed_by == command.program && !command.program.empty() &&
               std::ranges::count_if(line.commands, calls_itself) > 3;
    });
}

// The reason is handed out as a view and so has to point to text that stays, as the literals in
// the tables do.
struct Rule {
    std::string_view reason;
    bool (*matches)(const PlainCommand&);
};

std::optional<std::string_view> first_reason(const CommandLine& line, std::span<const Rule> rules) {
    // The order of the table decides, not the order in the line: "git push -f; su" is reported as
    // running with administrator rights, because that rule stands first.
    for (const Rule& rule : rules)
        if (std::ranges::any_of(line.commands, rule.matches)) return rule.reason;
    return std::nullopt;
}

} // namespace

std::optional<std::string_view> destructive_on_linux(const CommandLine& line) {
    static constexpr Rule rules[] = {
        {"shutting down / repartitioning the machine", ends_the_session},
        {"shutting down / repartitioning the machine", repartitions},
        {"disk wipe", writes_to_disk},
        {"recursive delete of a drive, Windows, or your home folder", deletes_whole_drive_or_home},
    };
    return is_fork_bomb(line) ? "a fork bomb" : first_reason(line, rules);
}

std::optional<std::string_view> risky_on_linux(const CommandLine& line) {
    static constexpr Rule rules[] = {
        {"running with administrator rights", becomes_administrator},
        {"deleting a whole folder tree by path", deletes_found_files},
        {"force-pushing rewrites shared history", pushes_by_force},
        {"discarding uncommitted work", discards_work},
        {"changing everything in a drive or home folder", changes_all_of_drive_or_home},
        {"installing or removing a background service or scheduled task", changes_services},
        {"changing system files", writes_system_files},
        {"ending all of the user's programs", ends_all_programs},
    };
    // These marks concern the line as a whole and go before the table. If both are set, the
    // download is named, being the more exact reason.
    if (line.runs_downloaded_code) return "running code downloaded from the internet";
    if (line.runs_unseen_code) return "running code that the command does not show";
    return first_reason(line, rules);
}

} // namespace zizo
