// The CLIPBOARD and PRIMARY selections of X11 (ICCCM), through XCB.
#include "platform/clipboard.h"

#include "base/clock.h"
#include "base/text.h"
#include "platform/linux/x11/window_tree.h"
#include "platform/session.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdlib>
#include <map>
#include <mutex>
#include <optional>
#include <poll.h>
#include <string_view>
#include <thread>
#include <utility>

namespace zizo {

namespace {

using Time = std::chrono::steady_clock::time_point;

// The first bounds the wait for one event, the second the whole life of a ClipboardReader: an
// owner that sends a piece every 900 ms stays within the first, yet is cut off 5 s after the
// reader was made.
constexpr Milliseconds longest_silence = 1s, longest_read = 5s;
// No timer watches this. Stale transfers are dropped when the next deletion of a property is
// handled in send_next_piece.
constexpr Milliseconds patience_with_readers = 30s;
// The limit for a content in a single property and also the size of each piece beyond it: 450,000
// bytes go as 200,000, 200,000, 50,000 and an empty piece.
constexpr std::size_t longest_piece = 200'000;

// In order of preference. The last one holds Latin-1 by its definition.
constexpr std::string_view text_formats[] = {"UTF8_STRING", "text/plain;charset=utf-8", "text/plain", "TEXT",
                                             "STRING"};

// Which of the formats are worth keeping beside the text. Names in capitals are other names of the text or
// tell about its owner, and a picture comes in a dozen formats.
std::vector<std::string> kept_formats(std::vector<std::string> formats) {
    // SVG doesn't count as a picture here, so it stays beside the one bitmap format that is
    // chosen.
    const auto is_image = [](std::string_view format) {
        return format.starts_with("image/") && !format.contains("svg");
    };
    // PNG wins wherever the owner lists it; otherwise the owner's first picture does. Of image/bmp
    // and image/jpeg only image/bmp stays. Without pictures the name "image/png" simply matches
    // nothing.
    const bool has_png = std::ranges::count(formats, "image/png") > 0;
    const auto first_image = std::ranges::find_if(formats, is_image);
    const std::string image = has_png || first_image == formats.end() ? "image/png" : *first_image;
    std::erase_if(formats, [&](const std::string& format) {
        // An empty name goes too, as its format[0] is a zero byte. The cast is needed because
        // islower is undefined for negative values.
        return std::islower(static_cast<unsigned char>(format[0])) == 0 || format.starts_with("text/plain") ||
               format.starts_with("application/x-openoffice-link") || (is_image(format) && format != image);
    });
    return formats;
}

// Questions to the program that owns the clipboard, on a connection that nobody else reads from.
class ClipboardReader {
public:
    // The selection is kept as a view, so its text has to outlive the reader, as the literals
    // passed here do. Without a connection window_ stays empty and ask_for reports the failure.
    explicit ClipboardReader(std::string_view selection) : selection_(selection) {
        if (!x_.works()) return;
        window_ = xcb_generate_id(x_);
        // Selected from the start, because read_pieces learns of each new piece only through these
        // events.
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_create_window(x_, XCB_COPY_FROM_PARENT, window_, x_.root(), 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &events);
    }

    Result<std::string> read_text() {
        auto text = TRY(find_text());
        if (!text) return fail("The clipboard holds no text.");
        return std::move(*text);
    }

    // One question after another, since all answers land in the same property. A format that the
    // owner refuses is left out, while a timeout fails the whole read.
    Result<ClipboardContent> read_all() {
        std::vector<std::string> formats;
        for (const xcb_atom_t format : numbers_of(TRY(ask_for("TARGETS"))))
            formats.push_back(x_.name_of(format));
        ClipboardContent content;
        content.text = TRY(find_text());
        for (const std::string& format : kept_formats(std::move(formats)))
            if (auto form = TRY(read_form(format))) content.other_forms.emplace(format, std::move(*form));
        return content;
    }

