// What is made anew when it is missing, as its name tells. src/keeper/ asks this too, which brings no library
// along, so neither does this file.
#pragma once

#include <cstring>
#include <string_view>

namespace zizo {

// Whether a path holds one of these as a whole name. One that ends in "-" stands for all that begin so.
template<std::size_t count>
constexpr bool holds_name(std::string_view path, const std::string_view (&names)[count]) {
    for (const std::string_view name : names)
        for (std::size_t at = path.find(name); at != path.npos; at = path.find(name, at + 1)) {
            const std::size_t end = at + name.size();
            if ((at == 0 || path[at - 1] == '/') &&
                (end == path.size() || path[end] == '/' || name.ends_with('-')))
                return true;
        }
    return false;
}

// By a tool for itself, while it does something else.
constexpr bool is_made_in_passing(std::string_view path) {
    constexpr std::string_view names[] = {"__pycache__", ".tox",          ".gradle",
                                          ".npm",        ".mypy_cache",   ".cargo/registry",
                                          ".ruff_cache", ".pytest_cache", ".coverage"};
    return holds_name(path, names);
}

// Or by a package manager that was told to, wherever it lies.
constexpr bool is_made_by_tools(std::string_view path) {
    constexpr std::string_view names[] = {"node_modules", ".venv", ".rustup"};
    return is_made_in_passing(path) || holds_name(path, names);
}

template<std::size_t count>
constexpr bool ends_in_one_of(std::string_view path, const std::string_view (&endings)[count]) {
    for (const std::string_view ending : endings)
        if (path.ends_with(ending)) return true;
    return false;
}

// By a build too, in a project. The user's own may be called so, or lie there: this only counts together with
// what git ignores, which holds his keys, local databases and uploads as well.
constexpr bool is_surely_made_by_build(std::string_view path_in_project) {
    constexpr std::string_view names[] = {"venv",  "build",      "dist",       "out",         "target",
                                          "obj",   "vendor",     ".next",      ".nuxt",       "coverage",
                                          "Pods",  "CMakeFiles", ".terraform", ".cache",      "htmlcov",
                                          "_site", ".eggs",      ".DS_Store",  "cmake-build-"};
    constexpr std::string_view endings[] = {".o", ".obj", ".a", ".so", ".pyc", ".class"};
    return ends_in_one_of(path_in_project, endings) || is_made_by_tools(path_in_project) ||
           holds_name(path_in_project, names);
}

// Or has an ending that other files have as well, such as measurements.
constexpr bool is_made_by_build(std::string_view path_in_project) {
    constexpr std::string_view endings[] = {".tmp", ".map", ".log", ".orig", ".rej", ".swp"};
    return ends_in_one_of(path_in_project, endings) || is_surely_made_by_build(path_in_project);
}

// Where they keep theirs.
inline constexpr std::string_view browsers[] = {".mozilla", ".config/chromium", ".config/google-chrome",
                                                "snap/chromium"};

// What is deleted there is gone, and its room is free again.
constexpr bool is_in_trash(std::string_view path) {
    return path.contains("/.local/share/Trash/") || path.contains("/.Trash-");
}

// A folder in which programs keep what is their own: nobody notes what they do there.
inline bool is_made_anew(const char* name) {
    return std::strcmp(name, ".git") == 0 || (name[0] == '.' && strcasestr(name, "cache")) ||
           is_made_by_tools(name) || holds_name(name, browsers);
}

} // namespace zizo
