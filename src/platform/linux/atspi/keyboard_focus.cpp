// Which control has the keyboard. Browsers are asked through AT-SPI's Collection interface, and GTK 4 through
// its Cache. Others would go through all that they have for it, and LibreOffice Calc, with a cell for each
// place of its sheets, never comes back: their tree is looked through from here.
#include "platform/keyboard_focus.h"

#include "base/comes_to_be.h"
#include "base/trace.h"
#include "platform/input.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/program_window.h"
#include "platform/linux/atspi/selected_text.h"
#include "platform/linux/x11/selection_watch.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace zizo {

using namespace bus_interface;
using namespace toolkits;

namespace {

constexpr std::int32_t three_lines = 64; // pixels; one line is as high at most on a screen with small ones
constexpr std::int64_t largest_family = 200; // what has more children is a list or a table
constexpr Milliseconds slowest_program = 1s, time_to_describe = 400ms, between_looks = 50ms;
// On a machine with three times the work that it can do, programs begin to answer within 45 ms, one time in
// 500 within 80, but may need 500 for all.
constexpr Milliseconds first_sign_of_life = 75ms;
constexpr std::int32_t most_focused = 8; // parts of one control
constexpr Milliseconds time_to_select = 500ms, between_looks_at_field = 10ms;

struct Control {
    ElementReference reference;
    Role role{};
    std::uint64_t states = 0;
    std::int64_t child_count = 0;
    std::string name;
    std::int32_t height = 0;

    bool is(ElementState state) const { return has(states, state); }
    bool takes_text() const { return is(ElementState::editable) || role == Role::terminal; }
    // A chat may have a field for several lines that is as high as one, and send what is there also with
    // Shift. A paragraph stands among others.
    bool shows_several_lines() const {
        return is(ElementState::multi_line) && (height >= three_lines || role == Role::paragraph);
    }
    // The current item of a list tells that it has the keyboard also when the list hasn't.
    bool has_keyboard() const { return is(ElementState::focused) && !is(ElementState::selectable); }
    bool is_menu() const { return role == Role::menu_bar || role == Role::menu || role == Role::popup_menu; }
};

// A rule of the Collection interface: what has this state, whatever else it is.
void append_rule(DBusMessageIter& place, ElementState state) {
    constexpr std::int32_t all = 1, none = 3;
    DBusMessageIter rule;
    const auto add_number = [](DBusMessageIter& to, std::int32_t number) {
        dbus_message_iter_append_basic(&to, DBUS_TYPE_INT32, &number);
    };
    const auto add_list = [&](const char* type, std::initializer_list<std::int32_t> numbers,
                              std::int32_t match) {
        DBusMessageIter list;
        dbus_message_iter_open_container(&rule, DBUS_TYPE_ARRAY, type, &list);
        for (const std::int32_t number : numbers)
            add_number(list, number);
        dbus_message_iter_close_container(&rule, &list);
        add_number(rule, match);
    };
    const std::uint64_t states = std::uint64_t{1} << int(state);
    const dbus_bool_t inverted = false;
    dbus_message_iter_open_container(&place, DBUS_TYPE_STRUCT, nullptr, &rule);
    add_list("i", {std::int32_t(states), std::int32_t(states >> 32)}, all);
    for (const char* type : {"{ss}", "i", "s"}) // attributes, roles, interfaces
        add_list(type, {}, none);
    dbus_message_iter_append_basic(&rule, DBUS_TYPE_BOOLEAN, &inverted);
    dbus_message_iter_close_container(&place, &rule);
}

class FocusSearch {
public:
    explicit FocusSearch(BusConversation& bus) : bus_(bus) {}

    FocusedControl find(std::uint32_t process) {
        const Programs programs = programs_on(bus_, process);
        bus_.await_first_answers_for(first_sign_of_life);
        do
            look_into(programs);
        while (is_browser_ && !is_told() && bus_.time_left() > slowest_program - time_to_describe &&
               system_clock().sleep(between_looks));
        trace("focus: {}, beside text controls: {}", field_ ? int(field_->role) : 0, has_text_control_);
        FocusedControl control = answer();
        control.hangs = control.kind == FocusedControl::Kind::unknown &&
                        std::ranges::any_of(programs.of_process, [this](const ElementReference& program) {
                            return bus_.has_lost(program.program);
                        });
        return control;
    }

    std::optional<ElementReference> field() const {
        return field_ ? std::optional(field_->reference) : std::nullopt;
    }

private:
    using Windows = std::vector<ElementReference>;

    // A browser that has just come to the front knows a moment later where it has the keyboard, and then how
    // high that field is.
    bool is_told() const { return has_text_control_ && (field_ ? field_->height > 0 : is_elsewhere_); }

