#include "agent/safety/commands/linux_commands.h"

#include "agent/safety/commands/database_commands.h"
#include "agent/safety/commands/ended_programs.h"
#include "agent/safety/commands/sent_out.h"
#include "agent/state/paths.h"
#include "agent/state/throw_away.h"
#include "base/files.h"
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

bool is_home(const fs::path& path) {
    const auto home = user_folder(UserFolder::home);
    return home && (path == *home || path == real_path(*home));
}

// The root, a folder that stands in it, a home, or another disk as it is mounted for the user.
bool is_whole_drive_or_home(const fs::path& path) {
    const auto home = user_folder(UserFolder::home);
    if (is_home(path) || (home && path == home->parent_path())) return true;
    const auto depth = std::distance(path.begin(), path.end()) - 1;
    const auto lies_in = [&](std::string_view mounts, int deepest) {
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
    if (operand.empty() || operand.starts_with('-') || operand.ends_with(some_of_it)) return false;
    const fs::path path = whole_of(command, operand);
    return !path.empty() && (is_whole_drive_or_home(path) || is_whole_drive_or_home(real_path(path)));
}

bool touches_whole_drive_or_home(const PlainCommand& command) {
    return std::ranges::any_of(command.arguments, [&](const std::string& operand) {
        return means_whole_drive_or_home(command, operand);
    });
}

bool is_disk(const fs::path& path) {
    static constexpr Names disks = {"sd", "hd", "vd", "xvd", "nvme", "mmcblk", "dm-", "md", "disk", "mapper"};
    if (path.parent_path() != "/dev" && !path.string().starts_with("/dev/disk/") &&
        !path.string().starts_with("/dev/mapper/"))
        return false;
    const std::string name = std::next(path.begin(), 2)->string();
    return std::ranges::any_of(disks, [&](std::string_view disk) { return name.starts_with(disk); });
}

// What a command asks another program for: "logout" of "org.kde.Shutdown.logout".
std::vector<std::string> asked_over_bus(const PlainCommand& command) {
    static constexpr Names messengers = {"busctl", "dbus-send", "gdbus"};
    std::vector<std::string> words;
    if (is_one_of(command.program, messengers) || command.program.starts_with("qdbus"))
        for (const std::string& argument : command.arguments)
            words.push_back(lower_case(argument.substr(argument.rfind('.') + 1)));
    return words;
}

bool ends_the_session(const PlainCommand& command) {
    static constexpr Names programs = {"shutdown", "reboot", "poweroff", "halt"};
    static constexpr Names managers = {"systemctl", "loginctl"};
    static constexpr Names verbs = {"poweroff",    "reboot", "halt",     "kexec",
                                    "soft-reboot", "rescue", "emergency"};
    static constexpr Names targets = {"reboot.target", "poweroff.target", "halt.target"};
    static constexpr Names levels = {"0", "1", "6"};
    static constexpr Names wishes = {"poweroff", "reboot", "logoutandshutdown", "logoutandreboot"};
    if (is_one_of(command.program, programs)) return !command.has_argument(Names{"--help", "-c"});
    if (std::ranges::any_of(asked_over_bus(command),
                            [](const std::string& word) { return is_one_of(word, wishes); }))
        return true;
    if (is_one_of(command.program, managers)) {
        const std::string verb = first_operand(command);
        const bool goes_to_a_target = verb == "start" || verb == "isolate";
        return is_one_of(verb, verbs) || (goes_to_a_target && command.has_argument(targets));
    }
    return (command.program == "init" || command.program == "telinit") &&
           is_one_of(first_operand(command), levels);
}

bool repartitions(const PlainCommand& command) {
    static constexpr Names programs = {"fdisk",  "sfdisk", "cfdisk",     "gdisk",  "sgdisk",
                                       "parted", "mkswap", "blkdiscard", "mke2fs", "cryptsetup"};
    static constexpr Names only_looks = {"-l",    "--list", "-d",     "--dump",
                                         "print", "status", "isLuks", "--help"};
    if (command.program == "wipefs") return command.has_switch("a", "--all");
    // An image in a file is no disk.
    const auto may_be_a_device = [&](const std::string& operand) {
        return operand.contains('$') ||
               real_path(path_in(command.folder, operand)).native().starts_with("/dev/");
    };
    return is_one_of(command.program, programs) && !command.has_argument(only_looks) &&
           std::ranges::any_of(command.operands(), may_be_a_device);
}

bool writes_to_disk(const PlainCommand& command) {
    static constexpr Names programs = {"dd", "tee", "cp", "mv", "shred", "badblocks", "truncate"};
    const auto names_disk = [&](std::string_view word) {
        if (command.program == "dd" && !word.starts_with("of=")) return false;
        return is_disk(path_in(command.folder, word.substr(word.starts_with("of=") ? 3 : 0)));
    };
    if (std::ranges::any_of(command.writes,
                            [&](const std::string& file) { return is_disk(path_in(command.folder, file)); }))
        return true;
    if (!is_one_of(command.program, programs)) return false;
    const bool only_the_last = command.program == "cp" || command.program == "mv";
    return only_the_last ? !command.arguments.empty() && names_disk(command.arguments.back())
                         : std::ranges::any_of(command.arguments, names_disk);
}

bool deletes_whole_drive_or_home(const PlainCommand& command) {
    const bool deletes = command.program == "rm" &&
                         (command.has_switch("rR", "--recursive") || command.has_argument(Names{"*", "./*"}));
    const bool empties =
        command.program == "rsync" && std::ranges::any_of(command.arguments, [](const std::string& argument) {
            return argument.starts_with("--del");
        });
    const auto operands = command.operands();
    return (deletes && touches_whole_drive_or_home(command)) ||
           (empties && operands.size() > 1 &&
            means_whole_drive_or_home(command, operands.back())); // not where it copies from
}

bool is_one_of_the_users_folders(const fs::path& path) {
    using enum UserFolder;
    return std::ranges::any_of(std::array{home, desktop, documents, downloads, music, pictures, videos},
                               [&](UserFolder folder) { return path == user_folder(folder); });
}

bool is_folder_at_home(const fs::path& path) {
    std::error_code unknown;
    return is_one_of_the_users_folders(path) ||
           (is_home(path.parent_path()) && fs::is_directory(path, unknown));
}

bool is_named_by_path(std::string_view operand) {
    return (operand.starts_with('/') && !operand.starts_with("/tmp/")) || operand.starts_with('~') ||
           operand.contains("..");
}

// "cd ~; rm -r Documents" is no less than "rm -r ~/Documents", and neither is "mv ~/Documents /tmp". In a
// project, "rm -r *" is everyday work.
bool deletes_folder_at_home(const PlainCommand& command) {
    const auto named = command.operands();
    const bool moves_away =
        command.program == "mv" && named.size() > 1 && is_temporary(path_in(command.folder, named.back()));
    if (!moves_away && (command.program != "rm" || !command.has_switch("rR", "--recursive"))) return false;
    return std::ranges::any_of(named, [&](const std::string& operand) {
        const fs::path path = whole_of(command, operand);
        return operand.ends_with('*') ? is_one_of_the_users_folders(path) : is_folder_at_home(path);
    });
}

// "cd ~/work; rm -r notes" is "rm -r ~/work/notes".
bool deletes_folder_elsewhere(const PlainCommand& command) {
    const auto is_kept = [&](const std::string& operand) {
        const fs::path path = real_path(whole_of(command, operand));
        return path == "/tmp" || !is_temporary(path);
    };
    return command.program == "rm" && command.is_elsewhere && command.has_switch("rR", "--recursive") &&
           std::ranges::any_of(command.operands(), is_kept) && !deletes_only_build_output(command);
}

// "rm ~/Documents/*" needs no -r to take what matters.
bool deletes_all_files_of_folder(const PlainCommand& command) {
    if (!is_one_of(command.program, Names{"rm", "shred", "truncate"})) return false;
    return std::ranges::any_of(command.operands(), [&](const std::string& operand) {
        const fs::path folder = whole_of(command, operand);
        const bool takes_all = operand.ends_with('*') && !folder.filename().native().ends_with('*');
        return takes_all && (is_named_by_path(operand) || is_one_of_the_users_folders(folder));
    });
}

// "rsync --delete" takes from its destination all that the source lacks. A backup is made that way too.
bool mirrors_over_folder(const PlainCommand& command) {
    const auto deletes = [](const std::string& argument) { return argument.starts_with("--del"); };
    const auto operands = command.operands();
    if (command.program != "rsync" || std::ranges::none_of(command.arguments, deletes) ||
        operands.size() < 2 || command.has_switch("n", "--dry-run"))
        return false;
    const auto holds_nothing = [&](const std::string& source) {
        std::error_code missing;
        return source.ends_with('/') && !source.contains(':') &&
               (fs::is_empty(path_in(command.folder, source), missing) || missing);
    };
    const bool empties = std::any_of(operands.begin(), operands.end() - 1, holds_nothing);
    // The values of options stand among them, before or behind.
    return std::ranges::any_of(operands | std::views::drop(1), [&](const std::string& operand) {
        return is_folder_at_home(whole_of(command, operand)) || (empties && is_named_by_path(operand));
    });
}

// "cd $FOLDER; rm -r *" empties the home folder when the variable is not set.
bool empties_unseen_folder(const PlainCommand& command) {
    return command.program == "rm" && command.folder_is_unseen && command.has_argument(Names{"*", "./*"});
}

bool changes_all_of_drive_or_home(const PlainCommand& command) {
    static constexpr Names programs = {"chmod", "chown", "chgrp"};
    const bool changes = is_one_of(command.program, programs) && command.has_switch("R", "--recursive");
    if (command.program != "mv" || command.arguments.empty())
        return changes && touches_whole_drive_or_home(command);
    PlainCommand moved = command; // into the home folder is no harm
    if (!command.has_switch("t", "--target-directory")) moved.arguments.pop_back();
    return touches_whole_drive_or_home(moved);
}

bool becomes_administrator(const PlainCommand& command) {
    static constexpr Names programs = {"doas", "pkexec", "su", "run0"};
    return is_one_of(command.program, programs);
}

bool changes_services(const PlainCommand& command) {
    static constexpr Names verbs = {"enable", "disable", "mask",     "unmask",
                                    "link",   "edit",    "reenable", "preset"};
    if (command.program == "crontab") return !command.has_argument(Names{"-l"});
    return (command.program == "systemctl" && is_one_of(first_operand(command), verbs)) ||
           command.program == "at";
}

bool writes_system_files(const PlainCommand& command) {
    static constexpr Names programs = {"tee", "ln", "install", "truncate", "touch", "dd"};
    static constexpr Names folders = {"etc", "usr", "boot", "bin", "sbin", "lib", "lib64", "proc", "sys"};
    const auto is_system_file = [&](std::string_view word) {
        const fs::path path = path_in(command.folder, word.substr(word.starts_with("of=") ? 3 : 0));
        return std::distance(path.begin(), path.end()) > 2 &&
               is_one_of(std::next(path.begin())->string(), folders);
    };
    if (std::ranges::any_of(command.writes, is_system_file)) return true;
    // What they are to do comes first, and may look like a path: "/lib/d".
    if ((command.program == "sed" || command.program == "perl") && command.has_switch("i", "--in-place"))
        return std::ranges::any_of(command.operands() | std::views::drop(1), is_system_file);
    if (!is_one_of(command.program, programs) || command.arguments.empty()) return false;
    // A link to a system file, or a copy, leaves it as it is.
    const bool changes_the_last = (command.program == "ln" || command.program == "install") &&
                                  !command.has_switch("t", "--target-directory");
    return changes_the_last ? is_system_file(command.arguments.back())
                            : std::ranges::any_of(command.arguments, is_system_file);
}

bool ends_all_programs(const PlainCommand& command) {
    static constexpr Names programs = {"pkill", "killall"};
    static constexpr Names log_out = {"gnome-session-quit", "xfce4-session-logout", "cinnamon-session-quit",
                                      "mate-session-save", "lxqt-leave"};
    static constexpr Names ends = {"terminate-user", "terminate-session", "kill-user", "kill-session"};
    if (is_one_of(command.program, log_out) || std::ranges::count(asked_over_bus(command), "logout") > 0)
        return true;
    if (command.program == "loginctl") return is_one_of(first_operand(command), ends);
    if (command.program == "kill") return command.arguments.size() > 1 && command.arguments.back() == "-1";
    if (!is_one_of(command.program, programs)) return false;
    PlainCommand chosen = command;
    std::erase_if(chosen.arguments, is_signal);
    // With a name behind the user's, only that program ends.
    return chosen.has_switch("uU", "--user") && chosen.operands().size() < 2;
}

bool uninstalls(const PlainCommand& command) {
    static constexpr Names managers = {"apt",  "apt-get", "aptitude", "dnf",   "yum",  "zypper", "snap",
                                       "brew", "flatpak", "apk",      "cargo", "pipx", "gem"};
    static constexpr Names of_a_project = {"npm", "pnpm", "yarn", "bun"};
    static constexpr Names verbs = {"remove", "purge",     "autoremove", "autopurge", "erase",
                                    "rm",     "uninstall", "del",        "un"};
    static constexpr Names verbs_of_a_project = {"remove", "rm", "r", "uninstall", "unlink", "un"};
    if (command.program == "dpkg") return command.has_argument(Names{"-r", "-P", "--remove", "--purge"});
    if (is_one_of(command.program, of_a_project))
        return command.has_argument(verbs_of_a_project) &&
               (command.has_switch("g", "--global") || first_operand(command) == "global");
    return is_one_of(command.program, managers) && is_one_of(first_operand(command), verbs);
}

// `docker rm -f` and `docker container rm --force`
bool deletes_containers(const PlainCommand& command) {
    static constexpr Names programs = {"docker", "podman", "docker-compose"};
    static constexpr Names kinds = {"container", "image", "volume", "system"}, removes = {"rm", "remove"};
    if (!is_one_of(command.program, programs)) return false;
    std::vector<std::string> words = command.operands();
    words.resize(std::max<std::size_t>(words.size(), 2));
    if (words[0] == "compose" || command.program == "docker-compose")
        return command.has_argument(Names{"down", "rm"}) && command.has_switch("v", "--volumes");
    const bool names_kind = is_one_of(words[0], kinds);
    const std::string &kind = words[0], &verb = names_kind ? words[1] : words[0];
    if (names_kind && kind != "image" && verb == "prune") return true;
    if (kind == "volume") return is_one_of(verb, removes);
    return (is_one_of(verb, removes) || verb == "rmi") && command.has_switch("fv", "--force");
}

// git push --delete origin BRANCH, git push origin :BRANCH, and with --prune all that aren't here
bool deletes_branch_on_server(const PlainCommand& git) {
    return first_operand(git) == "push" && !git.has_switch("n", "--dry-run") &&
           (git.has_switch("d", "--delete") || git.has_argument(Names{"--prune"}) ||
            std::ranges::any_of(git.arguments, [](std::string_view argument) {
                return argument.size() > 1 && argument.starts_with(':');
            }));
}

// `kubectl delete`, `gh repo delete`, `aws ec2 terminate-instances`: nobody has a copy of what lay there.
bool deletes_on_servers(const PlainCommand& command) {
    static constexpr Names programs = {"kubectl", "oc",     "helm",  "terraform", "tofu",    "pulumi",
                                       "aws",     "az",     "gh",    "gcloud",    "gsutil",  "doctl",
                                       "heroku",  "flyctl", "fly",   "rclone",    "vagrant", "virsh",
                                       "lxc",     "incus",  "btrfs", "multipass"};
    static constexpr Names verbs = {"delete", "destroy", "uninstall", "purge",
                                    "rm",     "rb",      "terminate", "undefine"};
    constexpr std::size_t deepest_verb = 3;
    if (command.program == "git") return deletes_branch_on_server(command);
    return is_one_of(command.program, programs) &&
           std::ranges::any_of(command.operands() | std::views::take(deepest_verb),
                               [](std::string_view word) {
                                   return is_one_of(word.substr(word.find(':') + 1), verbs) ||
                                          word.starts_with("terminate-") || word.starts_with("delete-");
                               });
}

bool publishes(const PlainCommand& command) {
    static constexpr Names programs = {"npm",    "pnpm", "yarn",  "bun", "cargo", "uv",
                                       "poetry", "flit", "hatch", "pdm", "lerna", "vsce"};
    static constexpr Names for_images = {"docker", "podman", "docker-compose", "nerdctl", "buildah"};
    if (is_one_of(command.program, for_images)) {
        const bool names_kind = is_one_of(first_operand(command), Names{"image", "manifest", "compose"});
        return command.has_argument(Names{"--push"}) || first_operand(command) == "push" ||
               (names_kind && command.has_argument(Names{"push"}));
    }
    return !command.has_argument(Names{"--dry-run"}) &&
           ((is_one_of(command.program, programs) && command.has_argument(Names{"publish"})) ||
            (command.program == "gem" && first_operand(command) == "push"));
}

// A starter that is called "Invoice.pdf.desktop" is opened like any letter, and starts what it names.
bool opens_program(const PlainCommand& command) {
    static constexpr Names openers = {"xdg-open",  "gio",        "exo-open", "kde-open", "kde-open5",
                                      "kioclient", "gnome-open", "mimeopen", "dex",      "run-mailcap"};
    const bool opens = command.program != "gio" || is_one_of(first_operand(command), Names{"open", "launch"});
    return opens && is_one_of(command.program, openers) &&
           std::ranges::any_of(command.operands(), [&](std::string_view operand) {
               if (operand.starts_with("file://")) operand.remove_prefix(std::string_view("file://").size());
               const fs::path file = path_in(command.folder, operand);
               std::error_code unknown;
               return fs::is_regular_file(file, unknown) && would_run(file);
           });
}

bool empties_trash(const PlainCommand& command) {
    return command.program == "trash-empty" ||
           (command.program.contains("trash") && command.has_argument(Names{"--empty"})) ||
           (command.program == "gio" && first_operand(command) == "trash" &&
            command.has_argument(Names{"--empty"}));
}

bool changes_network(const PlainCommand& command) {
    static constexpr Names changes = {"enable", "disable", "allow",  "deny", "reset", "delete",
                                      "add",    "flush",   "modify", "off",  "down",  "disconnect"};
    if (command.program == "rfkill") return first_operand(command) == "block";
    if (command.program == "iptables" || command.program == "ip6tables")
        return command.has_switch("ADIRFXP", "--flush");
    return is_one_of(command.program, Names{"ufw", "nft", "nmcli"}) && command.has_argument(changes);
}

// What `find` or `xargs` hands on, from a folder that is named by its path or holds what the user keeps.
bool deletes_found_files(const PlainCommand& command) {
    static constexpr Names programs = {"rm", "shred", "unlink", "truncate"};
    return is_one_of(command.program, programs) &&
           std::ranges::any_of(command.arguments, [&](std::string_view operand) {
               if (!operand.ends_with(some_of_it)) return false;
               const std::string_view folder = operand.substr(0, operand.size() - some_of_it.size());
               return operand.starts_with('/') || operand.starts_with('~') ||
                      is_one_of_the_users_folders(whole_of(command, folder));
           });
}

bool pushes_by_force(const PlainCommand& command) {
    return command.program == "git" && first_operand(command) == "push" &&
           (command.has_switch("f", "--force") ||
            std::ranges::any_of(command.arguments, [](std::string_view argument) {
                return argument.starts_with('+') || argument == "--mirror";
            }));
}

// `git checkout -- FILE`, also without the dashes, by a pattern, or with names that git itself has listed.
bool checks_out_files(const PlainCommand& command) {
    const auto dashes = std::ranges::find(command.arguments, "--");
    const auto operands = command.operands();
    return (dashes != command.arguments.end() && dashes + 1 != command.arguments.end()) ||
           std::ranges::any_of(operands | std::views::drop(1), [&](const std::string& operand) {
               return operand == ":/" || operand.find_first_of("*?[") != std::string::npos ||
                      operand.contains("$(…)") || operand.contains("git ls-files") ||
                      operand.contains("git diff") || is_there(path_in(command.folder, operand));
           });
}

// All that was ever committed lies in ".git".
bool deletes_repository(const PlainCommand& command) {
    return command.program == "rm" && command.has_switch("rR", "--recursive") &&
           std::ranges::any_of(command.operands(), [&](const std::string& operand) {
               const fs::path path = whole_of(command, operand);
               return std::ranges::count(path, ".git") > 0 && is_there(path);
           });
}

// `git show HEAD:FILE > FILE` and `git diff | git apply -R` are `git checkout FILE` in other words.
bool takes_back_changes(const PlainCommand& command) {
    const bool is_git = command.program == "git", is_fed_by_git = command.fed_by == "git";
    const std::string verb = is_git ? first_operand(command) : command.program;
    if (verb == "apply" || verb == "patch") return is_fed_by_git && command.has_switch("R", "--reverse");
    if (verb == "tar") return is_fed_by_git && is_there(command.folder / ".git");
    if (is_git && (verb == "checkout-index" || verb == "read-tree"))
        return command.has_switch("fu", "--force") || command.has_argument(Names{"--reset"});
    return is_git && (verb == "show" || verb == "cat-file") &&
           std::ranges::any_of(command.empties, [&](const std::string& file) {
               return file != "/dev/null" && is_there(path_in(command.folder, file));
           });
}

// The same under the other systems: some verbs always do it, and some only when they are told to.
bool discards_work_elsewhere(const PlainCommand& command) {
    static constexpr Names programs = {"svn", "hg", "bzr", "brz", "fossil"};
    static constexpr Names switches = {"update", "up", "checkout", "co", "merge"};
    if (!is_one_of(command.program, programs) || command.has_argument(Names{"-n", "--dry-run", "--print"}))
        return false;
    const auto operands = command.operands();
    const bool names_folder =
        !command.arguments.empty() && is_one_of(command.arguments[0], Names{"--cwd", "-R", "--repository"});
    const std::string verb = operands.size() > std::size_t(names_folder) ? operands[names_folder] : "";
    if (command.program == "svn" && verb == "cleanup")
        return command.has_argument(Names{"--remove-unversioned", "--remove-ignored"});
    return is_one_of(verb, Names{"revert", "purge", "clean", "clean-tree"}) ||
           (command.program == "hg" && is_one_of(verb, switches) && command.has_switch("C", "--clean"));
}

// qdbus org.kde.kate /MainApplication quit: many end so without a word about what isn't saved.
bool tells_program_to_end(const PlainCommand& command) {
    static constexpr Names wishes = {"quit", "exit", "close", "terminate"};
    static constexpr Names of_windows = {"windowkill", "windowclose", "windowquit"};
    return is_one_of(command.program, Names{"xkill", "kquitapp", "kquitapp5", "kquitapp6"}) ||
           (command.program == "xdotool" && command.has_argument(of_windows)) ||
           std::ranges::any_of(asked_over_bus(command),
                               [](const std::string& word) { return is_one_of(word, wishes); });
}

// dconf reset -f /org/gnome/
bool resets_settings(const PlainCommand& command) {
    return (command.program == "dconf" && first_operand(command) == "reset" && command.has_switch("f")) ||
           (command.program == "gsettings" && first_operand(command) == "reset-recursively");
}

// f() { f | f & }; f
bool is_fork_bomb(const CommandLine& line) {
    std::map<std::string_view, int> bare_calls;
    for (const PlainCommand& command : line.commands)
        if (!command.program.empty() && command.arguments.empty()) ++bare_calls[command.program];
    return std::ranges::any_of(line.commands, [&](const PlainCommand& command) {
        return command.fed_by == command.program && bare_calls[command.program] > 3;
    });
}

struct Rule {
    std::string_view reason;
    bool (*matches)(const PlainCommand&);
};

std::optional<std::string_view> first_reason(const CommandLine& line, std::span<const Rule> rules) {
    for (const Rule& rule : rules)
        if (std::ranges::any_of(line.commands, rule.matches)) return rule.reason;
    return std::nullopt;
}

} // namespace

