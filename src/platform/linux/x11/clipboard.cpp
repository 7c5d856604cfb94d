// The CLIPBOARD and PRIMARY selections of X11 (ICCCM), through XCB.
#include "platform/clipboard.h"

#include "base/clock.h"
#include "base/text.h"
#include "platform/linux/x11/x_connection.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <mutex>
#include <optional>
#include <poll.h>
#include <string_view>
#include <thread>
#include <utility>

namespace zizo {

namespace {

using Time = std::chrono::steady_clock::time_point;

constexpr Milliseconds longest_read = 1s;
constexpr Milliseconds patience_with_readers = 30s;
constexpr std::size_t longest_piece = 200'000;

// In order of preference. The last one holds Latin-1 by its definition.
constexpr std::string_view text_formats[] = {"UTF8_STRING", "text/plain;charset=utf-8", "text/plain", "TEXT",
                                             "STRING"};

std::string from_latin1(std::string_view bytes) {
    std::string text;
    for (char byte : bytes)
        append_character(text, static_cast<unsigned char>(byte));
    return text;
}

// One question to the program that owns the clipboard, on a connection that nobody else reads from.
class ClipboardReader {
public:
    explicit ClipboardReader(std::string_view selection)
        : selection_(selection), deadline_(std::chrono::steady_clock::now() + longest_read) {
        if (!x_.works()) return;
        window_ = xcb_generate_id(x_);
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_create_window(x_, XCB_COPY_FROM_PARENT, window_, x_.root(), 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &events);
    }

    Result<std::string> read() {
        if (!x_.works()) return fail("This desktop has no clipboard.", FailureKind::unreachable);
        for (std::string_view format : {"UTF8_STRING", "STRING"}) {
            const auto content = TRY(convert_to(format));
            if (content) return format == "STRING" ? from_latin1(*content) : to_valid_utf8(*content);
        }
        return fail("The clipboard holds no text.");
    }

private:
    // None: the owner has nothing of this format.
    Result<std::optional<std::string>> convert_to(std::string_view format) {
        const xcb_atom_t property = x_.atom("ZIZO_CLIPBOARD");
        xcb_convert_selection(x_, window_, x_.atom(selection_), x_.atom(format), property, XCB_CURRENT_TIME);
        while (true) {
            const auto event = TRY(next_event());
            if ((event->response_type & 0x7f) != XCB_SELECTION_NOTIFY) continue;
            const auto& answer = reinterpret_cast<const xcb_selection_notify_event_t&>(*event);
            if (answer.target != x_.atom(format)) continue;
            if (answer.property == XCB_NONE) return std::nullopt;
            break;
        }
        auto content = take(property);
        if (!content || content->type != x_.atom("INCR")) return std::string(bytes_of(content));
        return read_pieces(property);
    }

    // A long text comes in pieces: the next one when the last was taken away, an empty one at the end.
    Result<std::string> read_pieces(xcb_atom_t property) {
        std::string text;
        while (true) {
            const auto event = TRY(next_event());
            if ((event->response_type & 0x7f) != XCB_PROPERTY_NOTIFY) continue;
            const auto& change = reinterpret_cast<const xcb_property_notify_event_t&>(*event);
            if (change.atom != property || change.state != XCB_PROPERTY_NEW_VALUE) continue;
            const auto piece = take(property);
            if (!piece || xcb_get_property_value_length(piece.get()) == 0) return text;
            text += bytes_of(piece);
        }
    }

    Reply<xcb_get_property_reply_t> take(xcb_atom_t property) {
        const auto question = xcb_get_property(x_, 1, window_, property, XCB_ATOM_ANY, 0, 0x1fffffff);
        return Reply<xcb_get_property_reply_t>(xcb_get_property_reply(x_, question, nullptr));
    }

