// Reads the rows of lists and tables over AT-SPI.
#include "platform/linux/atspi/texts_inside.h"

#include "base/text.h"
#include "platform/linux/atspi/accessible_answers.h"

#include <list>

namespace zizo {

using namespace bus_interface;

namespace {

constexpr std::int64_t most_parts = 80;

struct Part {
    Role role{};
    std::string name;
    std::list<Part> parts;
};

struct Row {
    Part whole;
    std::int64_t size = 0;
};

// The names of links are texts: many rows are called by one.
bool is_read(ControlType type) {
    return type == ControlType::hyperlink || type == ControlType::list_item ||
           type == ControlType::tree_item || !is_control(type);
}

void read(BusConversation& bus, const ElementReference& element, Row& row, Part& part) {
    bus.ask(element, accessible, "GetRole", into(part.role, role_in));
    // Firefox tells the words of a row only as the text of what holds them.
    bus.ask_property(element, accessible, "Name", [&bus, element, &part](DBusMessage* answer) {
        part.name = property_text(answer);
        if (part.name.empty() && is_read(control_type_of(part.role)))
            ask_text(bus, element, [&part](std::string text) { part.name = std::move(text); });
    });
    bus.ask_property(element, accessible, "ChildCount", [&bus, element, &row, &part](DBusMessage* answer) {
        const std::int64_t count = property_number(answer);
        row.size += std::max<std::int64_t>(count, 0);
        if (count <= 0 || row.size > most_parts || !is_read(control_type_of(part.role))) return;
        ask_children_of(bus, element, [&bus, &row, &part](const std::vector<ElementReference>& children) {
            for (const ElementReference& child : children)
                read(bus, child, row, part.parts.emplace_back());
        });
    });
}

// What holds texts is often called by all of them.
void collect(const Part& part, std::vector<std::string>& texts) {
    if (!is_read(control_type_of(part.role))) return;
    const std::size_t before = texts.size();
    for (const Part& each : part.parts)
        collect(each, texts);
    if (texts.size() == before && !is_blank(part.name)) texts.emplace_back(trim(part.name));
}

} // namespace

std::vector<std::vector<std::string>> texts_inside(BusConversation& bus,
                                                   std::span<const ElementReference> elements) {
    std::list<Row> rows;
    for (const ElementReference& element : elements) {
        Row& row = rows.emplace_back();
        read(bus, element, row, row.whole);
    }
    bus.finish();
    std::vector<std::vector<std::string>> texts;
    for (const Row& row : rows)
        if (auto& found = texts.emplace_back(); row.size <= most_parts) collect(row.whole, found);
    return texts;
}

} // namespace zizo
