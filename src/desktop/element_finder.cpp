/*
 * Searches the controls of one window by text and role, ranks the hits and stores them in the
 * run's state, so that a later call can point to one by its id. find_elements drives this: collect
 * asks the accessibility tree and lends nameless fields a label, drawbacks sets the order, and
 * remember files each hit under the id that resolve_element_target looks up. A stored element is a
 * snapshot, so look_again reads it anew by its reference, and wait_until polls on top of that.
 * Questions put through the member ask come back empty when the window doesn't answer; collect
 * reports that as a failure instead.
 */
#include "desktop/element_finder.h"

#include "base/clock.h"
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "desktop/element_labels.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace zizo {

namespace {

// Search and record cut at the same length, so a query can't hit words that the record no longer
// shows.
constexpr std::size_t longest_text = 160;

// Expects `wanted` to have gone through plain_signs already, as collect sees to; only the node's
// texts are folded here.
bool has_in_texts(const AccessibleNode& node, const std::string& wanted) {
    const auto contains = [&](std::string_view text) {
        return plain_signs(truncate_ellipsis_n(text, longest_text)).contains(wanted);
    };
    return contains(node.name) || contains(node.value) || contains(node.id);
}

ElementRecord record_of(const AccessibleNode& node) {
    ElementRecord record;
    record.role = word_for(node.type);
    record.name = truncate_ellipsis_n(node.name, longest_text);
    record.value = truncate_ellipsis_n(node.value, longest_text);
    record.automation_id = truncate_ellipsis_n(node.id, longest_text);
    if (node.has_value) record.actions.emplace_back("value");
    if (node.can_invoke) record.actions.emplace_back("invoke");
    if (node.can_toggle) record.actions.emplace_back("toggle");
    if (node.can_select) record.actions.emplace_back("select");
    if (node.can_expand) record.actions.emplace_back("expand");
    record.x = node.box.x;
    record.y = node.box.y;
    record.w = std::max(node.box.width, 0);
    record.h = std::max(node.box.height, 0);
    record.enabled = node.enabled;
    record.offscreen = node.offscreen;
    // Stays unset for the rest, and elements_to_json then writes no "checked". A radio button gets
    // it even when it can't be toggled.
    if (node.can_toggle || node.type == ControlType::radio_button) record.checked = node.checked;
    return record;
}

// Those without any of these come first, and the first one decides.
std::array<bool, 5> drawbacks(const ElementRecord& record, const std::string& wanted) {
    const std::string name = plain_name(record.name);
    // A control that can only be expanded ranks like one without any action.
    const bool is_usable =
        std::ranges::any_of(record.actions, [](std::string_view action) { return action != "expand"; });
    // Arrays compare from the left, and false sorts before true. For "send", an offscreen "Send"
    // starts with {false, true} and still beats a visible "Send later" with {true, false}. Without
    // a query the first and third are false throughout, as any name starts with an empty text.
    return {!wanted.empty() && name != wanted, record.offscreen, !name.starts_with(wanted), !record.enabled,
            !is_usable};
}

} // namespace

Result<std::vector<ElementRecord>> ElementFinder::find_elements(const ElementQuery& query) {
    const std::size_t limit = std::max<std::size_t>(query.limit, 1);
    // For the default limit of 40 this is 120, which leaves the sort more to choose from than is
    // returned.
    const std::size_t enough = 3 * limit;
    auto candidates = TRY(collect(query, enough));
    const std::string wanted = plain_name(query.query);
    // Has to be stable: among equals, the order in which collect delivered them remains.
    std::ranges::stable_sort(candidates, {},
                             [&](const FoundElement& each) { return drawbacks(each.record, wanted); });

    if (!candidates.empty()) note_pictured_values();
    // Counted before the cut, which would hide it. From 120 hits on, the reading may have ended
    // early, so `alone` is cleared below for all of them.
    const bool are_all = candidates.size() < enough;
    note_rows(candidates);
    if (candidates.size() > limit) candidates.resize(limit);
    std::vector<ElementRecord> records;
    for (FoundElement& candidate : candidates) {
        candidate.alone &= are_all;
        // Has to come before the move in the next statement, which takes the node away.
        run_.told_values[candidate.node.reference] = candidate.node.value;
        // The record is copied out at once, because the reference points into run_.found, from
        // which a later call may erase.
        records.push_back(remember(std::move(candidate)).record);
    }
    return records;
}

