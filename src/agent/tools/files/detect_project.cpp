/*
 * Looks for well-known files in one folder and gathers what they tell in a Project, from which the
 * answer is made. The detectors run one after the other on the same Project, and their order
 * matters: the first command suggested for a role stays, so Node comes before Rust, Python and the
 * others. Only package.json is read; all else is judged by its name. A folder that holds none of
 * these files gives empty lists, not an error.
 */
#include "agent/tools/files/detect_project.h"

#include "base/files.h"
#include "base/folder_entries.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

namespace zizo {

namespace {

struct Project {
    // A reference, so the folder has to outlive the Project, as the parameter of detect_project
    // does.
    const fs::path& folder;
    std::vector<std::string> kinds{}, notes{};
    std::map<std::string, std::string> scripts{}, commands{}; // commands by role: "build", "test" ...

    bool has(const char* name) const { return is_there(folder / name); }
    bool has_any(std::initializer_list<const char*> names) const {
        return std::ranges::any_of(names, [&](const char* name) { return has(name); });
    }
    // The first to name a command for a role has the say.
    void suggest(const char* role, std::string command) { commands.try_emplace(role, std::move(command)); }
};

std::string package_manager(const Project& project) {
    if (project.has("pnpm-lock.yaml")) return "pnpm";
    if (project.has("yarn.lock")) return "yarn";
    return project.has_any({"bun.lockb", "bun.lock"}) ? "bun" : "npm";
}

// The script "lint" becomes "yarn lint" with yarn, but "pnpm run lint" with pnpm.
std::string run_script(const std::string& manager, std::string_view script) {
    if (manager == "npm" && script == "test") return "npm test";
    return fmt::format("{} {}{}", manager, manager == "yarn" ? "" : "run ", script);
}

void add_frameworks(Project& project, const Json& package) {
    static constexpr std::pair<const char*, const char*> frameworks[] = {{"next", "Next.js"},
                                                                         {"react", "React"},
                                                                         {"vue", "Vue"},
                                                                         {"svelte", "Svelte"},
                                                                         {"vite", "Vite"},
                                                                         {"express", "Express"},
                                                                         {"@tauri-apps/cli", "Tauri"},
                                                                         {"typescript", "TypeScript"},
                                                                         {"tailwindcss", "Tailwind"}};
    for (const auto& [name, label] : frameworks)
        for (const char* list : {"dependencies", "devDependencies"})
            if (const Json* packages = member(package, list); packages && member(*packages, name)) {
                project.kinds.push_back(label);
                // A package that stands in both lists would otherwise be named twice.
                break;
            }
}

void add_scripts(Project& project, const std::string& manager, const Json& scripts) {
    constexpr std::size_t most_scripts = 30, longest_script = 90;
    // Within a role the first name that the project has wins, as suggest keeps what came first:
    // with both "test" and "test:unit", npm gets "npm test".
    static const std::pair<const char*, std::vector<const char*>> roles[] = {
        {"build", {"build"}},
        {"test", {"test", "test:unit"}},
        {"lint", {"lint"}},
        {"typecheck", {"typecheck", "type-check", "check"}},
        {"dev", {"dev", "start", "serve"}}};
    // Only the list that is shown ends at 30 scripts. The roles below look into the whole of
    // `scripts`, so a script that was left out here can still become a command.
    for (const auto& [name, script] : scripts.items()) {
        if (project.scripts.size() == most_scripts) break;
        project.scripts[name] =
            truncate_ellipsis(script.is_string() ? script.get<std::string>() : "", longest_script);
    }
    for (const auto& [role, names] : roles)
        for (const char* name : names)
            if (scripts.contains(name)) project.suggest(role, run_script(manager, name));
}

void detect_node(Project& project) {
    const auto text = read_file(project.folder / "package.json", 10 << 20);
    // At most 10 MiB are read. A package.json that is missing or does not parse ends the detection
    // here, and the folder is not called a Node project.
    const auto package = text ? parse_json(*text) : fail("");
    if (!package) return;
    const std::string manager = package_manager(project);
    project.kinds.push_back(fmt::format("Node.js ({})", manager));
    add_frameworks(project, *package);
    // Without scripts, or with something else than an object in their place, the kinds and the
    // install command are still told.
    if (const Json* scripts = member(*package, "scripts"); scripts && scripts->is_object())
        add_scripts(project, manager, *scripts);
    // An install command is suggested only while node_modules is missing, so its presence in the
    // answer means that there is something to do.
    if (!project.has("node_modules")) {
        project.suggest("install", manager + " install");
        project.notes.push_back(
            "node_modules is missing: run the install command first (it can take a minute - use "
            "timeout_seconds 300).");
    }
    // After add_scripts, so that a typecheck script of the project's own goes before the plain
    // compiler.
    if (project.has("tsconfig.json")) project.suggest("typecheck", "npx tsc --noEmit");
}

void detect_rust(Project& project) {
    // A Cargo.toml in the folder itself goes before the one in src-tauri. For the latter the place
    // is added to the command as words, "cargo test (run in src-tauri)", for the model to read and
    // not for a shell.
    const bool here = project.has("Cargo.toml");
    if (!here && !project.has("src-tauri/Cargo.toml")) return;
    const std::string where = here ? "" : " (run in src-tauri)";
    project.kinds.push_back("Rust (cargo)");
    project.suggest("check", "cargo check" + where);
    project.suggest("test", "cargo test" + where);
    project.notes.push_back(
        "A cold cargo build is slow (minutes): run it with job_start or timeout_seconds 300, and prefer "
        "`cargo check` while iterating.");
}

void detect_python(Project& project) {
    if (!project.has_any({"pyproject.toml", "requirements.txt", "setup.py"})) return;
    project.kinds.push_back("Python");
    // One note or the other is given, by whether .venv or venv is there.
    project.notes.push_back(
        project.has_any({".venv", "venv"})
            ? "A virtual environment exists (.venv/venv): use its python rather than the global one."
            : "No virtual environment found: create one before installing packages (python3 -m venv .venv).");
    // In a folder with a test script in package.json or with a Cargo.toml the role is taken by
    // now, and pytest is not suggested.
    project.suggest("test", "python3 -m pytest");
}

void detect_others(Project& project, const std::vector<std::string>& names) {
    if (project.has("go.mod")) {
        project.kinds.push_back("Go");
        project.suggest("build", "go build ./...");
        project.suggest("test", "go test ./...");
    }
    if (project.has("Makefile")) project.kinds.push_back("Makefile");
    if (project.has_any({"docker-compose.yml", "docker-compose.yaml", "compose.yaml"})) {
        project.kinds.push_back("Docker Compose");
        project.suggest("services", "docker compose up (long-running: use job_start)");
    }
    // These files carry the name of the project, so they are found by their extension among all
    // names in the folder and not by a fixed name.
    if (std::ranges::any_of(names, [](const fs::path& name) {
            return name.extension() == ".csproj" || name.extension() == ".sln";
        })) {
        project.kinds.push_back(".NET");
        project.suggest("build", "dotnet build");
        project.suggest("test", "dotnet test");
    }
}

// The names go into JSON, which has to be UTF-8, so other bytes are replaced here. Sorting keeps
// the answer the same whatever order the folder is listed in.
std::vector<std::string> names_in(const fs::path& folder) {
    std::vector<std::string> names;
    for (const fs::path& entry : entries_in(folder))
        names.push_back(to_valid_utf8(entry.filename().string()));
    std::ranges::sort(names);
    return names;
}

} // namespace

Json detect_project(const fs::path& folder) {
    Project project{folder};
    std::vector<std::string> names = names_in(folder);
    detect_node(project);
    detect_rust(project);
    detect_python(project);
    detect_others(project, names);
    // Only now, since detect_others needs all the names. What is left, such as ".env" and
    // ".env.local", is told by name; the files are not opened.
    std::erase_if(names, [](const std::string& name) { return !name.starts_with(".env"); });
    if (!names.empty())
        project.notes.push_back(
            "Env files exist (names listed). Their contents are secrets: read a value only if a task needs "
            "it, and never paste one into an answer.");
    return {{"path", folder.string()},
            {"kinds", project.kinds},
            {"scripts", project.scripts},
            {"env_files", names},
            {"suggested_commands", project.commands},
            {"notes", project.notes}};
}

} // namespace zizo
