// Calls and events between C++ and JavaScript, on Qt WebChannel.
#include "shell/page_channel.h"

#include "base/json.h"
#include "shell/page_files.h"
#include "shell/qt_values.h"

#include <fmt/format.h>

#include <QFile>
#include <QWebEnginePage>
#include <QWebEngineScript>

// The linker leaves resources of a static library out unless somebody asks for them, from outside of a
// namespace.
static void take_page_script_along() { Q_INIT_RESOURCE(shell); }

namespace zizo {

namespace {

constexpr std::size_t most_kept_events = 10'000;
// A page that has not taken an event for so long is stuck: nobody waits for it until it goes on.
constexpr auto stuck_after = std::chrono::seconds(1);

} // namespace

// Fills the script's placeholders with the meta-object's current indices, so they follow when
// properties or signals of this class are reordered.
QByteArray PageChannel::page_script() {
    take_page_script_along();
    QFile file(":/shell/page_script.js");
    file.open(QFile::ReadOnly);
    return file.readAll()
        .replace("CALL_PROPERTY", QByteArray::number(staticMetaObject.indexOfProperty("call")))
        .replace("SEND_SIGNAL", QByteArray::number(staticMetaObject.indexOfSignal("send(QString)")))
        .replace("FILE_SCHEME", local_file_scheme);
}

PageChannel::PageChannel(WindowQueue& queue, QWebEnginePage& page, OnCall on_call)
    : queue_(queue), on_call_(std::move(on_call)) {
    channel_.registerObject("shell", this);
    page.setWebChannel(&channel_, QWebEngineScript::MainWorld);
}

// A call is "number\ncommand\narguments". For "7\nfs_rename\n{}" the breaks are at 1 and 11,
// giving 7, "fs_rename" and "{}". Later line breaks belong to the arguments.
void PageChannel::receive(const QString& call) {
    const qsizetype number_end = call.indexOf('\n');
    const qsizetype command_end = call.indexOf('\n', number_end + 1);
    if (number_end < 0 || command_end < 0) return;
    const CallNumber number = QStringView(call).first(number_end).toLongLong();
    const QStringView command = QStringView(call).sliced(number_end + 1, command_end - number_end - 1);

    if (command == u"page:taken") {
        receipt(number);
    } else if (command == u"page:begins") {
        page_is_gone();
    } else if (command == u"page:stands") {
        // From here on an event without a listener is dropped instead of kept.
        loading_ = false;
        kept_.clear();
    } else {
        on_call_(number, command.toUtf8().toStdString(),
                 QStringView(call).sliced(command_end + 1).toUtf8().toStdString());
    }
}

// kept_ is left alone, so events that found no listener yet can still reach the next page.
// Clearing receipts_ lets go of what they hold.
void PageChannel::page_is_gone() {
    listened_.clear();
    receipts_.clear();
    loading_ = true;
}

void PageChannel::answer(CallNumber call, bool succeeded, std::string_view json) {
    // The length tells messages apart: three elements are an answer, two an event, one a request
    // for a receipt.
    add(fmt::format("[{},{},{}]", call, succeeded, json));
}

void PageChannel::listen(const std::string& event) {
    // Must come first: otherwise send_event would put the event back into kept_ while erase_if is
    // walking it.
    listened_.insert(event);
    std::erase_if(kept_, [&](const KeptEvent& kept) {
        if (kept.event != event) return false;
        send_event(event, kept.payload);
        return true;
    });
}

void PageChannel::unlisten(const std::string& event) { listened_.erase(event); }

void PageChannel::send_event(std::string_view event, const std::shared_ptr<const std::string>& payload) {
    if (listened_.contains(event)) {
        add(fmt::format("[{},{}]", write_json(Json(event)), *payload));
    } else if (loading_) {
        // At the limit the oldest event makes room for the newest.
        if (kept_.size() == most_kept_events) kept_.pop_front();
        kept_.push_back({std::string(event), payload});
    }
}

// Holds taken until the page confirms what was sent before. When the page is stuck or not
// listening, taken is released on return.
void PageChannel::when_taken(std::string_view event, std::shared_ptr<void> taken) {
    const auto now = std::chrono::steady_clock::now();
    const bool stuck = !receipts_.empty() && now - receipts_.front().asked > stuck_after;
    if (stuck || !listened_.contains(event)) return;
    receipts_.push_back({++last_receipt_, now, std::move(taken)});
    add(fmt::format("[{}]", last_receipt_));
}

// One receipt covers all earlier ones: number 5 also releases 3 and 4.
void PageChannel::receipt(CallNumber number) {
    while (!receipts_.empty() && receipts_.front().number <= number)
        receipts_.pop_front();
}

void PageChannel::add(std::string_view message) {
    // Only the first message of a batch posts a flush; the test has to precede the append.
    if (messages_.empty()) queue_.post([this] { flush(); });
    messages_ += messages_.empty() ? '[' : ',';
    messages_ += message;
}

void PageChannel::flush() {
    // "[[7,true,null],[8]" gets its closing bracket here, and the emptied buffer makes the next
    // add() post again.
    const std::string messages = std::exchange(messages_, {}) + ']';
    Q_EMIT send(to_qt(messages));
}

} // namespace zizo
