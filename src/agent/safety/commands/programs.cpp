#include "agent/safety/commands/programs.h"

#include "base/text.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace zizo {

namespace {

struct Row {
    unsigned does;
    std::string_view programs;
};
// clang-format off
constexpr Row table[] = {
    {prints | handles_files,
     "basename cat column comm cut df dirname du head jq ls md5sum nl readlink realpath sha1sum sha256sum "
     "sha512sum sort stat tac tail tr uniq wc"},
    {prints | handles_files | takes_folders | says_no,
     "rg"},
    {prints | handles_files | takes_folders_with_r | says_no,
     "diff egrep grep"},
    {prints | handles_files | says_no,
     "[ [[ cmp fgrep test"},
    {prints | runs_given,
     "cd echo netstat printf ps pwd seq ss type"},
    {prints | runs_given | says_no,
     "fuser lsof pgrep pidof which"},
    {handles_files, // modules of Python
     "calendar ensurepip http.server json.tool py_compile tarfile timeit tokenize venv zipfile"},
    {handles_files,
     "antiword ar aspell base64 bat bsdtar bunzip2 bzip2 catdoc cc cjxl clang code composite "
     "convert cpio csplit csvcut csvgrep csvlook csvstat cwebp dd djpeg dpkg-deb dwebp enca exiftool expand "
     "ffmpeg ffprobe file find flac fmt fold for g++ gcc gedit ghostscript gio gpg gs gunzip gzip "
     "heif-convert hexdump iconv identify img2pdf inkscape install join jpegoptim jpegtran kate lame less "
     "libreoffice ln localc lowriter magick mediainfo mkdir mktemp mlr montage nano notify-send objdump "
     "ocrmypdf od optipng pandoc paste patch pdfimages pdfinfo pdflatex pdfseparate pdftk pdftocairo "
     "pdftohtml pdftoppm pdftotext pdfunite pngquant ps2pdf qpdf readelf recode rename rev rmdir "
     "rsvg-convert sed shellcheck shuf soffice sox split ssconvert strings strip tee tesseract touch "
     "tree unar unexpand unoconv unrar unxz unzip unzstd wkhtmltopdf xcf2png xdg-open xelatex xmllint xxd xz "
     "zcat zipinfo zstd"},
    {handles_files | edits_in_place,
     "dos2unix mogrify shred sponge truncate unix2dos"},
    {handles_files | takes_folders,
     "7z 7za 7zr 7zz ag mv rgrep rsync zip"},
    {handles_files | takes_folders_with_r,
     "chgrp chmod chown cp rm scp"},
    {handles_files | says_no,
     "tar zgrep"}, // a file has changed while it was packed
    {handles_files | fetches,
     "aria2c curl fetch wget"},
    {handles_files | fetches_projects,
     "gh git"},
    {runs_given,
     "! . : alias break builtin case continue date declare dirs do doas done elif else env esac eval exec "
     "exit export expr false fi flock free function getopts hash history id if ionice jobs kill killall let "
     "local nice nohup nproc ping popd printenv program pushd readonly return select set setsid shift "
     "shopt sleep source stdbuf sudo then time timeout trap true ulimit umask unalias uname unset until "
     "uptime wait watch while whoami xargs yes { }"},
    {runs_given | reads_commands,
     "ash bash csh dash fish ksh mksh pwsh rbash sh tcsh zsh"},
    {runs_given | interprets,
     "awk gawk lua mawk node nodejs perl python ruby"},
    {interprets,
     "deno emacs nvim php rscript tclsh vi vim"},
    {interprets | fetches_projects,
     "bun"},
    {shows_shell,
     "alacritty foot gnome-terminal kitty konsole lxterminal mate-terminal x-terminal-emulator "
     "xfce4-terminal xterm"},
    {runs_given | says_no,
     "command pkill read"},
    {fetches_projects,
     "bzr cargo composer conda docker gem go gradle helm hg mvn npm npx pip pip3 pipx pnpm podman poetry svn "
     "uv yarn"},
    {connects,
     "ftp http https lftp nc ncat netcat sftp socat ssh telnet"}};
// clang-format on

// ---- What only looks

// Also on other systems.
constexpr std::string_view looking_programs =
    "get-childitem gci ls dir get-content gc cat type test-path get-item select-string get-command where.exe "
    "where get-process get-date echo write-output resolve-path get-location pwd whoami hostname systeminfo "
    "find grep rg head tail wc which ps date uname df du stat file env printenv id uptime tree less more "
    "sw_vers lsb_release git node npm python py";

bool git_does_more(const PlainCommand& git) {
    constexpr std::string_view looks = "status log diff diff-files diff-index diff-tree show show-branch "
                                       "show-ref branch grep blame",
                               lists = "-a -r -v -vv -av -avv --all --remotes --verbose --show-current "
                                       "--no-color --sort=…",
                               lists_some = "-l --list --contains --merged --no-merged";
    const std::string verb = git.arguments.empty() ? "" : lower_case(git.arguments[0]);
    // Git completes long options: --output, --ext-diff. The repository may name the program that shows the
    // help.
    if (!is_listed(verb, looks) || (verb == "grep" && git.has_switch("O")) ||
        git.has_argument("--out… --op… --ext --ext-… --help… --submodule=d…"))
        return true;
    return verb == "branch" &&
           !std::all_of(git.arguments.begin() + 1, git.arguments.end(), [&](const std::string& argument) {
               return is_listed(argument, lists) || is_listed(argument, lists_some) ||
                      (!argument.starts_with('-') && is_listed(git.arguments[1], lists_some));
           });
}

bool date_does_more(const PlainCommand& date) {
    return std::ranges::any_of(date.arguments, [](std::string_view argument) {
        // Behind one of these letters stands its value: "-Iseconds".
        const bool sets = argument.starts_with('-') && !argument.starts_with("--") &&
                          argument.substr(0, argument.find_first_of("dfrI")).contains('s');
        return sets || argument.find_first_not_of("0123456789.") == std::string_view::npos;
    });
}

bool tells_more_than_its_version(const PlainCommand& command) {
    const std::string_view asks = command.program.starts_with("py") ? "--version" : "-v --version";
    return command.arguments.size() != 1 || !is_listed(command.arguments[0], asks);
}
bool has_arguments(const PlainCommand& command) { return !command.arguments.empty(); }
bool has_operands(const PlainCommand& command) { return !command.operands().empty(); }

// What makes more of a program that looks: letters among its options, and whole words.
struct MoreWith {
    std::string_view program, letters = "", words = "";
    bool (*also)(const PlainCommand&) = nullptr;
};
constexpr MoreWith more_with[] = {{"sort", "o", "--o… --co…"},
                                  {"uniq", "", "", has_operands}, // the second is the file that it writes
                                  {"printf", "v"},
                                  {"fuser", "k", "--k…"},
                                  {"ss", "K", "--k…"},
                                  {"rg", "", "--pre --pre=… --hostname-bin…"},
                                  {"find", "", "-delete… -exec… -ok… -fprint… -fls…"},
                                  {"tree", "oR"},
                                  {"less", "oOk", "+… --…"},
                                  {"more", "", "+…"},
                                  {"file", "C", "--c…"},
                                  {"hostname", "Fb", "--b… --fil…", has_operands},
                                  {"env", "", "", has_arguments},
                                  {"date", "", "--s…", date_does_more},
                                  {"git", "", "", git_does_more},
                                  {"node", "", "", tells_more_than_its_version},
                                  {"npm", "", "", tells_more_than_its_version},
                                  {"python", "", "", tells_more_than_its_version},
                                  {"py", "", "", tells_more_than_its_version}};

const MoreWith* ways_to_do_more(std::string_view program) {
    const auto found = std::ranges::find(more_with, program, &MoreWith::program);
    return found == std::end(more_with) ? nullptr : found;
}

bool does_more(const PlainCommand& command) {
    const MoreWith* more = ways_to_do_more(command.program);
    return more && (command.has_argument(more->words) || command.has_switch(more->letters) ||
                    (more->also && more->also(command)));
}

bool may_change_something(const ShellCommand& command) {
    PlainCommand plain = as_written(command);
    const auto program = split_words(plain.program);
    if (program.empty() || !command.writes.empty()) return true;
    plain.program = lower_case(program.front());
    const bool is_known = std::ranges::all_of(command.words, &ShellWord::known);
    return !is_listed(plain.program, looking_programs) || does_more(plain) ||
           (!is_known && ways_to_do_more(plain.program));
}

// "${x@P}", "${x:y}" and "$[x]" run the commands in a variable's value, and "${x:=...}" can put them there.
bool evaluates_variables(std::string_view command) {
    for (const std::string_view rest : split(command, "${") | std::views::drop(1)) {
        const std::size_t end = rest.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_");
        if (end == std::string_view::npos || rest[end] != '}') return true;
    }
    return command.contains("$[");
}

// What the machine has, and how it is.
constexpr std::string_view asking_programs =
    "acpi findmnt free groups last lpstat lsblk lscpu lshw lsmod lspci lsusb vmstat w who";

// Of programs that do many things, the words with which they only tell something.
constexpr std::pair<std::string_view, std::string_view> asking[] = {
    {"apt", "list policy search show"},
    {"crontab", "-l"},
    {"docker", "images inspect logs ps"},
    {"dpkg", "-l -L -s -S"},
    {"git", "check-ignore describe ls-files ls-tree merge-base rev-list rev-parse shortlog"},
    {"git config", "--get --get-all --list -l"},
    {"git remote", "-v get-url show"},
    {"git stash", "list show"},
    {"npm", "list ls outdated view"},
    {"pip", "check freeze list show"},
    {"pip3", "check freeze list show"},
    {"systemctl", "is-active is-enabled list-timers list-unit-files list-units show status"},
    {"systemctl --user", "is-active is-enabled list-timers list-unit-files list-units show status"}};

bool only_asks(const PlainCommand& command) {
    if (is_listed(command.program, asking_programs)) return true;
    const std::string text = command.text() + " ";
    return std::ranges::any_of(asking, [&](const auto& row) {
        const auto& [program, words] = row;
        if (!text.starts_with(program) || text[program.size()] != ' ') return false;
        const std::string_view rest = std::string_view(text).substr(program.size() + 1);
        return is_listed(rest.substr(0, rest.find(' ')), words);
    });
}

bool looks(const PlainCommand& command) {
    return (does(command.program, prints) || is_listed(command.program, looking_programs)) &&
           !does_more(command);
}

// ---- What runs something

// By an option: "--lua-filter=tidy.lua", "-I ./pack.sh"
bool names_what_to_run(std::string_view program, std::string_view option) {
    static constexpr std::pair<std::string_view, std::string_view> by_letter[] = {
        {"pandoc", "FLdfrtw"}, {"tar", "FI"}, {"bsdtar", "I"}, {"rsync", "e"},
        {"gcc", "B"},          {"g++", "B"},  {"cc", "B"},     {"clang", "B"}};
    if (option.size() != 2)
        return contains_any(option, "action command config defaults engine exec filter hook plugin program "
                                    "script specs");
    return std::ranges::any_of(
        by_letter, [&](const auto& of) { return of.first == program && of.second.contains(option.back()); });
}

// "./count data.txt", but not ".venv/bin/mkdocs": what the task has written itself goes by its own text.
bool is_own_program(const PlainCommand& command) {
    const auto folder = std::filesystem::path(command.program_file).parent_path().filename();
    return !command.program_file.empty() && !is_listed(folder.native(), "bin sbin .bin");
}

} // namespace

