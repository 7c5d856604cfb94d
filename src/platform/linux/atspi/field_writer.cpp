// Writing at the caret through AT-SPI's Text and EditableText interfaces.
#include "platform/linux/atspi/field_writer.h"

#include "base/text.h"
#include "base/trace.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/program_window.h"

#include <optional>
#include <utility>

namespace zizo {

using namespace bus_interface;

namespace {

constexpr Milliseconds time_to_find = 500ms, slowest_answer = 5s, time_to_move = 200ms, between_looks = 5ms;
constexpr std::int64_t most_children = 1'000;

struct Place {
    ElementReference field;
    std::int32_t caret = 0;

    bool operator==(const Place&) const = default;
};

class FieldWriter : public TextWriter {
public:
    FieldWriter(std::uint32_t process, std::function<void()> wait_for_keys)
        : connection_(bus_.connect()), process_(process), wait_for_keys_(std::move(wait_for_keys)) {
        wait_for_keys_();
        find_caret();
        trace("typing: {}", caret_at_ ? "into " + caret_at_->field.path : "the program tells of no field");
    }

    // Most keys move the caret, most likely within the field or to the next one, and then nobody has to wait
    // for what else the program may do.
    bool has_passed(int /*presses*/) override {
        const auto last = caret_at_;
        const auto start = system_clock().steady_now();
        while (last && system_clock().steady_now() - start < time_to_move) {
            find_caret_near(last->field);
            if (caret_at_ && caret_at_ != last) return true;
            system_clock().sleep(between_looks);
        }
        wait_for_keys_();
        find_caret();
        return caret_at_.has_value();
    }

    bool write(const std::string& written) override {
        BusConversation bus(connection_.get(), slowest_answer);
        auto& [field, caret] = *caret_at_;
        const std::int32_t before = caret;
        std::int64_t length_before = 0, length = 0; // some say that it is done, and nothing has arrived
        const auto ask_length = [&](std::int64_t& length) {
            bus.ask_property(field, text, "CharacterCount", [&length](DBusMessage* answer) {
                length = BusAnswer(answer).inside().number();
            });
        };
        ask_length(length_before);
        bus.ask(
            field, editable_text, "InsertText", [](DBusMessage*) {}, before, written,
            std::int32_t(written.size()));
        ask_length(length);
        ask_caret(bus, field, [&](std::int32_t place) { caret = place; });
        if (!bus.finish() || length <= length_before) return false;
        if (caret == before) { // as in a field with a single line
            caret += std::int32_t(count_characters(written));
            bus.ask(
                field, text, "SetCaretOffset", [](DBusMessage*) {}, caret);
        }
        return bus.finish();
    }

private:
    void find_caret() {
        caret_at_.reset();
        if (!connection_) return;
        BusConversation bus(connection_.get(), time_to_find);
        for (const ElementReference& program : programs_on(bus, process_).of_process)
            search(bus, program);
        bus.finish();
    }

    void find_caret_near(const ElementReference& field) {
        caret_at_.reset();
        BusConversation bus(connection_.get(), time_to_find);
        bus.ask_property(field, accessible, "Parent", [&](DBusMessage* answer) {
            if (const auto parent = BusAnswer(answer).inside().reference())
                ask_children(bus, *parent, [&](const ElementReference& child) { look_at(bus, child); });
        });
        bus.finish();
    }

    void search(BusConversation& bus, const ElementReference& element) {
        look_at(bus, element);
        ask_children(bus, element, [this, &bus](const ElementReference& child) { search(bus, child); });
    }

    // LibreOffice still calls a paragraph focused when the caret has left it.
    void look_at(BusConversation& bus, const ElementReference& element) {
        bus.ask(element, accessible, "GetState", [this, &bus, element](DBusMessage* answer) {
            const std::uint64_t states = states_in(answer);
            if (!has(states, ElementState::focused) || !has(states, ElementState::editable)) return;
            ask_caret(bus, element, [this, &bus, element](std::int32_t caret) {
                if (caret < 0) return;
                caret_at_ = {element, caret};
                bus.forget_questions();
            });
        });
    }

    // A spreadsheet would list a billion cells.
    static void ask_children(BusConversation& bus, const ElementReference& element,
                             const Told<const ElementReference&>& told) {
        bus.ask_property(element, accessible, "ChildCount", [&bus, element, told](DBusMessage* answer) {
            const std::int64_t count = BusAnswer(answer).inside().number();
            if (count <= 0 || count > most_children) return;
            ask_children_of(bus, element, [told](const std::vector<ElementReference>& children) {
                std::ranges::for_each(children, told);
            });
        });
    }

    static void ask_caret(BusConversation& bus, const ElementReference& field, Told<std::int32_t> told) {
        bus.ask_property(field, text, "CaretOffset", [told = std::move(told)](DBusMessage* answer) {
            if (answer) told(std::int32_t(BusAnswer(answer).inside().number()));
        });
    }

    AccessibilityBus bus_;
    AccessibilityBus::Connection connection_;
    std::uint32_t process_;
    std::function<void()> wait_for_keys_;
    std::optional<Place> caret_at_;
};

} // namespace

std::unique_ptr<TextWriter> field_writer(std::uint32_t process, std::function<void()> wait_for_keys) {
    return std::make_unique<FieldWriter>(process, std::move(wait_for_keys));
}

} // namespace zizo
