/*
 * Sorts a parsed command by what it may execute beyond the program it names: files given by
 * options, or whatever it finds. may_run_what_it_finds lets the module behind "-m" decide first,
 * then the lists of programs, with only_handles_files as the last way out. files_to_run and
 * imported_by go by the words alone and open no file, so what they return need not exist.
 */
#include "agent/safety/commands/harmless_programs.h"

#include "agent/safety/commands/programs.h"
#include "agent/safety/commands/read_only_command.h"
#include "base/text.h"

#include <algorithm>
#include <span>

namespace zizo {

namespace {

using Names = std::string_view[];

constexpr Names harmless_modules = {"calendar",  "ensurepip",  "gzip",    "http.server",
                                    "json.tool", "py_compile", "tarfile", "timeit",
                                    "tokenize",  "venv",       "zipfile"};

constexpr Names lets_documents_run = {"shell-escape", "write18", "NOSAFER", "DELAYSAFER"};

// A part may stand anywhere in the option, so "-dNOSAFER" holds "NOSAFER". A word without a
// leading dash is no option.
bool has_any(std::string_view option, std::span<const std::string_view> parts) {
    return option.starts_with('-') &&
           std::ranges::any_of(parts, [&](std::string_view part) { return option.contains(part); });
}

bool names_what_to_run(std::string_view program, std::string_view option) {
    static constexpr Names in_words = {"action", "command", "config", "defaults", "engine", "exec",
                                       "filter", "hook",    "plugin", "program",  "script", "specs"};
    static constexpr std::pair<std::string_view, std::string_view> by_letter[] = {
        {"pandoc", "FLdfrtw"}, {"tar", "FI"}, {"bsdtar", "I"}, {"rsync", "e"},
        {"gcc", "B"},          {"g++", "B"},  {"cc", "B"},     {"clang", "B"}};
    // Two characters are looked up by program and letter, so "-e" counts for rsync but not for
    // tar. Other lengths must contain one of the words.
    if (option.size() != 2) return has_any(option, in_words);
    return option.front() == '-' && std::ranges::any_of(by_letter, [&](const auto& of) {
               return of.first == program && of.second.contains(option.back());
           });
}

// "./count data.txt", but not ".venv/bin/mkdocs": what the task has written itself goes by its own text.
bool is_own_program(const PlainCommand& command) {
    const auto folder = std::filesystem::path(command.program_file).parent_path().filename();
    return !command.program_file.empty() && !is_one_of(folder.native(), Names{"bin", "sbin", ".bin"});
}

} // namespace

bool only_handles_files(const PlainCommand& command) {
    return does(command.program, handles_files) || only_looks(command);
}

std::vector<std::string> files_to_run(const PlainCommand& command) {
    const auto& words = command.arguments;
    std::vector<std::string> files;
    for (std::size_t at = 0; at < words.size(); ++at) {
        const std::string& word = words[at];
        if (word.starts_with('@') && command.program != "curl") files.push_back(word.substr(1));
        const std::size_t end = std::min(word.find('='), word.size());
        const std::string_view option = std::string_view(word).substr(0, end);
        // Which argument is the document can't be told here, so all of them are returned.
        if (has_any(option, lets_documents_run)) return words;
        if (!names_what_to_run(command.program, option)) continue;
        // "--lua-filter=tidy.lua" gives "tidy.lua", "-I ./pack.sh" the next word, and an option at
        // the very end an empty name.
        const std::string value = end < word.size()       ? word.substr(end + 1)
                                  : at + 1 < words.size() ? words[at + 1]
                                                          : "";
        files.push_back(value.substr(0, value.find(' '))); // "./pack.sh -9"
    }
    return files;
}

bool may_run_what_it_finds(const PlainCommand& command) {
    if (const std::string module = module_of(command); !module.empty())
        return !is_one_of(module, harmless_modules);
    const std::string_view program = command.program; // "python3.11"
    // "python3.11" becomes "python". Both spellings are looked up, as a list may hold either.
    const std::string_view name = program.substr(0, program.find_last_not_of("0123456789.") + 1);
    return !program.empty() && !does(program, runs_given) && !does(name, runs_given) &&
           !is_own_program(command) && !only_handles_files(command);
}

std::string module_of(const PlainCommand& command) {
    const auto option = std::ranges::find(command.arguments, "-m");
    // The distance is 0 without "-m" and 1 if nothing follows it; from 2 on there is a module to
    // read.
    const bool is_named = command.program.starts_with("python") && command.arguments.end() - option > 1;
    return is_named ? *(option + 1) : "";
}

std::vector<std::string> imported_by(const std::vector<std::string>& words) {
    static constexpr Names before = {"import", "from", "require", "__import__", "import_module"};
    const auto comes_before = [](std::string_view word) { // also "a=require" and "module.require"
        return std::ranges::any_of(before, [&](std::string_view end) { return word.ends_with(end); });
    };
    std::vector<std::string> names;
    // Starts at 1 because the word before decides: "from a import b" gives "a" and "b".
    for (std::size_t at = 1; at < words.size(); ++at)
        if (comes_before(words[at - 1])) names.push_back(words[at]);
    return names;
}

} // namespace zizo
