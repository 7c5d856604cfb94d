#pragma once

#include "base/clock.h"
#include "platform/accessibility.h"

#include <dbus/dbus.h>

#include <concepts>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace zizo {

constexpr const char* root_path = "/org/a11y/atspi/accessible/root"; // of the program as a whole

// What a program answered, read from front to back. A value of another kind than asked for reads as empty and
// is passed over, and so does all of an answer that did not come.
class BusAnswer {
public:
    explicit BusAnswer(DBusMessage* message);

    bool at_end() { return kind() == DBUS_TYPE_INVALID; }
    std::string text(); // also an object's path
    std::int64_t number();
    double fraction();
    bool flag() { return number() != 0; }
    std::optional<ElementReference> reference();
    BusAnswer inside(); // of an array, a structure or a variant
    void pass_over();

private:
    int kind() { return place_ ? dbus_message_iter_get_arg_type(&*place_) : DBUS_TYPE_INVALID; }
    template<class T>
    T basic();
    std::optional<DBusMessageIter> place_;
};

std::vector<ElementReference> references_in(BusAnswer answer);

using BusConnection = std::unique_ptr<DBusConnection, std::function<void(DBusConnection*)>>;

// A conversation with the programs on the accessibility bus: many questions are under way at once, and each
// answer may lead to new ones. Without a connection none is answered. For one thread.
class BusConversation {
public:
    // Called with null when the program refused, has left, or hangs.
    using Answered = std::move_only_function<void(DBusMessage*)>;

    BusConversation(BusConnection connection, Milliseconds limit, std::stop_token stop = {});
    ~BusConversation();
    BusConversation(const BusConversation&) = delete;
    explicit operator bool() const { return connection_ != nullptr; }

    // The arguments are texts, 32-bit numbers, flags, or functions that append what is more complicated.
    template<class... Arguments>
    void ask(const ElementReference& element, const char* interface, const char* method, Answered answered,
             const Arguments&... arguments) {
        DBusMessage* message =
            dbus_message_new_method_call(element.program.c_str(), element.path.c_str(), interface, method);
        DBusMessageIter place;
        dbus_message_iter_init_append(message, &place);
        (append(place, arguments), ...);
        add(message, std::move(answered));
    }
    void ask_property(const ElementReference& element, const char* interface, const char* property,
                      Answered answered) {
        ask(element, "org.freedesktop.DBus.Properties", "Get", std::move(answered), interface, property);
    }
    template<class Value> // a flag or a fraction
    void set_property(const ElementReference& element, const char* interface, const char* property,
                      Value value, Answered answered) {
        const auto as_variant = [value](DBusMessageIter& place) {
            DBusMessageIter inside;
            dbus_message_iter_open_container(&place, DBUS_TYPE_VARIANT, std::same_as<Value, bool> ? "b" : "d",
                                             &inside);
            append(inside, value);
            dbus_message_iter_close_container(&place, &inside);
        };
        ask(element, "org.freedesktop.DBus.Properties", "Set", std::move(answered), interface, property,
            as_variant);
    }

    // Until everything is answered. False: the time was up or somebody asked for the end, and no answer comes
    // any more.
    bool finish();
    void forget_questions(); // also from within an answer: finish() then waits for no other one
    // The same, where it matters that the answers are still to come.
    void leave_questions_open();
    bool has_open_questions(); // now; waits for nothing

    // A program that hangs is most often silent from the start. One that has answered gets the usual time.
    void await_first_answers_for(Milliseconds limit) { first_patience_ = limit; }

    // Fails when a question to the program is left unanswered: it hangs or has left, or we did not wait.
    Result<> has_heard(const std::string& program) const;
    bool has_lost(const std::string& program) const; // it hangs or has left

    Milliseconds time_left() const;

private:
    struct Question {
        DBusMessage* message;
        std::string program;
        Answered answered;
    };
    struct Program {
        std::size_t owed = 0; // answers
        std::chrono::steady_clock::time_point silent_since;
        bool has_answered = false;
        bool lost = false;      // it hangs or has left
        bool cut_short = false; // we did not wait for all of its answers
    };

    static void append(DBusMessageIter& place, std::string_view text);
    static void append(DBusMessageIter& place, const char* text) { append(place, std::string_view(text)); }
    static void append(DBusMessageIter& place, std::int32_t number);
    static void append(DBusMessageIter& place, std::uint32_t number);
    static void append(DBusMessageIter& place, bool flag);
    static void append(DBusMessageIter& place, double number);
    template<class Function>
        requires std::invocable<Function, DBusMessageIter&>
    static void append(DBusMessageIter& place, const Function& function) {
        function(place);
    }

    void add(DBusMessage* message, Answered answered);
    void send_more();
    void take_answers();
    void give_up_hanging_programs();
    bool break_off();

    BusConnection connection_;
    std::chrono::steady_clock::time_point deadline_;
    Milliseconds patience_; // with a program from which nothing comes at all
    Milliseconds first_patience_ = patience_;
    std::stop_token stop_;
    std::deque<Question> waiting_;
    std::unordered_map<std::uint32_t, Question> under_way_; // by serial number
    std::vector<std::uint32_t> left_open_;                  // the same
    std::unordered_map<std::string, Program> programs_;
    std::chrono::steady_clock::time_point last_look_;
};

// The way to the accessibility bus of this session.
class AccessibilityBus {
public:
    AccessibilityBus();
    ~AccessibilityBus();

    // A connection for one conversation; null without a bus.
    BusConnection connect(std::stop_token stop = {});
    // Straight to a program, which halves the way; null when it does not offer that.
    static BusConnection connect_to(BusConversation& bus, const std::string& program);
    // To the bus of the user's session, for programs that tell about themselves in ways of their own; null
    // without one.
    static BusConnection connect_to_session();

private:
    static std::string find_address(std::stop_token stop);

    std::mutex lock_;
    std::vector<DBusConnection*> idle_;
};

} // namespace zizo