    void look_into(const Programs& programs) {
        const auto& all = programs.of_process.empty() ? programs.in_sandboxes : programs.of_process;
        const bool is_certain = !programs.of_process.empty();
        for (const ElementReference& program : all)
            bus_.ask_property(program, application, "ToolkitName", [=, this](DBusMessage* answer) {
                const std::string toolkit = property_text(answer);
                if (toolkit == gtk_4)
                    return ask_children_of(bus_, program, [=, this](const Windows& windows) {
                        look_through_described(program, windows);
                    });
                const bool is_browser = toolkit == chromium || toolkit == firefox;
                is_browser_ |= is_browser;
                is_qt_ |= toolkit == qt;
                ask_children(program, [=, this](const ElementReference& window) {
                    is_certain ? look_into(window, is_browser) : look_into_active(window, is_browser);
                });
            });
        bus_.finish();
    }

    // What has had the keyboard is always among it, in GTK 4.18 nothing else that nobody has asked for. To
    // describe all the rest takes up to a second.
    void look_through_described(const ElementReference& program, const Windows& windows) {
        constexpr int between_reference_and_name = 5;
        bus_.ask({program.program, "/org/a11y/atspi/cache"}, "org.a11y.atspi.Cache", "GetItems",
                 [=, this](DBusMessage* answer) {
                     for (BusAnswer items = BusAnswer(answer).inside(); !items.at_end();) {
                         BusAnswer item = items.inside();
                         const auto element = item.reference();
                         for (int passed = 0; passed < between_reference_and_name; ++passed)
                             item.pass_over();
                         const auto control = std::make_shared<Control>(Control{.name = item.text()});
                         control->role = Role(item.number());
                         item.pass_over(); // its description
                         control->states = states_in(item);
                         has_text_control_ |= control->takes_text();
                         if (element) consider_within(windows, *element, *element, control);
                     }
                     if (!has_text_control_)
                         std::ranges::for_each(windows, [this](auto& each) { look_at(each); });
                 });
    }

    // What had the keyboard in a dialog that has closed still says that it has.
    void consider_within(const Windows& windows, const ElementReference& holder,
                         const ElementReference& element, const std::shared_ptr<Control>& control) {
        if (!control->is(ElementState::focused) || std::ranges::count(windows, holder) > 0)
            return consider(element, control);
        bus_.ask_property(holder, accessible, "Parent", [=, this](DBusMessage* answer) {
            const auto parent = property_reference(answer);
            if (parent && parent->path != root_path) consider_within(windows, *parent, element, control);
        });
    }

    void look_into_active(const ElementReference& window, bool of_browser) {
        bus_.ask(window, accessible, "GetState", [=, this](DBusMessage* answer) {
            if (has(states_in(answer), ElementState::active)) look_into(window, of_browser);
        });
    }

    void look_into(const ElementReference& window, bool of_browser) {
        if (!of_browser) return look_at(window);
        // Some begin to describe their pages only when somebody asks for this.
        bus_.ask(window, accessible, "GetAttributes", ignored);
        ask_for(window, ElementState::focused, most_focused);
        ask_for(window, ElementState::editable, 1);
    }

    void ask_for(const ElementReference& window, ElementState state, std::int32_t most) {
        constexpr std::uint32_t in_order = 1;
        const auto take = [this](DBusMessage* answer) {
            for (const ElementReference& match : references_in(BusAnswer(answer)))
                ask_about(match, [](const Control&) {});
        };
        const auto rule = [state](DBusMessageIter& place) { append_rule(place, state); };
        bus_.ask(window, collection, "GetMatches", take, rule, in_order, most, true);
    }

    void look_at(const ElementReference& element) {
        ask_about(element, [this, element](const Control& control) {
            const bool is_list = control.child_count > largest_family;
            if (control.child_count <= 0 || is_list || control.is_menu()) return;
            ask_children(element, [this](const ElementReference& child) { look_at(child); });
        });
    }

    // Much of what a program has is out of sight, and isn't asked any further.
    void ask_about(const ElementReference& element, std::function<void(const Control&)> then) {
        bus_.ask(element, accessible, "GetState",
                 [this, element, then = std::move(then)](DBusMessage* answer) {
                     const auto control = std::make_shared<Control>(Control{.states = states_in(answer)});
                     has_text_control_ |= control->takes_text();
                     if (control->is(ElementState::visible) || control->is(ElementState::focused))
                         ask_more_about(element, control, then);
                 });
    }

    void ask_more_about(const ElementReference& element, const std::shared_ptr<Control>& control,
                        const std::function<void(const Control&)>& then) {
        bus_.ask(element, accessible, "GetRole",
                 [control](DBusMessage* answer) { control->role = role_in(answer); });
        bus_.ask_property(element, accessible, "ChildCount", [=, this](DBusMessage* answer) {
            control->child_count = BusAnswer(answer).inside().number();
            consider(element, control);
            then(*control);
        });
    }

    void consider(const ElementReference& element, const std::shared_ptr<Control>& control) {
        has_text_control_ |= control->takes_text();
        if (!control->takes_text())
            is_elsewhere_ |= control->has_keyboard();
        else if (control->is(ElementState::focused))
            ask_name_and_height(element, control);
        else if (control->role == Role::paragraph)
            ask_again_with_caret(element, control);
    }

