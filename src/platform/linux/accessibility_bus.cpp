/*
 * Finds the accessibility bus, keeps connections to it, unpacks its answers and runs many
 * questions at once. A BusConversation collects questions in waiting_, and finish moves them to
 * under_way_ under the serial number of their message, by which each answer finds its handler.
 * Handlers run inside finish and may add questions, which the same finish then carries out. A
 * handler that gets null was refused or belongs to a program given up as hanging. AccessibilityBus
 * lends its connections out and takes them back into idle_, so it has to outlive those that
 * connect returned.
 */
#include "platform/linux/accessibility_bus.h"

#include "platform/linux/x_connection.h"

#include <algorithm>
#include <cstdlib>

namespace zizo {

namespace {

// Further questions stay in waiting_ until answers make room, so that a large window doesn't flood
// the bus.
constexpr std::size_t most_under_way = 500;
// The longest single wait for the connection, and so about how late a stop is noticed. Also the
// least time between two looks for hanging programs.
constexpr Milliseconds look_for_stop = 20ms;
constexpr int service_start_limit = 1000; // milliseconds

struct FreeMessage {
    void operator()(DBusMessage* message) const { dbus_message_unref(message); }
};
using Message = std::unique_ptr<DBusMessage, FreeMessage>;

// The library leaves it to the owner of a private connection to close it before the last reference
// goes.
void close_connection(DBusConnection* connection) {
    dbus_connection_close(connection);
    dbus_connection_unref(connection);
}

// Null when there is no address, nobody listens there or the bus doesn't register us.
DBusConnection* open_bus(const std::string& address) {
    if (address.empty()) return nullptr;
    DBusConnection* connection = dbus_connection_open_private(address.c_str(), nullptr);
    if (!connection) return nullptr;
    // A bus passes on messages only for those who have registered and so got a name there.
    if (!dbus_bus_register(connection, nullptr)) {
        close_connection(connection);
        return nullptr;
    }
    // Otherwise the library would end our whole process when the bus goes away.
    dbus_connection_set_exit_on_disconnect(connection, false);
    return connection;
}

// Never by the library's own search: without a session it would start one.
std::string session_bus_address() {
    // What the session says itself comes first, then the usual place: "/run/user/1000" gives
    // "unix:path=/run/user/1000/bus". With neither the result is empty, which open_bus answers
    // with null.
    if (const char* address = std::getenv("DBUS_SESSION_BUS_ADDRESS")) return address;
    if (const char* folder = std::getenv("XDG_RUNTIME_DIR"))
        return "unix:path=" + std::string(folder) + "/bus";
    return {};
}

// Some programs describe their windows only from the moment when somebody wants to know.
void ask_programs_to_speak(DBusConnection* session) {
    const Message message(dbus_message_new_method_call("org.a11y.Bus", "/org/a11y/bus",
                                                       "org.freedesktop.DBus.Properties", "Set"));
    const char *interface = "org.a11y.Status", *property = "IsEnabled";
    const dbus_bool_t yes = true;
    DBusMessageIter place, value;
    dbus_message_iter_init_append(message.get(), &place);
    dbus_message_iter_append_basic(&place, DBUS_TYPE_STRING, &interface);
    dbus_message_iter_append_basic(&place, DBUS_TYPE_STRING, &property);
    dbus_message_iter_open_container(&place, DBUS_TYPE_VARIANT, "b", &value);
    dbus_message_iter_append_basic(&value, DBUS_TYPE_BOOLEAN, &yes);
    dbus_message_iter_close_container(&place, &value);
    // Waits for the reply although nobody reads it: find_address closes the connection right
    // afterwards, and a message that is only queued could be lost with it.
    const Message done(
        dbus_connection_send_with_reply_and_block(session, message.get(), service_start_limit, nullptr));
}

// The way without a session bus: the address may stand in a property of the X root window.
std::string address_on_root_window() {
    XConnection x;
    if (!x.works()) return {};
    // The length counts units of four bytes, so up to 4096 bytes are read.
    const auto question = xcb_get_property(x, 0, x.root(), x.atom("AT_SPI_BUS"), XCB_ATOM_ANY, 0, 1024);
    return std::string(
        bytes_of(Reply<xcb_get_property_reply_t>(xcb_get_property_reply(x, question, nullptr))));
}

} // namespace

// Reads the value and steps on to the next. The caller has to check the kind first, since the
// library writes as many bytes as the value in the message has, whatever T is.
template<class T>
T BusAnswer::basic() {
    T value{};
    dbus_message_iter_get_basic(&place_, &value);
    dbus_message_iter_next(&place_);
    return value;
}

// Anything but a text or a path gives an empty text, yet is stepped over, so that the reads after
// it still meet their own values.
std::string BusAnswer::text() {
    const int kind = dbus_message_iter_get_arg_type(&place_);
    if (kind == DBUS_TYPE_STRING || kind == DBUS_TYPE_OBJECT_PATH) return basic<const char*>();
    dbus_message_iter_next(&place_);
    return {};
}

// Widened from the type it was sent in, so that an unsigned 4294967295 stays that and doesn't
// become -1. Other kinds give 0 and are stepped over.
std::int64_t BusAnswer::number() {
    switch (dbus_message_iter_get_arg_type(&place_)) {
    case DBUS_TYPE_INT32:
        return basic<std::int32_t>();
    case DBUS_TYPE_UINT32:
        return basic<std::uint32_t>();
    case DBUS_TYPE_BOOLEAN:
        return basic<dbus_bool_t>();
    case DBUS_TYPE_INT64:
        return basic<std::int64_t>();
    case DBUS_TYPE_INT16:
        return basic<std::int16_t>();
    default:
        dbus_message_iter_next(&place_);
        return 0;
    }
}

// Programs may send a whole number where a fraction is expected, and that is taken too.
double BusAnswer::fraction() {
    if (dbus_message_iter_get_arg_type(&place_) == DBUS_TYPE_DOUBLE) return basic<double>();
    return double(number());
}

ElementReference BusAnswer::reference() {
    // An element is sent as a pair of its program's name on the bus and its path there. This moves
    // us past the whole pair, while the two reads move only within it.
    BusAnswer pair = inside();
    std::string program = pair.text();
    return {std::move(program), pair.text()};
}

BusAnswer BusAnswer::inside() {
    DBusMessageIter content{};
    const int kind = dbus_message_iter_get_arg_type(&place_);
    // Only these hold other values that one can go into.
    if (kind == DBUS_TYPE_ARRAY || kind == DBUS_TYPE_STRUCT || kind == DBUS_TYPE_VARIANT ||
        kind == DBUS_TYPE_DICT_ENTRY)
        dbus_message_iter_recurse(&place_, &content);
    else
        return BusAnswer(place_);
    // Only after the recursion, which needs the place to be still at the container. So a loop that
    // goes inside each item also gets to the next one.
    dbus_message_iter_next(&place_);
    return BusAnswer(content);
}

// Leaves out those without a program or with a path that ends in "/null", by which programs say
// that there is no element.
std::vector<ElementReference> references_in(BusAnswer answer) {
    std::vector<ElementReference> references;
    for (BusAnswer each = answer.inside(); !each.at_end();) {
        ElementReference reference = each.reference();
        if (!reference.program.empty() && !reference.path.ends_with("/null"))
            references.push_back(std::move(reference));
    }
    return references;
}

// One program may stay silent for half of the limit: of 1000 ms it can use up 500, and the others
// still have the rest.
BusConversation::BusConversation(DBusConnection* connection, Milliseconds limit, std::stop_token stop)
    : connection_(connection), deadline_(std::chrono::steady_clock::now() + limit), patience_(limit / 2),
      stop_(std::move(stop)) {}

BusConversation::~BusConversation() { forget_questions(); }

// Whoever asked may have gone when a late answer comes.
void BusConversation::forget_questions() {
    // Only waiting questions still own their message; send_more has taken it from those under way.
    // The handlers aren't called.
    for (const Question& question : waiting_)
        dbus_message_unref(question.message);
    waiting_.clear();
    under_way_.clear();
}

void BusConversation::append(DBusMessageIter& place, std::string_view text) {
    // The library needs a text that ends in a zero, which a view need not have. It copies the
    // text, so ours may go at the end.
    const std::string ended(text);
    const char* first = ended.c_str();
    dbus_message_iter_append_basic(&place, DBUS_TYPE_STRING, &first);
}
void BusConversation::append(DBusMessageIter& place, std::int32_t number) {
    dbus_message_iter_append_basic(&place, DBUS_TYPE_INT32, &number);
}
void BusConversation::append(DBusMessageIter& place, std::uint32_t number) {
    dbus_message_iter_append_basic(&place, DBUS_TYPE_UINT32, &number);
}
void BusConversation::append(DBusMessageIter& place, bool flag) {
    // The library's truth value is 32 bits wide, and it would read beyond a bool.
    const dbus_bool_t value = flag;
    dbus_message_iter_append_basic(&place, DBUS_TYPE_BOOLEAN, &value);
}

// Takes over the caller's reference to the message. The destination is noted because silence is
// counted for each program.
void BusConversation::add(DBusMessage* message, Answered answered) {
    waiting_.push_back({message, dbus_message_get_destination(message), std::move(answered)});
}

// True when each question was answered, refused or given up, so it doesn't prove that a program
// has answered. False on the deadline, a stop or a lost connection; the handlers still open are
// then dropped without a call.
bool BusConversation::finish() {
    while (!waiting_.empty() || !under_way_.empty()) {
        const Milliseconds left = time_left();
        const bool goes_on = left > 0ms && !stop_.stop_requested();
        if (goes_on) send_more();
        // Waits until something arrives, but no longer than the next look for a stop or the
        // deadline: with 7 ms left, 7 and not 20.
        if (!goes_on ||
            !dbus_connection_read_write(connection_, int(std::min(left, look_for_stop).count()))) {
            forget_questions();
            return false;
        }
        take_answers();
        give_up_hanging_programs();
    }
    return true;
}

// Rounded up, so that 0.4 ms count as 1 and the time is over only when the deadline has come.
// Below zero after that.
Milliseconds BusConversation::time_left() const {
    return std::chrono::ceil<Milliseconds>(deadline_ - std::chrono::steady_clock::now());
}

void BusConversation::send_more() {
    while (!waiting_.empty() && under_way_.size() < most_under_way) {
        Question question = std::move(waiting_.front());
        waiting_.pop_front();
        // Frees our reference at the end of the round; the connection holds its own until the
        // message is sent.
        const Message message(std::exchange(question.message, nullptr));
        // Costs no more waiting once a program is given up. The handler may add questions, so this
        // one has already left the queue.
        if (hangs(question.program)) {
            question.answered(nullptr);
            continue;
        }
        std::uint32_t number = 0;
        dbus_connection_send(connection_, message.get(), &number);
        // Starts the clock with the first question to a program. A later one doesn't set it anew,
        // so asking more doesn't prolong the patience with a silent program.
        last_heard_.try_emplace(question.program, std::chrono::steady_clock::now());
        under_way_.emplace(number, std::move(question));
    }
}

void BusConversation::take_answers() {
    while (const Message answer{dbus_connection_pop_message(connection_)}) {
        const auto found = under_way_.find(dbus_message_get_reply_serial(answer.get()));
        // Signals belong to no question, nor do late answers of a program that was given up, which
        // so stays given up until the conversation ends.
        if (found == under_way_.end()) continue;
        Question question = std::move(found->second);
        under_way_.erase(found);
        // A refusal is a sign of life too.
        last_heard_[question.program] = std::chrono::steady_clock::now();
        const bool refused = dbus_message_get_type(answer.get()) == DBUS_MESSAGE_TYPE_ERROR;
        question.answered(refused ? nullptr : answer.get());
    }
}

// The earliest possible time stands for a program that was given up.
bool BusConversation::hangs(const std::string& program) const {
    const auto heard = last_heard_.find(program);
    return heard != last_heard_.end() && heard->second == std::chrono::steady_clock::time_point::min();
}

void BusConversation::give_up_hanging_programs() {
    const auto now = std::chrono::steady_clock::now();
    if (now - last_look_ < look_for_stop) return;
    last_look_ = now;
    // Their handlers are called only after the walk through under_way_, so that nothing they do
    // can disturb it.
    std::vector<Question> given_up;
    for (auto each = under_way_.begin(); each != under_way_.end();) {
        auto& heard = last_heard_[each->second.program];
        // The mark has to be tested before the subtraction, which would overflow with it. The
        // first overdue question marks its program, and its others that come later in the walk are
        // given up with it.
        if (heard != std::chrono::steady_clock::time_point::min() && now - heard < patience_) {
            ++each;
            continue;
        }
        heard = std::chrono::steady_clock::time_point::min();
        given_up.push_back(std::move(each->second));
        each = under_way_.erase(each);
    }
    for (Question& question : given_up)
        question.answered(nullptr);
}

// Comes before any connection is opened, since they are used from several threads.
AccessibilityBus::AccessibilityBus() { dbus_threads_init_default(); }

AccessibilityBus::~AccessibilityBus() {
    for (DBusConnection* connection : idle_)
        close_connection(connection);
}

AccessibilityBus::Connection AccessibilityBus::connect() {
    // Held while a new one is opened as well, so that threads which start together don't all
    // search for the address.
    std::lock_guard lock(lock_);
    DBusConnection* connection = nullptr;
    while (!connection && !idle_.empty()) {
        connection = idle_.back();
        idle_.pop_back();
        // One that was lost while it lay idle is closed, and the next is tried. When none is left,
        // a new one is opened.
        if (dbus_connection_get_is_connected(connection)) break;
        close_connection(std::exchange(connection, nullptr));
    }
    if (!connection) connection = open();
    // Letting go of it doesn't close it but puts it back for the next caller.
    return {connection, [this](DBusConnection* used) {
                std::lock_guard lock(lock_);
                idle_.push_back(used);
            }};
}

// Asks the program for an address of its own, within the time of the given conversation. Null when
// it has none or doesn't answer.
AccessibilityBus::Connection AccessibilityBus::connect_to(BusConversation& bus, const std::string& program) {
    std::string address;
    bus.ask({program, "/org/a11y/atspi/accessible/root"}, "org.a11y.atspi.Application",
            "GetApplicationBusAddress", [&address](DBusMessage* answer) {
                if (answer) address = BusAnswer(answer).text();
            });
    DBusConnection* connection = nullptr;
    // Not registered like the others: at the other end is the program itself and no bus.
    if (bus.finish() && !address.empty()) connection = dbus_connection_open_private(address.c_str(), nullptr);
    if (connection) dbus_connection_set_exit_on_disconnect(connection, false);
    return {connection, close_connection};
}

AccessibilityBus::Connection AccessibilityBus::connect_to_session() {
    return {open_bus(session_bus_address()), close_connection};
}

DBusConnection* AccessibilityBus::open() {
    // On the first call the address is still empty and this fails at once. Later it fails when the
    // bus has gone, perhaps to come back elsewhere, and the address is searched for again.
    if (DBusConnection* connection = open_bus(address_)) return connection;
    address_ = find_address();
    return open_bus(address_);
}

std::string AccessibilityBus::find_address() {
    if (const char* address = std::getenv("AT_SPI_BUS_ADDRESS")) return address;
    DBusConnection* session = open_bus(session_bus_address());
    if (!session) return address_on_root_window();
    const Message question(
        dbus_message_new_method_call("org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress"));
    const Message answer(
        dbus_connection_send_with_reply_and_block(session, question.get(), service_start_limit, nullptr));
    std::string address;
    // Programs are asked to speak only if the service has answered. This needs the session
    // connection, so it comes before the close.
    if (answer) {
        address = BusAnswer(answer.get()).text();
        ask_programs_to_speak(session);
    }
    close_connection(session);
    return address;
}

} // namespace zizo
