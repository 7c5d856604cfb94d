/*
 * Judges a parsed command line by tables of rules: destructive_on_linux and risky_on_linux return
 * the reason of the first rule that some command in the line meets, or nothing. A rule joins word
 * lists with an optional predicate; many predicates resolve operands against the command's folder
 * and look at the disk or ask git, so the answer depends on what lies there at that moment.
 * Deletions found to concern mere build output are taken out again by deletes_only_build_output.
 * discards_work and sends_input put a single command to the same kind of rules.
 */
#include "agent/safety/commands/linux_commands.h"

#include "agent/safety/commands/database_commands.h"
#include "agent/safety/commands/ended_programs.h"
#include "agent/safety/commands/sent_out.h"
#include "agent/safety/commands/work_in_git.h"
#include "agent/state/made_anew.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/text.h"
#include "platform/external_programs.h"
#include "platform/folders.h"
#include "workspace/git/git.h"

#include <algorithm>
#include <array>
#include <map>
#include <ranges>

namespace zizo {

namespace {

using Names = std::string_view[];

std::string first_operand(const PlainCommand& command) {
    const auto operands = command.operands();
    return operands.empty() ? "" : operands.front();
}

// Compared as spelled and with links resolved, so a home folder that is itself a link is
// recognized either way. If no home is known, the answer is no.
bool is_home(const fs::path& path) {
    const auto home = user_folder(UserFolder::home);
    return home && (path == *home || path == real_path(*home));
}

// The root, a folder that stands in it, a home, or another disk as it is mounted for the user.
bool is_whole_drive_or_home(const fs::path& path) {
    const auto home = user_folder(UserFolder::home);
    if (is_home(path) || (home && path == home->parent_path())) return true;
    // The root counts as an element of the path, hence the -1: "/" has depth 0, "/etc" 1 and
    // "/mnt/usb" 2. An empty path comes out as -1, which is why it is asked about below.
    const auto depth = std::distance(path.begin(), path.end()) - 1;
    const auto lies_in = [&](std::string_view mounts, int deepest) {
        // The added slash lets "/mnt" itself match "/mnt/" while "/mnt2" does not. With a deepest
        // of 4, "/run/media/ann/usb" counts as a whole disk, but a folder in it, at depth 5, does
        // not.
        return (path / "").native().starts_with(mounts) && depth <= deepest;
    };
    if (depth <= 1) return !path.empty() && path != "/tmp";
    return lies_in("/mnt/", 2) || lies_in("/media/", 3) || lies_in("/run/media/", 4);
}

// "folder/*" is as much as the folder.
fs::path whole_of(const PlainCommand& command, std::string_view operand) {
    static constexpr Names everything = {"*", "**", ".*", "?*", "*.*", ".[!.]*", "", "."};
    fs::path path = path_in(command.folder, operand);
    while (path.has_relative_path() && is_one_of(path.filename().string(), everything))
        path = path.parent_path();
    return path;
}

// "/", "~", "../..", "$HOME/*" and all that means the same.
bool means_whole_drive_or_home(const PlainCommand& command, std::string_view operand) {
    // What ends with some_of_it takes a part of a folder, not the whole.
    if (operand.empty() || operand.starts_with('-') || operand.ends_with(some_of_it)) return false;
    const fs::path path = whole_of(command, operand);
    // The second question finds a link that leads to a home or drive under a harmless name.
    return !path.empty() && (is_whole_drive_or_home(path) || is_whole_drive_or_home(real_path(path)));
}

// ---- Disks, drives and homes

bool touches_whole_drive_or_home(const PlainCommand& command) {
    return std::ranges::any_of(command.arguments, [&](const std::string& operand) {
        return means_whole_drive_or_home(command, operand);
    });
}

bool moves_whole_drive_or_home(const PlainCommand& command) {
    const auto move = read_transfer(command); // into the home folder is no harm
    // A command that read_transfer can't read as a transfer gives no answer here and does not
    // match.
    return move && std::ranges::any_of(move->files, [&](const std::string& file) {
               return means_whole_drive_or_home(command, file);
           });
}

bool empties_whole_drive_or_home(const PlainCommand& mirror) {
    const auto operands = mirror.operands(); // not where it copies from
    // With a single operand there is no destination, so nothing can be emptied.
    return operands.size() > 1 && means_whole_drive_or_home(mirror, operands.back());
}

// An image in a file is no disk.
bool may_name_a_device(const PlainCommand& command) {
    return std::ranges::any_of(command.operands(), [&](const std::string& operand) {
        // What a variable holds isn't known before the shell fills it in, so an operand with "$"
        // counts as a possible device. Links are resolved first, as a device may be reached
        // through one.
        return operand.contains('$') ||
               real_path(path_in(command.folder, operand)).native().starts_with("/dev/");
    });
}

bool is_disk(const fs::path& path) {
    constexpr std::string_view disks = "sd… hd… vd… xvd… nvme… mmcblk… dm-… md… disk mapper";
    // The elements of "/dev/sda1" are "/", "dev" and "sda1", so the one at index 2 is the name of
    // the device. The prefix is tested first because it guarantees that this element exists.
    // "disk" and "mapper" are folders that hold further names of disks.
    return path.native().starts_with("/dev/") && is_listed(std::next(path.begin(), 2)->native(), disks);
}

bool is_system_file(const fs::path& path) {
    // "/etc/hosts" has three elements and counts; "/etc" has two and does not. The count also
    // comes first so that the element behind the root exists when it is read.
    return std::distance(path.begin(), path.end()) > 2 &&
           is_listed(std::next(path.begin())->native(), "etc usr boot bin sbin lib lib64 proc sys");
}

// By its redirections, and by the arguments that it writes to. A link to such a file, or a copy, leaves it as
// it is.
bool writes_any(const PlainCommand& command, std::string_view writers, bool (*is_wanted)(const fs::path&)) {
    // Redirections are looked at for whatever program runs, arguments just for the listed writers.
    // Taking off "of=" lets one test serve the operands of dd as well as plain paths.
    const auto is_it = [&](std::string_view word) {
        return is_wanted(path_in(command.folder, word.substr(word.starts_with("of=") ? 3 : 0)));
    };
    if (std::ranges::any_of(command.writes, is_it)) return true;
    if (!is_listed(command.program, writers) || command.arguments.empty()) return false;
    // "dd if=/dev/sda of=disk.img" reads from the disk, so the arguments that don't begin with
    // "of=" are passed over.
    if (command.program == "dd")
        return std::ranges::any_of(
            command.arguments, [&](std::string_view word) { return word.starts_with("of=") && is_it(word); });
    const auto transfer = read_transfer(command);
    // For a transfer the target alone decides, since its sources are not written to. The other
    // writers, such as tee, may write to several of their arguments.
    return transfer ? is_it(transfer->target) : std::ranges::any_of(command.arguments, is_it);
}

bool writes_to_disk(const PlainCommand& command) {
    return writes_any(command, "dd tee cp mv shred badblocks truncate", is_disk);
}

bool writes_system_files(const PlainCommand& command) {
    // What they are to do comes first, and may look like a path: "/lib/d".
    if (is_listed(command.program, "sed perl") && command.has_switch("i", "--in-place"))
        return std::ranges::any_of(command.operands() | std::views::drop(1), [&](const std::string& operand) {
            // The script of sed or perl is the first operand and has been dropped, so in "sed -i
            // s/a/b/ /etc/fstab" the file alone is tested.
            return is_system_file(path_in(command.folder, operand));
        });
    return writes_any(command, "tee ln install truncate touch dd", is_system_file);
}

// ---- What the user keeps

bool is_one_of_the_users_folders(const fs::path& path) {
    using enum UserFolder;
    // user_folder may give no path, and an empty optional equals none, so a folder that isn't set
    // up matches nothing.
    return std::ranges::any_of(std::array{home, desktop, documents, downloads, music, pictures, videos},
                               [&](UserFolder folder) { return path == user_folder(folder); });
}

bool is_folder_at_home(const fs::path& path) {
    // The special folders may lie elsewhere than at home, so they are asked about first. Otherwise
    // the path must be a folder directly in the home: "~/Thesis" counts, "~/Thesis/old" does not.
    return is_one_of_the_users_folders(path) || (is_home(path.parent_path()) && leads_to_folder(path));
}

// Tells operands that reach out of the current folder from relative ones: "/srv/data", "~/x" and
// "../x" count, "build/x" and "/tmp/x" do not.
bool is_named_by_path(std::string_view operand) {
    return (operand.starts_with('/') && !operand.starts_with("/tmp/")) || operand.starts_with('~') ||
           operand.contains("..");
}

// "cd ~; rm -r Documents" is no less than "rm -r ~/Documents", and "rm ~/Documents/*" needs no -r to take
// what matters. In a project, "rm -r *" is everyday work, but not behind "cd $FOLDER": that may not be set.
bool deletes_what_is_kept(const PlainCommand& command) {
    const bool takes_trees = command.has_switch("rR", "--recursive");
    const auto is_kept = [&](std::string_view operand) {
        // Both are read before the suffix is cut off in the next step, which leaves the folder
        // itself as the operand.
        const bool takes_some = operand.ends_with(some_of_it), takes_all = operand.ends_with('*');
        if (takes_some) operand.remove_suffix(some_of_it.size());
        const fs::path path = whole_of(command, operand);
        // This holds without -r, too: in a folder that isn't known, the bare pattern may take
        // files that matter.
        if (command.folder_is_unseen && is_listed(operand, "* ./*")) return true;
        // Once the command works elsewhere, a recursive deletion counts whatever the name is,
        // unless it lies among temporary files. "/tmp" as a whole is asked about by itself, so
        // that it counts in spite of being temporary.
        if (takes_trees && command.is_elsewhere && !takes_some &&
            (real_path(path) == "/tmp" || !is_temporary(real_path(path))))
            return true;
        return takes_some || (takes_all && !path.native().ends_with('*'))
                   ? is_one_of_the_users_folders(path) || is_named_by_path(operand)
                   : takes_trees && !takes_all && is_folder_at_home(path);
    };
    // The question about build output looks through folders and may start git, so it is put last,
    // when something that is kept seems to be hit.
    return std::ranges::any_of(command.operands(), is_kept) && !deletes_only_build_output(command);
}

// "mv ~/Documents /tmp"
bool moves_away_what_is_kept(const PlainCommand& command) {
    const auto move = read_transfer(command);
    // What is moved among temporary files may be gone later, so the move is treated like a
    // deletion.
    return move && is_temporary(path_in(command.folder, move->target)) &&
           std::ranges::any_of(move->files, [&](const std::string& file) {
               return is_folder_at_home(whole_of(command, file));
           });
}

// "rsync --delete" takes from its destination all that the source lacks. A backup is made that way too.
bool mirrors_over_folder(const PlainCommand& command) {
    const auto operands = command.operands();
    // Below, end() - 1 needs at least one operand, and a mirror needs a source and a destination.
    if (operands.size() < 2) return false;
    const auto holds_nothing = [&](const std::string& source) {
        // To rsync a slash at the end means the contents of the folder, so an empty source with
        // --delete leaves nothing in the destination. A source with a colon names another machine
        // and can't be looked into from here.
        return source.ends_with('/') && !source.contains(':') &&
               entries_in(path_in(command.folder, source), 1).empty();
    };
    const bool empties = std::any_of(operands.begin(), operands.end() - 1, holds_nothing);
    // The values of options stand among them, before or behind.
    return std::ranges::any_of(operands | std::views::drop(1), [&](const std::string& operand) {
        // A folder at home counts in either case. If a source is empty, a destination such as
        // "/srv/data" counts as well, since it would lose everything.
        return is_folder_at_home(whole_of(command, operand)) || (empties && is_named_by_path(operand));
    });
}

// ---- Repositories

// `git checkout -- FILE`, also without the dashes, by a pattern, or with names that git itself has listed.
bool takes_work_from_files(const PlainCommand& checkout) {
    // If "--" isn't found, the distance to the end is 0; if it stands last, it is 1. Names follow
    // it from 2 on.
    const auto dashes = std::ranges::find(checkout.arguments, "--");
    const auto operands = checkout.operands();
    const bool names_files =
        checkout.arguments.end() - dashes > 1 ||
        std::ranges::any_of(operands | std::views::drop(1), [&](const std::string& operand) {
            // The first operand is the verb and has been dropped. "git checkout main" is a change
            // of branch, unless something called "main" lies in the folder; then it is taken for a
            // file.
            return operand == ":/" || is_pattern(operand) || operand.contains("$(…)") ||
                   operand.contains("git ls-files") || operand.contains("git diff") ||
                   is_there(path_in(checkout.folder, operand));
        });
    // Naming files is not enough: it matters just when there are changes that no commit holds.
    return names_files && takes_uncommitted_work(checkout);
}

// All that was ever committed lies in ".git".
bool names_repository(const PlainCommand& command) {
    return std::ranges::any_of(command.operands(), [&](const std::string& operand) {
        const fs::path path = whole_of(command, operand);
        // Compares whole elements of the path, so ".git/refs" counts and "project.git" does not. A
        // path that isn't there has nothing to lose.
        return std::ranges::count(path, ".git") > 0 && is_there(path);
    });
}

// `git show HEAD:FILE > FILE` and `git diff | git apply -R` are `git checkout FILE` in other words.
bool empties_a_file(const PlainCommand& command) {
    // The shell empties the file before the command writes to it, so content that was there is
    // gone even if the command fails. A file that doesn't exist yet loses nothing.
    return std::ranges::any_of(command.empties, [&](const std::string& file) {
        return file != "/dev/null" && is_there(path_in(command.folder, file));
    });
}
bool is_fed_by_git(const PlainCommand& command) { return command.fed_by == "git"; }
// "git archive HEAD | tar x" at the top of a work tree writes the committed files over the changed
// ones.
bool unpacks_into_repository(const PlainCommand& command) {
    return is_fed_by_git(command) && is_there(command.folder / ".git");
}

// ---- Programs

bool ends_all_of_a_user(const PlainCommand& command) {
    PlainCommand chosen = command;
    // Signals are removed from a copy first, since the "U" in "-HUP" could be taken for the switch
    // -U. After that "pkill -u ann" has one operand and matches, while "pkill -u ann firefox" has
    // two and does not.
    std::erase_if(chosen.arguments, is_signal);
    // With a name behind the user's, only that program ends.
    return chosen.has_switch("uU", "--user") && chosen.operands().size() < 2;
}
// "kill -9 -1" reaches all processes that the user may signal. In "kill -1" the same word is a
// signal without a target, hence the need for more than one argument.
bool ends_every_process(const PlainCommand& kill) {
    return kill.arguments.size() > 1 && kill.arguments.back() == "-1";
}

// `kubectl delete`, `gh repo delete`, `aws ec2 terminate-instances`
bool has_verb_of_deletion(const PlainCommand& command) {
    // In "aws ec2 terminate-instances" the verb is the second operand. Further back stand names,
    // and a thing that happens to be called "delete" should not count.
    constexpr std::size_t deepest_verb = 3;
    return std::ranges::any_of(
        command.operands() | std::views::take(deepest_verb), [](std::string_view word) {
            // "apps:destroy" is judged by "destroy". Without a colon, find gives npos, and adding
            // 1 wraps to 0, so the whole word is compared.
            return is_listed(word.substr(word.find(':') + 1),
                             "delete delete-… destroy uninstall purge rm rb terminate terminate-… undefine");
        });
}

// A starter that is called "Invoice.pdf.desktop" is opened like any letter, and starts what it names.
bool names_program(const PlainCommand& opener) {
    return std::ranges::any_of(opener.operands(), [&](std::string_view operand) {
        // The prefix has to go, because the rest is looked up as a path on the disk. Web addresses
        // lead to no file there and don't match.
        if (operand.starts_with("file://")) operand.remove_prefix(std::string_view("file://").size());
        const fs::path file = path_in(opener.folder, operand);
        return leads_to_file(file) && would_run(file);
    });
}

// f() { f | f & }; f
bool is_fork_bomb(const CommandLine& line) {
    // The keys are views of the programs' names in the line, which outlives the map.
    std::map<std::string_view, int> bare_calls;
    for (const PlainCommand& command : line.commands)
        if (!command.program.empty() && command.arguments.empty()) ++bare_calls[command.program];
    return std::ranges::any_of(line.commands, [&](const PlainCommand& command) {
        // Both signs are needed: a program that feeds itself, and more than three bare calls of
        // it. In the example above "f" stands four times, whereas "cat | cat" stays below the
        // limit. Commands without a name were not counted, so an empty fed_by that equals an empty
        // program finds 0.
        return command.fed_by == command.program && bare_calls[command.program] > 3;
    });
}

// ---- The table

// Which commands are meant: one of the programs, whose first operand is one of the verbs, with an argument of
// each group ("rm down & -v"), and without any of the last. What is left out is no condition. "-f" is found
// in "-rf", too, and "+…" is what begins with a plus.
struct Rule {
    // Words within a group are alternatives, groups joined by "&" must all be met. With empty
    // programs the rule applies to whatever program runs and rests on its other conditions.
    std::string_view reason, programs, verbs = "", with = "", without = "";
    // Asked after the word lists have matched. Rules for the bus use just their programs, with and
    // reason.
    bool (*matches)(const PlainCommand&) = nullptr;
};
// In place of a program: what is asked of others over the session's bus.
constexpr std::string_view bus = "(bus)";

// The reasons are views of literals, so callers may hold on to them. Rules that share a reason
// share its text, which discards_work relies on for takes_back.
constexpr std::string_view unseen = "running code that the command does not show",
                           ends_session = "shutting down / repartitioning the machine",
                           deletes_home = "recursive delete of a drive, the system, or your home folder",
                           changes_all = "changing everything in a drive or home folder",
                           services = "installing or removing a background service or scheduled task",
                           network = "changing firewall or network settings",
                           uninstalls = "uninstalling software", containers = "deleting Docker data",
                           publishes = "publishing something publicly",
                           on_servers = "deleting what lies on a server or in a virtual machine",
                           ends_all = "ending all of the user's programs",
                           ends_one = "ending a program that the user has opened";
// clang-format off
constexpr Rule destructive[] = {
    {ends_session, "shutdown reboot poweroff halt", "", "", "--help -c"},
    {ends_session, "systemctl loginctl", "poweroff reboot halt kexec soft-reboot rescue emergency"},
    {ends_session, "systemctl", "start isolate", "reboot.target poweroff.target halt.target"},
    {ends_session, "init telinit", "0 1 6"},
    {ends_session, bus, "", "poweroff reboot logoutandshutdown logoutandreboot"},
    {ends_session, "wipefs", "", "-a --all"},
    {ends_session, "fdisk sfdisk cfdisk gdisk sgdisk parted mkswap blkdiscard mke2fs cryptsetup",
     "", "", "-l --list -d --dump print status isLuks --help", may_name_a_device},
    {"disk wipe", "", "", "", "", writes_to_disk},
    {deletes_home, "rm", "", "-r -R --recursive * ./*", "", touches_whole_drive_or_home},
    {deletes_home, "rsync", "", "--del…", "-n --dry-run", empties_whole_drive_or_home}};

// The order decides which reason is given when several rules match. Some pairs complement each
// other: "git restore --staged --worktree FILE" is excluded from the first rule for restore by
// "--staged", but met by the second through "--worktree". Likewise "npm uninstall -g NAME" meets
// the rule with "-g", and "yarn global remove NAME" the one whose verb is "global". A new rule
// with the reason takes_back also takes effect in discards_work.
constexpr Rule risky[] = {
    {unseen, "xdg-open exo-open kde-open kde-open5 kioclient gnome-open mimeopen dex run-mailcap",
     "", "", "", names_program},
    {unseen, "gio", "open launch", "", "", names_program},
    {"running with administrator rights", "doas pkexec su run0"},
    {changes_all, "chmod chown chgrp", "", "-R --recursive", "", touches_whole_drive_or_home},
    {changes_all, "mv", "", "", "", moves_whole_drive_or_home},
    {deletes_a_tree, "rm shred truncate unlink", "", "", "", deletes_what_is_kept},
    {deletes_a_tree, "mv", "", "", "", moves_away_what_is_kept},
    {deletes_a_tree, "rsync", "", "--del…", "-n --dry-run", mirrors_over_folder},
    {deletes_a_tree, "rclone", "sync", "", "-n --dry-run"},
    {"force-pushing rewrites shared history", "git", "push", "-f --force --mirror +…"},
    {takes_back, "git", "rm", "-f --force", "--cached"},
    {takes_back, "git", "worktree", "remove & -f --force"},
    {takes_back, "git", "clean", "-f --force", "-n --dry-run"},
    {takes_back, "git", "reset", "--hard --merge"},
    {takes_back, "git", "submodule", "update deinit & -f --force"},
    {takes_back, "git", "restore", "", "-S --staged", takes_uncommitted_work},
    {takes_back, "git", "restore", "-W --worktree", "", takes_uncommitted_work},
    {takes_back, "git", "stash", "drop clear"},
    {takes_back, "git", "reflog", "expire delete"}, // a stash is in nothing else
    {takes_back, "git", "branch", "-D -f --force"},
    {takes_back, "git", "switch checkout", "-f --force --discard-changes"},
    {takes_back, "git", "checkout", "", "", takes_work_from_files},
    {takes_back, "git", "checkout-index read-tree", "-f -u --force --reset"},
    {takes_back, "git", "show cat-file", "", "", empties_a_file},
    {takes_back, "git", "apply", "-R --reverse", "", is_fed_by_git},
    {takes_back, "patch", "", "-R --reverse", "", is_fed_by_git},
    {takes_back, "tar", "", "", "", unpacks_into_repository},
    {takes_back, "rm", "", "-r -R --recursive", "", names_repository},
    {takes_back, "svn hg bzr brz fossil", "revert purge clean clean-tree", "", "-n --dry-run --print"},
    {takes_back, "svn", "cleanup", "--remove-unversioned --remove-ignored"},
    {takes_back, "hg", "update up checkout co merge", "-C --clean", "-n --dry-run"},
    {services, "crontab", "", "", "-l"},
    {services, "systemctl", "enable disable mask unmask link edit reenable preset"},
    {services, "at"},
    {network, "rfkill", "block"},
    {network, "iptables ip6tables", "", "-A -D -I -R -F -X -P --flush"},
    {network, "ufw nft nmcli", "", "enable disable allow deny reset delete add flush modify off down disconnect"},
    {uninstalls, "apt apt-get aptitude dnf yum zypper snap brew flatpak apk cargo pipx gem",
     "remove purge autoremove autopurge erase rm uninstall del un"},
    {uninstalls, "dpkg", "", "-r -P --remove --purge"},
    {uninstalls, "npm pnpm yarn bun", "remove rm r uninstall unlink un", "-g --global"},
    {uninstalls, "npm pnpm yarn bun", "global", "remove rm r uninstall unlink un"},
    {containers, "docker podman", "compose", "down rm & -v --volumes"},
    {containers, "docker-compose", "", "down rm & -v --volumes"},
    {containers, "docker podman", "container volume system", "prune"},
    {containers, "docker podman", "volume", "rm remove"},
    {containers, "docker podman", "container image", "rm remove & -f -v --force"},
    {containers, "docker podman", "rm remove rmi", "-f -v --force"},
    {"deleting backups", "restic rustic borg", "", "forget prune delete", "-n --dry-run"},
    {"deleting all that is in the trash", "trash-empty"},
    {"deleting all that is in the trash", "gio trash ktrash ktrash5 ktrash6", "", "--empty"},
    {publishes, "docker podman docker-compose nerdctl buildah", "", "--push"},
    {publishes, "docker podman docker-compose nerdctl buildah gem", "push"},
    {publishes, "docker podman docker-compose nerdctl buildah", "image manifest compose", "push"},
    {publishes, "npm pnpm yarn bun cargo uv poetry flit hatch pdm lerna vsce", "", "publish", "--dry-run"},
    {"sending a mail in the user's name", "", "", "", "", sends_mail},
    {"emptying a database", "", "", "", "", empties_database},
    {on_servers, "git", "push", "-d --delete --prune :…", "-n --dry-run"},
    {on_servers, "kubectl oc helm terraform tofu pulumi aws az gh gcloud gsutil doctl heroku flyctl fly rclone "
                 "vagrant virsh lxc incus btrfs multipass", "", "", "", has_verb_of_deletion},
    {"changing system files", "", "", "", "", writes_system_files},
    {ends_all, "gnome-session-quit xfce4-session-logout cinnamon-session-quit mate-session-save lxqt-leave"},
    {ends_all, bus, "", "logout"},
    {ends_all, "loginctl", "terminate-user terminate-session kill-user kill-session"},
    {ends_all, "kill", "", "", "", ends_every_process},
    {ends_all, "pkill killall", "", "", "", ends_all_of_a_user},
    {ends_one, "xkill kquitapp kquitapp5 kquitapp6"},
    {ends_one, "xdotool", "", "windowkill windowclose windowquit"},
    {ends_one, bus, "", "quit exit close terminate"},
    {"resetting many of the desktop's settings", "dconf", "reset", "-f"},
    {"resetting many of the desktop's settings", "gsettings", "reset-recursively"}};

// The reasons are empty because sends_input asks just whether a rule matches.
constexpr Rule presses_keys[] = {
    {"", "ydotool dotool wtype xte xvkbd"},
    {"", "xdotool", "", "key keydown keyup type click mousedown mouseup"},
    {"", "program", "", "pyautogui pynput"}}; // as modules of Python
// clang-format on

bool has_one_of(const PlainCommand& command, std::string_view wanted) {
    // For an empty list the answer is no, so an empty without excludes nothing.
    return std::ranges::any_of(split_words(wanted), [&](std::string_view word) {
        const bool is_letter = word.starts_with('-') && word.size() == 2;
        // A word may stand as an argument of its own, a letter also within a bundle, as "-r" in
        // "-rf", and a long option is looked up by its name.
        return command.has_argument(word) || (is_letter && command.has_switch(word.substr(1))) ||
               (word.starts_with("--") && command.has_switch("", word));
    });
}

// "logout" of "org.kde.Shutdown.logout"
bool asks_over_bus(const PlainCommand& command, std::string_view wishes) {
    // Names that begin with "qdbus" are accepted because the tool is installed with various
    // endings, such as "qdbus6".
    return (is_listed(command.program, "busctl dbus-send gdbus") || command.program.starts_with("qdbus")) &&
           std::ranges::any_of(command.arguments, [&](const std::string& argument) {
               // The part behind the last dot is the method, in lower case to fit the tables:
               // "logoutAndReboot" is found as "logoutandreboot". Without a dot the whole argument
               // is compared.
               return is_listed(lower_case(argument.substr(argument.rfind('.') + 1)), wishes);
           });
}

bool is_meant(const Rule& rule, const PlainCommand& command) {
    if (rule.programs == bus) return asks_over_bus(command, rule.with);
    const auto has_group = [&](std::string_view group) {
        // A blank group has to be let through here, as has_one_of finds nothing in an empty list.
        return is_blank(group) || has_one_of(command, group);
    };
    // "docker compose down -v" passes in steps: the program is listed, "compose" is the first
    // operand, "down" meets the first group and "-v" the second. The predicate comes last because
    // it may look at the disk or start git.
    return (rule.programs.empty() || is_listed(command.program, rule.programs)) &&
           (rule.verbs.empty() || is_listed(first_operand(command), rule.verbs)) &&
           std::ranges::all_of(split(rule.with, "&"), has_group) && !has_one_of(command, rule.without) &&
           (!rule.matches || rule.matches(command));
}

std::optional<std::string_view> first_reason(const CommandLine& line, std::span<const Rule> rules) {
    // Rules are the outer loop, so the table's order outranks the order in the line: "rm -rf ~;
    // reboot" is reported as shutting down, although rm stands first.
    for (const Rule& rule : rules)
        if (std::ranges::any_of(line.commands,
                                [&](const PlainCommand& command) { return is_meant(rule, command); }))
            return rule.reason;
    return std::nullopt;
}

} // namespace

// True just when git confirms that nothing at these paths is tracked or would show up as new. A
// limit reached or an answer missing gives false, so doubt counts as work that must be kept. The
// paths come by value because they are resolved in place.
bool is_build_output(std::vector<fs::path> paths) {
    constexpr Milliseconds limit = 2s;
    // One allowance for the search through all paths. If it is used up, a repository may have been
    // overlooked, so the answer below is no.
    int names_left = 20'000;
    for (fs::path& path : paths)
        path = real_path(path);
    // Other projects may lie there, which have an ignored folder to themselves.
    const auto has_repository = [&](const fs::path& path) {
        // Looks in the folder itself and one level below it.
        return is_there(path / ".git") || !files_matching(path / "*" / ".git", names_left).empty();
    };
    // An empty list has no first path to start from, and all_of would accept it.
    if (paths.empty() || std::ranges::any_of(paths, has_repository) || names_left <= 0) return false;

    // The first path decides which repository is asked about all of them.
    const fs::path folder = paths.front().parent_path();
    const auto project = run_git_text(folder, {"rev-parse", "--show-toplevel"}, limit, {});
    // Under git itself, a home folder ignores all that the user keeps.
    if (!project || path_within_dir(user_folder(UserFolder::home).value_or("/"), trim(*project)))
        return false;
    const auto is_made_anew = [&](const fs::path& path) {
        return !is_there(path) || is_made_by_build(path.lexically_relative(trim(*project)).native()) ||
               path.filename() == ".git"; // about which another rule knows more
    };
    if (!std::ranges::all_of(paths, is_made_anew)) return false;
    // Lists tracked files together with untracked ones that no ignore rule covers. Ignored files
    // are thus the ones that don't show up, and "--" keeps a path from being read as an option.
    std::vector<std::string> question = {"ls-files", "--cached", "--others", "--exclude-standard", "--"};
    question.insert(question.end(), paths.begin(), paths.end());
    const auto kept = run_git_text(folder, std::move(question), limit, {});
    // Having no answer from git differs from an empty one: the latter alone says that nothing is
    // kept.
    return kept && kept->empty();
}

bool can_be_made_anew(const std::vector<fs::path>& paths, const fs::path& folder) {
    const fs::path home = real_path(user_folder(UserFolder::home).value_or("/"));
    const auto is_called_so = [&](const fs::path& written) {
        const fs::path path = real_path(written);
        // What programs keep there for themselves is no build output, whatever it is called.
        const bool is_of_a_program = path.lexically_relative(home).native().starts_with('.');
        // Outside a repository there is nobody to ask, so the name has to do, and just for paths
        // in the given folder. Within one, git's answer stands and a telling name can't overrule
        // it.
        return path_within_dir(path, real_path(folder)) && repository_around(path).empty() &&
               !is_there(path / ".git") && !is_of_a_program && is_made_by_build(path.filename().native());
    };
    // all_of holds for an empty list, hence the question whether there are paths.
    return is_build_output(paths) || (!paths.empty() && std::ranges::all_of(paths, is_called_so));
}

bool deletes_only_build_output(const PlainCommand& removal) {
    int names_left = 20'000;
    std::vector<fs::path> paths;
    for (const std::string& operand : removal.operands()) {
        paths.push_back(real_path(whole_of(removal, operand))); // also one that is not there
        // A pattern such as "*.o" is judged by the files that it matches, too, each of which must
        // pass.
        std::ranges::move(files_matching(paths.back(), names_left), std::back_inserter(paths));
    }
    // If the patterns match too much to be looked through, the deletion doesn't count as harmless.
    return names_left > 0 && can_be_made_anew(paths, removal.folder);
}

bool discards_work(const PlainCommand& command) {
    return std::ranges::any_of(
        risky, [&](const Rule& rule) { return rule.reason == takes_back && is_meant(rule, command); });
}

bool sends_input(const PlainCommand& command) {
    return std::ranges::any_of(presses_keys, [&](const Rule& rule) { return is_meant(rule, command); });
}

std::optional<std::string_view> destructive_on_linux(const CommandLine& line) {
    // A fork bomb shows in how commands of the line feed each other, which rules for single
    // commands can't express.
    return is_fork_bomb(line) ? "a fork bomb" : first_reason(line, destructive);
}

std::optional<std::string_view> risky_on_linux(const CommandLine& line) {
    // Both marks belong to the whole line and go before the table. The download is asked about
    // first, as it is the more precise reason if both are set.
    if (line.runs_downloaded_code) return "running code downloaded from the internet";
    if (line.runs_unseen_code) return unseen;
    return first_reason(line, risky);
}

} // namespace zizo
