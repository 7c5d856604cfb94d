/*
 * Gathers playbooks from two sources, the texts built into the program and the files in the user's
 * folder, and turns both into skills through one parser. The built-in ones are parsed once and
 * kept, while the folder is read again for each listing or deletion. A listing lays the user's
 * skills over the built-in ones, and the section for a run is made from it. Saving checks first,
 * then writes, then removes what is replaced.
 */
#include "agent/skills/skills.h"

#include "agent/shell.h"
#include "agent/skills/built_in.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/outside_text.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

namespace zizo {

namespace {

constexpr std::size_t longest_body = 12'000;

// As YAML has it: the indented lines below belong to the value, and a first one like ">-" only says how they
// are joined. Here they always become one line.
std::string value_at(std::span<const std::string_view> lines) {
    const std::string_view first = trim(lines[0].substr(lines[0].find(':') + 1));
    // Up to three characters, as in ">-" or "|2-", count as a sign and are dropped: ">-" above the
    // indented lines "one" and "two" gives "one two".
    const bool is_sign = first.size() <= 3 && (first.starts_with('>') || first.starts_with('|'));
    std::string joined(is_sign ? "" : first);
    for (const std::string_view line : lines.subspan(1)) {
        // A blank line does not end the value, and skipping it here keeps front() off an empty
        // line.
        if (is_blank(line)) continue;
        if (!is_white_space(line.front())) break;
        joined += fmt::format(" {}", trim(line));
    }
    std::string_view value = trim(joined);
    while (value.starts_with('"'))
        value.remove_prefix(1);
    while (value.ends_with('"'))
        value.remove_suffix(1);
    // Single quotes go only as a pair, and a doubled one inside stands for one: 'it''s' becomes
    // it's. The size check keeps a lone quote from counting as both ends.
    if (value.size() < 2 || !value.starts_with('\'') || !value.ends_with('\'')) return std::string(value);
    return replace_all(std::string(value.substr(1, value.size() - 2)), "''", "'");
}

// Without front matter the whole text is the body, and the name passed in holds. A "name:" line
// overrides that name even when its value is empty, and then the text is no skill.
std::optional<Skill> read_skill(std::string_view text, std::string name) {
    constexpr std::string_view mark = "\uFEFF", opening = "---", closing = "\n---";
    while (text.starts_with(mark))
        text.remove_prefix(mark.size());
    std::optional<std::string> description;
    if (const std::size_t end = text.find(closing);
        text.starts_with(opening) && end != std::string_view::npos) {
        // The opening has no line break before it, so the first closing lies at 3 or later and the
        // length cannot wrap: with the single line "name: a" between the marks it is found at 11,
        // which leaves 8 characters.
        const auto lines = split_lines(text.substr(opening.size(), end - opening.size()));
        for (std::size_t i = 0; i < lines.size(); ++i) {
            const auto rest = std::span(lines).subspan(i);
            if (lines[i].starts_with("name:")) name = value_at(rest);
            if (lines[i].starts_with("description:")) description = value_at(rest);
        }
        text.remove_prefix(end);
        while (text.starts_with(closing))
            text.remove_prefix(closing.size());
    }
    const std::string_view body = first_characters(trim(text), longest_body);
    if (name.empty() || body.empty()) return std::nullopt;
    if (!description) description = first_characters(split_lines(body).front(), 120);
    return Skill{std::move(name), std::move(*description), std::string(body)};
}

const std::vector<Skill>& built_in_skills() {
    static const std::vector<Skill> all = [] {
        std::vector<Skill> skills;
        for (const std::string_view file : built_in_skill_files())
            skills.push_back(read_skill(file, "").value());
        return skills;
    }();
    return all;
}

// What lies in the folder of skills: a skill's own folder, or its file.
struct StoredSkill {
    fs::path place;
    std::string name_of_place;
    std::optional<Skill> skill; // none: it cannot be read as one
};

// Entries that cannot be read as a skill stay in the result with none, so that a deletion can
// still find them by the name of their place.
std::vector<StoredSkill> stored_skills(const std::optional<fs::path>& folder) {
    constexpr std::uint64_t largest_file = 1024 * 1024;
    std::vector<StoredSkill> stored;
    for (const fs::path& place : entries_in(folder.value_or(""))) {
        const bool is_folder = leads_to_folder(place);
        if (!is_folder && place.extension() != ".md") continue;
        const std::string name = to_valid_utf8((is_folder ? place.filename() : place.stem()).native());
        const std::string text = read_file(is_folder ? place / "SKILL.md" : place, largest_file).value_or("");
        stored.push_back({place, name, is_valid_utf8(text) ? read_skill(text, name) : std::nullopt});
    }
    // Of two with one name the later holds, and that has to be the one that was saved here.
    std::ranges::sort(stored, {}, [](const StoredSkill& one) {
        // False sorts before true: with report.md and report/SKILL.md both named "report", the
        // folder comes last, and its text is the one listed.
        return std::pair(one.skill && one.place.filename() == one.skill->name, one.place);
    });
    return stored;
}

// Its folder goes too, if nothing else lies in it.
Result<> remove_text_of(const StoredSkill& stored) {
    std::error_code error, not_empty;
    const bool has_folder = is_folder(stored.place);
    fs::remove(has_folder ? stored.place / "SKILL.md" : stored.place, error);
    if (error) return fail(system_error_text(error.value()));
    if (has_folder) fs::remove(stored.place, not_empty);
    return {};
}

} // namespace

// A run of other characters becomes one dash, and none at the start. The result holds no slash or
// dot, so it is a single name in a path, but it can be empty, as for "!!!".
std::string skill_slug(std::string_view name) {
    std::string slug;
    for (const char letter : lower_case(name)) {
        if ((letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9'))
            slug += letter;
        else if (!slug.empty() && !slug.ends_with('-'))
            slug += '-';
    }
    if (slug.ends_with('-')) slug.pop_back();
    return slug.substr(0, 48);
}

Skills::Skills(const std::optional<fs::path>& app_folder) {
    if (app_folder) skills_dir_ = *app_folder / "skills";
}

std::vector<Skill> Skills::list_skills() const {
    std::vector<Skill> skills = built_in_skills();
    for (StoredSkill& stored : stored_skills(skills_dir_)) {
        if (!stored.skill) continue;
        // The name is compared before the skill is moved away. This also drops an earlier skill of
        // the user's own, and the later one goes to the end of the list.
        std::erase_if(skills, [&](const Skill& earlier) { return earlier.name == stored.skill->name; });
        skills.emplace_back(std::move(*stored.skill)).user = true;
    }
    return skills;
}

Result<> Skills::check_skill(const std::string& name, const std::string& description,
                             const std::string& body) {
    const std::string slug = skill_slug(name);
    if (slug.empty()) return fail("A skill needs a name (letters, numbers, dashes).");
    if (std::ranges::count(built_in_skills(), slug, &Skill::name) > 0)
        return fail(fmt::format("\"{}\" is a built-in skill; pick another name.", slug));
    const std::string_view steps = trim(body);
    if (steps.size() < 20) return fail("The skill's steps are empty or too short to be useful.");
    // Counted in characters, as the cut in read_skill() is, so a body that passes is not shortened
    // by it later.
    if (count_characters(steps) > longest_body)
        return fail("The skill is longer than 12,000 characters; shorten it.");
    if (is_blank(description)) return fail("A skill needs a one-line description saying when to use it.");
    return {};
}

Result<std::string> Skills::save_skill(const std::string& name, const std::string& description,
                                       const std::string& body,
                                       const std::optional<std::string>& replaces) const {
    TRY(check_skill(name, description, body));
    if (!skills_dir_) return fail("no config folder");
    const std::string slug = skill_slug(name);
    std::string line(first_characters(trim(description), 160));
    // The value has to stay on one line: a line break would end it, and the text after it could be
    // read as another key.
    std::ranges::replace(line, '\n', ' ');
    std::ranges::replace(line, '"', '\'');
    TRY(replace_file(*skills_dir_ / slug / "SKILL.md",
                     fmt::format("---\nname: {}\ndescription: \"{}\"\n---\n{}\n", slug, line, trim(body)),
                     Access::only_the_owner));
    // Comes after the write, so a failed save leaves the old skill. The folder is read anew: if
    // the new text took the old one's file, the old name is no longer found there and the new text
    // stays. With an unchanged name, this would remove what was just saved.
    if (replaces && replaces != slug)
        for (const StoredSkill& stored : stored_skills(skills_dir_))
            if (stored.skill && stored.skill->name == replaces) TRY(remove_text_of(stored));
    return slug;
}

std::optional<fs::path> Skills::file_of(const std::string& name) const {
    const fs::path file = skills_dir_.value_or("") / skill_slug(name) / "SKILL.md";
    return skills_dir_ && is_there(file) ? std::optional(file) : std::nullopt;
}

Result<> Skills::skill_delete(const std::string& name) const {
    if (!skills_dir_) return fail("no config folder");
    const std::string slug = skill_slug(name);
    const auto all = stored_skills(skills_dir_);
    std::vector<StoredSkill> meant;
    // All that share the name go together; one left behind would show up in the list again.
    std::ranges::copy_if(all, std::back_inserter(meant), [&](const StoredSkill& stored) {
        return stored.skill && stored.skill->name == name;
    });
    // A name with an empty slug can still be deleted when it matches exactly above.
    if (meant.empty() && slug.empty()) return fail("bad skill name");
    if (meant.empty())
        std::ranges::copy_if(all, std::back_inserter(meant), [&](const StoredSkill& stored) {
            // Reaches entries whose text cannot be read, or gives another name than their folder
            // or file has.
            return equal_ignoring_ascii_case(stored.name_of_place, slug);
        });
    if (meant.empty()) return fail(fmt::format("No user skill named \"{}\".", slug));

    for (const StoredSkill& stored : meant) {
        std::error_code error;
        fs::remove_all(stored.place, error); // of a link, the link alone
        if (error) return fail(system_error_text(error.value()));
    }
    return {};
}

std::string Skills::section_for_a_run() const {
    std::string section = "[SKILLS - playbooks for common jobs. If the task matches one, call "
                          "use_skill(name) FIRST and follow it]\n";
    constexpr std::string_view for_powershell[] = {"linux-and-wsl", "windows-powershell-cheatsheet"};
    // A user's skill is listed even under one of these names; has_powershell() is asked for
    // built-in ones only.
    for (const Skill& skill : list_skills())
        if (skill.user || has_powershell() || !is_one_of(skill.name, for_powershell))
            section += on_one_line(fmt::format("- {}: {}", skill.name, skill.description)) + "\n";
    if (skills_dir_)
        section += fmt::format("(The user can add their own skills as SKILL.md files in {}.)",
                               skills_dir_->string());
    return section;
}

} // namespace zizo
