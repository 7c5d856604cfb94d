/*
 * Finds out what an `npm run clean` or a `make stop` would have a shell run, without running it.
 * project_script picks the reader by the program's name: script_of_package goes by the "scripts"
 * of a package.json, recipe_of_make by the rules of a makefile. The class Makefile parses its
 * whole text when it is made, and lines_for then unfolds the recipes of the wanted targets, with
 * what they need put first. Such an object remembers which targets it has told and how many values
 * it may still fill in, so it serves for one question. The answer is empty where the program is
 * another one or no script can be found.
 */
#include "agent/safety/commands/project_scripts.h"

#include "agent/safety/commands/command_line.h"
#include "base/files.h"
#include "base/json.h"
#include "base/text.h"

#include <algorithm>
#include <map>
#include <set>

namespace zizo {

namespace {

using Words = std::vector<std::string>;

// Limits the files that are read, and also how long a recipe may grow in add_with_values before
// its variables are left as they are.
constexpr std::uint64_t largest_file = 256 * 1024;

// ---- package.json

fs::path package_around(fs::path folder) {
    // At the root parent_path() returns the root itself, so the loop must stop where no relative
    // part is left. The path returned then may name a file that isn't there.
    while (!is_there(folder / "package.json") && folder.has_relative_path())
        folder = folder.parent_path();
    return folder / "package.json";
}

// npm --prefix web run clean
std::optional<ProjectScript> script_of_package(Words words, fs::path folder) {
    words.erase(std::ranges::find(words, "--"), words.end()); // behind it stands what the script gets
    // Options go, but their values stay: "--prefix web run clean" becomes "web run clean", and the
    // next step takes "web" for the folder.
    std::erase_if(words, [](std::string_view word) { return word.starts_with('-'); });
    // The last word is kept as the script's name, so `npm test` means the script even where a
    // folder "test" has a package.json.
    if (words.size() > 1 && is_there(path_in(folder, words[0]) / "package.json")) {
        folder = path_in(folder, words[0]);
        words.erase(words.begin());
    }
    // A lone "run" is kept and looked up as a script's name; in "run clean" it makes way for
    // "clean".
    if (words.size() > 1 && is_listed(words[0], "run run-script")) words.erase(words.begin());
    ProjectScript script{package_around(folder), ""};
    const auto package = parse_json(read_file(script.file, largest_file).value_or(""));
    const Json* scripts = package ? member(*package, "scripts") : nullptr;
    if (!scripts || words.empty()) return std::nullopt;
    // npm runs "preclean" and "postclean" around "clean". Those that don't exist add nothing, so
    // the lines can be empty although a file was found.
    for (const char* when : {"pre", "", "post"})
        if (const auto line = text_member(*scripts, when + words[0])) script.lines += *line + "\n";
    return script;
}

// ---- Makefile

class Makefile {
public:
    explicit Makefile(const std::string& text) {
        const std::string joined = replace_all(text, "\\\n", " ");
        // The targets of the last rule. The recipe lines that follow it are added to each of them.
        Words targets;
        for (std::string_view line : split_lines(joined)) {
            // A missing sign is npos, which is larger than any place, so "A = b" counts as a value
            // without a colon. In "A ::= b" the distance is 2; in "clean: X=1" it is 3, and the
            // line is a rule. Recipe lines are tested first, as they may hold both signs.
            const std::size_t equals = line.find('='), colon = line.find(':');
            if (line.starts_with('\t')) {
                // make takes "@", "+" and "-" at the beginning for itself, and a shell never sees
                // them. The min() covers a line with nothing else in it, for which the search
                // gives npos.
                line.remove_prefix(std::min(line.find_first_not_of("\t @+-"), line.size()));
                for (const std::string& target : targets)
                    rules_[target].lines.append(line).append("\n");
            } else if (equals != line.npos &&
                       (equals < colon || equals - colon <= 2)) { // also ":=" and "::="
                const std::string_view name = line.substr(0, line.find_first_of(" \t:?+="));
                values_[std::string(name)] = trim(line.substr(equals + 1));
            } else if (colon != line.npos && !line.starts_with('#')) {
                targets = add_rule(split_words(line.substr(0, colon)), split_words(line.substr(colon + 1)));
            }
        }
    }