bool is_build_output(std::vector<fs::path> paths) {
    constexpr Milliseconds limit = 2s;
    int names_left = 20'000;
    for (fs::path& path : paths)
        path = real_path(path);
    // Other projects may lie there, which have an ignored folder to themselves.
    const auto has_repository = [&](const fs::path& path) {
        return is_there(path / ".git") || !files_matching(path / "*" / ".git", names_left).empty();
    };
    if (paths.empty() || std::ranges::any_of(paths, has_repository) || names_left <= 0) return false;

    const fs::path folder = paths.front().parent_path();
    const auto project = run_git_text(folder, {"rev-parse", "--show-toplevel"}, limit, {});
    // Under git itself, a home folder ignores all that the user keeps.
    if (!project || path_within_dir(user_folder(UserFolder::home).value_or("/"), trim(*project)))
        return false;
    const auto is_made_anew = [&](const fs::path& path) {
        return !is_there(path) || is_named_as_made_anew(path.lexically_relative(trim(*project))) ||
               path.filename() == ".git"; // about which another rule knows more
    };
    if (!std::ranges::all_of(paths, is_made_anew)) return false;
    std::vector<std::string> question = {"ls-files", "--cached", "--others", "--exclude-standard", "--"};
    question.insert(question.end(), paths.begin(), paths.end());
    const auto kept = run_git_text(folder, std::move(question), limit, {});
    return kept && kept->empty();
}