bool does(std::string_view program, unsigned any_of_these) {
    static const auto known = [] {
        std::map<std::string_view, unsigned> all;
        for (const Row& row : table)
            for (const std::string_view name : split_words(row.programs))
                all.emplace(name, row.does);
        return all;
    }();
    if (const auto found = known.find(program); found != known.end())
        return (found->second & any_of_these) != 0;
    const std::string name = lower_case_ascii(program.substr(0, program.find_first_of("0123456789.")));
    const auto language = known.find(name); // "python3.11", "Rscript"
    return language != known.end() && (language->second & interprets) && (language->second & any_of_these);
}

bool only_looks(const PlainCommand& command) { return looks(command) || only_asks(command); }

bool surely_only_looks(const PlainCommand& command) {
    const auto is_unseen = [](const std::string& word) {
        return word.starts_with('$') || word.starts_with('`');
    };
    return looks(command) &&
           !(ways_to_do_more(command.program) && std::ranges::any_of(command.arguments, is_unseen));
}

bool is_read_only(const ReadLine& line) {
    const std::string text = lower_case(trim(line.text()));
    if (text.contains('>') || text.contains("$(") || text.find_first_of("`\r") != std::string::npos ||
        evaluates_variables(replace_all(text, "\\\n", "")))
        return false;
    // PowerShell runs what stands in brackets.
    if (line.shell() == ShellKind::pwsh && text.find_first_of("({") != std::string::npos) return false;
    // Before a program, variables may be set that make it another one.
    std::string separated = text;
    std::ranges::replace_if(
        separated, [](char letter) { return std::string_view("|;&").contains(letter); }, '\n');
    const auto is_wanted = [](std::string_view piece) {
        return is_blank(piece) || is_listed(split_words(piece).front(), looking_programs);
    };
    const auto& commands = line.written().commands;
    return !commands.empty() && std::ranges::all_of(split(separated, "\n"), is_wanted) &&
           std::ranges::none_of(commands, may_change_something);
}