    Result<Reply<xcb_generic_event_t>> next_event() {
        xcb_flush(x_);
        while (true) {
            if (Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) return event;
            const auto left = std::chrono::ceil<Milliseconds>(deadline_ - std::chrono::steady_clock::now());
            if (left <= 0ms || !x_.works())
                return fail("The program that owns the clipboard does not answer.", FailureKind::timed_out);
            pollfd ready{xcb_get_file_descriptor(x_), POLLIN, 0};
            poll(&ready, 1, int(left.count()));
        }
    }

    XConnection x_;
    xcb_window_t window_ = XCB_NONE;
    std::string_view selection_;
    Time deadline_;
};

// What we put on the clipboard stays with us: every program that pastes it asks here, on this thread.
class DesktopClipboard : public Clipboard {
public:
    DesktopClipboard() {
        if (!x_.works()) return;
        window_ = xcb_generate_id(x_);
        xcb_create_window(x_, XCB_COPY_FROM_PARENT, window_, x_.root(), 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
        xcb_flush(x_);
        server_ = std::jthread([this](std::stop_token stop) { serve(stop); });
    }

    ~DesktopClipboard() override {
        if (!server_.joinable()) return;
        server_.request_stop();
        xcb_client_message_event_t wake{};
        wake.response_type = XCB_CLIENT_MESSAGE;
        wake.format = 32;
        wake.window = window_;
        xcb_send_event(x_, 0, window_, 0, reinterpret_cast<const char*>(&wake));
        xcb_flush(x_);
    }

    Result<std::string> text() override {
        if (owner() == window_ && window_ != XCB_NONE) return *own_text();
        return ClipboardReader("CLIPBOARD").read();
    }

    Result<Copy> set_text(std::string text) override {
        std::lock_guard setting(setting_);
        Copy copy = 0;
        {
            std::lock_guard lock(text_lock_);
            text_ = std::make_shared<const std::string>(std::move(text));
            copy = ++copy_;
        }
        xcb_set_selection_owner(x_, window_, x_.atom("CLIPBOARD"), XCB_CURRENT_TIME);
        if (window_ != XCB_NONE && owner() == window_) return copy;
        return fail("another program holds the clipboard");
    }

    bool still_holds(Copy copy) override {
        std::lock_guard setting(setting_);
        std::lock_guard lock(text_lock_);
        return copy == copy_ && window_ != XCB_NONE && owner() == window_;
    }

    std::uint64_t times_read() override { return times_read_; }

    std::string selected_in(WindowId window) override {
        if (!x_.works()) return {};
        // The windows of one program differ only in these bits.
        const std::uint32_t own_bits = xcb_get_setup(x_)->resource_id_mask;
        if ((owner("PRIMARY") | own_bits) != (window | own_bits)) return {};
        return ClipboardReader("PRIMARY").read().value_or("");
    }

private:
    using SharedText = std::shared_ptr<const std::string>;

    struct Transfer { // of a long text, in pieces
        xcb_window_t reader;
        xcb_atom_t property, format;
        SharedText text;
        std::size_t sent = 0;
        Time last_taken;
    };

    SharedText own_text() {
        std::lock_guard lock(text_lock_);
        return text_;
    }

    SharedText read_by_other() {
        SharedText text = own_text();
        ++times_read_;
        return text;
    }

    xcb_window_t owner(std::string_view selection = "CLIPBOARD") {
        const auto question = xcb_get_selection_owner(x_, x_.atom(selection));
        Reply<xcb_get_selection_owner_reply_t> reply(xcb_get_selection_owner_reply(x_, question, nullptr));
        return reply ? reply->owner : XCB_NONE;
    }

    void serve(const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            Reply<xcb_generic_event_t> event(xcb_wait_for_event(x_));
            if (!event) return;
            const int kind = event->response_type & 0x7f;
            if (kind == XCB_SELECTION_REQUEST)
                answer(reinterpret_cast<const xcb_selection_request_event_t&>(*event));
            else if (kind == XCB_PROPERTY_NOTIFY)
                send_next_piece(reinterpret_cast<const xcb_property_notify_event_t&>(*event));
            xcb_flush(x_);
        }
    }

