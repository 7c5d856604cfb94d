// Writing at the caret through AT-SPI's Text and EditableText interfaces.
#include "platform/linux/atspi/field_writer.h"

#include "base/text.h"
#include "base/trace.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/selected_text.h"

#include <optional>
#include <utility>

namespace zizo {

using namespace bus_interface;

namespace {

constexpr Milliseconds time_to_find = 500ms, slowest_answer = 5s, time_to_move = 200ms, between_looks = 5ms;

struct Place {
    ElementReference field;
    std::int64_t caret = 0;

    bool operator==(const Place&) const = default;
};

class FieldWriter : public TextWriter {
public:
    FieldWriter(std::uint32_t process, std::function<void()> wait_for_keys)
        : process_(process), wait_for_keys_(std::move(wait_for_keys)) {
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
        BusConversation bus(bus_.connect(), slowest_answer);
        auto& [field, caret] = *caret_at_;
        const std::int64_t before = caret;
        std::int64_t length_before = 0, length = 0; // some say that it is done, and nothing has arrived
        bus.ask_property(field, text, "CharacterCount", into(length_before, property_number));
        bus.ask(field, editable_text, "InsertText", ignored, std::int32_t(before), written,
                std::int32_t(written.size()));
        bus.ask_property(field, text, "CharacterCount", into(length, property_number));
        bus.ask_property(field, text, "CaretOffset", into(caret, property_number));
        if (!bus.finish() || length <= length_before) return false;
        if (caret <= before) { // as in a field with a single line
            caret = before + std::int64_t(count_characters(written));
            bus.ask(field, text, "SetCaretOffset", ignored, std::int32_t(caret));
        }
        return bus.finish();
    }

private:
    void find_caret() {
        caret_at_.reset();
        BusConversation bus(bus_.connect(), time_to_find);
        if (const auto field = field_with_keyboard(bus, process_)) find_caret_near(*field);
    }

    void find_caret_near(const ElementReference& field) {
        constexpr std::int64_t most_children = 1'000;
        caret_at_.reset();
        BusConversation bus(bus_.connect(), time_to_find);
        bus.ask_property(field, accessible, "Parent", [&](DBusMessage* answer) {
            const auto parent = property_reference(answer);
            if (!parent) return;
            ask_children_of(bus, *parent, most_children, [&](const std::vector<ElementReference>& children) {
                for (const ElementReference& child : children)
                    look_at(bus, child);
            });
        });
        bus.finish();
    }

    // LibreOffice still calls a paragraph focused when the caret has left it.
    void look_at(BusConversation& bus, const ElementReference& element) {
        bus.ask(element, accessible, "GetState", [this, &bus, element](DBusMessage* answer) {
            const std::uint64_t states = states_in(answer);
            if (!has(states, ElementState::focused) || !has(states, ElementState::editable)) return;
            bus.ask_property(element, text, "CaretOffset", [this, &bus, element](DBusMessage* answer) {
                const std::int64_t caret = property_number(answer);
                if (caret < 0) return;
                caret_at_ = {element, caret};
                bus.forget_questions();
            });
        });
    }

    AccessibilityBus bus_;
    std::uint32_t process_;
    std::function<void()> wait_for_keys_;
    std::optional<Place> caret_at_;
};

} // namespace

std::unique_ptr<TextWriter> field_writer(std::uint32_t process, std::function<void()> wait_for_keys) {
    return std::make_unique<FieldWriter>(process, std::move(wait_for_keys));
}

} // namespace zizo
