// AT-SPI's own D-Bus, through libdbus, with pipelined calls.
#include "platform/linux/atspi/accessibility_bus.h"

#include "platform/linux/session_bus.h"
#include "platform/linux/x11/x_connection.h"

#include <algorithm>
#include <cstdlib>

namespace zizo {

namespace {

// Asks many questions at once over D-Bus and hands each answer to the callback given with the
// question. Questions gather in waiting_, and finish moves them to under_way_ under their serial
// numbers, at most 500 at a time, then matches incoming answers by serial until none is left, time
// runs out or a stop is asked for. Callbacks may add further questions, which the same finish
// takes along. What is known of each program, such as whether it is lost, is shared by all
// questions to it. AccessibilityBus finds the bus and lends out connections, and BusAnswer reads
// an answer from front to back, each read moving on by one value.
constexpr std::size_t most_under_way = 500;
constexpr Milliseconds look_for_stop = 20ms;
constexpr Milliseconds service_start_limit = 2s;

struct FreeMessage {
    void operator()(DBusMessage* message) const { dbus_message_unref(message); }
};
using Message = std::unique_ptr<DBusMessage, FreeMessage>;

// A private connection has to be closed before its last reference goes.
void close_connection(DBusConnection* connection) {
    dbus_connection_close(connection);
    dbus_connection_unref(connection);
}

// Only on this machine: an address may also name a host to wait for, or a program to start.
DBusConnection* open_connection(const std::string& address) {
    if (!address.starts_with("unix:")) return nullptr;
    DBusConnection* connection = dbus_connection_open_private(address.c_str(), nullptr);
    if (connection) dbus_connection_set_exit_on_disconnect(connection, false);
    return connection;
}

// The greeting goes out with the first question: the library's own would wait for a bus that hangs.
DBusConnection* open_bus(const std::string& address) {
    DBusConnection* connection = open_connection(address);
    // A bus wants Hello before anything else. No serial is kept for it, so take_answers drops the
    // answer as unknown. Direct connections to a program have no bus behind them and skip this.
    const Message greeting(
        dbus_message_new_method_call(DBUS_SERVICE_DBUS, DBUS_PATH_DBUS, DBUS_INTERFACE_DBUS, "Hello"));
    if (connection) dbus_connection_send(connection, greeting.get(), nullptr);
    return connection;
}

std::string address_on_root_window() {
    XConnection x;
    return std::string(bytes_of(x.property(x.root(), "AT_SPI_BUS")));
}

} // namespace

BusAnswer::BusAnswer(DBusMessage* message) {
    if (message) dbus_message_iter_init(message, &place_.emplace());
}

void BusAnswer::pass_over() {
    if (!at_end()) dbus_message_iter_next(&*place_);
}

// The caller has checked the kind: libdbus writes as many bytes as the value in the message has,
// whatever T is.
template<class T>
T BusAnswer::basic() {
    T value{};
    dbus_message_iter_get_basic(&*place_, &value);
    pass_over();
    return value;
}

// Returns a copy, as the characters belong to the message. Another kind gives an empty text but is
// still passed over, so later reads stay in step.
std::string BusAnswer::text() {
    if (kind() == DBUS_TYPE_STRING || kind() == DBUS_TYPE_OBJECT_PATH) return basic<const char*>();
    pass_over();
    return {};
}

// Unsigned values keep their size: 4294967295 does not turn into -1. Any other kind counts as 0
// and is passed over.
std::int64_t BusAnswer::number() {
    switch (kind()) {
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
        pass_over();
        return 0;
    }
}

double BusAnswer::fraction() { return kind() == DBUS_TYPE_DOUBLE ? basic<double>() : double(number()); }

// The library ends the process when a question is addressed to what is no name or no path.
std::optional<ElementReference> BusAnswer::reference() {
    BusAnswer pair = inside();
    // Braces evaluate from left to right, so the first text is the program and the second the
    // path.
    ElementReference element{pair.text(), pair.text()};
    const bool can_be_asked = dbus_validate_bus_name(element.program.c_str(), nullptr) &&
                              dbus_validate_path(element.path.c_str(), nullptr);
    // AT-SPI names a missing element by a path that ends in /null.
    if (!can_be_asked || element.path.ends_with("/null")) return std::nullopt;
    return element;
}

// Steps into a container and moves this reader past it, so both can go on separately. Both read
// from the same message, which has to outlive them.
BusAnswer BusAnswer::inside() {
    BusAnswer content(nullptr);
    if (!at_end() && dbus_type_is_container(kind()))
        dbus_message_iter_recurse(&*place_, &content.place_.emplace());
    pass_over();
    return content;
}

std::vector<ElementReference> references_in(BusAnswer answer) {
    std::vector<ElementReference> references;
    // Ends because reference moves on even when it returns nothing.
    for (BusAnswer each = answer.inside(); !each.at_end();)
        if (auto reference = each.reference()) references.push_back(std::move(*reference));
    return references;
}

// A limit of 1 s lets a program that has answered before be silent for 500 ms.
BusConversation::BusConversation(BusConnection connection, Milliseconds limit, std::stop_token stop)
    : connection_(std::move(connection)), deadline_(std::chrono::steady_clock::now() + limit),
      patience_(limit / 2), stop_(std::move(stop)) {}

BusConversation::~BusConversation() { forget_questions(); }

// Whoever asked may have gone when a late answer comes.
void BusConversation::forget_questions() {
    // Only waiting questions still own their message; send_more has released the others.
    for (const Question& question : waiting_)
        dbus_message_unref(question.message);
    waiting_.clear();
    under_way_.clear();
    for (auto& [name, program] : programs_)
        program.owed = 0;
}

// Keeps just the serials of questions already sent. Their callbacks are dropped, and those still
// waiting are never sent.
void BusConversation::leave_questions_open() {
    for (const auto& [number, question] : under_way_)
        left_open_.push_back(number);
    forget_questions();
}

// For a program that has left the bus answers.
bool BusConversation::has_open_questions() {
    // The timeout of 0 reads what has arrived without waiting.
    if (left_open_.empty() || !dbus_connection_read_write(connection_.get(), 0)) return false;
    take_answers();
    return !left_open_.empty();
}

void BusConversation::append(DBusMessageIter& place, std::string_view text) {
    // The view need not end in a zero, which libdbus expects.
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
    // D-Bus takes a boolean from four bytes, more than a bool has.
    const dbus_bool_t value = flag;
    dbus_message_iter_append_basic(&place, DBUS_TYPE_BOOLEAN, &value);
}

void BusConversation::append(DBusMessageIter& place, double number) {
    dbus_message_iter_append_basic(&place, DBUS_TYPE_DOUBLE, &number);
}

// Takes over the reference to message, which send_more or forget_questions gives back.
void BusConversation::add(DBusMessage* message, Answered answered) {
    waiting_.push_back({message, dbus_message_get_destination(message), std::move(answered)});
}

// Returns true once no question is left, even if some got a null answer. On false, the callbacks
// of the remaining questions never run, so they may refer to locals of whoever calls this.
bool BusConversation::finish() {
    while (!waiting_.empty() || !under_way_.empty()) {
        const Milliseconds left = time_left();
        if (left <= 0ms || stop_.stop_requested()) return break_off();
        send_more();
        // Every question went to a lost program, so there is nothing to wait for. A callback may
        // have added new ones.
        if (under_way_.empty()) continue;
        // Waits in short steps to notice a stop: with 300 ms left for 20 ms, with 7 ms left for 7.
        // False means that the connection is gone, and with it every program.
        if (!dbus_connection_read_write(connection_.get(), int(std::min(left, look_for_stop).count()))) {
            for (auto& [name, program] : programs_)
                program.lost = true;
            return break_off();
        }
        take_answers();
        give_up_hanging_programs();
    }
    return true;
}

bool BusConversation::break_off() {
    for (const Question& question : waiting_)
        programs_[question.program].cut_short = true;
    for (const auto& [number, question] : under_way_)
        programs_[question.program].cut_short = true;
    forget_questions();
    return false;
}

// A program that was never asked counts as heard.
Result<> BusConversation::has_heard(const std::string& name) const {
    if (stop_.stop_requested()) return fail("Stopped.", FailureKind::stopped);
    const auto program = programs_.find(name);
    if (program == programs_.end() || (!program->second.lost && !program->second.cut_short)) return {};
    return fail("the program does not answer", FailureKind::timed_out);
}

bool BusConversation::has_lost(const std::string& name) const {
    const auto program = programs_.find(name);
    return program != programs_.end() && program->second.lost;
}

Milliseconds BusConversation::time_left() const {
    // Rounded up, so that 0.3 ms left is still 1 and not yet the end.
    return std::chrono::ceil<Milliseconds>(deadline_ - std::chrono::steady_clock::now());
}

void BusConversation::send_more() {
    while (!waiting_.empty() && under_way_.size() < most_under_way) {
        Question question = std::move(waiting_.front());
        waiting_.pop_front();
        // The connection holds its own reference after sending, so this one may go at the end of
        // the round.
        const Message message(std::exchange(question.message, nullptr));
        Program& program = programs_[question.program];
        // Without a connection every program is lost, so each question gets its null answer here
        // and the reads in finish are not reached.
        program.lost |= !connection_;
        if (program.lost) {
            question.answered(nullptr);
            continue;
        }
        std::uint32_t number = 0;
        dbus_connection_send(connection_.get(), message.get(), &number);
        // Silence counts from the first question owed, not from the time when nothing was asked.
        if (program.owed++ == 0) program.silent_since = std::chrono::steady_clock::now();
        under_way_.emplace(number, std::move(question));
    }
}

void BusConversation::take_answers() {
    while (const Message answer{dbus_connection_pop_message(connection_.get())}) {
        // Done before the lookup, because questions left open are no longer in under_way_.
        std::erase(left_open_, dbus_message_get_reply_serial(answer.get()));
        const auto found = under_way_.find(dbus_message_get_reply_serial(answer.get()));
        if (found == under_way_.end()) continue;
        Question question = std::move(found->second);
        under_way_.erase(found);
        Program& program = programs_[question.program];
        --program.owed;
        program.has_answered = true;
        program.silent_since = std::chrono::steady_clock::now();
        // These two errors mean that nobody is there any more. Other errors, such as an unknown
        // method, refuse just the one question.
        program.lost |= dbus_message_is_error(answer.get(), DBUS_ERROR_SERVICE_UNKNOWN) ||
                        dbus_message_is_error(answer.get(), DBUS_ERROR_NO_REPLY); // so the bus answers for it
        const bool refused = dbus_message_get_type(answer.get()) == DBUS_MESSAGE_TYPE_ERROR;
        question.answered(refused ? nullptr : answer.get());
    }
}

void BusConversation::give_up_hanging_programs() {
    const auto now = std::chrono::steady_clock::now();
    if (now - last_look_ < look_for_stop) return;
    last_look_ = now;
    // Callbacks may use this conversation again, so none runs while under_way_ is being walked.
    std::vector<Question> given_up;
    for (auto each = under_way_.begin(); each != under_way_.end();) {
        Program& program = programs_[each->second.program];
        // Each answer starts the count anew, so a slow program that keeps answering is not given
        // up.
        program.lost |= now - program.silent_since >= (program.has_answered ? patience_ : first_patience_);
        if (!program.lost) {
            ++each;
            continue;
        }
        given_up.push_back(std::move(each->second));
        each = under_way_.erase(each);
    }
    for (Question& question : given_up)
        question.answered(nullptr);
}

AccessibilityBus::AccessibilityBus() { dbus_threads_init_default(); }

AccessibilityBus::~AccessibilityBus() {
    for (DBusConnection* connection : idle_)
        close_connection(connection);
}

BusConnection AccessibilityBus::connect(std::stop_token stop) {
    std::unique_lock lock(lock_);
    DBusConnection* connection = nullptr;
    while (!connection && !idle_.empty()) {
        connection = idle_.back();
        idle_.pop_back();
        if (dbus_connection_get_is_connected(connection)) break;
        close_connection(std::exchange(connection, nullptr));
    }
    // find_address may take up to two seconds, during which other threads must still get or return
    // connections.
    lock.unlock();
    if (!connection) connection = open_bus(find_address(std::move(stop)));
    return {connection, [this](DBusConnection* used) {
                std::lock_guard lock(lock_);
                // Serials go on counting for as long as a connection lives, so a late answer to an
                // earlier user matches no question of the next.
                idle_.push_back(used);
            }};
}

BusConnection AccessibilityBus::connect_to(BusConversation& bus, const std::string& program) {
    std::string address;
    bus.ask({program, root_path}, "org.a11y.atspi.Application", "GetApplicationBusAddress",
            [&address](DBusMessage* answer) { address = BusAnswer(answer).text(); });
    bus.finish();
    // Without a usable address there is no connection, and the caller stays with the bus it has.
    return {open_connection(address), close_connection};
}

BusConnection AccessibilityBus::connect_to_session() {
    return {open_bus(session_bus_address()), close_connection};
}

std::string AccessibilityBus::find_address(std::stop_token stop) {
    // Taken as it is, without asking the session bus or switching on IsEnabled.
    if (const char* address = std::getenv("AT_SPI_BUS_ADDRESS")) return address;
    BusConversation bus(connect_to_session(), service_start_limit, std::move(stop));
    // Without a session bus, the address may still stand in a property of the X root window.
    if (!bus) return address_on_root_window();
    const ElementReference service{"org.a11y.Bus", "/org/a11y/bus"};
    std::string address;
    bus.ask(service, "org.a11y.Bus", "GetAddress",
            [&address](DBusMessage* answer) { address = BusAnswer(answer).text(); });
    // Some programs describe their windows only from the moment when somebody wants to know.
    bus.set_property(service, "org.a11y.Status", "IsEnabled", true, [](DBusMessage*) {});
    bus.finish();
    return address;
}

} // namespace zizo