const FoundElement& ElementFinder::remember(FoundElement element) {
    constexpr std::size_t most = 2000, forgotten_at_once = 500;
    // When 2000 are stored, the oldest 500 go in one sweep and 1501 remain after the insertion.
    // The counter runs on regardless, so this doesn't hand a dropped id to another element.
    if (run_.found.size() == most)
        run_.found.erase(run_.found.begin(), run_.found.begin() + forgotten_at_once);
    element.record.id = fmt::format("u{}", ++run_.ids_given);
    return run_.found.emplace_back(std::move(element));
}

Result<ElementTarget> resolve_element_target(const DesktopState& run, std::string_view id,
                                             std::string_view name, std::string_view role) {
    id = trim(id);
    name = trim(name);
    // A known id wins over the name. An unknown one only fails if there is no name to fall back
    // on.
    for (const FoundElement& seen : run.found)
        if (!id.empty() && seen.record.id == id)
            return ElementTarget{std::string(name), std::string(trim(role)), seen};
    if (!name.empty()) return ElementTarget{std::string(name), std::string(trim(role))};
    if (id.empty()) return fail("pass id (from find_elements) or name");
    return fail(fmt::format("no element \"{}\" in the last find_elements result", id),
                "- call find_elements again (the window changed) or pass name");
}

Result<std::vector<FoundElement>> ElementFinder::collect(const ElementQuery& query, std::size_t enough) {
    const std::string wanted = plain_signs(trim(query.query));
    // Without a query, a control needs some text to be worth listing, except for a field in sight,
    // which can be filled even if nothing names it.
    const auto fits = [&wanted](const AccessibleNode& node) {
        if (!wanted.empty()) return has_in_texts(node, wanted);
        const bool says_something = !node.name.empty() || !node.value.empty() || !node.id.empty();
        return says_something || (is_field(node.type) && is_in_sight(node));
    };
    Accessibility::Question question;
    // A role that type_for doesn't know leaves the types empty, so the search isn't narrowed to
    // the interactive ones.
    if (const auto type = type_for(query.role))
        question.types = {*type};
    else if (wanted.empty() && !query.include_all && query.role.empty())
        question.types = interactive_types;
    // Nameless fields pass even if they don't match, since their label is found only later. The
    // second check with fits, at the end, drops those whose label doesn't match either.
    question.wanted = [&](const AccessibleNode& node) { return fits(node) || lacks_own_name(node); };
    question.hidden_too = !wanted.empty();
    // With a query there is no early end, as the best match may come late in the tree.
    if (wanted.empty()) question.enough = enough;

    // Keeps the failure, which the member of the same name turns into an empty list.
    const AskWindow ask = [&](const Accessibility::Question& each) {
        return accessibility_.descendants(window_.id, each, stop_);
    };
    auto nodes = ask(question);
    if (!nodes) return fail("tree walk failed: " + nodes.error().sentence, nodes.error().kind);
    // A text that has been found may be the label of a field, unless one is called so itself.
    const auto is_field_called_so = [&](const AccessibleNode& node) {
        return is_field(node.type) && is_in_sight(node) && !lacks_own_name(node) && fits(node);
    };
    const auto may_be_label = [&](const AccessibleNode& node) {
        return (node.type == ControlType::text || has_mark(node.type)) && fits(node);
    };
    // Where types were asked for, the texts weren't necessarily read, so a label can't be ruled
    // out. For "city" with the role "edit" only edits come back, and the text "City" beside one is
    // still unknown here.
    const bool has_label = !question.types.empty() || std::ranges::any_of(*nodes, may_be_label);
    if (wanted.empty())
        name_by_labels(*nodes, ask);
    else if (has_label && std::ranges::none_of(*nodes, is_field_called_so))
        name_by_labels(std::ranges::stable_partition(*nodes, fits), ask);

    std::vector<FoundElement> candidates;
    for (AccessibleNode& node : *nodes)
        if (fits(node)) candidates.push_back(placed(std::move(node)));
    return candidates;
}

FoundElement ElementFinder::placed(AccessibleNode node) const {
    // Made in a statement of its own, before the node is moved into the result.
    ElementRecord record = record_of(node);
    return {std::move(node), std::move(record), window_.id};
}

