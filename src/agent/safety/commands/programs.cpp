#include "agent/safety/commands/programs.h"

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
     "basename cat column comm cut df dirname du head jq ls md5sum nl readlink realpath sha1sum "
     "sha256sum sha512sum sort stat tac tail tr uniq wc"},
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
    {handles_files,
     "7za antiword ar aspell base64 bat bsdtar bunzip2 bzip2 catdoc cc cjxl clang code "
     "comm composite convert cpio csplit csvcut csvgrep csvlook csvstat cwebp dd djpeg "
     "dpkg-deb dwebp enca exiftool expand ffmpeg ffprobe file find flac fmt fold for g++ gcc gedit "
     "ghostscript gio gpg gs gunzip gzip heif-convert hexdump iconv identify img2pdf inkscape "
     "install join jpegoptim jpegtran kate lame less libreoffice ln localc lowriter magick "
     "mediainfo mkdir mktemp mlr montage nano notify-send objdump ocrmypdf od optipng pandoc paste "
     "patch pdfimages pdfinfo pdflatex pdfseparate pdftk pdftocairo pdftohtml pdftoppm pdftotext "
     "pdfunite pngquant ps2pdf qpdf readelf recode rename rev rmdir rsvg-convert "
     "sed shellcheck shuf soffice sox split ssconvert strings strip tar tee tesseract touch tree "
     "unar unexpand unoconv unrar unxz unzip unzstd wkhtmltopdf xcf2png xdg-open xelatex xmllint "
     "xxd xz zcat zipinfo zstd"},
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
     "! . : alias awk bash break builtin case continue dash date declare dirs do doas done elif "
     "else env esac eval exec exit export expr false fi flock free function gawk getopts hash "
     "history id if ionice jobs kill killall ksh let local lua mawk nice node nodejs nohup nproc "
     "perl ping popd printenv program pushd python read readonly return ruby select set setsid "
     "sh shift shopt sleep source stdbuf sudo then time timeout trap true ulimit umask unalias uname "
     "unset until uptime wait watch while whoami xargs yes zsh { }"},
    {runs_given | says_no,
     "command pkill"},
    {fetches_projects,
     "bun bzr cargo composer conda docker gem go gradle helm hg mvn npm npx pip pip3 pipx pnpm "
     "podman poetry svn uv yarn"},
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
    static constexpr std::string_view looks_of_git[] = {"log", "grep", "show", "diff", "blame"};
    const auto options = std::ranges::find(more_with, command.program, &MoreWith::program);
    if (options != std::end(more_with) && has_any(command, *options)) return false;
    if (command.program == "git")
        return !command.arguments.empty() && is_one_of(command.arguments[0], looks_of_git);
    // Its second file is the one that it writes.
    return does(command.program, prints) && (command.program != "uniq" || command.operands().empty());
}

} // namespace zizo