    // None: the owner has nothing of this format.
    Result<std::optional<std::string>> read_form(std::string_view format) {
        const auto content = TRY(ask_for(format));
        if (!content) return std::nullopt;
        // INCR is only an announcement. By taking it away, ask_for has already told the owner to
        // send the first piece.
        if (content->type == x_.atom("INCR")) return read_pieces();
        return std::string(bytes_of(content));
    }

private:
    Result<std::optional<std::string>> find_text() {
        if (auto text = TRY(read_form("UTF8_STRING"))) {
            if (text->ends_with('\0')) text->pop_back(); // of a program that hands on its own string whole
            return to_valid_utf8(*text);
        }
        // The older format is asked for only when the first is refused. Its bytes are Latin-1, so
        // 0xE9 has to become the two bytes of a UTF-8 "é".
        if (const auto text = TRY(read_form("STRING"))) return from_latin1(*text);
        return std::nullopt;
    }

    // Null: the owner has nothing of this format.
    Result<Reply<xcb_get_property_reply_t>> ask_for(std::string_view format) {
        if (!x_.works()) return fail("This desktop has no clipboard.", FailureKind::unreachable);
        // The request has no direct reply. The owner writes into property_ on our window and then
        // sends a notice, which the loop waits for.
        xcb_convert_selection(x_, window_, x_.atom(selection_), x_.atom(format), property_, XCB_CURRENT_TIME);
        while (true) {
            const auto event = TRY(next_event());
            // The top bit marks events that another client sent, as this notice is. Without the
            // mask no answer would be recognised.
            if ((event->response_type & 0x7f) != XCB_SELECTION_NOTIFY) continue;
            const auto& answer = reinterpret_cast<const xcb_selection_notify_event_t&>(*event);
            // An answer to another format is passed over. One without a property is a refusal,
            // which gives null and not a failure.
            if (answer.target == x_.atom(format)) return answer.property != XCB_NONE ? take() : nullptr;
        }
    }

    // A long text comes in pieces: the next one when the last was taken away, an empty one at the end.
    Result<std::string> read_pieces() {
        std::string text;
        while (true) {
            const auto event = TRY(next_event());
            if ((event->response_type & 0x7f) != XCB_PROPERTY_NOTIFY) continue;
            const auto& change = reinterpret_cast<const xcb_property_notify_event_t&>(*event);
            // Our own deletion in take() raises such an event as well, with another state; it must
            // not pass for a piece.
            if (change.atom != property_ || change.state != XCB_PROPERTY_NEW_VALUE) continue;
            const auto piece = take();
            if (!piece || xcb_get_property_value_length(piece.get()) == 0) return text;
            text += bytes_of(piece);
        }
    }

    // The 1 deletes the property once it is read to its end, and that is the owner's signal to go
    // on. The length counts units of four bytes, so 0x1fffffff allows 2,147,483,644 bytes and
    // leaves no rest that would prevent the deletion.
    Reply<xcb_get_property_reply_t> take() {
        return x_.ask(xcb_get_property, xcb_get_property_reply, 1, window_, property_, XCB_ATOM_ANY, 0,
                      0x1fffffff);
    }

    Result<Reply<xcb_generic_event_t>> next_event() {
        // Requests may still lie in XCB's buffer, and the owner can't answer what was never sent.
        xcb_flush(x_);
        // The nearer limit counts: 4.6 s after the reader was made, only 0.4 s are left for this
        // event.
        const Time deadline =
            std::min(std::chrono::steady_clock::now() + longest_silence, begun_ + longest_read);
        while (true) {
            // The queue is looked at before any sleep. XCB may have read the event already while
            // it waited for some reply, and then the socket stays quiet.
            if (Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) return event;
            // Rounded up, so that a rest of 0.4 ms waits for 1 ms and isn't taken for the end.
            const auto left = std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now());
            if (left <= 0ms || !x_.works())
                return fail("The program that owns the clipboard does not answer.", FailureKind::timed_out);
            pollfd ready{xcb_get_file_descriptor(x_), POLLIN, 0};
            // The result doesn't matter: after an event, a timeout or an interruption the loop
            // checks the queue and the deadline again.
            poll(&ready, 1, int(left.count()));
        }
    }

