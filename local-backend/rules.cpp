/*
 * Answers by fixed patterns, without a model. answer_by_rules() takes one chat message, tries the
 * time, a sum and the agent's jobs among others, and falls back to help(). agent_turn_by_rules()
 * gives the next turn of a job and keeps nothing between turns: progress_in() reads from the
 * conversation which tools have answered, and task_in() finds the task. The first pattern in
 * jobs() that fits then picks the function that makes the next call or the answer, going by the
 * results so far. with_plan() adds how far the plan has come.
 */
#include "local-backend/rules.h"

#include "backend/written.h"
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
    "`ZIZO_MODEL_URL` set to the address of a chat-completions server, on this computer or elsewhere. Or set "
    "one up in Settings, under My AI model.";

namespace {

constexpr auto any_case = RegularExpression::Case::ignored;

// ---- Chat

// 12 * (3 + 4): numbers, + - * / and brackets. None: something else.
class Sum {
public:
    // Reads by descent: terms() asks factors(), which asks number(), which returns to terms() for
    // a bracket. 12 * (3 + 4) reads 12, takes *, gets 7 from the bracket and gives 84. Text left
    // over, a lone number such as "42" and a result that is not finite, as from 1 / 0, are no
    // sums.
    static std::optional<double> of(std::string_view text) {
        Sum sum{text};
        const auto value = sum.terms();
        return value && sum.rest_.empty() && sum.has_operator_ && std::isfinite(*value) ? value
                                                                                        : std::nullopt;
    }

private:
    explicit Sum(std::string_view text) : rest_(trim_start(text)) {}

    // Works from left to right, so 10 - 4 - 3 is 3. Each operand is a whole product, which is why
    // 2 + 3 * 4 gives 14.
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
            // The count goes up with each opened bracket and never down, so it limits the brackets
            // of the whole sum, and with them how deep the calls can nest.
            if (++depth_ > 50) return std::nullopt;
            take();
            const auto value = terms();
            if (!value || !next_is(')')) return std::nullopt;
            take();
            return value;
        }
        double value = 0;
        // A leading minus belongs to the number, so 3 - -2 gives 5, but a leading plus is not
        // accepted. The fixed format knows no exponents: "1e3" leaves "e3" behind and is no sum.
        const auto [end, error] =
            std::from_chars(rest_.data(), rest_.data() + rest_.size(), value, std::chars_format::fixed);
        if (error != std::errc()) return std::nullopt;
        rest_ = trim_start(rest_.substr(std::size_t(end - rest_.data())));
        return value;
    }
    bool next_is(char character) const { return rest_.starts_with(character); }
    // Callers ask next_is() first, since there must be a character to take.
    char take() {
        const char character = rest_[0];
        // Brackets do not count as operators, so "(5)" is not answered as a sum.
        has_operator_ |= character != '(' && character != ')';
        rest_ = trim_start(rest_.substr(1));
        return character;
    }

    // What is still unread, without blanks in front: each step that consumes something trims
    // again, so next_is() can look at the first character alone.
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
        "- Run \\`df -h\\`", // shown with its marks, which tell a command from a sentence
        how_to_connect_a_model);
}

// ---- Agent

struct Progress {
    // Only referred to, so the tools must outlive this object.
    const Json& tools;
    std::vector<Json> results{}; // of the tools, in their order
    bool plan_is_told = false;   // after the last of them
    bool user_spoke = false;     // while the job was under way

    // Needs at least one result; the jobs check for that before they call it.
    const Json& last() const { return results.back(); }
    bool offers(std::string_view tool) const {
        return std::ranges::any_of(tools,
                                   [&](const Json& each) { return text_member(each, "name") == tool; });
    }
};

Json say(std::string text) { return Json::array({{{"text", std::move(text)}}}); }

// Gives a text instead of a call when the tool is not offered. with_plan() and
// agent_turn_by_rules() tell the two apart by the "text" in the first part.
Json call(const Progress& progress, std::string_view tool, Json arguments) {
    if (!progress.offers(tool))
        return say(fmt::format("This needs the tool {}, which is not available now.", tool));
    return Json::array({{{"functionCall", {{"name", tool}, {"args", std::move(arguments)}}}}});
}

