// What fields and switches are called that have no name of their own: by the texts around them.
#include "desktop/element_labels.h"

#include "base/text.h"
#include "desktop/element_kinds.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

using Nodes = std::vector<AccessibleNode>;

constexpr std::int64_t overlap = 4;

// The buttons of a tool bar may call themselves check boxes.
bool may_be_label(const AccessibleNode& node) {
    if (node.type == ControlType::text) return true;
    return (node.type == ControlType::check_box || node.type == ControlType::radio_button) &&
           node.box.width > 2 * node.box.height && !lies_in(node, ControlType::tool_bar);
}

bool is_in_row_of(const Rect& box, const Rect& field) {
    const std::int32_t middle = box.y + box.height / 2;
    return middle >= field.y && middle < field.bottom();
}

// How far a text is from the field that it stands before or above; none: it belongs to something else.
std::optional<std::int64_t> distance_of_label(const Rect& label, const Rect& field) {
    constexpr std::int64_t farthest_before = 500, farthest_above = 30, indent = 40;
    const std::int64_t before = field.x - label.right(), above = field.y - label.bottom();
    if (is_in_row_of(label, field) && before >= -overlap && before <= farthest_before)
        return std::max<std::int64_t>(before, 0);
    const bool begins_there = label.x >= field.x - indent && label.x < field.right();
    if (begins_there && above >= -overlap && above <= farthest_above) return farthest_before + above;
    return std::nullopt;
}

struct Neighbour {
    const AccessibleNode* node = nullptr;
    std::int64_t distance = 0;
};

Neighbour next_in_row(const AccessibleNode& from, const Nodes& around, bool is_field_wanted) {
    Neighbour next;
    for (const AccessibleNode& each : around) {
        const std::int64_t distance = std::int64_t{each.box.x} - from.box.right();
        if (is_field(each.type) != is_field_wanted || !is_in_sight(each) || distance < -overlap ||
            !is_in_row_of(each.box, from.box))
            continue;
        if (!next.node || distance < next.distance) next = {&each, distance};
    }
    return next;
}

struct Unit {
    const AccessibleNode* text = nullptr;
    bool is_certain = false; // else it may as well be the label of the next field
};

// "Alarm [2] hours [30] minutes": what stands close behind a number says what it counts. "Width [2] Height
// [3]" looks the same, but for its end.
Unit unit_of(const AccessibleNode& field, const Nodes& around) {
    constexpr std::int64_t farthest = 20;
    constexpr std::size_t longest = 20;
    if (field.type != ControlType::spinner) return {};
    const auto [text, before] = next_in_row(field, around, false);
    if (!text || text->type != ControlType::text || before > farthest || trim(text->name).ends_with(':') ||
        count_characters(text->name) > longest)
        return {};
    const auto [next, after] = next_in_row(*text, around, true);
    const Neighbour label = next_in_row(*text, around, false);
    if (!next || (label.node && label.distance < after)) return {text, true};
    const bool is_nearer = after >= 2 * std::max<std::int64_t>(before, overlap);
    if (next->type == ControlType::spinner)
        return after >= before && unit_of(*next, around).text ? Unit{text, is_nearer} : Unit{};
    return is_nearer ? Unit{text, true} : Unit{};
}

// A text area beside several lines is none of them.
bool belongs_to_line_before(const AccessibleNode& label, const AccessibleNode& field, const Nodes& around) {
    const Neighbour next = next_in_row(label, around, true);
    return next.node && next.node->box.right() <= field.box.x + overlap &&
           field.box.height > 2 * next.node->box.height;
}

// "Starts on [    ]", with a text area below.
bool belongs_to_field_beside(const AccessibleNode& label, const AccessibleNode& field, const Nodes& around) {
    constexpr std::int64_t farthest = 40;
    if (is_in_row_of(label.box, field.box)) return false;
    const Neighbour next = next_in_row(label, around, true), text = next_in_row(label, around, false);
    return next.node && next.distance <= farthest && (!text.node || text.distance > next.distance);
}

// A square may as well be a button with a picture.
bool is_switch(const AccessibleNode& node) {
    return node.type == ControlType::check_box && 2 * node.box.width > 3 * node.box.height;
}

const AccessibleNode* text_beside(const AccessibleNode& control, const Nodes& around) {
    const AccessibleNode* nearest = nullptr;
    std::int64_t shortest = 0;
    for (const AccessibleNode& text : around) {
        const std::int64_t distance =
            std::max(control.box.x - text.box.right(), text.box.x - control.box.right());
        if (text.type != ControlType::text || !is_in_sight(text) || !is_in_row_of(text.box, control.box) ||
            distance < -overlap || (nearest && distance >= shortest))
            continue;
        nearest = &text;
        shortest = distance;
    }
    return nearest;
}

