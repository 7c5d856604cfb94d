/*
 * Decides whether Python can do without the folders where it looks for modules first. The folders
 * of a line's commands and scripts are gathered, and for each a PythonsFolder lists the modules
 * once, then answers from that list and the origins whether the folder is needed and whether
 * strangers' files may lie there. One needed folder makes the answer no; otherwise one doubtful
 * folder is enough for yes.
 */
#include "agent/safety/python_modules.h"

#include "agent/safety/commands/program_text.h"
#include "agent/safety/commands/programs.h"
#include "agent/safety/outside_code.h"
#include "base/files.h"
#include "base/text.h"

#include <algorithm>
#include <set>
#include <vector>

namespace zizo {

namespace fs = std::filesystem;

namespace {

class PythonsFolder {
public:
    PythonsFolder(fs::path folder, const CommandLine& line, const Origins& origins)
        : folder_(std::move(folder)), line_(line), origins_(origins), modules_(modules()) {}

    bool may_hold_strangers() const {
        // The nearest folder with an origin decides, beginning with this one, so what lies further
        // up no longer counts. Only without such an origin are the modules asked one by one.
        for (fs::path above = folder_; above.has_relative_path(); above = above.parent_path())
            if (const auto arrival = origins_.of(above)) return !arrival->may_run;
        return std::ranges::any_of(modules_, [&](const fs::path& file) { return is_strangers(file); });
    }

    // What is a stranger's and runs all the same was asked about before.
    bool is_needed() const {
        if (modules_.empty()) return false;
        const auto needs_it = [&](const PlainCommand& command) {
            return command.folder == folder_ && (may_run_what_it_finds(command) || imports_own(command));
        };
        return std::ranges::any_of(line_.all(), needs_it) ||
               std::ranges::any_of(line_.scripts, [&](const fs::path& script) {
                   // A script needs its folder if it has an origin itself, or if a module there is
                   // neither a stranger's nor a script of this line. A lone a.py without an origin
                   // that is itself the script needs nothing.
                   return script.parent_path() == folder_ && is_there(script) &&
                          (origins_.of(script) || std::ranges::any_of(modules_, [&](const fs::path& file) {
                               return !is_strangers(file) && std::ranges::count(line_.scripts, file) == 0;
                           }));
               });
    }

private:
    std::vector<fs::path> modules() const {
        constexpr std::size_t most = 2000;
        static constexpr std::string_view endings[] = {".py", ".pyc", ".so"};
        std::vector<fs::path> found;
        std::error_code unreadable;
        for (fs::directory_iterator file(folder_, unreadable), end;
             !unreadable && file != end && found.size() < most; file.increment(unreadable))
            if (is_one_of(file->path().extension().native(), endings) ||
                fs::exists(file->path() / "__init__.py", unreadable))
                found.push_back(*file);
        return found;
    }

    bool is_strangers(const fs::path& file) const {
        const auto arrival = origins_.of(file);
        return arrival && !arrival->may_run;
    }

    bool imports_own(const PlainCommand& code) const {
        if (code.program != "program") return false;
        return std::ranges::any_of(imported_by(code.arguments), [&](const std::string& name) {
            return std::ranges::any_of(modules_, [&](const fs::path& file) {
                // For "package.part" the file has to be called "package"; a name without a dot is
                // compared whole.
                return file.stem() == name.substr(0, name.find('.')) && !is_strangers(file);
            });
        });
    }

    // Members are initialised in this order, and modules() reads folder_, so modules_ has to stay
    // behind it.
    const fs::path folder_;
    const CommandLine& line_;
    const Origins& origins_;
    const std::vector<fs::path> modules_;
};

} // namespace

bool python_has_to_pass_by(const CommandLine& read, const Origins& origins) {
    const OriginsWithin within(read, origins);
    if (!within.get().are_known()) return false;
    std::set<fs::path> folders;
    for (const PlainCommand& command : read.all())
        folders.insert(command.folder);
    for (const fs::path& script : read.scripts)
        folders.insert(script.parent_path());
    bool may_hold_strangers = false;
    for (const fs::path& place : folders) {
        const PythonsFolder looked_in(place, read, within.get());
        if (looked_in.is_needed()) return false;
        may_hold_strangers = may_hold_strangers || looked_in.may_hold_strangers();
    }
    return may_hold_strangers;
}

} // namespace zizo