    // Has to stay before property_, whose initializer asks this connection.
    XConnection x_;
    const xcb_atom_t property_ = x_.atom("ZIZO_CLIPBOARD");
    xcb_window_t window_ = XCB_NONE;
    std::string_view selection_;
    const Time begun_ = std::chrono::steady_clock::now();
};

// What we put on the clipboard stays with us: every program that pastes it asks here, on this thread.
class DesktopClipboard : public Clipboard {
public:
    // Without a connection there is no window and no thread; is_ours() is then false and
    // set_content fails.
    DesktopClipboard() {
        if (!x_.works()) return;
        window_ = xcb_generate_id(x_);
        xcb_create_window(x_, XCB_COPY_FROM_PARENT, window_, x_.root(), 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
        xcb_flush(x_);
        server_ = std::jthread([this](std::stop_token stop) { serve(stop); });
    }

    // The stop has to be requested before the message goes out. The thread sleeps in
    // xcb_wait_for_event, which a stop token can't end; if it woke before the request, it would go
    // back to sleep and the join in server_'s destructor would hang.
    ~DesktopClipboard() override {
        if (!server_.joinable()) return;
        server_.request_stop();
        x_.send(xcb_client_message_event_t{.response_type = XCB_CLIENT_MESSAGE, .format = 32}, window_);
        xcb_flush(x_);
    }

    Result<std::string> text() override {
        TRY(is_everybodys());
        if (!is_ours()) return ClipboardReader("CLIPBOARD").read_text();
        if (const auto content = own_content(); content->text) return *content->text;
        return fail("The clipboard holds no text.");
    }

    // Asks through the server even when the content is ours. That works because the reader has its
    // own connection, while the serving thread answers on x_. Failure, refusal and an empty form
    // all give nothing.
    std::optional<std::string> form(std::string_view name) override {
        const auto form = ClipboardReader("CLIPBOARD").read_form(name);
        if (!form || !*form || (*form)->empty()) return std::nullopt; // Qt has an empty one of each
        return **form;
    }

    Result<ClipboardContent> content() override {
        if (is_ours()) return *own_content();
        return ClipboardReader("CLIPBOARD").read_all();
    }

    Result<Copy> set_content(ClipboardContent content) override {
        TRY(is_everybodys());
        // Held to the end, so that still_holds never sees the new number together with the old
        // owner.
        std::lock_guard setting(setting_);
        // Empty content gives the selection up instead of offering nothing.
        const xcb_window_t new_owner = content == ClipboardContent() ? XCB_NONE : window_;
        Copy copy = 0;
        {
            std::lock_guard lock(content_lock_);
            // A new object replaces the old one, which is never changed: answers and transfers
            // under way keep their share of it.
            content_ = std::make_shared<const ClipboardContent>(std::move(content));
            copy = ++copy_;
        }
        // PRIMARY is served from the same content_, so an earlier offer would silently turn into
        // the new content. It is withdrawn, but only if no other program has taken it since.
        if (std::exchange(is_marked_, false) && is_ours("PRIMARY")) take("PRIMARY", XCB_NONE);
        take("CLIPBOARD", new_owner);
        // Setting an owner brings no reply, so the server is asked who has it now.
        if (window_ != XCB_NONE && x_.owner_of("CLIPBOARD") == new_owner) return copy;
        return fail("another program holds the clipboard");
    }

    // Offers whatever content_ holds, so set_content comes first; the next set_content withdraws
    // the offer.
    void offer_as_marked() override {
        std::lock_guard setting(setting_);
        is_marked_ = true;
        take("PRIMARY", window_);
    }

    bool still_holds(Copy copy) override {
        // The same order of locks as in set_content; the reverse could deadlock.
        std::lock_guard setting(setting_);
        std::lock_guard lock(content_lock_);
        return copy == copy_ && is_ours();
    }

    std::uint64_t times_read_by(WindowId window) override {
        // Looked up before the lock is taken, because it asks the server and the serving thread
        // needs that lock for each answer. A program that never read counts 0.
        const std::string reader = program_with(xcb_window_t(window));
        std::lock_guard lock(content_lock_);
        return times_read_[reader];
    }

    std::string selected_in(WindowId window) override {
        // PRIMARY may belong to another program than the window's; its text must not be reported
        // as selected here.
        const bool is_there = x_.works() && client_of(x_, x_.owner_of("PRIMARY")) == client_of(x_, window);
        return is_there ? ClipboardReader("PRIMARY").read_text().value_or("") : "";
    }

private:
    using SharedBytes = std::shared_ptr<const std::string>;

    struct Transfer { // of a long content, in pieces
        xcb_window_t reader;
        xcb_atom_t property, format;
        // A share, so that a long transfer ends with the content it began with even if something
        // new is copied meanwhile.
        SharedBytes bytes;
        std::size_t sent = 0;
        Time last_taken;
    };

    // Under Wayland there is a second clipboard, which all but GNOME keep equal to this one only while a
    // window of the X server has the keyboard.
    Result<> is_everybodys() {
        if (reach_other_windows()) return {};
        const char* desktop = std::getenv("XDG_CURRENT_DESKTOP");
        if (desktop && std::string_view(desktop).contains("GNOME")) return {};
        // A missing property and a zero window both count as no X window having the keyboard.
        const auto active = x_.numbers(x_.root(), "_NET_ACTIVE_WINDOW");
        if (!active.empty() && active.front() != XCB_NONE) return {};
        return fail(
            "In this Wayland session Zizo reaches the clipboard only while its own window is in front.",
            FailureKind::unreachable);
    }

    std::shared_ptr<const ClipboardContent> own_content() {
        std::lock_guard lock(content_lock_);
        return content_;
    }

    // The server is asked each time, since serve() ignores the news that another program took
    // over. Without the first check, no window and no owner would compare equal.
    bool is_ours(std::string_view selection = "CLIPBOARD") {
        return window_ != XCB_NONE && x_.owner_of(selection) == window_;
    }

    void take(std::string_view selection, xcb_window_t owner) {
        xcb_set_selection_owner(x_, owner, x_.atom(selection), XCB_CURRENT_TIME);
        xcb_flush(x_);
    }

    // By its name: a program may read the clipboard in another process than the one that has its windows.
    std::string program_with(xcb_window_t window) {
        const std::string name = program_of_process(ProcessQuestion(x_, std::array{window}).answer().front());
        // Without a name the client's window number stands in, which keeps nameless programs apart
        // in times_read_.
        return name.empty() ? std::to_string(client_of(x_, window)) : name;
    }

    void note_reader(xcb_window_t reader) {
        const std::string program = program_with(reader);
        std::lock_guard lock(content_lock_);
        ++times_read_[program];
    }

    void serve(const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            Reply<xcb_generic_event_t> event(xcb_wait_for_event(x_));
            // Null means that the connection is broken; going on would spin.
            if (!event) return;
            const int kind = event->response_type & 0x7f;
            if (kind == XCB_SELECTION_REQUEST)
                answer(reinterpret_cast<const xcb_selection_request_event_t&>(*event));
            else if (kind == XCB_PROPERTY_NOTIFY)
                send_next_piece(reinterpret_cast<const xcb_property_notify_event_t&>(*event));
            // Waiting for an event doesn't send what is buffered, so the reader would wait for its
            // answer.
            xcb_flush(x_);
        }
    }