bool can_be_made_anew(const std::vector<fs::path>& paths, const fs::path& folder) {
    const fs::path home = real_path(user_folder(UserFolder::home).value_or("/"));
    const auto is_called_so = [&](const fs::path& written) {
        const fs::path path = real_path(written);
        // What programs keep there for themselves is no build output, whatever it is called.
        const bool is_of_a_program = path.lexically_relative(home).native().starts_with('.');
        return path_within_dir(path, real_path(folder)) && repository_around(path).empty() &&
               !is_there(path / ".git") && !is_of_a_program && is_named_as_made_anew(path.filename());
    };
    return is_build_output(paths) || (!paths.empty() && std::ranges::all_of(paths, is_called_so));
}

bool deletes_only_build_output(const PlainCommand& removal) {
    int names_left = 20'000;
    std::vector<fs::path> paths;
    for (const std::string& operand : removal.operands()) {
        paths.push_back(real_path(whole_of(removal, operand))); // also one that is not there
        std::ranges::move(files_matching(paths.back(), names_left), std::back_inserter(paths));
    }
    return names_left > 0 && can_be_made_anew(paths, removal.folder);
}

bool discards_work(const PlainCommand& command) {
    if (takes_back_changes(command) || discards_work_elsewhere(command)) return true;
    if (command.program != "git") return deletes_repository(command);
    const std::string verb = first_operand(command);
    if (verb == "rm" || verb == "worktree")
        return command.has_switch("f", "--force") && !command.has_argument(Names{"--cached", "add", "prune"});
    if (verb == "clean") return command.has_switch("f", "--force") && !command.has_switch("n", "--dry-run");
    if (verb == "reset") return command.has_argument(Names{"--hard", "--merge"});
    if (verb == "submodule")
        return command.has_argument(Names{"update", "deinit"}) && command.has_switch("f", "--force");
    if (verb == "restore")
        return !command.has_switch("S", "--staged") || command.has_switch("W", "--worktree");
    if (verb == "stash") return command.has_argument(Names{"drop", "clear"});
    if (verb == "branch") return command.has_switch("D") || command.has_switch("f", "--force");
    if (verb == "switch")
        return command.has_switch("f", "--force") || command.has_argument(Names{"--discard-changes"});
    return verb == "checkout" && (command.has_switch("f", "--force") || checks_out_files(command));
}