    void answer(const xcb_selection_request_event_t& request) {
        // An old program names no property and means the format's own name.
        const xcb_atom_t property = request.property == XCB_NONE ? request.target : request.property;
        xcb_selection_notify_event_t notice{};
        notice.response_type = XCB_SELECTION_NOTIFY;
        notice.time = request.time;
        notice.requestor = request.requestor;
        notice.selection = request.selection;
        notice.target = request.target;
        notice.property = hand_over(request.requestor, property, request.target) ? property : XCB_NONE;
        std::array<char, 32> event{}; // so much is sent, also of a shorter one
        std::memcpy(event.data(), &notice, sizeof notice);
        xcb_send_event(x_, 0, request.requestor, 0, event.data());
    }

    bool hand_over(xcb_window_t reader, xcb_atom_t property, xcb_atom_t format) {
        if (format == x_.atom("TARGETS")) {
            std::vector<xcb_atom_t> formats{format};
            for (std::string_view name : text_formats)
                formats.push_back(x_.atom(name));
            xcb_change_property(x_, XCB_PROP_MODE_REPLACE, reader, property, XCB_ATOM_ATOM, 32,
                                std::uint32_t(formats.size()), formats.data());
            return true;
        }
        if (std::ranges::none_of(text_formats,
                                 [&](std::string_view name) { return x_.atom(name) == format; }))
            return false;
        if (format == x_.atom("TEXT")) format = x_.atom("UTF8_STRING");
        const SharedText text = format == XCB_ATOM_STRING ? latin1(*read_by_other()) : read_by_other();
        if (text->size() <= longest_piece) {
            set_property(reader, property, format, *text);
            return true;
        }
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_change_window_attributes(x_, reader, XCB_CW_EVENT_MASK, &events);
        const auto size = std::uint32_t(text->size());
        xcb_change_property(x_, XCB_PROP_MODE_REPLACE, reader, property, x_.atom("INCR"), 32, 1, &size);
        transfers_.push_back({reader, property, format, text, 0, std::chrono::steady_clock::now()});
        return true;
    }

    // The reader has taken the last piece away.
    void send_next_piece(const xcb_property_notify_event_t& change) {
        if (change.state != XCB_PROPERTY_DELETE) return;
        const Time now = std::chrono::steady_clock::now();
        std::erase_if(transfers_,
                      [&](const Transfer& each) { return now - each.last_taken > patience_with_readers; });
        const auto transfer = std::ranges::find_if(transfers_, [&](const Transfer& each) {
            return each.reader == change.window && each.property == change.atom;
        });
        if (transfer == transfers_.end()) return;
        const auto piece = std::string_view(*transfer->text).substr(transfer->sent, longest_piece);
        set_property(transfer->reader, transfer->property, transfer->format, piece);
        transfer->sent += piece.size();
        transfer->last_taken = now;
        if (piece.empty()) transfers_.erase(transfer);
    }

    void set_property(xcb_window_t window, xcb_atom_t property, xcb_atom_t type, std::string_view bytes) {
        xcb_change_property(x_, XCB_PROP_MODE_REPLACE, window, property, type, 8, std::uint32_t(bytes.size()),
                            bytes.data());
    }

    static SharedText latin1(std::string_view text) {
        std::string bytes;
        for (char32_t character : to_characters(text))
            bytes += character < 0x100 ? char(character) : '?';
        return std::make_shared<const std::string>(std::move(bytes));
    }

    XConnection x_;
    xcb_window_t window_ = XCB_NONE;
    std::mutex setting_, text_lock_;
    SharedText text_ = std::make_shared<const std::string>();
    Copy copy_ = 0;
    std::atomic<std::uint64_t> times_read_ = 0;
    std::vector<Transfer> transfers_;
    std::jthread server_;
};

} // namespace

std::unique_ptr<Clipboard> desktop_clipboard() { return std::make_unique<DesktopClipboard>(); }

} // namespace zizo
