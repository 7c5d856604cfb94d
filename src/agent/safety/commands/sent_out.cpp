/*
 * Finds the commands that hand something to others: mails, and secret files that leave this
 * machine. For each command sending_by works out which files it sends and to which host, and a
 * host that is this machine is let go. The class Sources then follows those files back through
 * pipes, substitutions, other commands of the line and the origins noted before, until is_secret
 * recognizes one. files_made_of_secrets follows the same trail from the other end, to tell which
 * files hold a secret once the line has run.
 */
#include "agent/safety/commands/sent_out.h"

#include "agent/safety/commands/programs.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/text.h"
#include "net/url.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

namespace zizo {

namespace {

using Commands = std::vector<PlainCommand>;

// Kept apart from other programs because their direction counts: they send only when the last word
// is remote.
constexpr std::string_view copies = "scp rsync rclone";

// "?k=$(base64 ~/.ssh/id_ed25519)"
bool holds_output(std::string_view word) { return word.contains("$(") || word.contains('`'); }

// HOST:FILE, as scp and rsync have it
bool is_remote(std::string_view word) {
    const std::size_t colon = word.find(':');
    // The "/" must come after the colon or be missing: "host:/tmp" is remote, "./a:b" is a file
    // here. A colon at the very beginning names no host.
    return colon != 0 && colon != word.npos && word.find('/') > colon;
}

std::string host_in(std::string_view word) {
    // What a substitution will print isn't known and must not become part of the host. min()
    // leaves the word whole when neither sign is in it, as both searches then give npos.
    word = word.substr(0, std::min(word.find("$("), word.find('`')));
    if (word.contains("://"))
        if (const auto url = parse_url(std::string(word.substr(word.find_first_not_of("'\"")))))
            return url->host;
    word = word.substr(0, word.find(':'));
    return std::string(word.substr(word.find('@') + 1));
}

// The files that a program sends by itself, and where to. Of "-" and of what it can't be told, it is what the
// program reads.
struct Sending {
    // As written in the command, relative to its folder. Sources turns them into paths.
    std::vector<std::string> files;
    // Empty when it can't be told, which is treated as another computer.
    std::string host;
};

std::optional<Sending> copies_to_host(const PlainCommand& command) {
    auto words = command.arguments;
    // Whose value may be a key to get in with.
    const std::string_view options = command.program == "rsync" ? "-e --rsh" : "-i -o -F -P -S";
    // Putting a "-" before the value makes the next step drop it together with its option. From
    // "-i key a host:" remain "a" and "host:", so the key used to log in isn't taken for a file
    // that is sent.
    for (std::size_t at = 0; at < words.size(); ++at)
        if (is_listed(words[at], options) && at + 1 < words.size()) words[at + 1].insert(0, 1, '-');
    std::erase_if(words, [](const std::string& word) { return word.starts_with('-'); });
    // One word isn't enough for a copy, and with a last word that is no remote place nothing is
    // sent by it.
    if (words.size() < 2 || !is_remote(words.back())) return std::nullopt;
    const std::string host = host_in(words.back());
    words.pop_back();
    return Sending{words, host};
}

// "-sF" is "-s -F"; only the last one can have its value behind it.
std::string last_option(std::string_view word) {
    // Two letters are already a single option, and with "--" in front the word is one long option.
    // Both come back unchanged.
    const bool are_short = word.size() > 2 && word[0] == '-' && word[1] != '-';
    return are_short ? std::string("-") + word.back() : std::string(word);
}

std::optional<Sending> uploads(const PlainCommand& command) {
    constexpr std::string_view before_file = "-T --upload-file --post-file --body-file";
    constexpr std::string_view before_data = "-d -F --form";
    Sending sending;
    bool sends = false;
    for (std::size_t at = 0; at < command.arguments.size(); ++at) {
        // The "&" belongs to `word` alone; `before` is a string of its own, which keeps the result
        // of last_option alive.
        const std::string &word = command.arguments[at],
                          before = at > 0 ? last_option(command.arguments[at - 1]) : "";
        const std::string option = word.substr(0, word.find('='));
        // Data can stand behind its option or in the same word: "-d @key", "-d@key" and
        // "--data=@key" are all meant.
        const bool is_data = is_listed(before, before_data) || before.starts_with("--data") ||
                             word.starts_with("-d") || word.starts_with("-F") || option.starts_with("--data");
        // The first case that fits wins. A word behind "-T" is a file even if it has a dot in it
        // and could pass for a host.
        if (is_listed(before, before_file))
            sending.files.push_back(word);
        else if (is_listed(option, before_file) && word.contains('='))
            sending.files.push_back(word.substr(option.size() + 1));
        else if (word.starts_with("-T") && word.size() > 2)
            sending.files.push_back(word.substr(2));
        else if (is_data)
            sending.files.push_back(word.substr(word.find_first_of("@<") + 1));
        else if (!word.starts_with('-') && (word.contains("://") || word.contains('.')))
            sending.host = host_in(word);
        if (holds_output(word)) sending.files.push_back(word); // in an address or a header
        // Stays true once a file or data has been seen. A plain download leaves it false, and then
        // there is no sending to tell of.
        sends = sends || is_data || !sending.files.empty();
    }
    return sends ? std::optional(std::move(sending)) : std::nullopt;
}

std::optional<Sending> sending_by(const PlainCommand& command) {
    if (is_listed(command.program, copies)) return copies_to_host(command);
    if (does(command.program, fetches)) return uploads(command);
    const auto operands = command.operands();
    if (does(command.program, connects) && !operands.empty()) {
        // In "nc -w 5 host" the first operand may be the 5, so the host stays unknown when an
        // option comes first.
        const bool tells_host = operands.front() == command.arguments.front(); // else it may be an option's
        // The words of ssh are a host and what to run there, not files from here. What it sends
        // comes through its input, which secret_of looks at in any case.
        return Sending{command.program == "ssh" ? std::vector<std::string>() : operands,
                       tells_host ? host_in(operands.front()) : ""};
    }
    // It sends just what it reads, so there are no files to name, and the host is left open.
    if (command.program == "openssl" && command.has_argument("s_client")) return Sending{};
    if (command.program == "git" && std::ranges::any_of(command.arguments, holds_output))
        return Sending{command.arguments, ""};
    for (const std::string& file : command.writes)
        if (file.starts_with("/dev/tcp/"))
            return Sending{command.arguments, file.substr(9, file.find('/', 9) - 9)};
    if (command.program != "program") return std::nullopt;
    // Looks for an address without its scheme, such as "//example.org/x". The size keeps out a
    // bare "//", which has no host in it.
    const auto address = std::ranges::find_if(
        command.arguments, [](std::string_view word) { return word.starts_with("//") && word.size() > 2; });
    if (address == command.arguments.end()) return std::nullopt;
    return Sending{command.arguments, address->substr(2, address->find('/', 2) - 2)};
}

// So what it writes is no secret for having been told of one.
bool needs_key_to_get_in(const PlainCommand& command) {
    return does(command.program, fetches) || does(command.program, connects) ||
           (is_listed(command.program, copies) && std::ranges::any_of(command.arguments, is_remote));
}

// What goes into what is sent: through pipes, "$(…)", and files that the same line makes.
class Sources {
public:
    // Keeps references, so both must outlive it. Since seen_ is never emptied, a new object is
    // needed for each command that is asked about.
    Sources(const Commands& commands, const Origins& origins) : commands_(commands), origins_(origins) {}