// None means that the element is gone or that the window didn't answer. The new record lacks the
// id that remember gave.
std::optional<FoundElement> ElementFinder::look_again(const FoundElement& element) {
    const ControlType type = element.node.type;
    auto nodes =
        ask({.types = type == ControlType::unknown ? std::vector<ControlType>() : std::vector{type},
             .wanted = [&](const AccessibleNode& node) { return node.reference == element.node.reference; },
             .enough = 1});
    return nodes.empty() ? std::nullopt : std::optional(placed(std::move(nodes.front())));
}

std::optional<FoundElement> ElementFinder::wait_until(const FoundElement& element, const Condition& holds,
                                                      Milliseconds limit) {
    std::optional<FoundElement> now;
    // Overwrites `now` at each try, so on success it holds the very state that met the condition.
    const auto is_so = [&] { return (now = look_again(element)) && holds(now->node); };
    return comes_true(is_so, limit) ? std::move(now) : std::nullopt;
}

// Checks at least once, even with a limit of zero. With 1500 ms and pauses of 40 ms that makes 38
// checks at most; an interrupted sleep ends it early.
bool ElementFinder::comes_true(const std::function<bool()>& holds, Milliseconds limit) {
    const auto end = system_clock().steady_now() + limit;
    do
        if (holds()) return true;
    while (system_clock().sleep(40ms, stop_) && system_clock().steady_now() < end);
    return false;
}

Result<FoundElement> ElementFinder::await_element(const ElementTarget& target) {
    FoundElement element = TRY(find_meant(target));
    if (!lies_in_dialog(element.node) || is_in_sight(element.node)) return element;
    // If it doesn't show up in time, the first finding is returned rather than a failure, so
    // callers may still get one that is out of sight.
    return wait_until(element, is_in_sight, time_to_act).value_or(element);
}

bool ElementFinder::finds_nothing_at_all() {
    // Also true when the window doesn't answer.
    return ask({.types = interactive_types, .hidden_too = false, .enough = 1}).empty();
}

ElementFinder::Nodes ElementFinder::in_sight(std::vector<ControlType> types) {
    Nodes nodes = ask({.types = std::move(types), .hidden_too = false});
    std::erase_if(nodes, std::not_fn(is_in_sight));
    return nodes;
}

// The model has read them in its last picture, if nobody has done anything since.
void ElementFinder::note_pictured_values() {
    constexpr std::size_t longest = 80, narrowest_letter = 6;
    const GivenPicture& last = run_.picture;
    const bool is_pictured = last.only_one != 0
                                 ? last.only_one == window_.id
                                 : std::ranges::count(last.windows, window_.id, &SeenWindow::id) > 0;
    // Values count as read only if the last look was this picture and the user hasn't pressed
    // anything in the window since.
    if (!is_pictured || last.taken != run_.looked_at ||
        run_.history().user_pressed_in(window_.id) > last.taken)
        return;
    constexpr std::size_t most_looked_at = 300; // of many cells few are in sight
    for (const AccessibleNode& field : ask({.types = written_types,
                                            .hidden_too = false,
                                            .most_looked_at = most_looked_at,
                                            .limit = 500ms})) {
        // Judges by width whether the text fits: 30 characters need a field at least 180 wide.
        // Longer or broken texts may be cut off in the picture, so they aren't noted.
        const std::size_t length = count_characters(field.value);
        const bool is_seen_whole = length <= longest && !field.value.contains('\n') &&
                                   length * narrowest_letter <= std::size_t(field.box.width);
        if (is_in_sight(field) && is_seen_whole) run_.told_values[field.reference] = field.value;
    }
}

Json elements_to_json(const std::vector<ElementRecord>& records) {
    Json list = Json::array();
    for (const ElementRecord& record : records) {
        Json element{{"id", record.id},
                     {"role", record.role},
                     {"name", record.name},
                     {"x", record.x},
                     {"y", record.y},
                     {"w", record.w},
                     {"h", record.h},
                     {"enabled", record.enabled},
                     {"offscreen", record.offscreen},
                     {"can", record.actions}};
        if (record.checked) element["checked"] = *record.checked;
        if (!record.value.empty()) element["value"] = record.value;
        if (!record.automation_id.empty()) element["automation_id"] = record.automation_id;
        list.push_back(std::move(element));
    }
    return list;
}

std::string called(const ElementRecord& element) {
    return fmt::format("{} \"{}\"", element.role, element.name);
}

std::string capitalize_first(std::string_view text) {
    const std::string_view first = first_characters(text, 1);
    // Cuts by the size of the first character, which may take several bytes, and not by that of
    // its capital, which can differ.
    return upper_case(first).append(text.substr(first.size()));
}

} // namespace zizo