std::string as_code(std::string_view text) { return fmt::format("```\n{}\n```", trim(text)); }

std::string output_of(const Json& command) { return text_member(command, "stdout").value_or(""); }

using Groups = std::vector<std::optional<std::string_view>>;

// Strips quotes, backticks and closing punctuation that the pattern caught along with the name:
// "Trip"! becomes Trip. The last trim is for blanks that stood inside the quotes. A number beyond
// the groups throws.
std::string group(const Groups& groups, std::size_t number) {
    std::string_view text = trim(groups.at(number).value_or(""));
    while (!text.empty() && std::string_view("\"'`.").contains(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && std::string_view("\"'`.?!").contains(text.back()))
        text.remove_suffix(1);
    return std::string(trim(text));
}

Json make_note(const Groups& groups, const Progress& progress) {
    // A slash would make nested folders, so "May/June" becomes "May-June".
    const std::string folder = "Desktop/" + replace_all(group(groups, 1), "/", "-");
    // The number of results is the stage of the job: none means write, one means read back, more
    // means answer. No other state exists, so the folder is worked out anew on each turn.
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
    // With 53 entries this lists 50, and the line below adds "and 3 more".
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
        // A line without a tab is not of the form size, tab, path, and is left out of the table.
        if (tab == std::string_view::npos) continue;
        std::from_chars(line.data(), line.data() + tab, bytes);
        // A bar in a name would end the table cell, so it is escaped: 2500000, a tab and "a|b"
        // become "| 2.5 MB | a\|b |".
        text += fmt::format("| {:.1f} MB | {} |\n", bytes / 1e6,
                            replace_all(std::string(line.substr(tab + 1)), "|", "\\|"));
    }
    return text;
}

Json largest_files(const Groups& groups, const Progress& progress) {
    const std::string folder = group(groups, 1);
    // The groups begin with the whole match, so a third one exists only for the pattern that also
    // asks for a report.
    const bool in_a_file = groups.size() > 2;
    if (progress.results.empty())
        return call(
            progress, "run_command",
            {{"command", "find . -type f -printf '%s\\t%P\\n' | sort -rn | head -n 10"}, {"cwd", folder}});
    // Taken from the first result, not the last, which after the second call is that of
    // write_file.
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
    // Called again on each turn with the groups of the task and the results so far; gives the next
    // call or the final text.
    Json (*next)(const Groups&, const Progress&);
    std::vector<std::string> plan; // a step for each call
};

