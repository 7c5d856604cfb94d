// Which control is meant by an id or by a name.
#include "base/outside_text.h"
#include "base/text.h"
#include "desktop/element_finder.h"
#include "desktop/element_kinds.h"
#include "desktop/nothing_done.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>
#include <tuple>

namespace zizo {

namespace {

using Found = std::vector<FoundElement>;

constexpr Milliseconds time_to_read_rows = 500ms;

// What comes first decides. An open menu lies over the rest, a closed one comes after it, and a page is meant
// before the frame that the browser puts around it. Of what GTK has never drawn it tells one pixel.
auto likelihood_of(const FoundElement& element, const ElementTarget& target, bool is_to_be_filled) {
    const AccessibleNode& node = element.node;
    const bool is_drawn = node.box.width > 1 && node.box.height > 1,
               is_in_open_menu = node.in_popup && is_in_sight(node),
               is_interactive = std::ranges::count(interactive_types, node.type) > 0,
               may_be_clicked = !is_field(node.type); // a check box may be called like the field beside it
    // Arrays compare from the first entry on, and true is above false, so an earlier entry
    // outweighs the later ones together: a hidden control with the plain name that was asked for
    // beats a visible one that fits by its id.
    return std::array{plain_name(element.record.name) == plain_name(target.name),
                      !node.hidden,
                      is_drawn,
                      is_in_open_menu,
                      node.opener.path.empty(),
                      node.in_page,
                      is_interactive,
                      is_to_be_filled || may_be_clicked,
                      trim(node.name) == trim(target.name)}; // and not "Copy (2)" for "Copy (3)"
}

// Strikes out whatever is less likely than the best. Equals stay side by side, so the caller must
// still count what is left: none, one, or several that the model has to choose from.
void leave_the_likeliest(Found& found, const ElementTarget& target, bool is_to_be_filled) {
    // Many a date field is called "Day", as one of its parts is.
    if (std::ranges::any_of(found,
                            [](const FoundElement& each) { return each.node.type == ControlType::calendar; }))
        std::erase_if(found,
                      [](const FoundElement& part) { return lies_in(part.node, ControlType::calendar); });
    const auto likelihood = [&](const FoundElement& each) {
        return likelihood_of(each, target, is_to_be_filled);
    };
    // There is no greatest element to look at in an empty list, and find_named may come here with
    // one.
    if (found.empty()) return;
    const auto highest = likelihood(*std::ranges::max_element(found, {}, likelihood));
    std::erase_if(found, [&](const FoundElement& each) { return likelihood(each) != highest; });
    // The copy is needed because erase_if moves elements about while the condition still searches
    // them. Whatever holds another candidate goes, so the innermost one remains.
    const Found all = found; // a control, its label and the row around it are one
    std::erase_if(found, [&](const FoundElement& outer) {
        return std::ranges::any_of(
            all, [&](const FoundElement& inner) { return lies_in(inner.node, outer.node.reference); });
    });
}

std::unexpected<Failure> takes_no_text(const FoundElement& element) {
    // Of a table's cells most programs don't tell whether they can be edited.
    return fail(fmt::format("\"{}\" is a {} and takes no text", element.record.name, element.record.role),
                fmt::format("- {}", is_row(element.node.type)
                                        ? "if it can be edited, click it, press f2 and send type_text"
                                        : "find_elements lists the fields"));
}

bool has_letters(const std::string& text) {
    const auto characters = to_characters(text);
    return std::ranges::any_of(characters, is_letter);
}

// What a row is called stays, while its progress may be counted.
std::vector<std::string> names_among(std::vector<std::string> texts) {
    // {"Backup", "45%"} becomes {"Backup"}, but {"12", "45%"} stays whole, since nothing would be
    // left of it.
    if (std::ranges::any_of(texts, has_letters)) std::erase_if(texts, std::not_fn(has_letters));
    return texts;
}

std::vector<std::string> plain_names(const std::vector<std::string>& names) {
    std::vector<std::string> plain;
    std::ranges::transform(names, std::back_inserter(plain), plain_name);
    return plain;
}

// How many texts agree before the first difference: 2 for {"a", "b", "c"} and {"a", "b", "d"}. The
// shorter list ends the comparison.
std::size_t common_beginning(const std::vector<std::string>& one, const std::vector<std::string>& other) {
    return std::size_t(std::ranges::mismatch(one, other).in1 - one.begin());
}

// The seen texts may be fewer than the row has, as tell_apart cuts them, so they need only be its
// beginning. The order of the arguments matters: a row that has become shorter than what was seen
// is another one.
bool is_same_row(const std::vector<std::string>& seen, const std::vector<std::string>& texts) {
    return common_beginning(plain_names(seen), plain_names(names_among(texts))) == seen.size();
}

using Kind = std::tuple<ControlType, std::string, bool>;

// Some programs have each list a second time, which they show only on request.
Kind kind_of(const FoundElement& element) {
    return {element.node.type, plain_name(element.record.name), element.node.hidden};
}

// In a list it is the row itself, with all its cells. Else it is as much around the control as holds no other
// one of its name.
std::optional<std::size_t> level_of_row(const AccessibleNode& node,
                                        const std::map<ElementReference, int>& twins_in) {
    // Holders run from the innermost outwards, and the map must know each of them, as note_rows
    // sees to. With twins, `end` is the first holder that has more than one of them, and the one
    // before it is the row. Without twins, `end` is the first holder after an unbroken run of row
    // types: rows at 1 and 2 and a list at 3 give level 2.
    const auto& holders = node.holders;
    const bool has_twins = !holders.empty() && twins_in.at(holders.back().reference) > 1;
    const auto end =
        has_twins
            ? std::ranges::find_if(
                  holders, [&](const AccessibleHolder& holder) { return twins_in.at(holder.reference) > 1; })
            : std::ranges::find_if(std::ranges::find_if(holders, is_row, &AccessibleHolder::type),
                                   holders.end(), std::not_fn(is_row), &AccessibleHolder::type);
    // The first test also catches an element without holders, before std::prev would step in front
    // of the beginning. When there is no row type at all, `end` is behind the last holder, which
    // is then no row either.
    if (end == holders.begin() || (!has_twins && !is_row(std::prev(end)->type))) return std::nullopt;
    return std::size_t(end - holders.begin()) - 1;
}

// By as few texts as that takes, from the beginning of their rows.
void tell_apart(const std::vector<FoundElement*>& twins) {
    // Copied beforehand, because the loop below shortens the rows of the twins one after the
    // other, and the later ones must still be compared with the full texts.
    std::vector<std::vector<std::string>> rows;
    for (const FoundElement* each : twins)
        rows.push_back(plain_names(each->row));
    for (std::size_t i = 0; i < twins.size(); ++i) {
        std::size_t longest_common = 0;
        for (std::size_t other = 0; other < twins.size(); ++other)
            if (other != i) longest_common = std::max(longest_common, common_beginning(rows[i], rows[other]));
        // Rows {"a", "x"} and {"a", "y"} have 1 text in common, so both keep 2 and are alone. Two
        // equal rows keep all their texts and are not alone, and neither is a twin whose row is
        // empty. A single member keeps just its first text.
        twins[i]->alone = twins.size() == 1 || longest_common < rows[i].size();
        twins[i]->row.resize(std::min(longest_common + 1, rows[i].size()));
    }
}

// A browser adds to the title of a tab's page: "My album - Memory usage - 22.9 MB".
bool begins_with_title(std::string_view tab, const std::string& wanted) {
    // Each separator in turn is tried as the end of the title, so "My album" and "My album -
    // Memory usage" both fit the example above. The whole name is left to is_called.
    for (std::size_t end = tab.find(" - "); end != tab.npos; end = tab.find(" - ", end + 1))
        if (plain_name(tab.substr(0, end)) == wanted) return true;
    return false;
}

// A cell is called by its place, and many a text only by what it says. What a row says below its title,
// nobody calls it by.
bool is_called(const FoundElement& element, const std::string& wanted) {
    const AccessibleNode& node = element.node;
    const bool is_known_by_value = is_blank(node.name) || node.type == ControlType::data_item;
    if (node.type == ControlType::tab_item && begins_with_title(node.name, wanted)) return true;
    // `wanted` must already be a plain name, since only the other side is made plain here. In a
    // text without a line break find gives npos, and substr then keeps the whole of it.
    const std::string_view names[] = {element.record.name, node.id,
                                      is_known_by_value ? node.value : node.name};
    return std::ranges::any_of(names, [&](std::string_view name) {
        return plain_name(name) == wanted || plain_name(name.substr(0, name.find('\n'))) == wanted;
    });
}

// Looser than is_called: the words may stand anywhere. The value counts only where the name is
// blank, even for a cell.
bool is_called_in_part(const FoundElement& element, const std::string& wanted) {
    const AccessibleNode& node = element.node;
    return plain_signs(is_blank(node.name) ? node.value : node.name).contains(wanted);
}

} // namespace

// An element that the model has seen is looked up again by its reference; if it has gone or been
// hidden, its successor is tried, and then the name, if one was given. Without a seen element the
// name decides alone.
Result<FoundElement> ElementFinder::find_meant(const ElementTarget& target, Use use) {
    if (!target.seen) return find_named(target, use);
    const FoundElement& seen = *target.seen;
    if (use == Use::takes_value && !takes_value(seen.node)) return takes_no_text(seen);
    if (window_.id != seen.window)
        return nothing_done(fmt::format("{}, the {}, is not in the window \"{}\"", seen.record.id,
                                        called(seen.record), window_.title),
                            "Call find_elements again, or focus_window the other one first.");
    auto same = look_again(seen);
    // Asked before `same` is judged, because an empty answer after a stop doesn't show that the
    // element has gone.
    if (stop_.stop_requested()) return stopped();
    // Some programs only hide what they have replaced.
    const bool is_put_away = same && same->node.hidden && !seen.node.hidden;
    // A successor needs no check_unchanged, as find_successor has compared its kind and its row
    // already. If there is none, a hidden element is still returned as it is, and click and
    // perform_action refuse it themselves.
    if (!same || is_put_away)
        if (auto successor = find_successor(seen)) return std::move(*successor);
    if (same) {
        TRY(check_unchanged(seen, *same));
        return std::move(*same);
    }
    if (!target.name.empty()) return find_named(target, use);
    return nothing_done(
        fmt::format("{}, the {}, has gone from the window", seen.record.id, called(seen.record)),
        "Call find_elements again.");
}

// Completes `now` with the id and the row by which the model knows it, and refuses when its name
// or its row has changed.
Result<> ElementFinder::check_unchanged(const FoundElement& seen, FoundElement& now) {
    const auto known = std::ranges::find(run_.found, seen.record.id,
                                         [](const FoundElement& each) { return each.record.id; });
    const auto refuse = [&](const std::string& what) {
        // What the run remembers is replaced by the present state, so the same call sent again is
        // compared with that and goes through, unless something changes once more.
        if (known != run_.found.end()) *known = now;
        return nothing_done(fmt::format("{} {}", seen.record.id, what),
                            "If it is still the one that you mean, send the call again.");
    };
    // Has to come before any refusal, which stores `now` in the place of the element with this id.
    now.record.id = seen.record.id;
    now.row = seen.row;
    now.row_level = seen.row_level;
    if (lacks_own_name(now.node))
        now.record.name = seen.record.name;
    else if (plain_name(now.node.name) != plain_name(seen.node.name))
        return refuse(
            fmt::format("was the {} and is called \"{}\" now", called(seen.record), now.record.name));

    // Without a noted row the name has to do. The same goes for an element that now has fewer
    // holders than the level of its row, which would be read past the end.
    if (seen.row.empty() || seen.row_level >= now.node.holders.size()) return {};
    const ElementReference row = now.node.holders[seen.row_level].reference;
    const auto texts = accessibility_.texts_in({&row, 1}, time_to_read_rows, stop_).front();
    // No texts at all are no proof of another row, so the element passes.
    if (texts.empty() || is_same_row(seen.row, texts)) return {};
    now.row = names_among(texts);
    now.row.resize(std::min(now.row.size(), seen.row.size()));
    return refuse(fmt::format("is the {} in the row \"{}\" now, and no longer in \"{}\"", called(now.record),
                              join(now.row, ", "), join(seen.row, ", ")));
}

// Many programs draw a list anew after each change.
std::optional<FoundElement> ElementFinder::find_successor(const FoundElement& seen) {
    // Only an element that was told apart from its twins can be recognised again; otherwise a
    // namesake from the same row might be taken for it.
    if (!seen.alone || is_blank(seen.record.name)) return std::nullopt;
    Found found =
        collect({plain_name(seen.record.name), seen.record.role, 0, true}, Accessibility::Question().enough)
            .value_or(Found());
    // The level is checked here because the rows below are taken from the holders by that index.
    std::erase_if(found, [&](const FoundElement& each) {
        return kind_of(each) != kind_of(seen) || seen.row_level >= each.node.holders.size();
    });
    if (!seen.row.empty()) {
        std::vector<ElementReference> rows;
        for (const FoundElement& each : found)
            rows.push_back(each.node.holders[seen.row_level].reference);
        const auto texts = accessibility_.texts_in(rows, time_to_read_rows, stop_);
        // From the back, so that erasing leaves the earlier elements in step with their texts.
        for (std::size_t i = found.size(); i-- > 0;)
            if (!is_same_row(seen.row, texts[i])) found.erase(found.begin() + std::ptrdiff_t(i));
    }
    if (found.size() != 1) return std::nullopt;
    // What the model was told of the old field's value holds for the new one too, unless that has
    // an entry of its own.
    if (const auto told = run_.told_values.find(seen.node.reference); told != run_.told_values.end())
        run_.told_values.try_emplace(found.front().node.reference, told->second);
    return std::move(found.front());
}

// Goes from strict to loose: first the controls that are called exactly so, then those that have
// the words somewhere in their names. Several equals are offered by their ids, and nothing is
// done.
Result<FoundElement> ElementFinder::find_named(const ElementTarget& target, Use use) {
    const std::string wanted = plain_name(target.name);
    const bool is_to_be_filled = use == Use::takes_value;
    Found found = TRY(collect({wanted, target.role, 0, true}, Accessibility::Question().enough));
    if (found.empty())
        return fail(fmt::format("no element named \"{}\" in the foreground window", target.name),
                    finds_nothing_at_all()
                        ? "- its program tells nothing of the controls there: use click, type_text "
                          "and press_key by the screenshot"
                        : "- if the screenshot shows it, click it there; else call find_elements again");
    if (is_to_be_filled) {
        // Kept for the refusal, which names a control that was found but takes no text.
        const FoundElement first = found.front();
        std::erase_if(found, [](const FoundElement& each) { return !takes_value(each.node); });
        if (found.empty()) return takes_no_text(first);
    }

    // A copy, since the looser second round starts from everything that was found.
    Found meant = found;
    std::erase_if(meant, [&](const FoundElement& each) { return !is_called(each, wanted); });
    leave_the_likeliest(meant, target, is_to_be_filled);
    if (meant.size() == 1) return std::move(meant.front());
    if (meant.size() > 1)
        return nothing_done(fmt::format("{} controls are called \"{}\"", meant.size(), target.name),
                            "Choose one by its id: " + offer(meant));

    std::erase_if(found, [&](const FoundElement& each) { return !is_called_in_part(each, wanted); });
    leave_the_likeliest(found, target, is_to_be_filled);
    // A few words of its text tell a field; one may as well be the label of another.
    const bool is_field_called_so =
        found.size() == 1 && takes_value(found.front().node) &&
        (wanted.contains(' ') || plain_signs(found.front().record.name).contains(wanted));
    // A lone partial match is used at once only if it takes a value. Any other control is merely
    // offered, so that part of a name doesn't set off something else.
    if (is_field_called_so) return std::move(found.front());
    if (found.empty())
        return fail(fmt::format("no element is called \"{}\"", target.name),
                    "- find_elements lists what there is");
    return nothing_done(fmt::format("no control is called just \"{}\"", target.name),
                        "These have it in their names, use the one that you mean by its id: " + offer(found));
}

// Lists the choice for the model and remembers what it lists, so that the ids in the answer can be
// used in the next call. Rows are noted first, while the candidates are still together to be
// compared.
std::string ElementFinder::offer(std::vector<FoundElement> choice) {
    constexpr std::size_t most = 12;
    note_rows(choice);
    std::string offered;
    for (FoundElement& candidate : choice) {
        // Of 15 candidates 12 are listed, then "; and 3 more"; those three aren't remembered and
        // get no id here.
        if (&candidate == choice.data() + most)
            return offered + fmt::format("; and {} more", choice.size() - most);
        const FoundElement& each = remember(std::move(candidate));
        offered += fmt::format("{}{} {} at ({}, {})", offered.empty() ? "" : "; ", each.record.id,
                               called(each.record), each.record.center().x, each.record.center().y);
        if (is_blank(each.record.name) && !is_blank(each.node.value))
            offered += fmt::format(" with \"{}\"", truncate_ellipsis(on_one_line(each.node.value), 40));
        if (!each.row.empty()) offered += fmt::format(" in \"{}\"", join(each.row, ", "));
        if (!is_in_sight(each.node)) offered += ", out of sight";
    }
    return offered;
}

void ElementFinder::note_rows(std::vector<FoundElement>& found) {
    constexpr std::size_t most = 400;
    // With more than this the rows stay unread and `alone` stays false, so find_successor won't
    // follow any of these elements later.
    if (found.size() > most) return;
    struct Family {
        // Counts the members of the family inside each holder; above 1, the holder is too wide to
        // be the row of one of them.
        std::map<ElementReference, int> members_in; // what holds them
        std::vector<FoundElement*> members;
    };
    std::map<Kind, Family> families;
    for (FoundElement& each : found) {
        Family& family = families[kind_of(each)];
        family.members.push_back(&each);
        for (const AccessibleHolder& holder : each.node.holders)
            ++family.members_in[holder.reference];
    }

    std::vector<ElementReference> rows;
    // Runs parallel to `rows`. The pointers lead into `found`, which must not grow or shrink until
    // the end.
    std::vector<FoundElement*> in_rows;
    for (auto& [kind, family] : families) {
        for (FoundElement* each : family.members) {
            const auto level = level_of_row(each->node, family.members_in);
            // Its row stays empty, so it counts as alone only when it is the sole one of its kind.
            if (!level) continue;
            each->row_level = *level;
            rows.push_back(each->node.holders[*level].reference);
            in_rows.push_back(each);
        }
    }
    // One question for all rows together, with one time limit, instead of one for each control.
    auto texts = accessibility_.texts_in(rows, time_to_read_rows, stop_);
    for (std::size_t i = 0; i < rows.size(); ++i)
        in_rows[i]->row = names_among(std::move(texts[i]));
    // Comes last, as each row is compared with those of the whole family.
    for (const auto& [kind, family] : families)
        tell_apart(family.members);
}

} // namespace zizo
