#include "local-backend/rules.h"

#include "base/clock.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <vector>

namespace zizo {

const std::string_view how_to_connect_a_model =
    "No model is connected yet, so only a few fixed rules answer. To connect one, start the program with "
    "`ZIZO_MODEL_URL` set to the address of a chat-completions server, on this computer or elsewhere; "
    "`docs/connect-a-model.md` tells how.";

namespace {

constexpr auto any_case = RegularExpression::Case::ignored;

// ---- Chat

// 12 * (3 + 4): numbers, + - * / and brackets. None: something else.
class Sum {
public:
    static std::optional<double> of(std::string_view text) {
        Sum sum{text};
        const auto value = sum.terms();
        return value && sum.rest_.empty() && sum.has_operator_ && std::isfinite(*value) ? value
                                                                                        : std::nullopt;
    }

private:
    explicit Sum(std::string_view text) : rest_(trim_start(text)) {}

    std::optional<double> terms() {
        auto value = factors();
        while (value && (next_is('+') || next_is('-'))) {
            const char operation = take();
            const auto other = factors();
            if (!other) return std::nullopt;
            *value += operation == '+' ? *other : -*other;
        }
        return value;
    }
    std::optional<double> factors() {
        auto value = number();
        while (value && (next_is('*') || next_is('/'))) {
            const char operation = take();
            const auto other = number();
            if (!other) return std::nullopt;
            *value = operation == '*' ? *value * *other : *value / *other;
        }
        return value;
    }
    std::optional<double> number() {
        if (next_is('(')) {
            if (++depth_ > 50) return std::nullopt;
            take();
            const auto value = terms();
            if (!value || !next_is(')')) return std::nullopt;
            take();
            return value;
        }
        double value = 0;
        const auto [end, error] =
            std::from_chars(rest_.data(), rest_.data() + rest_.size(), value, std::chars_format::fixed);
        if (error != std::errc()) return std::nullopt;
        rest_ = trim_start(rest_.substr(std::size_t(end - rest_.data())));
        return value;
    }
    bool next_is(char character) const { return rest_.starts_with(character); }
    char take() {
        const char character = rest_[0];
        has_operator_ |= character != '(' && character != ')';
        rest_ = trim_start(rest_.substr(1));
        return character;
    }

    std::string_view rest_;
    bool has_operator_ = false;
    int depth_ = 0;
};

std::string help() {
    return fmt::format(
        "{}\n\nUntil then you can ask for the time, the date or a sum. In the Agent mode these jobs work, "
        "with the real tools:\n\n"
        "- Create a folder Trip with a note Pack the tent\n"
        "- List the files in Downloads\n"
        "- Find the largest files in Downloads and write a report\n"
        "- Run `df -h`",
        how_to_connect_a_model);
}

// ---- Agent

struct Progress {
    std::vector<Json> results; // of the tools, in their order
    const Json& tools;

