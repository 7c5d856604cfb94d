#include "platform/linux/atspi/path_bars.h"

#include "platform/linux/atspi/accessible_answers.h"

#include <algorithm>
#include <list>

namespace zizo {

using namespace bus_interface;
using namespace toolkits;

namespace {

struct ShownControl {
    ElementReference reference;
    ControlType type = ControlType::unknown;
    Role role{};
    std::uint64_t states = 0;
    std::string text;
    std::list<ShownControl> children;
};

class BarReader {
public:
    BarReader(BusConversation& bus, const ProgramWindow& window) : bus_(bus), window_(window) {}

    PathBars read() {
        ShownControl top{window_.reference};
        ask_about(top, 0);
        if (!bus_.finish()) return {};
        collect(top);
        bars_.views = std::max(tabs_, panes_);
        return std::move(bars_);
    }

private:
    static constexpr int deepest = 40, most_children = 60;

    bool is_shown(const ShownControl& control) const {
        return has(control.states, window_.is_on(gtk_4) ? ElementState::visible : ElementState::showing);
    }

    static bool is_button(const ShownControl& control) {
        return control.type == ControlType::button || control.type == ControlType::check_box;
    }

    void ask_about(ShownControl& control, int depth) {
        bus_.ask(control.reference, accessible, "GetRole", [&control](DBusMessage* answer) {
            control.role = role_in(answer);
            control.type = control_type_of(control.role);
        });
        bus_.ask(control.reference, accessible, "GetState", [this, &control, depth](DBusMessage* answer) {
            using enum ControlType;
            control.states = states_in(answer);
            // GTK 4 calls a button by its class, unless it holds nothing but a label.
            if (is_button(control))
                return bus_.ask_property(control.reference, accessible,
                                         window_.is_on(gtk_4) ? "Description" : "Name",
                                         into(control.text, property_text));
            if (!is_shown(control) || depth == deepest) return;
            if (control.type == edit)
                return ask_text(bus_, control.reference,
                                [&control](std::string text) { control.text = std::move(text); });
            if (std::ranges::count(std::array{ControlType::table, tree, list, menu_bar, menu},
                                   control.type) == 0)
                ask_children(control, depth);
        });
    }

    void ask_children(ShownControl& control, int depth) {
        const auto take = [this, &control, depth](const std::vector<ElementReference>& children) {
            for (const ElementReference& child : children)
                ask_about(control.children.emplace_back(ShownControl{child}), depth + 1);
        };
        ask_children_of(bus_, control.reference, most_children, take);
    }

    void collect(const ShownControl& control) {
        if (!is_shown(control)) return;
        tabs_ += control.type == ControlType::tab_item;
        panes_ += control.type == ControlType::table;
        if (control.type == ControlType::edit) bars_.fields.push_back(control.text);
        ButtonRow row;
        bool shows_one = false;
        for (const ShownControl& child : control.children) {
            collect(child);
            if (!is_button(child)) continue;
            row.push_back(
                {child.text, child.role != Role::push_button, has(child.states, ElementState::checked)});
            shows_one |= is_shown(child);
        }
        if (shows_one) bars_.rows.push_back(std::move(row));
    }

    BusConversation& bus_;
    const ProgramWindow& window_;
    PathBars bars_;
    int tabs_ = 0, panes_ = 0;
};

} // namespace

PathBars read_path_bars(BusConversation& bus, const ProgramWindow& window) {
    return BarReader(bus, window).read();
}

} // namespace zizo