    const std::string& first_target() const { return first_; }

    // With what has to be made before.
    std::string lines_for(const Words& targets) {
        // Words without a rule are skipped, which lets recipe_of_make pass its options along with
        // the targets. A target is marked before its needs are followed, so rules that need each
        // other in a circle come to an end.
        std::string lines;
        for (const std::string& target : targets) {
            const auto rule = rules_.find(target);
            if (rule == rules_.end() || !seen_.insert(target).second) continue;
            lines += lines_for(rule->second.needs);
            add_with_values(lines, rule->second.lines);
        }
        return lines;
    }

private:
    struct Rule {
        Words needs;
        std::string lines;
    };

    Words add_rule(const std::vector<std::string_view>& targets, const std::vector<std::string_view>& needs) {
        for (const std::string_view target : targets) {
            // Names with a dot in front, such as ".PHONY", don't become the default target.
            if (first_.empty() && !target.starts_with('.')) first_ = target;
            Words& all = rules_[std::string(target)].needs;
            all.insert(all.end(), needs.begin(), needs.end());
        }
        return {targets.begin(), targets.end()};
    }

    // What it can't tell stays as it is written.
    void add_with_values(std::string& lines, std::string_view text) {
        while (text.contains('$') && lines.size() < largest_file) {
            // In "rm $(DIR)/x" the mark is at 3 and the end at 8, so the name is the 8 - 3 - 2 = 3
            // letters after the bracket. With DIR = out this gives "rm out/x".
            const std::size_t mark = text.find('$'), end = text.find_first_of(")}", mark);
            lines += text.substr(0, mark);
            text.remove_prefix(mark + 1);
            const bool is_named = end != text.npos && (text.starts_with('(') || text.starts_with('{'));
            const auto value = is_named ? values_.find(text.substr(1, end - mark - 2)) : values_.end();
            if (value != values_.end() && --values_left_ > 0) {
                text.remove_prefix(end - mark);
                add_with_values(lines, value->second);
            } else {
                lines += '$';
                text.remove_prefix(text.starts_with('$')); // "$$" is one for the shell
            }
        }
        lines += text;
    }

    std::string first_;
    std::map<std::string, Rule, std::less<>> rules_;
    // Lets "$(MAKE) clean" in a recipe read as "make clean".
    std::map<std::string, std::string, std::less<>> values_ = {{"MAKE", "make"}};
    int values_left_ = 1000; // one may hold itself
    std::set<std::string> seen_;
};

// make -C web stop
std::optional<ProjectScript> recipe_of_make(const Words& words, fs::path folder) {
    std::string name;
    for (std::size_t at = 1; at < words.size(); ++at) {
        // Several "-C" add up, each starting from the folder reached so far.
        if (words[at - 1] == "-C") folder = path_in(folder, words[at]);
        if (words[at - 1] == "-f") name = words[at];
    }
    // The order in which GNU make looks for them. Once a name is set, by "-f" or by an earlier
    // round, the others aren't tried.
    for (const char* usual : {"GNUmakefile", "makefile", "Makefile"})
        if (name.empty() && is_there(folder / usual)) name = usual;
    const auto text = read_file(path_in(folder, name), largest_file);
    if (name.empty() || !text) return std::nullopt;
    Makefile makefile(*text);
    std::string lines = makefile.lines_for(words);
    // Reached by a plain `make`, and also where the words name no target that has something to
    // run.
    if (lines.empty()) lines = makefile.lines_for({makefile.first_target()});
    return ProjectScript{folder / name, std::move(lines)};
}

} // namespace

std::optional<ProjectScript> project_script(std::string_view program, std::span<const ShellWord> arguments,
                                            const fs::path& folder) {
    constexpr std::string_view package_managers = "npm pnpm yarn bun", makes = "make gmake";
    const bool is_make = is_listed(program, makes);
    if (!is_make && !is_listed(program, package_managers)) return std::nullopt;
    Words words;
    for (const ShellWord& argument : arguments)
        words.push_back(argument.text);
    return is_make ? recipe_of_make(words, folder) : script_of_package(std::move(words), folder);
}

} // namespace zizo
