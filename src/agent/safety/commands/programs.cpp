#include "agent/safety/commands/programs.h"

#include "agent/safety/commands/read_only_command.h"
#include "base/text.h"

#include <algorithm>
#include <map>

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
     "7za antiword ar aspell base64 bat bsdtar bunzip2 bzip2 catdoc cc cjxl clang code comm composite "
     "convert cpio csplit csvcut csvgrep csvlook csvstat cwebp dd djpeg dpkg-deb dwebp enca exiftool expand "
     "ffmpeg ffprobe file find flac fmt fold for g++ gcc gedit ghostscript gio gpg gs gunzip gzip "
     "heif-convert hexdump iconv identify img2pdf inkscape install join jpegoptim jpegtran kate lame less "
     "libreoffice ln localc lowriter magick mediainfo mkdir mktemp mlr montage nano notify-send objdump "
     "ocrmypdf od optipng pandoc paste patch pdfimages pdfinfo pdflatex pdfseparate pdftk pdftocairo "
     "pdftohtml pdftoppm pdftotext pdfunite pngquant ps2pdf qpdf readelf recode rename rev rmdir "
     "rsvg-convert sed shellcheck shuf soffice sox split ssconvert strings strip tar tee tesseract touch "
     "tree unar unexpand unoconv unrar unxz unzip unzstd wkhtmltopdf xcf2png xdg-open xelatex xmllint xxd xz "
     "zcat zipinfo zstd"},
    {handles_files | edits_in_place,
     "dos2unix mogrify shred sponge truncate unix2dos"},
    {handles_files | takes_folders,
     "7z ag mv rgrep rsync zip"},
    {handles_files | takes_folders_with_r,
     "chgrp chmod chown cp rm scp"},
    {handles_files | says_no,
     "zgrep"},
    {handles_files | fetches,
     "aria2c curl fetch wget"},
    {handles_files | fetches_projects,
     "gh git"},
    {runs_given,
     "! . : alias break builtin case continue date declare dirs do doas done elif else env esac eval exec "
     "exit export expr false fi flock free function getopts hash history id if ionice jobs kill killall let "
     "local nice nohup nproc ping popd printenv program pushd read readonly return select set setsid shift "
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
     "command pkill"},
    {fetches_projects,
     "bzr cargo composer conda docker gem go gradle helm hg mvn npm npx pip pip3 pipx pnpm podman poetry svn "
     "uv yarn"},
    {connects,
     "ftp http https lftp nc ncat netcat sftp socat ssh telnet"}};
// clang-format on

// Options that make more of a program that prints: their letters, and how the long ones begin.
struct MoreWith {
    std::string_view program, letters, beginnings;
};
constexpr MoreWith more_with[] = {
    {"sort", "o", "--o --co"}, {"rg", "", "--pre --hostname-bin"}, {"printf", "v", ""},
    {"fuser", "k", "--kill"},  {"git", "O", "--op --out --ext"},   {"ss", "K", "--kill"}};

bool has_any(const PlainCommand& command, const MoreWith& options) {
    return std::ranges::any_of(command.arguments, [&](std::string_view word) {
        if (word.starts_with('$')) return true; // which may turn out to be one
        if (!word.starts_with("--"))
            return word.starts_with('-') && word.find_first_of(options.letters) != word.npos;
        return std::ranges::any_of(split_words(options.beginnings),
                                   [&](std::string_view start) { return word.starts_with(start); });
    });
}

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
    const auto found = known.find(program);
    return found != known.end() && (found->second & any_of_these) != 0;
}

bool only_prints(const PlainCommand& command) {
    const auto options = std::ranges::find(more_with, command.program, &MoreWith::program);
    if (options != std::end(more_with) && has_any(command, *options)) return false;
    if (command.program == "git")
        return !command.arguments.empty() && is_listed(command.arguments[0], "log grep show diff blame");
    // Its second file is the one that it writes.
    return does(command.program, prints) && (command.program != "uniq" || command.operands().empty());
}

bool only_handles_files(const PlainCommand& command) {
    return does(command.program, handles_files) || only_looks(command);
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
    const std::string_view program = command.program; // "python3.11"
    const std::string_view name = program.substr(0, program.find_last_not_of("0123456789.") + 1);
    return !program.empty() && !does(program, runs_given) && !does(name, runs_given) &&
           !is_own_program(command) && !only_handles_files(command);
}

std::string module_of(const PlainCommand& command) {
    const auto option = std::ranges::find(command.arguments, "-m");
    const bool is_named = command.program.starts_with("python") && command.arguments.end() - option > 1;
    return is_named ? *(option + 1) : "";
}

} // namespace zizo
