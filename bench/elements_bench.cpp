// Finding a control by its name among 2,000, against walking the tree with the accessibility library.

#include "measure.h"
#include "support/accessible_desktop.h"
#include "support/hands.h"

#include <atspi/atspi.h>

namespace zizo {
namespace {

// Asks for what an ElementRecord holds, no more.
int walk(AtspiAccessible* element) {
    g_free(atspi_accessible_get_name(element, nullptr));
    atspi_accessible_get_role(element, nullptr);
    g_free(atspi_accessible_get_accessible_id(element, nullptr));
    g_object_unref(atspi_accessible_get_state_set(element));
    if (AtspiComponent* component = atspi_accessible_get_component_iface(element)) {
        g_free(atspi_component_get_extents(component, ATSPI_COORD_TYPE_SCREEN, nullptr));
        g_object_unref(component);
    }
    if (AtspiEditableText* field = atspi_accessible_get_editable_text_iface(element)) {
        g_free(atspi_text_get_text(ATSPI_TEXT(field), 0, 1000, nullptr));
        g_object_unref(field);
    }
    int seen = 1;
    const int children = atspi_accessible_get_child_count(element, nullptr);
    for (int place = 0; place < children; ++place) {
        AtspiAccessible* child = atspi_accessible_get_child_at_index(element, place, nullptr);
        if (!child) continue;
        seen += walk(child);
        g_object_unref(child);
    }
    return seen;
}

void measure() {
    AccessibleDesktop desktop;
    const OpenProgram program({TEST_MANY_CONTROLS}, "Many controls");
    Hands hands;
    const auto finds = [&](const ElementQuery& query) {
        const auto found = hands.elements().find_elements(query);
        return found && !found->empty();
    };
    const ElementQuery by_name{.query = "order 499"}, everything{};
    if (!eventually([&] { return finds(by_name); })) return fmt::print("find_elements finds nothing\n");

    atspi_init();
    AtspiAccessible* all = atspi_get_desktop(0);
    int seen = 0;
    const double walked = std::ranges::min(times_of(5, [&] {
        atspi_accessible_clear_cache(all);
        seen = walk(all);
    }));
    const auto report = [&](const char* name, const ElementQuery& query) {
        const double found = std::ranges::min(times_of(5, [&] { finds(query); }));
        print_row(name, fmt::format("{:.0f} ms, {:.2f}", found, found / walked), "0.33",
                  fmt::format("walking {} elements with libatspi: {:.0f} ms", seen, walked));
    };
    report("find_elements by name among 2,000", by_name);
    report("find_elements without a name among 2,000", everything);
}

} // namespace
} // namespace zizo

int main() { zizo::measure(); }