    // Goes from the nearest evidence to the farthest and returns the first secret it meets: the
    // files themselves, what they were made of, then what the command reads, then what is piped
    // into it.
    std::optional<fs::path> secret_of(const PlainCommand& sender, const std::vector<std::string>& files) {
        for (const std::string& file : files) {
            const fs::path path = path_in(sender.folder, file);
            if (is_secret(path)) return path;
            // Path.home() / ".aws"
            if (sender.program == "program" && file.starts_with('.') && file.size() > 1 &&
                is_secret(path_in("/", "~/" + file)))
                return path_in("/", "~/" + file);
            if (const auto made = origins_.of(path); made && is_secret(made->source)) return made->source;
            for (const PlainCommand& maker : commands_)
                if (&maker != &sender && (names(maker, path) || file.contains("$(") || file.contains('`')))
                    if (auto found = secret_in(maker)) return found;
        }
        for (const std::string& file : sender.reads)
            if (const fs::path path = path_in(sender.folder, file); is_secret(path)) return path;
        for (const PlainCommand& source : commands_)
            if (!sender.fed_by.empty() && source.program == sender.fed_by)
                if (auto found = secret_in(source)) return found;
        return std::nullopt;
    }

private:
    static bool names(const PlainCommand& command, const fs::path& file) {
        // Both words are made into paths first, so "./a" and "a" count as the same file.
        const auto is_it = [&](const std::string& word) { return path_in(command.folder, word) == file; };
        return std::ranges::any_of(command.arguments, is_it) || std::ranges::any_of(command.writes, is_it);
    }

    std::optional<fs::path> secret_in(const PlainCommand& command) {
        // Two commands that name the same file would otherwise ask each other without end.
        if (!seen_.insert(&command).second) return std::nullopt;
        return secret_of(command, command.arguments);
    }

