/*
 * Checks a file after an edit and adds what is wrong to the outcome that the model gets.
 * tell_what_broke decides whether and when to check, check_file_syntax picks the checker by the
 * file's extension and then asks the TypeScript compiler about the project around it, and the
 * checkers turn program output into a report. An empty Report means that nothing can be said,
 * while a report without problems means that the checker found none. A project with edits still to
 * come is checked after the last of them.
 */
#include "agent/tools/files/diagnostics.h"

#include "agent/shell.h"
#include "agent/state/paths.h"
#include "base/files.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "workspace/documents/documents.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

namespace zizo {

namespace {

using Report = std::optional<DiagnosticsReport>;

// In bytes. check_file_syntax gives up on a larger file before it starts any program.
constexpr std::uint64_t largest_checked = 1'000'000;
constexpr std::size_t most_problems = 10, longest_problem = 240;

// Callers take an empty answer as no verdict, never as a file without errors. The limit is 12
// seconds unless the caller sets another.
std::optional<ToolAnswer> run_checker(ProcessSpec spec, std::stop_token stop,
                                      const RunLimits& limits = {.limit = 12s}) {
    return ask_developer_tool(std::move(spec), limits, stop);
}

// The test gets the line without the blanks around it, so it may ask how the line starts even
// where a program indents it. Empty lines are left out before the test, and the tenth wanted line
// ends the search.
template<class Test>
std::vector<std::string> lines_that(std::string_view output, Test is_wanted) {
    std::vector<std::string> kept;
    for (const std::string_view line : split_lines(output)) {
        const std::string_view trimmed = trim(line);
        if (trimmed.empty() || !is_wanted(trimmed)) continue;
        kept.push_back(truncate_ellipsis(trimmed, longest_problem));
        if (kept.size() == most_problems) break;
    }
    return kept;
}

std::vector<std::string> all_lines(std::string_view output) {
    return lines_that(output, [](std::string_view) { return true; });
}

// The nearest of the folder and those above it that holds `name`.
std::optional<fs::path> folder_with(const fs::path& name, fs::path folder, int most_folders) {
    // The starting folder counts too: with 8, it and the seven above it are tried.
    for (; most_folders > 0; --most_folders) {
        if (is_there(folder / name)) return folder;
        // The root is its own parent. Without this the loop would try it again and again until the
        // count runs out, which with INT_MAX takes very long.
        if (folder == folder.parent_path()) break;
        folder = folder.parent_path();
    }
    return std::nullopt;
}

// The folder that this returns stands for the project: two files belong together when it is the
// same for both. Nothing for other kinds of files, or when no tsconfig.json is near enough.
std::optional<fs::path> typescript_project_of(const fs::path& path) {
    static constexpr std::string_view sources[] = {".ts", ".tsx", ".jsx", ".js", ".mjs", ".cjs"};
    return is_one_of(lower_case(path.extension().string()), sources)
               ? folder_with("tsconfig.json", path.parent_path(), 8)
               : std::nullopt;
}

// The compiler looks at the whole project, but only errors in the files edited so far are listed
// as problems; those elsewhere are just counted in the note.
Report check_typescript(const fs::path& path, std::stop_token stop, const Edits& edits) {
    const fs::path compiler = "node_modules/typescript/bin/tsc";
    const auto project = typescript_project_of(path);
    // The compiler may be installed in any folder above the project, as where several packages
    // share one node_modules, so this search goes up to the root.
    const auto installed = project ? folder_with(compiler, *project, INT_MAX) : std::nullopt;
    // Only to be used once `installed` is known to be set, which means that there is a project.
    // With an empty `project` each file outside of any project would seem to be beside this one.
    const auto is_beside = [&](const fs::path& other) { return typescript_project_of(other) == project; };
    if (!installed || std::ranges::any_of(edits.to_come, is_beside)) return std::nullopt;

    // A project in parts keeps the settings for its sources in a file of their own.
    const std::string settings = read_file(*project / "tsconfig.json").value_or("");
    // The settings are searched as text, since tsconfig.json may hold comments that a JSON parser
    // refuses. Both signs are needed: the word alone would name a file that may not be there.
    const bool in_parts =
        settings.find("\"references\"") != std::string::npos && is_there(*project / "tsconfig.app.json");
    // The project brings the compiler along, and nobody has said that it may run.
    const auto output = run_checker(
        {.arguments = only_reading({"node", *installed / compiler, "--noEmit", "--pretty", "false", "-p",
                                    in_parts ? "tsconfig.app.json" : "tsconfig.json"}),
         .folder = *project},
        stop, {.limit = 40s});
    if (!output) return std::nullopt;

    constexpr std::string_view cannot_write = "error TS5033"; // what it would have kept for the next time
    // Both the problems and the count of the others go by this test, so a refused write shows up
    // in neither.
    const auto is_error = [&](std::string_view line) {
        return line.contains("error TS") && !line.contains(cannot_write);
    };
    if (!output->succeeded && !output->text.contains("error TS"))
        return std::nullopt; // it has not come to it
    // A set, so that a file edited twice counts once and "these files" is said only for more than
    // one.
    std::set<fs::path> edited = {path};
    std::ranges::copy_if(edits.done, std::inserter(edited, edited.end()), is_beside);
    // The compiler writes "src/App.tsx(12,5): error TS2322: ...", so for an edited App.tsx the
    // text "app.tsx(" is looked for, in lower case on both sides.
    const auto is_in_them = [&](std::string_view line) {
        return std::ranges::any_of(edited, [line = lower_case(line)](const fs::path& file) {
            return line.contains(lower_case(file.filename().string()) + "(");
        });
    };
    DiagnosticsReport report{
        "tsc",
        lines_that(output->text, [&](std::string_view line) { return is_error(line) && is_in_them(line); }),
        {},
        edited.size() > 1 ? "these files" : "this file"};
    const std::size_t others =
        std::ranges::count_if(split_lines(output->text), is_error) - report.problems.size();
    if (others > 0)
        report.note = fmt::format(
            "{} other TypeScript error(s) exist elsewhere in the project (not necessarily from this edit).",
            others);
    return report;
}

// By what it says: Node takes a .js file for one, or not, by its version and by what lies beside the file.
bool is_javascript_module(const fs::path& path, std::string_view text) {
    // Looks for an import or export statement at the start of any line. `import x from "y"` and
    // `export default` fit; the call `import("x")` does not, because scripts that are no modules
    // may use it too.
    static const RegularExpression statement(
        R"((?m)^\s*(?:import\s*["'{*]|import\s+[\w$]|export\s*[{*]|export\s+[a-z]))");
    // Only .js is in doubt: .mjs is a module for Node by its ending, and .cjs is not.
    return lower_case(path.extension().string()) == ".js" && statement.found_in(text);
}

std::optional<ToolAnswer> ask_node(const fs::path& path, std::stop_token stop) {
    const std::string text = to_valid_utf8(read_file(path, largest_checked).value_or(""));
    // A module goes in by standard input, because Node takes --input-type only for text that comes
    // that way or on the command line, not for a file.
    if (!is_javascript_module(path, text)) return run_checker({.arguments = {"node", "--check", path}}, stop);
    return run_checker({.arguments = {"node", "--check", "--input-type=module", "-"}}, stop,
                       {.limit = 12s, .input = text});
}

Report check_javascript(const fs::path& path, std::stop_token stop) {
    const auto output = ask_node(path, stop);
    if (!output || output->text.contains("Unexpected token '<'")) return std::nullopt; // it knows no JSX
    // When Node is content, whatever it printed is dropped, so a mere warning does not become a
    // problem.
    const auto is_wanted = [&](std::string_view line) {
        return !output->succeeded && !line.starts_with("at ") &&
               !line.starts_with("Node.js"); // its stack and version
    };
    return DiagnosticsReport{"node --check", lines_that(output->text, is_wanted), {}};
}

Report check_powershell(const fs::path& path, std::stop_token stop) {
    // The path stays out of the script, where quotes in a file's name would end the text.
    static constexpr const char* script =
        "$e=$null; "
        "[void][System.Management.Automation.Language.Parser]::ParseFile($env:CHECKED_FILE,[ref]$null,[ref]$"
        "e); $e | ForEach-Object { \"line $($_.Extent.StartLineNumber): $($_.Message)\" }";
    // The parser reads the script without running it and prints one line for each error. So the
    // output alone decides, and whether the program succeeded is not asked.
    const auto output =
        run_checker({.arguments = {"pwsh", "-NoProfile", "-NonInteractive", "-Command", script},
                     .environment = {{"CHECKED_FILE", path}}},
                    stop);
    if (!output) return std::nullopt;
    return DiagnosticsReport{"powershell parser", all_lines(output->text), {}};
}

Report check_python(const fs::path& path, std::stop_token stop) {
    // What it compiles goes elsewhere than into the user's project.
    const Environment environment = {{"PYTHONPYCACHEPREFIX", agent_scratch_dir() / "pycache"}};
    for (const char* program : {"python3", "python"}) {
        // Python would take its modules from the folder in which it runs.
        const auto output = run_checker(
            {.arguments = {program, "-m", "py_compile", path}, .folder = "/", .environment = environment},
            stop);
        // Only a program that gave no answer leads to the next one. A file that does not compile
        // is an answer, and `python` is not asked again about it.
        if (!output) continue;
        return DiagnosticsReport{
            "py_compile", output->succeeded ? std::vector<std::string>() : all_lines(output->text), {}};
    }
    return std::nullopt;
}

Report check_rust(const fs::path& path, std::stop_token stop) {
    // The project may name another one, which then runs in its place.
    const auto output =
        run_checker({.arguments = only_reading({"rustfmt", "--edition", "2021", "--check", path})}, stop);
    if (!output) return std::nullopt;
    // rustfmt indents the place, " --> src/main.rs:3:5"; lines_that has trimmed the line by now.
    const auto is_place = [](std::string_view line) { return line.starts_with("-->"); };
    // With --check rustfmt also fails when the layout alone differs. So its success says nothing
    // about the syntax, and only lines about errors count.
    const auto problems = lines_that(
        output->text, [&](std::string_view line) { return line.starts_with("error") || is_place(line); });
    // An error without a place is not about the file: rustfmt itself is missing.
    if (!problems.empty() && std::ranges::none_of(problems, is_place)) return std::nullopt;
    return DiagnosticsReport{"rustfmt (syntax)", problems, "Syntax only: run cargo check for type errors."};
}

// Their readers allow comments, and commas at the end of a list.
bool is_relaxed_json(const fs::path& path) {
    static constexpr std::string_view folders[] = {".vscode", ".devcontainer", "User"};
    static constexpr std::string_view names[] = {"tsconfig", "jsconfig", ".eslintrc", ".devcontainer"};
    const std::string name = lower_case(path.filename().string());
    return is_one_of(path.parent_path().filename().string(), folders) ||
           std::ranges::any_of(names, [&](std::string_view start) { return name.starts_with(start); });
}

Report check_json(const fs::path& path, std::stop_token) {
    const auto text = read_file(path, largest_checked);
    // A strict parser would call each comment in such a file an error, so nothing is said about
    // them.
    if (!text || is_relaxed_json(path)) return std::nullopt;
    DiagnosticsReport report{"json", {}, {}};
    const auto invalid = [&](std::string_view why) {
        report.problems.push_back(truncate_ellipsis(fmt::format("invalid JSON: {}", why), longest_problem));
    };
    // Asked before parsing, since the JSON library skips this mark at the start and would find
    // nothing wrong.
    if (text->starts_with("\xEF\xBB\xBF")) {
        invalid("byte-order mark at line 1, column 1");
        return report;
    }
    try {
        [[maybe_unused]] const Json value = Json::parse(*text);
    } catch (const Json::exception& failure) {
        // "[name.of.the.exception] parse error at line 3, column 5: ..."
        const std::string_view what = failure.what();
        invalid(what.substr(what.find("] ") + 2));
    }
    return report;
}

using Checker = Report (*)(const fs::path&, std::stop_token);

// No checker for other extensions, .ts and .tsx among them: those have only the check of their
// project.
Checker checker_for(const fs::path& path) {
    static constexpr std::pair<std::string_view, Checker> checkers[] = {
        {".js", check_javascript}, {".mjs", check_javascript}, {".cjs", check_javascript},
        {".json", check_json},     {".ps1", check_powershell}, {".py", check_python},
        {".rs", check_rust},
    };
    const std::string extension = lower_case(path.extension().string());
    const auto found = std::ranges::find(checkers, extension, &std::pair<std::string_view, Checker>::first);
    return found == std::end(checkers) ? nullptr : found->second;
}

Json diagnostics_note(const DiagnosticsReport& report) {
    if (report.problems.empty()) {
        Json note = {{"checker", report.checker}, {"ok", true}};
        // Errors elsewhere in the project can be told beside "ok": true, which speaks of the
        // edited files alone.
        if (report.note) note["note"] = *report.note;
        return note;
    }
    return {{"checker", report.checker},
            {"ok", false},
            {"problems", report.problems},
            {"note", report.note.value_or("")},
            {"fix", fmt::format("Your edit left errors in {}. Fix them now (read_file the lines, then "
                                "edit_file) before moving on.",
                                report.where)}};
}

} // namespace

// A file's own checker goes first, and problems found by it end the check, which spares the slow
// look at the whole project. Otherwise the project's report is preferred, and the file's own
// stands in where there is none.
Report check_file_syntax(const fs::path& path, std::stop_token stop, const Edits& edits) {
    std::error_code unreadable;
    const auto size = fs::file_size(path, unreadable);
    // A file that is missing or whose size cannot be read gives no report either.
    if (unreadable || size > largest_checked) return std::nullopt;
    const Checker check = checker_for(path);
    const Report alone = check ? check(path, stop) : std::nullopt;
    if (alone && !alone->problems.empty()) return alone;
    const Report in_project = check_typescript(path, stop, edits);
    return in_project ? in_project : alone;
}

// In the order of the calls, and a file that is edited twice stands there twice. That is how
// tell_what_broke can see that another edit of it follows.
std::vector<fs::path> edited_by(std::span<const ToolCall> calls) {
    std::vector<fs::path> files;
    for (const ToolCall& call : calls)
        if (call.name == "write_file" || call.name == "edit_file")
            files.push_back(resolve_agent_path(ToolArguments(call.args).text("path")));
    return files;
}

void tell_what_broke(const ToolCallContext& context, const fs::path& edited, ToolOutcome& outcome) {
    const auto& [done, to_come] = context.edits;
    // The last edit of a file gets the check; before that it may be broken only because the work
    // is half done.
    if (std::ranges::find(to_come, edited) != to_come.end()) return;
    if (path_within_dir(edited, agent_scratch_dir())) return;
    // Those before it in the same project have waited for it, whatever has become of it.
    const auto project = typescript_project_of(edited);
    // The first file done in the same project. Without a project this would find any done file
    // that has none either, so the next line asks for `project` first.
    const auto before = std::ranges::find(done, project, typescript_project_of);
    if (outcome.failed() && (!project || before == done.end())) return;
    // When a.ts was edited and b.ts was to follow, the check of a.ts was put off. If the edit of
    // b.ts then fails, a.ts is checked here, since no later call would do it.
    const Report report = outcome.failed() ? check_typescript(*before, context.stop, context.edits)
                                           : check_file_syntax(edited, context.stop, context.edits);
    if (!report) return;
    // A failed call keeps its own text: what was found then concerns the earlier edits and stands
    // in the diagnostics alone.
    if (!report->problems.empty() && !outcome.failed()) {
        const std::string found =
            fmt::format(" - {} problem(s) found by {}", report->problems.size(), report->checker);
        outcome.text += found;
        if (outcome.amount) *outcome.amount += found; // the feed shows that in place of the text
    }
    outcome.data["diagnostics"] = diagnostics_note(*report);
}

} // namespace zizo
