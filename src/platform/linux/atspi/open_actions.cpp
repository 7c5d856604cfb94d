#include "platform/linux/atspi/open_actions.h"

#include <algorithm>

namespace zizo {

void OpenActions::add(AccessibilityBus::Connection connection, std::vector<std::uint32_t> questions,
                      const ElementReference& element) {
    Action action{std::move(connection), std::move(questions)};
    if (const auto other = bus_.connect()) {
        BusConversation bus(other.get(), 1s);
        bus.ask(
            {DBUS_SERVICE_DBUS, DBUS_PATH_DBUS}, DBUS_INTERFACE_DBUS, "GetConnectionUnixProcessID",
            [&action](DBusMessage* answer) { action.process = std::uint32_t(BusAnswer(answer).number()); },
            element.program);
        bus.finish();
    }
    const std::lock_guard held(lock_);
    actions_.push_back(std::move(action));
}

bool OpenActions::has_any_of(std::uint32_t process) {
    const std::lock_guard held(lock_);
    for (Action& action : actions_)
        take_answers(action);
    std::erase_if(actions_, [](const Action& action) { return action.questions.empty(); });
    return std::ranges::count(actions_, process, &Action::process) > 0;
}

// For a program that has left the bus answers.
void OpenActions::take_answers(Action& action) {
    if (!dbus_connection_read_write(action.connection.get(), 0)) return action.questions.clear();
    while (DBusMessage* const answer = dbus_connection_pop_message(action.connection.get())) {
        std::erase(action.questions, dbus_message_get_reply_serial(answer));
        dbus_message_unref(answer);
    }
}

} // namespace zizo
