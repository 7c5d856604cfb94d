/*
 * Separates what the program put before a message from the user's own words. Written::in() peels
 * it off from the front in a fixed order: the project line, the attached files, then what was on
 * the screen. `words` and each file's `text` are views into the message, which must outlive them.
 */
#include "backend/written.h"

#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

Written Written::in(std::string_view message) {
    static const RegularExpression file(
        R"(^\[Attached file: (.*)\]\n(?:\[Its path: (.*)\]\n)?(?:(`{3,})\n)?)");
    static const RegularExpression project(R"(^\[Project folder: .*\]\n)");
    static const RegularExpression about_the_screen(
        R"((?s)^\[DESKTOP [A-Z ]+\]\n(?:.*(?: asks: |\nUser question: )|.*\n\n))");

    Written written{trim(message), {}};
    if (const auto folder = project.find(written.words))
        written.words = trim(written.words.substr(folder->end));
    while (const auto begin = file.find(written.words)) {
        const std::string fence = begin->groups[3] ? fmt::format("\n{}", *begin->groups[3]) : "";
        const std::string last_lines = fmt::format("{}\n[End of {}]", fence, *begin->groups[1]);
        // In "[Attached file: a.txt]\n```\nhi\n```\n[End of a.txt]" the closing fence and name are
        // sought together, which leaves "hi" as the text.
        const std::size_t end = written.words.find(last_lines);
        // Without its closing line the block stays among the words.
        if (end == std::string_view::npos) break;
        written.files.push_back({*begin->groups[1], begin->groups[2].value_or(""),
                                 written.words.substr(begin->end, end - begin->end)});
        written.words = trim(written.words.substr(end + last_lines.size()));
    }
    if (const auto seen = about_the_screen.find(written.words))
        written.words = trim(written.words.substr(seen->end));
    return written;
}

std::string without_file_contents(std::string_view answer) {
    static const RegularExpression content(R"rx(("b64":\s*")[^"]*)rx");
    // The key and its quotes remain: "b64": "QUJD" becomes "b64": "".
    return answer.contains("```zizo-file") ? content.replace_all(answer, "$1") : std::string(answer);
}

std::string_view without_project_tag(std::string_view task) {
    const std::size_t end = task.find("]\n");
    return task.starts_with("[Project folder:") && end != task.npos ? trim(task.substr(end + 1)) : task;
}

} // namespace zizo