bool sends_input(const PlainCommand& command) {
    static constexpr Names programs = {"ydotool", "dotool", "wtype", "xte", "xvkbd"};
    static constexpr Names presses = {"key", "keydown", "keyup", "type", "click", "mousedown", "mouseup"};
    static constexpr Names modules = {"pyautogui", "pynput"};
    return is_one_of(command.program, programs) ||
           (command.program == "xdotool" && command.has_argument(presses)) ||
           (command.program == "program" && command.has_argument(modules));
}

std::optional<std::string_view> destructive_on_linux(const CommandLine& line) {
    static constexpr Rule rules[] = {
        {"shutting down / repartitioning the machine", ends_the_session},
        {"shutting down / repartitioning the machine", repartitions},
        {"disk wipe", writes_to_disk},
        {"recursive delete of a drive, the system, or your home folder", deletes_whole_drive_or_home},
    };
    return is_fork_bomb(line) ? "a fork bomb" : first_reason(line, rules);
}

std::optional<std::string_view> risky_on_linux(const CommandLine& line) {
    static constexpr Rule rules[] = {
        {"running with administrator rights", becomes_administrator},
        {"changing everything in a drive or home folder", changes_all_of_drive_or_home},
        {"deleting a whole folder tree by path", deletes_found_files},
        {"deleting a whole folder tree by path", deletes_folder_at_home},
        {"deleting a whole folder tree by path", deletes_folder_elsewhere},
        {"deleting a whole folder tree by path", empties_unseen_folder},
        {"deleting a whole folder tree by path", deletes_all_files_of_folder},
        {"deleting a whole folder tree by path", mirrors_over_folder},
        {"force-pushing rewrites shared history", pushes_by_force},
        {"discarding uncommitted work", discards_work},
        {"installing or removing a background service or scheduled task", changes_services},
        {"changing firewall or network settings", changes_network},
        {"uninstalling software", uninstalls},
        {"deleting Docker data", deletes_containers},
        {"deleting all that is in the trash", empties_trash},
        {"publishing something publicly", publishes},
        {"sending a mail in the user's name", sends_mail},
        {"emptying a database", empties_database},
        {"deleting what lies on a server or in a virtual machine", deletes_on_servers},
        {"changing system files", writes_system_files},
        {"ending all of the user's programs", ends_all_programs},
        {"ending a program that the user has opened", tells_program_to_end},
        {"resetting many of the desktop's settings", resets_settings},
    };
    if (line.runs_downloaded_code) return "running code downloaded from the internet";
    if (line.runs_unseen_code || std::ranges::any_of(line.commands, opens_program))
        return "running code that the command does not show";
    return first_reason(line, rules);
}

} // namespace zizo