bool edits_its_files(const PlainCommand& command) {
    return does(command.program, edits_in_place) ||
           (is_listed(command.program, "sed perl ruby") && command.has_switch("i", "--in-place"));
}

bool only_handles_files(const PlainCommand& command) {
    return does(command.program, handles_files) || looks(command);
}

std::vector<std::string> files_to_run(const PlainCommand& command) {
    const auto& words = command.arguments;
    std::vector<std::string> files;
    for (std::size_t at = 0; at < words.size(); ++at) {
        const std::string& word = words[at];
        if (word.starts_with('@') && command.program != "curl") files.push_back(word.substr(1));
        if (!word.starts_with('-')) continue;
        const std::size_t end = std::min(word.find('='), word.size());
        const std::string_view option = std::string_view(word).substr(0, end);
        if (contains_any(option, "shell-escape write18 NOSAFER DELAYSAFER")) return words;
        if (!names_what_to_run(command.program, option)) continue;
        const std::string value = end < word.size()       ? word.substr(end + 1)
                                  : at + 1 < words.size() ? words[at + 1]
                                                          : "";
        files.push_back(value.substr(0, value.find(' '))); // "./pack.sh -9"
    }
    return files;
}

bool may_run_what_it_finds(const PlainCommand& command) {
    if (const std::string module = module_of(command); !module.empty()) return !does(module, handles_files);
    return !command.program.empty() && !does(command.program, runs_given) && !is_own_program(command) &&
           !only_handles_files(command);
}

std::string module_of(const PlainCommand& command) {
    const auto option = std::ranges::find(command.arguments, "-m");
    const bool is_named = command.program.starts_with("python") && command.arguments.end() - option > 1;
    return is_named ? *(option + 1) : "";
}

} // namespace zizo
