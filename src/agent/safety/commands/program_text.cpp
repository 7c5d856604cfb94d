#include "agent/safety/commands/program_text.h"

#include "agent/safety/commands/shell_line.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <algorithm>
#include <span>

namespace zizo {

namespace {

using Names = std::string_view[];

constexpr Names tree_deletions = {"rmtree", "rm_rf",       "rm_r",           "rmSync",    "fs.rm",
                                  "rimraf", "remove_tree", "remove_dir_all", "RemoveAll", "rmdirSync"};
constexpr Names file_deletions = {"os.remove", "unlink", "unlinkSync", "File.delete"};
constexpr Names searches = {"glob"}, listings = {"listdir", "scandir", "os.walk", "readdirSync"};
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

// Of the comment or the text in quotes with which the code begins.
std::size_t length_of_literal(std::string_view code) {
    if (code[0] == '#') return std::min(code.find('\n'), code.size());
    const std::string_view quote = code.substr(0, code.starts_with(std::string(3, code[0])) ? 3 : 1);
    for (std::size_t at = quote.size(); at < code.size(); at += code[at] == '\\' ? 2 : 1)
        if (code.substr(at).starts_with(quote)) return at + quote.size();
    return code.size();
}

// By what it imports, which has to be of the kind that computes and reads.
bool may_start_programs(std::string_view code) {
    static constexpr Names ways = {"system",   "exec",   "popen",      "spawn",   "eval",  "getattr",
                                   "__import", "__dict", "__builtins", "__class", "vars(", "globals("};
    static constexpr std::string_view harmless =
        "os os.path sys re json csv math pathlib datetime time collections itertools glob textwrap "
        "string";
    const auto is_harmless = [](std::string_view line) {
        const auto words = split_words(line);
        if (words.size() > 1 && words[0] == "from") return is_listed(words[1], harmless);
        return std::ranges::all_of(split(line.substr(line.find("import ") + 7), ","),
                                   [](std::string_view name) { return is_listed(trim(name), harmless); });
    };
    const std::string statements = replace_all(std::string(code), ";", "\n");
    return std::ranges::any_of(ways, [&](std::string_view way) { return code.contains(way); }) ||
           std::ranges::any_of(split_lines(statements), [&](std::string_view line) {
               return line.contains("import") && (!line.contains("import ") || !is_harmless(line));
           });
}

// open(path, "w"), open(F, ">$path")
bool opens_to_write(std::string_view call) {
    static const RegularExpression mode(R"(^[^;\n]{0,300}['"](>|[wax][bt+]{0,2}['"]))");
    return mode.find(call).has_value();
}

} // namespace

std::string texts_that_python_may_run(std::string_view code, bool keeps_what_it_writes) {
    if (!may_start_programs(code) &&
        !(keeps_what_it_writes && (code.contains("write") || code.contains("file="))))
        return "_";
    std::string texts;
    for (std::size_t at; (at = code.find_first_of("'\"#")) != code.npos;) {
        code.remove_prefix(at);
        const std::size_t length = length_of_literal(code);
        if (code[0] != '#') texts.append(code.substr(0, length)).append(" ");
        code.remove_prefix(length);
    }
    return texts;
}

std::vector<std::string> imported_by(const std::vector<std::string>& words) {
    static constexpr Names before = {"import", "from", "require", "__import__", "import_module"};
    std::vector<std::string> names;
    for (std::size_t at = 1; at < words.size(); ++at) // also "a=require" and "module.require"
        if (ends_with_any(words[at - 1], before)) names.push_back(words[at]);
    return names;
}

ProgramText read_program_text(std::string_view text) {
    ProgramText program;
    bool deletes_files = false;
    while (!text.empty()) {
        const std::string_view word(text.begin(), std::ranges::find_if_not(text, is_part_of_word));
        text.remove_prefix(std::max<std::size_t>(word.size(), 1));
        if (word.empty()) continue;
        program.words.emplace_back(word);
        deletes_files = deletes_files || ends_with_any(word, file_deletions);
        if (word.ends_with("open") && opens_to_write(text)) program.words.emplace_back("write");
        const bool is_called = text.starts_with('(') || text.starts_with(" \"") || text.starts_with(" '");
        if (is_called && ends_with_any(word, tree_deletions))
            program.deleted_trees.push_back(path_of(first_argument(text)));
        else if (is_called && ends_with_any(word, searches))
            program.deleted_files.push_back(path_of(first_argument(text)));
        else if (is_called && ends_with_any(word, listings))
            program.deleted_files.push_back(path_of(first_argument(text)) + "/*");
        else if (is_called && (word == "system" || ends_with_any(word, shell_calls)))
            program.shell_lines.push_back(join(first_argument(text).texts, " "));
    }
    if (!deletes_files) program.deleted_files.clear();
    return program;
}

} // namespace zizo