    void answer(const xcb_selection_request_event_t& request) {
        // An old program names no property and means the format's own name.
        const xcb_atom_t property = request.property == XCB_NONE ? request.target : request.property;
        // The content has to be in place before the notice goes out, because the reader fetches it
        // on that notice. A refusal is told too, with no property, or the reader would wait for
        // its timeout.
        const bool is_handed_over = hand_over(request.requestor, property, request.target);
        x_.send(xcb_selection_notify_event_t{.response_type = XCB_SELECTION_NOTIFY,
                                             .time = request.time,
                                             .requestor = request.requestor,
                                             .selection = request.selection,
                                             .target = request.target,
                                             .property = is_handed_over ? property : xcb_atom_t(XCB_NONE)},
                request.requestor);
    }

    bool hand_over(xcb_window_t reader, xcb_atom_t property, xcb_atom_t format) {
        const auto content = own_content();
        if (format == x_.atom("TARGETS")) {
            std::vector<xcb_atom_t> formats{format};
            // Text formats are listed only if there is text, so that no reader is promised what
            // in_format refuses.
            for (std::string_view name : text_formats)
                if (content->text) formats.push_back(x_.atom(name));
            for (const auto& [name, bytes] : content->other_forms)
                formats.push_back(x_.atom(name));
            xcb_change_property(x_, XCB_PROP_MODE_REPLACE, reader, property, XCB_ATOM_ATOM, 32,
                                std::uint32_t(formats.size()), formats.data());
            return true;
        }
        const SharedBytes bytes = in_format(content, format);
        if (!bytes) return false;
        // Counted only once there is something to hand over; a look at TARGETS is no reading.
        note_reader(reader);
        // TEXT leaves the encoding to the owner, and the answer has to name the one chosen.
        if (format == x_.atom("TEXT")) format = x_.atom("UTF8_STRING");
        if (bytes->size() <= longest_piece) {
            set_property(reader, property, format, *bytes);
            return true;
        }
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        // Selected before INCR is written: a quick reader might otherwise delete it unnoticed, and
        // the transfer would never start.
        xcb_change_window_attributes(x_, reader, XCB_CW_EVENT_MASK, &events);
        const auto size = std::uint32_t(bytes->size());
        xcb_change_property(x_, XCB_PROP_MODE_REPLACE, reader, property, x_.atom("INCR"), 32, 1, &size);
        // Nothing is sent yet. The first piece follows when the reader deletes the INCR property.
        transfers_.push_back({reader, property, format, bytes, 0, std::chrono::steady_clock::now()});
        return true;
    }