const std::vector<Job>& jobs() {
    static const std::vector<Job> all = [] {
        std::vector<Job> jobs;
        const auto add = [&](std::string_view task, auto next, std::vector<std::string> plan = {}) {
            jobs.push_back({RegularExpression(task, any_case), next, std::move(plan)});
        };
        add(R"((?s)^(?:please )?(?:create|make) an? (?:new )?folder (?:called |named )?(.+?)(?: on (?:the|my) desktop)? with an? note:? (.+)$)",
            make_note, {"Write the note", "Read it back"});
        const std::string largest = "largest files (?:in|of|on) (?:the |my )?(.+?)(?: folder)?";
        // Must stand before the shorter pattern below, which would also fit and take "Downloads
        // and write a report" for the folder.
        add(largest + "( and write .*report.*)$", largest_files,
            {"Find the largest files", "Write the report"});
        add(largest + "[.!?]?$", largest_files);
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
    // Without any text or mark the task stays empty, no job fits it and the answer is help().
    const std::string text = parts.empty() ? "" : text_member(parts[0], "text").value_or("");
    constexpr std::string_view mark = "[TASK]\n";
    // The last mark counts, so the same mark earlier in the text does no harm.
    const std::size_t begin = text.rfind(mark);
    std::string_view task =
        begin == std::string::npos ? "" : trim(std::string_view(text).substr(begin + mark.size()));
    // find() gives the largest possible number when a mark is absent, so the smallest of the two
    // cuts at whichever comes first, or not at all.
    task = task.substr(0, std::min(task.find("\n\n[RESUMING]"), task.find("\n\n[Added when resuming]")));
    if (constexpr std::string_view wish = "\n[REQUEST]\n";
        task.starts_with("[LIVE SESSION]") && task.contains(wish))
        task = task.substr(task.rfind(wish) + wish.size());
    return std::string(without_project_tag(task));
}

Progress progress_in(const Json& contents, const Json& tools) {
    Progress progress{tools};
    for (const Json& turn : contents) {
        for (const Json& part : list_member(turn, "parts")) {
            progress.user_spoke |= text_member(part, "text").value_or("").starts_with("[USER UPDATE");
            const Json* result = member(part, "functionResponse");
            const Json* response = result ? member(*result, "response") : nullptr;
            if (!response) continue;
            // Overwritten by each response, so it ends up true only if the plan was the last thing
            // answered.
            progress.plan_is_told = text_member(*result, "name") == "update_plan";
            // What was not carried out, since the user had spoken, is sent again.
            const bool was_skipped = bool_member(*response, "skipped") == true;
            // Leaving out a skipped result keeps the count, and so the stage of the job, where it
            // was. Plan updates are left out since they are no step of the job.
            if (!progress.plan_is_told && !was_skipped) progress.results.push_back(*response);
        }
    }
    return progress;
}

// What the user is told when a call went wrong.
std::optional<std::string> failure_in(const Json& result) {
    if (const Json* error = member(result, "error")) {
        const std::string reason = error->is_string() ? error->get<std::string>() : write_json(*error);
        // That one is written for a model.
        if (reason.starts_with("The user declined")) return "You said no, so nothing was done.";
        return "It went wrong: " + reason;
    }
    // Only an explicit false is a failure; a result without "ok" passes.
    if (bool_member(result, "ok") != false) return std::nullopt;
    // A command that failed without an exit code is taken to have run out of time.
    const auto code = integer_member(result, "exit_code");
    const std::string said = output_of(result) + text_member(result, "stderr").value_or("");
    return (code ? fmt::format("The command ended with the code {}.", *code) : "The command took too long.") +
           (is_blank(said) ? "" : "\n\n" + as_code(said));
}

// How far the plan has come is told with each call, and once more before the answer.
Json with_plan(Json parts, const Job& job, const Progress& progress) {
    // For a note: the plan with 0 done goes out beside write_file, with 1 beside read_file, then
    // alone with 2. Its response sets plan_is_told, and the next turn lets the text through.
    const bool answers = parts[0].contains("text");
    if (job.plan.empty() || !progress.offers("update_plan") || (answers && progress.plan_is_told))
        return parts;
    Json told = call(progress, "update_plan", {{"plan", job.plan}, {"completed", progress.results.size()}});
    if (!answers) told.push_back(std::move(parts[0]));
    return told;
}

Json next_turn(const std::string& task, const Progress& progress) {
    // A failed last result ends the job with a text, before any job could count it as a finished
    // step.
    if (const auto failure = progress.results.empty() ? std::nullopt : failure_in(progress.last()))
        return say(*failure);
    // The groups are views into the task, which therefore has to live until the job has made its
    // turn.
    for (const Job& job : jobs())
        if (const auto match = job.task.find(task))
            return with_plan(job.next(match->groups, progress), job, progress);
    return say(help());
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
    // If nothing else is left, find_last_not_of() gives npos, which plus one is 0, and the whole
    // text is erased.
    sum.erase(sum.find_last_not_of("?= ") + 1);
    static const RegularExpression times(R"(\s*\*\s*)"); // without blanks it would set a number in italics
    // Fifteen digits hide the rounding of binary fractions: 0.1 + 0.2 shows 0.3.
    if (const auto value = Sum::of(sum))
        return fmt::format("{} = {:.15g}", times.replace_all(trim(sum), " * "), *value);
    if (std::ranges::any_of(jobs(), [&](const Job& job) { return job.task.found_in(text); }))
        return "That is a job for the agent. Choose **Agent** below, and send it again.";
    return help();
}

Json agent_turn_by_rules(const Json& contents, const Json& tools) {
    const Progress progress = progress_in(contents, tools);
    Json parts = next_turn(task_in(contents), progress);
    // Only a closing text gets the remark. A turn that begins with a call goes out unchanged, and
    // the remark follows once the job answers.
    if (const auto answer = text_member(parts[0], "text"); answer && progress.user_spoke)
        return say(*answer + "\n\nWhat you added was left out: only a model can follow it.");
    return parts;
}

} // namespace zizo
