#pragma once

#include "base/files.h"
#include "base/record.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A playbook: how to do one kind of job well.
struct Skill {
    std::string name, description, body;
    bool user = false; // else it is built in

    FIELDS(Skill, name, description, body, user)
};

// The built-in skills, and the user's own: in the folder `skills`, each a NAME/SKILL.md or a NAME.md,
// Markdown with front matter. Nothing is kept in memory, so a file that was written by hand counts at once.
class Skills {
public:
    explicit Skills(const std::optional<fs::path>& app_folder);

    std::vector<Skill> list_skills() const; // one of the user's replaces a built-in one of its name
    // Whether it can be saved at all: the user is asked about no other.
    static Result<> check_skill(const std::string& name, const std::string& description,
                                const std::string& body);
    // Answers the name under which it was saved. Of the skill that it `replaces`, only the text is removed:
    // its steps may name what else lies in that folder.
    Result<std::string> save_skill(const std::string& name, const std::string& description,
                                   const std::string& body,
                                   const std::optional<std::string>& replaces = {}) const;
    // Of the skill that one of this name would replace; none: there is none.
    std::optional<fs::path> file_of(const std::string& name) const;
    Result<> skill_delete(const std::string& name) const; // by the name under which it is listed

    std::string section_for_a_run() const; // of its first turn

private:
    std::optional<fs::path> skills_dir_;
};

std::string skill_slug(std::string_view name); // "My Report!" becomes "my-report"

} // namespace zizo
