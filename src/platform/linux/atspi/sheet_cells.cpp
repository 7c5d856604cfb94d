// Reads the cells of a spreadsheet over AT-SPI.
#include "platform/sheet_cells.h"

#include "base/text.h"
#include "platform/linux/atspi/accessible_answers.h"

#include <algorithm>
#include <list>

namespace zizo {

using namespace bus_interface;

namespace {

// Some show nothing.
std::string formula_in(DBusMessage* attributes) {
    // The loop has no step of its own: each inside() moves on past one pair, and the two text()
    // calls read first its name, then its value.
    for (BusAnswer all = BusAnswer(attributes).inside(); !all.at_end();) {
        BusAnswer attribute = all.inside();
        if (attribute.text() != "Formula") continue;
        const std::string formula = replace_all(attribute.text(), "\\", "");
        return formula.empty() ? "" : "=" + formula;
    }
    return {};
}

} // namespace

// Asks for the cells in a chain: the cell itself, then its text and attributes, then the name of a
// filled one. So it is the name that marks a cell as filled below.
Result<std::optional<AccessibleElement>> first_filled_cell(const ElementReference& sheet,
                                                           std::span<const CellPlace> cells,
                                                           Milliseconds limit, std::stop_token stop) {
    AccessibilityBus desktop;
    BusConversation longer_way(desktop.connect(stop), limit, stop);
    BusConversation shorter_way(AccessibilityBus::connect_to(longer_way, sheet.program), limit, stop);
    BusConversation& bus = shorter_way ? shorter_way : longer_way;
    constexpr std::int32_t from_its_beginning = 0, to_its_end = -1;
    // A list, as the answers write into its elements by reference while more are added; a growing
    // vector would move them.
    std::list<AccessibleElement> elements;
    std::size_t empty_ones = 0;
    const auto look_into = [&](const ElementReference& cell, AccessibleElement& element) {
        const auto take_text = [&](DBusMessage* answer) { element.value = BusAnswer(answer).text(); };
        const auto take_formula = [&, cell](DBusMessage* answer) {
            // This counts on the text having been taken already, so GetText has to be asked before
            // GetAttributes.
            if (element.value.empty()) element.value = formula_in(answer);
            if (!element.value.empty())
                bus.ask_property(cell, accessible, "Name", into(element.name, name_in));
            else if (answer)
                ++empty_ones;
        };
        bus.ask(cell, text, "GetText", take_text, from_its_beginning, to_its_end);
        bus.ask(cell, accessible, "GetAttributes", take_formula);
    };
    for (const CellPlace& place : cells) {
        const auto take_cell = [&, &element = elements.emplace_back()](DBusMessage* answer) {
            if (const auto cell = BusAnswer(answer).reference()) look_into(*cell, element);
        };
        bus.ask(sheet, table, "GetAccessibleAt", take_cell, place.row, place.column);
    }
    bus.finish();
    const auto filled = std::ranges::find_if_not(elements, &std::string::empty, &AccessibleElement::name);
    if (filled != elements.end()) return *filled;
    // With three cells of which two are empty and one gave no answer, 2 < 3 makes this a failure
    // rather than "all are empty". No cells at all give 0 < 0, and so nothing.
    if (empty_ones < cells.size()) return fail("some cells can't be read");
    return std::nullopt;
}

} // namespace zizo
