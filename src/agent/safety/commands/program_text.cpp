#include "agent/safety/commands/program_text.h"

#include "base/text.h"

#include <algorithm>
#include <span>

namespace zizo {

namespace {

using Names = std::string_view[];

constexpr Names tree_deletions = {"rmtree", "rm_rf",       "rm_r",           "rmSync",   "fs.rm",
                                  "rimraf", "remove_tree", "remove_dir_all", "RemoveAll"};
constexpr Names shell_calls = {"os.system",      "popen",           "Popen",      "execSync",
                               "subprocess.run", "subprocess.call", "check_call", "check_output"};

bool is_part_of_word(unsigned char letter) {
    return std::isalnum(letter) || letter >= 0x80 || std::string_view("_./~*$-=").contains(letter);
}

bool ends_with_any(std::string_view word, std::span<const std::string_view> ends) {
    return std::ranges::any_of(ends, [&](std::string_view end) { return word.ends_with(end); });
}

// The first argument of a call: the texts in quotes, and all that stands around them.
struct Argument {
    std::vector<std::string> texts;
    std::string rest;
};

Argument first_argument(std::string_view call) {
    constexpr std::size_t longest = 1024;
    call = call.substr(0, longest);
    Argument argument;
    int open = call.starts_with('(') ? 0 : 1; // some languages need no brackets
    for (std::size_t at = 0; at < call.size(); ++at) {
        const char next = call[at];
        if (next == '"' || next == '\'' || next == '`') {
            const std::size_t end = std::min(call.find(next, at + 1), call.size());
            argument.texts.emplace_back(call.substr(at + 1, end - at - 1));
            at = end;
            continue;
        }
        open += (next == '(' || next == '[') - (next == ')' || next == ']');
        const bool ends_the_line = next == '\n' && !call.starts_with('(');
        if (open == 0 || next == ';' || ends_the_line || (open == 1 && next == ',')) break;
        argument.rest += next;
    }
    return argument;
}

// `Path.home() / "a"` is ~/a.
std::string path_of(Argument argument) {
    if (lower_case_ascii(argument.rest).contains("home") && argument.rest.contains('.'))
        argument.texts.insert(argument.texts.begin(), "~");
    if (argument.texts.empty()) return "$…";
    if (argument.texts[0] == "HOME") argument.texts[0] = "~";
    // In `folder + "/a"` the root is not meant.
    const bool begins_unknown = argument.texts[0].starts_with('/') && argument.rest.contains('+');
    return (begins_unknown ? "$…" : "") + join(argument.texts, "/");
}

} // namespace

ProgramText read_program_text(std::string_view text) {
    ProgramText program;
    while (!text.empty()) {
        const std::string_view word(text.begin(), std::ranges::find_if_not(text, is_part_of_word));
        text.remove_prefix(std::max<std::size_t>(word.size(), 1));
        if (word.empty()) continue;
        program.words.emplace_back(word);
        const bool is_called = text.starts_with('(') || text.starts_with(" \"") || text.starts_with(" '");
        if (is_called && ends_with_any(word, tree_deletions))
            program.deleted_trees.push_back(path_of(first_argument(text)));
        else if (is_called && (word == "system" || ends_with_any(word, shell_calls)))
            program.shell_lines.push_back(join(first_argument(text).texts, " "));
    }
    return program;
}

} // namespace zizo
