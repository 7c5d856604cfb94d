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
    return has_mark(node.type) && node.box.width > 2 * node.box.height &&
           !lies_in(node, ControlType::tool_bar);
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

template<class Condition>
Neighbour nearest_in_row(const AccessibleNode& from, const Nodes& around, const Condition& is_wanted) {
    Neighbour nearest;
    for (const AccessibleNode& each : around) {
        const std::int64_t distance = std::max(from.box.x - each.box.right(), each.box.x - from.box.right());
        if (!is_wanted(each) || !is_in_sight(each) || !is_in_row_of(each.box, from.box) ||
            distance < -overlap)
            continue;
        if (!nearest.node || distance < nearest.distance) nearest = {&each, distance};
    }
    return nearest;
}

Neighbour next_in_row(const AccessibleNode& from, const Nodes& around, bool is_field_wanted) {
    return nearest_in_row(from, around, [&](const AccessibleNode& each) {
        return is_field(each.type) == is_field_wanted && each.box.x >= from.box.right() - overlap;
    });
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

// "Starts on [    ]" is the label of that line, and not of a text area below it or beside several lines.
bool belongs_to_next(const AccessibleNode& label, const AccessibleNode& field, const Nodes& around) {
    constexpr std::int64_t farthest = 40;
    const Neighbour next = next_in_row(label, around, true), text = next_in_row(label, around, false);
    if (!next.node) return false;
    if (is_in_row_of(label.box, field.box))
        return next.node->box.right() <= field.box.x + overlap &&
               field.box.height > 2 * next.node->box.height;
    return next.distance <= farthest && (!text.node || text.distance > next.distance);
}

std::string name_of_field(const AccessibleNode& field, const Nodes& around) {
    Neighbour label;
    for (const AccessibleNode& each : around) {
        const auto distance = distance_of_label(each.box, field.box);
        if (!distance || (label.node && *distance >= label.distance) || each.offscreen ||
            !may_be_label(each) || belongs_to_next(each, field, around))
            continue;
        const bool is_unit = std::ranges::any_of(around, [&](const AccessibleNode& number) {
            const Unit unit = unit_of(number, around);
            return unit.is_certain && unit.text == &each;
        });
        if (!is_unit) label = {&each, *distance};
    }
    const std::string name = label.node ? label.node->name : "";
    const Unit unit = unit_of(field, around);
    if (!unit.text) return name;
    return name.empty() ? unit.text->name : fmt::format("{} … {}", trim(name), trim(unit.text->name));
}

// A square may as well be a button with a picture. What explains a switch stands below its title, in a part
// of the row that holds nothing else.
std::string name_of_switch(const AccessibleNode& control, std::span<const AccessibleNode> nodes,
                           const Nodes& around) {
    const auto is_text = [](const AccessibleNode& node) { return node.type == ControlType::text; };
    const AccessibleNode* const text = nearest_in_row(control, around, is_text).node;
    if (!text || 2 * control.box.width <= 3 * control.box.height) return "";
    const auto stands_above = [&](const AccessibleNode& each) {
        const auto is_of_another = [&](const AccessibleNode& other) {
            return &other != &control && other.type == ControlType::check_box &&
                   is_in_row_of(each.box, other.box);
        };
        return is_text(each) && is_in_sight(each) && !text->holders.empty() &&
               lies_in(each, text->holders.front().reference) &&
               (&each == text || std::ranges::none_of(nodes, is_of_another));
    };
    const bool is_beside = text->holders.empty() || lies_in(control, text->holders.front().reference);
    return is_beside ? text->name : std::ranges::find_if(around, stands_above)->name;
}

} // namespace

void name_by_labels(std::span<AccessibleNode> nodes, const AskWindow& ask) {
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
    for (AccessibleNode& node : nodes) {
        if (!lacks_name(node)) continue;
        // What a list in a row of settings shows beside its own name is what is chosen.
        std::vector<std::string_view> shown;
        for (const AccessibleNode& text : *around)
            if (!is_field(text.type) && !text.offscreen && common_part(text.box, node.box) == text.box)
                shown.push_back(text.name);
        if (shown.size() > 1 && shown.front() == node.name) {
            node.value = shown.back();
            continue;
        }
        std::string name =
            is_field(node.type) ? name_of_field(node, *around) : name_of_switch(node, nodes, *around);
        if (name.empty() || name == node.name) continue;
        if (!node.name.empty()) node.value = std::move(node.name);
        node.name = std::move(name);
    }
}

} // namespace zizo