    const Json& last() const { return results.back(); }
};

Json say(std::string text) { return Json::array({{{"text", std::move(text)}}}); }

Json call(const Progress& progress, std::string_view tool, Json arguments) {
    const auto is_offered = [&](const Json& declaration) { return text_member(declaration, "name") == tool; };
    if (std::ranges::none_of(progress.tools, is_offered))
        return say(fmt::format("This needs the tool {}, which is not available now.", tool));
    return Json::array({{{"functionCall", {{"name", tool}, {"args", std::move(arguments)}}}}});
}

std::string as_code(std::string_view text) { return fmt::format("```\n{}\n```", trim(text)); }

std::string output_of(const Json& command) { return text_member(command, "stdout").value_or(""); }

using Groups = std::vector<std::optional<std::string_view>>;

std::string group(const Groups& groups, std::size_t number) {
    std::string_view text = trim(groups.at(number).value_or(""));
    while (!text.empty() && std::string_view("\"'`.").contains(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && std::string_view("\"'`.?!").contains(text.back()))
        text.remove_suffix(1);
    return std::string(trim(text));
}

Json make_note(const Groups& groups, const Progress& progress) {
    const std::string folder = "Desktop/" + replace_all(group(groups, 1), "/", "-");
    switch (progress.results.size()) {
    case 0:
        return call(progress, "write_file",
                    {{"path", folder + "/Note.md"}, {"content", std::string(trim(*groups.at(2))) + "\n"}});
    case 1:
        return call(progress, "read_file", {{"path", folder + "/Note.md"}});
    default:
        return say(fmt::format("The folder is on the desktop, with the note in it: `{}`\n\n> {}",
                               text_member(progress.last(), "path").value_or(folder),
                               trim(text_member(progress.last(), "content").value_or(""))));
    }
}

Json list_files(const Groups& groups, const Progress& progress) {
    const std::string folder = group(groups, 1);
    if (progress.results.empty()) return call(progress, "list_directory", {{"path", folder}});
    constexpr std::size_t most = 50;
    const Json& entries = list_member(progress.last(), "entries");
    const std::size_t count = entries.size();
    std::string list = fmt::format("{} holds {} {}.\n", folder, count, count == 1 ? "entry" : "entries");
    for (std::size_t at = 0; at < std::min(count, most); ++at)
        list += fmt::format("\n- `{}`", entries[at].is_string() ? entries[at].get<std::string>() : "");
    if (count > most) list += fmt::format("\n- and {} more", count - most);
    return say(list);
}

std::string report(const std::string& folder, std::string_view lines) {
    std::string text = fmt::format("# Largest files in {}\n\n| Size | File |\n| ---: | --- |\n", folder);
    for (const std::string_view line : split_lines(lines)) {
        const std::size_t tab = line.find('\t');
        double bytes = 0;
        if (tab == std::string_view::npos) continue;
        std::from_chars(line.data(), line.data() + tab, bytes);
        text += fmt::format("| {:.1f} MB | {} |\n", bytes / 1e6,
                            replace_all(std::string(line.substr(tab + 1)), "|", "\\|"));
    }
    return text;
}

Json largest_files(const Groups& groups, const Progress& progress) {
    const std::string folder = group(groups, 1);
    const bool in_a_file = groups.at(2).has_value();
    if (progress.results.empty())
        return call(
            progress, "run_command",
            {{"command", "find . -type f -printf '%s\\t%P\\n' | sort -rn | head -n 10"}, {"cwd", folder}});
    const std::string text = report(folder, output_of(progress.results[0]));
    if (in_a_file && progress.results.size() == 1)
        return call(progress, "write_file", {{"path", "Documents/Largest files.md"}, {"content", text}});
    return say(in_a_file ? fmt::format("{}\nThe report is in `{}`.", text,
                                       text_member(progress.last(), "path").value_or(""))
                         : text);
}

Json run_command(const Groups& groups, const Progress& progress) {
    if (progress.results.empty())
        return call(progress, "run_command", {{"command", trim(groups.at(1).value_or(""))}});
    const std::string output = output_of(progress.last());
    return say(is_blank(output) ? "The command has run. It printed nothing." : as_code(output));
}

struct Job {
    RegularExpression task;
    Json (*next)(const Groups&, const Progress&);
};

const std::vector<Job>& jobs() {
    static const std::vector<Job> all = [] {
        std::vector<Job> jobs;
        const auto add = [&](std::string_view task, auto next) {
            jobs.push_back({RegularExpression(task, any_case), next});
        };
        add(R"((?s)^(?:please )?(?:create|make) an? (?:new )?folder (?:called |named )?(.+?)(?: on (?:the|my) desktop)? with an? note:? (.+)$)",
            make_note);
        add(R"(largest files (?:in|of|on) (?:the |my )?(.+?)(?: folder)?( and write .*report.*)?[.!?]?$)",
            largest_files);
        add(R"(^(?:please )?(?:list|show)(?: me)? (?:all )?(?:the )?files (?:in|of|on) (?:the |my )?(.+?)(?: folder)?[.!?]?$)",
            list_files);
        add(R"(^(?:please )?run `([^`]+)`[.!]?$)", run_command);
        return jobs;
    }();
    return all;
}

// The task follows a mark in the first turn, where a run of the agent says much else; the project's folder
// may stand before it, and what an earlier attempt has done behind it.
std::string task_in(const Json& contents) {
    if (contents.empty()) return "";
    const Json& parts = list_member(contents[0], "parts");
    const std::string text = parts.empty() ? "" : text_member(parts[0], "text").value_or("");
    constexpr std::string_view mark = "[TASK]\n", project = "[Project folder:";
    const std::size_t begin = text.rfind(mark);
    std::string_view task =
        begin == std::string::npos ? "" : trim(std::string_view(text).substr(begin + mark.size()));
    task = task.substr(0, task.find("\n\n[RESUMING]"));
    if (task.starts_with(project)) task = trim(task.substr(std::min(task.size(), task.find("]\n") + 1)));
    return std::string(task);
}

std::vector<Json> results_in(const Json& contents) {
    std::vector<Json> results;
    for (const Json& turn : contents) {
        for (const Json& part : list_member(turn, "parts")) {
            const Json* result = member(part, "functionResponse");
            const Json* response = result ? member(*result, "response") : nullptr;
            if (response) results.push_back(*response);
        }
    }
    return results;
}

} // namespace

std::string answer_by_rules(std::string_view message) {
    static const RegularExpression time(R"(^(?:what(?:'s| is) )?the (time|date)|what time is it|what day is)",
                                        any_case);
    static const RegularExpression question(R"(^(?:what(?:'s| is)|how much is|calculate)\s+)", any_case);
    const std::string_view text = trim(message);
    if (time.found_in(text)) return local_time_text(system_clock().now(), "It is %A, %Y-%m-%d, %H:%M.");
    if (lower_case_ascii(text).starts_with("remember "))
        return "What Zizo remembers about you stands in the settings, under Account.";
    std::string sum = question.replace_all(text, "");
    sum.erase(sum.find_last_not_of("?= ") + 1);
    static const RegularExpression times(R"(\s*\*\s*)"); // without blanks it would set a number in italics
    if (const auto value = Sum::of(sum))
        return fmt::format("{} = {:.15g}", times.replace_all(trim(sum), " * "), *value);
    return help();
}

Json agent_turn_by_rules(const Json& contents, const Json& tools) {
    const std::string task = task_in(contents);
    const Progress progress{results_in(contents), tools};
    if (!progress.results.empty()) {
        if (const Json* error = member(progress.last(), "error")) {
            const std::string reason = error->is_string() ? error->get<std::string>() : write_json(*error);
            // That one is written for a model.
            if (reason.starts_with("The user declined")) return say("You said no, so nothing was done.");
            return say("It went wrong: " + reason);
        }
    }
    for (const Job& job : jobs()) {
        if (const auto match = job.task.find(task)) return job.next(match->groups, progress);
    }
    return say(help());
}

} // namespace zizo