    // Null: not in this one.
    SharedBytes in_format(const std::shared_ptr<const ClipboardContent>& content, xcb_atom_t format) {
        // These come before the text, so a form of the same name wins. The result points at the
        // string but shares ownership of the whole content, so nothing is copied.
        for (const auto& [name, bytes] : content->other_forms)
            if (x_.atom(name) == format) return {content, &bytes};
        const bool is_text =
            std::ranges::any_of(text_formats, [&](std::string_view name) { return x_.atom(name) == format; });
        if (!is_text || !content->text) return nullptr;
        // The one format that needs other bytes than the stored UTF-8, hence a new string.
        if (format == XCB_ATOM_STRING) return latin1(*content->text);
        return {content, &*content->text};
    }

    // The reader has taken the last piece away.
    void send_next_piece(const xcb_property_notify_event_t& change) {
        // Our own writing to the reader's property is reported here too, and must not trigger the
        // next piece.
        if (change.state != XCB_PROPERTY_DELETE) return;
        const Time now = std::chrono::steady_clock::now();
        std::erase_if(transfers_,
                      [&](const Transfer& each) { return now - each.last_taken > patience_with_readers; });
        const auto transfer = std::ranges::find_if(transfers_, [&](const Transfer& each) {
            return each.reader == change.window && each.property == change.atom;
        });
        if (transfer == transfers_.end()) return;
        // When all is sent, substr starts exactly at the end and gives an empty piece. That one is
        // still written, as the sign of the end, and only then is the transfer forgotten.
        const auto piece = std::string_view(*transfer->bytes).substr(transfer->sent, longest_piece);
        set_property(transfer->reader, transfer->property, transfer->format, piece);
        transfer->sent += piece.size();
        transfer->last_taken = now;
        if (piece.empty()) transfers_.erase(transfer);
    }

    void set_property(xcb_window_t window, xcb_atom_t property, xcb_atom_t type, std::string_view bytes) {
        xcb_change_property(x_, XCB_PROP_MODE_REPLACE, window, property, type, 8, std::uint32_t(bytes.size()),
                            bytes.data());
    }

    static SharedBytes latin1(std::string_view text) {
        std::string bytes;
        // "é" becomes the byte 0xE9, while "€" (0x20AC) has no place in Latin-1 and becomes "?".
        for (char32_t character : to_characters(text))
            bytes += character < 0x100 ? char(character) : '?';
        return std::make_shared<const std::string>(std::move(bytes));
    }

    XConnection x_;
    xcb_window_t window_ = XCB_NONE;
    // setting_ keeps content and ownership in step; content_lock_ guards content_, copy_ and
    // times_read_, and is held briefly because the serving thread needs it. Where both are needed,
    // setting_ comes first.
    std::mutex setting_, content_lock_;
    // Never null, as hand_over and text() use it unchecked.
    std::shared_ptr<const ClipboardContent> content_ = std::make_shared<const ClipboardContent>();
    Copy copy_ = 0;
    bool is_marked_ = false;                          // PRIMARY is ours too
    std::map<std::string, std::uint64_t> times_read_; // by program
    // Touched by the serving thread alone, hence without a lock.
    std::vector<Transfer> transfers_;
    // Declared last, so that it is joined before the members that the thread uses are destroyed.
    std::jthread server_;
};

} // namespace

std::unique_ptr<Clipboard> desktop_clipboard() { return std::make_unique<DesktopClipboard>(); }

} // namespace zizo
