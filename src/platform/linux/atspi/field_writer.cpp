// Writing at the caret through AT-SPI's Text and EditableText interfaces.
#include "platform/linux/atspi/field_writer.h"

#include "base/text.h"
#include "base/trace.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/program_window.h"

#include <optional>

namespace zizo {

using namespace bus_interface;

namespace {

constexpr Milliseconds time_to_find = 500ms, slowest_answer = 5s;

class FieldWriter : public TextWriter {
public:
    explicit FieldWriter(std::uint32_t process) : connection_(bus_.connect()) {
        if (!connection_) return;
        BusConversation bus(connection_.get(), time_to_find);
        for (const ElementReference& program : programs_on(bus, process).of_process)
            search(bus, program);
        bus.finish();
        trace("typing: {}", field_ ? "into " + field_->path : "the program tells of no field");
    }

    bool has_passed(int /*keys*/) override { return field_.has_value(); }

    bool write(const std::string& written) override {
        BusConversation bus(connection_.get(), slowest_answer);
        std::optional<std::int32_t> before, after;
        ask_caret(bus, before);
        if (!bus.finish() || !before) return false;
        bool done = false;
        const std::int32_t up_to_its_end = -1;
        const auto hear = [&done](DBusMessage* answer) { done = BusAnswer(answer).flag(); };
        bus.ask(*field_, editable_text, "InsertText", hear, *before, written, up_to_its_end);
        ask_caret(bus, after);
        if (!bus.finish() || !done) return false;
        if (after == before) // as in a field with a single line
            bus.ask(
                *field_, text, "SetCaretOffset", [](DBusMessage*) {},
                std::int32_t(*before + count_characters(written)));
        return bus.finish();
    }

private:
    void search(BusConversation& bus, const ElementReference& element) {
        bus.ask(element, accessible, "GetState", [this, &bus, element](DBusMessage* answer) {
            const std::uint64_t states = states_in(answer);
            if (!has(states, ElementState::focused) || !has(states, ElementState::editable)) return;
            field_ = element;
            bus.forget_questions();
        });
        bus.ask(element, accessible, "GetChildren", [this, &bus](DBusMessage* answer) {
            for (const ElementReference& child : references_in(BusAnswer(answer)))
                search(bus, child);
        });
    }

    void ask_caret(BusConversation& bus, std::optional<std::int32_t>& place) const {
        bus.ask_property(*field_, text, "CaretOffset", [&place](DBusMessage* answer) {
            if (answer) place = std::int32_t(BusAnswer(answer).inside().number());
        });
    }

    AccessibilityBus bus_;
    AccessibilityBus::Connection connection_;
    std::optional<ElementReference> field_;
};

} // namespace

std::unique_ptr<TextWriter> field_writer(std::uint32_t process) {
    return std::make_unique<FieldWriter>(process);
}

} // namespace zizo