    // LibreOffice knows that a paragraph in a table has the keyboard only when somebody asks for its caret.
    void ask_again_with_caret(const ElementReference& paragraph, const std::shared_ptr<Control>& control) {
        bus_.ask_property(paragraph, text, "CaretOffset", ignored);
        bus_.ask(paragraph, accessible, "GetState", [=, this](DBusMessage* answer) {
            control->states = states_in(answer);
            if (control->is(ElementState::focused)) ask_name_and_height(paragraph, control);
        });
    }

    void ask_name_and_height(const ElementReference& field, const std::shared_ptr<Control>& control) {
        bus_.ask(
            field, component, "GetExtents",
            [control](DBusMessage* answer) { control->height = box_in(answer).height; }, on_screen);
        bus_.ask_property(field, accessible, "Name", [this, control, field](DBusMessage* answer) {
            control->name = property_text(answer);
            field_ = *control;
            field_->reference = field;
            bus_.forget_questions();
        });
    }

    void ask_children(const ElementReference& element, Told<const ElementReference&> told) {
        ask_children_of(bus_, element,
                        [told = std::move(told)](const std::vector<ElementReference>& children) {
                            std::ranges::for_each(children, told);
                        });
    }

    FocusedControl answer() const {
        using enum FocusedControl::Kind;
        if (!field_) return {!has_text_control_ ? unknown : is_elsewhere_ ? beside : somewhere};
        // Where a page draws the terminal, the field that takes its keys is called so.
        if (field_->role == Role::terminal || field_->name.starts_with("Terminal ")) return {terminal};
        return {.kind = field_->shows_several_lines() ? lines : line,
                .completes = field_->is(ElementState::supports_autocompletion),
                .goes_by_line = is_qt_ && !field_->is(ElementState::multi_line)};
    }

    BusConversation& bus_;
    std::optional<Control> field_;
    bool has_text_control_ = false, is_browser_ = false, is_qt_ = false;
    bool is_elsewhere_ = false; // the keyboard: in a control that tells of no text
};

class DesktopKeyboardFocus : public KeyboardFocus {
public:
    explicit DesktopKeyboardFocus(Input& input) : input_(input) {}

    FocusedControl control_in(const DesktopWindow& window, std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), slowest_program, stop);
        return FocusSearch(bus).find(window.process);
    }

    std::unique_ptr<FieldText> text_in(const DesktopWindow& window, std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), slowest_program, stop);
        const auto field = field_with_keyboard(bus, window.process);
        return field ? text_of(*field) : nullptr;
    }

    PutBack keep_caret_in(const DesktopWindow& window) override {
        (void)input_.wait_until_keys_are_read(time_to_select, {}); // they move the caret
        BusConversation bus(bus_.connect(), slowest_program);
        FocusSearch search(bus);
        search.find(window.process);
        const auto field = search.field();
        const auto place = field ? caret_place_in(bus, *field) : std::nullopt;
        if (!place) return go_behind_selection_in(window.id);
        if (place->selected > 0 || leaves_caret(*field)) return {};
        return [this, field = *field, caret = std::int32_t(place->caret)](const std::stop_token& stop) {
            put_caret_back(field, caret, stop);
        };
    }

private:
    bool leaves_caret(const ElementReference& field) {
        const std::lock_guard held(lock_);
        return leaves_caret_ == field;
    }

    void put_caret_back(const ElementReference& field, std::int32_t caret, const std::stop_token& stop) {
        bool is_put = false, has_text = true;
        for (auto waited = 0ms; waited < time_to_select; waited += between_looks_at_field) {
            BusConversation bus(bus_.connect(stop), time_to_describe, stop);
            const auto now = caret_place_in(bus, field);
            const bool is_selected = now && now->selected > 0 && now->selected == now->length;
            if (!now || (is_put && !is_selected)) return;
            if (is_selected && !is_put) {
                bus.ask(field, text, "SetCaretOffset", ignored, caret);
                bus.finish();
                is_put = true; // browsers answer before their page has done it
            }
            has_text &= now->length > 0;
            if (!system_clock().sleep(between_looks_at_field, stop)) return;
        }
        if (is_put || !has_text) return;
        const std::lock_guard held(lock_);
        leaves_caret_ = field;
    }

    // Some programs, as those in Java, don't tell where the caret was. Behind their text a letter replaces
    // nothing.
    PutBack go_behind_selection_in(WindowId window) {
        return [this, window,
                watch = std::make_shared<SelectionWatch>(xcb_window_t(window))](const std::stop_token& stop) {
            const auto has_selected = [&] { return watch->has_selected(); };
            if (comes_to_be(has_selected, time_to_select, between_looks_at_field, stop))
                (void)input_.press(std::array{*key_named("right")}, window);
        };
    }

    Input& input_;
    AccessibilityBus bus_;
    std::mutex lock_;
    // The last field that selected nothing: nobody waits for it again.
    std::optional<ElementReference> leaves_caret_;
};

} // namespace

std::optional<ElementReference> field_with_keyboard(BusConversation& bus, std::uint32_t process) {
    FocusSearch search(bus);
    search.find(process);
    return search.field();
}

std::unique_ptr<KeyboardFocus> desktop_keyboard_focus(Input& input) {
    return std::make_unique<DesktopKeyboardFocus>(input);
}

} // namespace zizo