    const Commands& commands_;
    const Origins& origins_;
    std::set<const PlainCommand*> seen_;
};

} // namespace

// Nobody else may read it, and it lies where programs keep their own things. The key's other half is made to
// be given away.
bool is_secret(const fs::path& path) {
    // These folders are often closed to others as a whole. That alone doesn't make everything in
    // them a secret, so the closed place must lie further down.
    constexpr std::string_view hold_all_programs = ".config .local .cache share state";
    const auto may_be_read_by_others = [](const fs::path& file) {
        std::error_code gone;
        const auto rights = fs::status(file, gone).permissions();
        // A file whose rights can't be read counts as open, and so isn't a secret by itself.
        return gone || (rights & (fs::perms::group_read | fs::perms::others_read)) != fs::perms::none;
    };
    // Links are resolved on both sides, or a home that is reached through a link wouldn't be
    // recognized as the folder around the path.
    const fs::path home = real_path(user_folder(UserFolder::home).value_or("/")), real = real_path(path);
    if (!path_within_dir(real, home) || real.extension() == ".pub") return false;
    fs::path place = home;
    bool is_hidden = false, is_private = false;
    // Walks down from home one name at a time. For "~/.ssh/id_ed25519" the folder makes it hidden,
    // and the folder or the key makes it private.
    for (const fs::path& name : real.lexically_relative(home)) {
        if (is_pattern(name.native())) break;
        place /= name;
        // For home itself the relative path is ".", which is no hidden name.
        is_hidden = is_hidden || (name != "." && name.native().starts_with('.'));
        if (!is_there(place)) return false;
        is_private =
            is_private || (!may_be_read_by_others(place) && !is_listed(name.native(), hold_all_programs));
    }
    // "~/.aws" may be open to others, and its keys not.
    return is_hidden &&
           (is_private || std::ranges::any_of(entries_in(place), [&](const fs::directory_entry& inner) {
                return leads_to_file(inner) && !may_be_read_by_others(inner);
            }));
}

bool sends_mail(const PlainCommand& command) {
    constexpr std::string_view writers = "mail mailx s-nail nail mutt neomutt";
    // Comes first, as these keep each of the programs below from sending.
    if (command.has_argument("--version --help --dry-run")) return false;
    const auto speaks_smtp = [](std::string_view word) {
        return word.starts_with("smtp") || word == "nodemailer";
    };
    const std::string& program = command.program;
    if (program == "git") return command.has_argument("send-email");
    if (program == "curl" || program == "program") return std::ranges::any_of(command.arguments, speaks_smtp);
    // Without a subject or any input these programs open the mailbox to read it.
    if (is_listed(program, writers))
        return command.has_switch("s") || !command.fed_by.empty() || !command.reads.empty() ||
               !command.input.empty();
    return program == "swaks" || program.contains("sendmail") || program.contains("smtp");
}

std::optional<std::string> sending_of_secrets(const CommandLine& line, const Origins& origins) {
    for (const Commands* commands : {&line.commands, &line.in_scripts})
        for (const PlainCommand& command : *commands) {
            const auto sending = sending_by(command);
            // The host is made into an address so that the URL code can tell names of this
            // machine. One that can't be parsed counts as foreign.
            const auto host = sending ? parse_url("http://" + sending->host) : std::nullopt;
            if (!sending || (host && host->is_this_machine())) continue;
            // The commands of the line and those in its scripts are searched apart: a trail is
            // followed only within the list in which it began.
            if (const auto file = Sources(*commands, origins).secret_of(command, sending->files))
                return fmt::format("sending {} to {}", file->string(),
                                   sending->host.empty() ? "another computer" : sending->host);
        }
    return std::nullopt;
}

std::vector<MadeOfSecret> files_made_of_secrets(const CommandLine& line, const Origins& origins) {
    std::vector<MadeOfSecret> made;
    for (const Commands* commands : {&line.commands, &line.in_scripts})
        for (const PlainCommand& command : *commands) {
            if (needs_key_to_get_in(command)) continue;
            const auto secret = Sources(*commands, origins).secret_of(command, command.arguments);
            if (!secret) continue;
            // It isn't known which argument is the result, so each one that is no secret itself is
            // noted. For "tar czf k.tgz ~/.ssh" that is "k.tgz", but also "czf" as if it were a
            // file.
            for (const auto* words : {&command.arguments, &command.writes})
                for (const std::string& word : *words)
                    if (const fs::path file = path_in(command.folder, word); !is_secret(file))
                        made.push_back({file, *secret});
        }
    return made;
}

} // namespace zizo
