// Other programs' controls, through AT-SPI 2.
#include "platform/accessibility.h"

#include "base/trace.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/element_actions.h"
#include "platform/linux/atspi/element_at_point.h"
#include "platform/linux/atspi/selected_text.h"
#include "platform/linux/atspi/texts_inside.h"
#include "platform/linux/atspi/window_reader.h"

#include <map>
#include <thread>

namespace zizo {

namespace {

// Answers questions about the controls of other programs' windows and acts on them, by holding one
// BusConversation per call over a connection from the shared bus_. Most calls first turn a window
// id into the program's own window through find, then let helper functions ask about its elements.
// An action whose answer is still due outlives its call: its conversation is kept in unanswered_,
// where may_press_keys looks before keys are sent to the program in front. The limit of a call
// starts once its connection is there, so the search for the bus address comes on top.
class DesktopAccessibility : public Accessibility {
public:
    // Browsers look only when they start whether somebody wants to know of their pages, so it is said at
    // once.
    explicit DesktopAccessibility(DesktopWindows& windows)
        : windows_(windows), announcer_([this](std::stop_token stop) { bus_.connect(stop); }) {}

    // Gives one element per point, in the same order. A point without a window, or without an
    // answer in time, keeps its empty element.
    std::vector<AccessibleElement> elements_in(WindowId meant, std::span<const Point> points,
                                               Milliseconds limit, std::stop_token stop) override {
        std::vector<AccessibleElement> elements(points.size());
        BusConversation bus(bus_.connect(stop), limit, stop);
        // Id 0 stands for no window and is entered beforehand, so it is never looked up. Failed
        // lookups are kept as well: five points over one window cost one find.
        std::map<WindowId, std::optional<ProgramWindow>> windows{{0, std::nullopt}};
        for (std::size_t i = 0; i < points.size(); ++i) {
            const WindowId id = meant != 0 ? meant : windows_.at(points[i]);
            if (!windows.contains(id)) windows[id] = find(bus, id).value_or(std::nullopt);
            // elements has its full size from the start, so the reference handed over here stays
            // good while answers come in.
            if (const auto& window = windows[id]) ask_element_at(bus, *window, points[i], elements[i]);
        }
        // Names and values are complete only after this, so the comparison below cannot move up.
        bus.finish();
        for (AccessibleElement& element : elements) {
            if (element.value == element.name) element.value.clear(); // a label is called what it says
        }
        return elements;
    }

    Result<std::vector<AccessibleNode>> descendants(WindowId window, const Question& question,
                                                    std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), question.limit, stop);
        const auto found = TRY(find(bus, window));
        // Comes before the check of found, so that a stopped search is not taken for a window
        // without elements.
        if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        if (!found) return {};
        const std::string& name = found->reference.program;
        // A direct connection to the program, if it offers one, spares the way over the bus. The
        // braces fix the order: connect_to asks its question first, and time_left then counts what
        // remains.
        BusConversation shorter_way{bus_.connect_to(bus, name), bus.time_left(), stop};
        BusConversation& program = shorter_way ? shorter_way : bus;
        auto nodes = read_elements(bus, program, *found, question, pages_to_come_);
        // has_heard fails alike for a passed deadline, a lost program and a stop. With 300 nodes
        // read at the deadline, the caller is told of the cut and still gets the 300; with none,
        // the check below returns the error.
        if (question.cut_short && !program.has_heard(name)) question.cut_short();
        // What a very large window has told in time is worth something; half of what a program has left is
        // not.
        if (stop.stop_requested() || program.has_lost(name) || nodes.empty()) TRY(program.has_heard(name));
        return nodes;
    }

    std::vector<std::vector<std::string>> texts_in(std::span<const ElementReference> elements,
                                                   Milliseconds limit, std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), limit, stop);
        return texts_inside(bus, elements);
    }

    std::optional<AccessibleNode> control_over(WindowId window, const AccessibleNode& element, Point point,
                                               Milliseconds limit, std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), limit, stop);
        // A failed lookup and an unknown window both end as no control.
        const auto found = find(bus, window).value_or(std::nullopt);
        return found ? covering_control(bus, *found, element, point) : std::nullopt;
    }

    Result<> show(const ElementReference& element, Milliseconds limit, std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), limit, stop);
        // The member of the same name hides the free function, hence the qualified call.
        return traced("shown", zizo::show(bus, element));
    }

    Result<> show_at(const ElementReference& element, Point place, Milliseconds limit,
                     std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), limit, stop);
        return traced("shown elsewhere", zizo::show_at(bus, element, place));
    }

    Result<> act(const ElementReference& element, ElementAction wanted, Milliseconds limit,
                 std::stop_token stop) override {
        // On the heap, because the conversation may have to outlive this call.
        auto bus = std::make_unique<BusConversation>(bus_.connect(stop), limit, stop);
        auto done = traced("acted on", act_on(*bus, element, wanted));
        if (bus->has_open_questions()) {
            std::uint32_t process = 0;
            // Has its own second and no stop token, so the process can still be found when the
            // caller's time is used up.
            BusConversation other(bus_.connect(), 1s);
            ask_process(other, element.program, [&process](std::uint32_t told) { process = told; });
            other.finish();
            // Locked only after the question above, so that may_press_keys does not wait for it.
            const std::lock_guard held(lock_);
            unanswered_.emplace(process, std::move(bus));
        }
        return done;
    }

    Result<> may_press_keys() override {
        const std::uint32_t process = windows_.describe(windows_.foreground()).process;
        const std::lock_guard held(lock_);
        // Looks for late answers without waiting. Dropping a conversation also hands its
        // connection back to bus_.
        std::erase_if(unanswered_, [](auto& action) { return !action.second->has_open_questions(); });
        if (!unanswered_.contains(process)) return {};
        return fail(
            "the program has not answered yet what it was asked to do, as it may have opened a dialog "
            "for it, and a key could freeze it now, so none was pressed. Finish that dialog with the "
            "mouse first.");
    }

    Result<std::string> set_value(const ElementReference& element, std::string_view text, Milliseconds limit,
                                  std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), limit, stop);
        return traced("given a value", put_value(bus, element, text));
    }

private:
    template<class T>
    static Result<T> traced(std::string_view what, Result<T> result) {
        trace("{}: {}", what, result ? "done" : result.error().sentence);
        return result;
    }

    // An error means that the search failed, an empty optional that it found no such window.
    Result<std::optional<ProgramWindow>> find(BusConversation& bus, WindowId window) {
        x_.discard_events();
        return find_program_window(bus, x_, windows_.describe(window), windows_.foreground() == window);
    }

    DesktopWindows& windows_;
    XConnection x_;
    // Has to stand before unanswered_ and announcer_. Members are destroyed in reverse, so the
    // thread is joined and the kept conversations return their connections while bus_ still
    // exists.
    AccessibilityBus bus_;
    PagesToCome pages_to_come_;
    // Guards unanswered_.
    std::mutex lock_;
    std::multimap<std::uint32_t, std::unique_ptr<BusConversation>> unanswered_; // by process
    std::jthread announcer_;
};

} // namespace

std::unique_ptr<Accessibility> desktop_accessibility(DesktopWindows& windows) {
    return std::make_unique<DesktopAccessibility>(windows);
}

} // namespace zizo