// What explains a switch stands below its title, in a part of the row that holds nothing else.
const AccessibleNode& title_above(const AccessibleNode& text, const Nodes& nodes, const Nodes& around) {
    const auto lies_beside = [&](const AccessibleNode& node) {
        return !text.holders.empty() && lies_in(node, text.holders.front().reference);
    };
    const auto is_true_of_switch = [&](const auto& holds) {
        return std::ranges::any_of(
            nodes, [&](const AccessibleNode& node) { return is_switch(node) && holds(node); });
    };
    if (is_true_of_switch(lies_beside)) return text;
    const auto title = std::ranges::find_if(around, [&](const AccessibleNode& each) {
        const auto has_it_in_row = [&](const AccessibleNode& node) {
            return is_in_row_of(each.box, node.box);
        };
        return each.type == ControlType::text && is_in_sight(each) && lies_beside(each) &&
               each.box.bottom() <= text.box.y + overlap && !is_true_of_switch(has_it_in_row);
    });
    return title == around.end() ? text : *title;
}

} // namespace

void add_labelled_fields(Nodes& nodes, Accessibility::Question question, const AskWindow& ask) {
    const bool only_other_types = !question.types.empty() && !may_have_label(question.types.front());
    const bool has_label = std::ranges::any_of(nodes, may_be_label);
    if (only_other_types || (question.types.empty() && !has_label)) return;
    if (question.types.empty()) {
        question.types = field_types;
        question.types.push_back(ControlType::check_box);
    }
    question.wanted = lacks_own_name;
    question.hidden_too = false;
    auto fields = ask(question);
    if (!fields) return;
    name_by_labels(*fields, ask);
    std::erase_if(*fields, [&](const AccessibleNode& field) {
        return std::ranges::count(nodes, field.reference, &AccessibleNode::reference) > 0;
    });
    std::ranges::move(*fields, std::back_inserter(nodes));
}

void name_by_labels(Nodes& nodes, const AskWindow& ask) {
    const auto lacks_name = [](const AccessibleNode& node) {
        return lacks_own_name(node) && is_in_sight(node);
    };
    if (std::ranges::none_of(nodes, lacks_name)) return;
    constexpr ControlType labels[] = {ControlType::text, ControlType::check_box, ControlType::radio_button};
    std::vector<ControlType> types = field_types;
    types.insert(types.end(), std::begin(labels), std::end(labels));
    const auto around =
        ask({.types = std::move(types),
             .wanted = [](const AccessibleNode& node) { return is_field(node.type) || !is_blank(node.name); },
             .hidden_too = false,
             .enough = 3 * nodes.size() + 100, // they stand near the fields, also in the tree
             .limit = 2s});
    if (!around) return;
    std::vector<const AccessibleNode*> units;
    for (const AccessibleNode& each : *around)
        if (const Unit unit = unit_of(each, *around); unit.is_certain) units.push_back(unit.text);
    for (AccessibleNode& field : nodes) {
        if (!lacks_name(field)) continue;
        if (!is_field(field.type)) {
            if (const auto* text = is_switch(field) ? text_beside(field, *around) : nullptr)
                field.name = title_above(*text, nodes, *around).name;
            continue;
        }
        // What a list in a row of settings shows beside its own name is what is chosen.
        std::vector<std::string_view> shown;
        for (const AccessibleNode& label : *around)
            if (!is_field(label.type) && !label.offscreen && common_part(label.box, field.box) == label.box)
                shown.push_back(label.name);
        if (shown.size() > 1 && shown.front() == field.name) {
            field.value = shown.back();
            continue;
        }
        const AccessibleNode* nearest = nullptr;
        for (const AccessibleNode& label : *around) {
            const auto distance = distance_of_label(label.box, field.box);
            if (label.offscreen || !may_be_label(label) || !distance ||
                std::ranges::count(units, &label) > 0 || belongs_to_line_before(label, field, *around) ||
                belongs_to_field_beside(label, field, *around))
                continue;
            if (!nearest || *distance < *distance_of_label(nearest->box, field.box)) nearest = &label;
        }
        std::string name = nearest ? nearest->name : "";
        if (const Unit unit = unit_of(field, *around); unit.text)
            name = name.empty() ? unit.text->name : fmt::format("{} … {}", trim(name), trim(unit.text->name));
        if (name.empty() || name == field.name) continue;
        if (!field.name.empty()) field.value = std::move(field.name);
        field.name = std::move(name);
    }
}

} // namespace zizo
