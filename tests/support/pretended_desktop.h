/*
 * Stands in for the desktop in tests: windows, the user's waiting keys, input, clipboard and
 * controls answer from fields that a test sets. What the tested code does comes back in the same
 * objects, as a list of notes, a counter or a changed order of windows. The window list ties
 * several of them together, since its first entry decides whether keys may be pressed and to whom
 * held ones are handed. Locks guard the order of windows, the history and the clipboard's content;
 * plain fields beside them have to be set before other threads use them.
 */
#pragma once

#include "desktop/input_turn.h"
#include "desktop/shared_desktop.h"
#include "platform/accessibility.h"
#include "platform/clipboard.h"
#include "platform/desktop_windows.h"
#include "platform/file_managers.h"
#include "platform/input.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace zizo {

// Windows that stand where a test puts them, the topmost first. The first one has the focus. Any thread may
// bring one to the front, while the test itself leaves them alone.
class PretendedWindows : public DesktopWindows {
public:
    std::vector<DesktopWindow> windows;
    // Makes activate() fail as if the window were gone, and leaves the order as it was.
    bool refuses_focus = false;
    std::atomic<bool> shows_menu = false;
    std::map<WindowId, Rect> places;              // of those that lie elsewhere than the others
    std::vector<std::function<void()>> changes;   // that happen while somebody follows them
    WindowId clicked = 0;                         // by the last of them
    std::map<std::uint32_t, ProgramStart> starts; // of processes

    std::vector<DesktopWindow> list() override {
        const std::lock_guard held(lock_);
        return windows;
    }
    WindowId foreground() override {
        const std::lock_guard held(lock_);
        return windows.empty() ? 0 : windows.front().id;
    }
    // The place doesn't matter: whatever is pointed at, the topmost window is there.
    WindowId at(Point) override { return foreground(); }
    DesktopWindow describe(WindowId id) override {
        const std::lock_guard held(lock_);
        const auto found = std::ranges::find(windows, id, &DesktopWindow::id);
        return found == windows.end() ? DesktopWindow() : *found;
    }
    ProgramStart start_of(std::uint32_t process) override {
        const auto known = starts.find(process);
        return known == starts.end() ? ProgramStart() : known->second;
    }
    bool has_open_menu(WindowId) override { return shows_menu; }
    // One default rectangle stands for the open menu. It can be counted, but says nothing about
    // where the menu lies.
    std::vector<Rect> popups_of(WindowId) override { return std::vector<Rect>(shows_menu ? 1 : 0); }
    std::optional<Rect> rect(WindowId id) override {
        // A noted place wins before anybody asks whether the window is open, so a window that is
        // missing from the list still has a rectangle if it stands in places. Others fill 1000 by
        // 1000 from the origin while they are open.
        if (const auto place = places.find(id); place != places.end()) return place->second;
        const std::lock_guard held(lock_);
        const bool is_open = std::ranges::count(windows, id, &DesktopWindow::id) > 0;
        return is_open ? std::optional(Rect{0, 0, 1000, 1000}) : std::nullopt;
    }
    Result<> activate(WindowId id) override {
        const std::lock_guard held(lock_);
        const auto found = std::ranges::find(windows, id, &DesktopWindow::id);
        if (found == windows.end() || refuses_focus) return fail("gone");
        // Only the chosen window moves, the others keep their order: with 1, 2, 3 the activation
        // of 3 gives 3, 1, 2.
        std::rotate(windows.begin(), found, found + 1);
        return {};
    }
    void follow_changes(const Change& changed, std::stop_token) override {
        // Goes through the list once on the caller's thread and then returns, whatever the stop
        // token says. The lock is not held, so a change may itself activate a window.
        for (const auto& change : changes) {
            change();
            // A change that is a click sets clicked beforehand. Taking the value out resets it to
            // 0, so the next change is not reported as the same click.
            changed(std::exchange(clicked, 0));
        }
    }

private:
    std::mutex lock_;
};

// The user's, which wait until a window of his has the keyboard again.
class PretendedKeys : public UsersKeys, public std::enable_shared_from_this<PretendedKeys> {
public:
    explicit PretendedKeys(PretendedWindows& windows) : windows_(windows) {}
    // Whoever lets go of this hands them on.
    std::shared_ptr<UsersKeys> hold() {
        // Null only while typed keys are waiting. Before are_typed() is called, hold() succeeds
        // any number of times.
        if (wait_) return nullptr; // somebody has them
        // The deleter hands the keys on instead of deleting the object, and its copy of self keeps
        // the object alive until then. This needs an object that a shared_ptr already owns,
        // otherwise shared_from_this() throws.
        return {this, [self = shared_from_this()](UsersKeys* keys) { keys->hand_on(); }};
    }
    void are_typed() { wait_ = true; }
    std::atomic<WindowId> handed_to = 0;
    Milliseconds waited = 3s; // those that wait
    bool are_clicks = false, have_alt_tab = false;

    void hand_on() override {
        // The exchange lets the keys go only once, however many holders release them. They go to
        // the window that is in front at this moment, not to the one that was there when they were
        // typed. If none wait, handed_to keeps its value.
        if (wait_.exchange(false)) handed_to = windows_.foreground();
    }
    Milliseconds have_waited() override { return wait_ ? waited : 0ms; }
    bool change_window() override { return have_alt_tab && wait_; }
    bool is_only_a_click() override { return are_clicks && wait_; }

private:
    PretendedWindows& windows_;
    std::atomic<bool> wait_ = false;
};

// What a run asks the desktop that it shares with the user, who has let go of mouse and keyboard, unless the
// test says otherwise.
class PretendedSharedDesktop : public SharedDesktop {
public:
    DesktopHistory past;
    std::atomic<bool> user_is_idle = true;
    Milliseconds longest_pause = 0ms; // of the user's that was waited for
    std::function<void()> waits = [] {};
    std::function<bool()> user_writes_to_us = [] { return false; };
    std::function<std::shared_ptr<UsersKeys>()> holds_keys = [] { return nullptr; };
    // When empty, the base class answers instead.
    std::function<PutBack(const DesktopWindow&)> keeps_caret;
    std::function<void()> presses_escape = [] {};
    std::function<std::string(WindowId)> has_control = [](WindowId) { return std::string(); };

    void user_types_in(WindowId window) {
        const std::lock_guard held(lock_);
        // Both times come from one reading of the clock, so the window counts as worked in from
        // the very moment it was typed in.
        past.windows[window].typed_in = past.windows[window].works_since = std::chrono::steady_clock::now();
    }

    DesktopHistory history() override {
        const std::lock_guard held(lock_);
        return past;
    }
    bool has_user_rested(Milliseconds length) override {
        // Keeps the longest pause that was asked for, whether or not the user had rested: requests
        // for 200, 500 and 300 ms leave 500 ms.
        longest_pause = std::max(longest_pause, length);
        // Runs before the answer is read, so a test can let the user begin or stop working during
        // the wait.
        waits();
        return user_is_idle;
    }
    bool is_user_writing_to_us() override { return user_writes_to_us(); }
    std::shared_ptr<UsersKeys> hold_users_keys() override { return holds_keys(); }
    PutBack keep_caret(const DesktopWindow& window) override {
        return keeps_caret ? keeps_caret(window) : SharedDesktop::keep_caret(window);
    }
    void press_escape() override { presses_escape(); }
    std::string control_at(WindowId window, Point) override { return has_control(window); }

private:
    std::mutex lock_;
};

// Mouse and keyboard are always there.
struct CountedTurn : InputTurn {
    int waits = 0; // until the user had let go of them again

    Result<> without_input(const Act& ask) override {
        // Counts the request and acts at once on the same thread; the result of the act is passed
        // on unchanged.
        ++waits;
        return ask();
    }
};

// Notes what was done: "click 10,20", "type abc", "press 2 keys".
class NotedInput : public Input {
public:
    DesktopWindows* windows = nullptr; // the one in front gets the keys; null: whoever is meant
    std::vector<std::string> done;
    std::function<void()> pressed; // called with each press and click
    bool program_hangs = false;

    Result<> move_pointer(Point place) override {
        return note("move " + std::to_string(place.x) + "," + std::to_string(place.y));
    }
    Result<> click(MouseButton button, int times) override {
        // Called before the note is made, so the callback finds in done only what came earlier.
        if (pressed) pressed();
        // The note holds the button and the number of clicks, as in "left 2". The place stands in
        // the note of the move before it.
        return note((button == MouseButton::left ? "left " : "right ") + std::to_string(times));
    }
    Result<> turn_wheel(std::int64_t notches) override { return note("wheel " + std::to_string(notches)); }
    Result<> press(std::span<const Key> keys, const Addressee& only_in) override {
        // Window 0 means that any window will do. A refused press leaves no note and doesn't call
        // pressed.
        const bool is_there = !windows || only_in.window == 0 || windows->foreground() == only_in.window;
        if (!is_there) return fail("Another window has the keyboard.");
        if (pressed) pressed();
        return note("press " + std::to_string(keys.size()) + " keys");
    }
    Result<> press_repeatedly(Key, Key, std::size_t times, std::stop_token) override {
        // Neither asks which window is in front nor calls pressed, unlike press().
        return note("press " + std::to_string(times) + " times");
    }
    void wait_until_let_go(Key, Milliseconds, std::stop_token) override {}
    bool wait_until_keys_are_read(Milliseconds, std::stop_token) override { return !program_hangs; }
    Result<> type_text(std::string_view text, std::stop_token, const Addressee&, Pace) override {
        return note("type " + std::string(text));
    }
    std::shared_ptr<void> put_input_method_aside() override { return nullptr; }

private:
    Result<> note(std::string what) {
        done.push_back(std::move(what));
        return {};
    }
};

class PretendedClipboard : public Clipboard {
public:
    bool broken = false, owner_hangs = false;
    std::atomic<bool> is_read = true; // by every program, and several times

    Result<std::string> text() override {
        std::lock_guard lock(lock_);
        if (!content_.text) return fail("no text");
        return *content_.text;
    }
    std::optional<std::string> form(std::string_view name) override {
        std::lock_guard lock(lock_);
        const auto found = content_.other_forms.find(std::string(name));
        return found == content_.other_forms.end() ? std::nullopt : std::optional(found->second);
    }
    Result<ClipboardContent> content() override {
        // Has its own kind of failure, so that callers can tell a hanging owner from other
        // trouble. Only content() is affected; text() and form() still answer.
        if (owner_hangs) return fail("its owner hangs", FailureKind::timed_out);
        std::lock_guard lock(lock_);
        return content_;
    }
    Result<Copy> set_content(ClipboardContent content) override {
        // Fails before anything is changed: the old content stays, and the copy made before is
        // still the valid one.
        if (broken) return fail("another program holds the clipboard");
        std::lock_guard lock(lock_);
        content_ = std::move(content);
        // Gives the new content twenty reads, which times_read_by() uses up one by one. Reads left
        // over from the content before are dropped, not added.
        reads_to_come_ = 20;
        return ++copy_;
    }
    void offer_as_marked() override {}
    bool still_holds(Copy copy) override {
        std::lock_guard lock(lock_);
        // Copies are numbered from 1, and only the latest number matches. Setting equal content
        // again also makes the earlier copy stale.
        return copy == copy_;
    }
    std::string selected_in(WindowId) override { return {}; }
    std::uint64_t times_read_by(WindowId) override {
        std::lock_guard lock(lock_);
        // Each question itself counts as one more read until the supply is used up: after the
        // first copy the answers are 1, 2 and so on to 20, then 20 again. The sum is never reset,
        // so a caller has to compare it with an earlier answer. With is_read false it stands
        // still.
        if (is_read && reads_to_come_ > 0) --reads_to_come_, ++reads_;
        return reads_;
    }

private:
    std::mutex lock_;
    ClipboardContent content_;
    Copy copy_ = 0;
    std::uint64_t reads_ = 0, reads_to_come_ = 0;
};

class NoFileManagers : public FileManagers {
public:
    std::optional<std::filesystem::path> folder_in(WindowId, std::stop_token) override {
        return std::nullopt;
    }
};

// A window full of controls that a test describes.
class PretendedControls : public Accessibility {
public:
    std::vector<AccessibleNode> nodes;
    std::vector<std::string> done; // "invoke" and the element's path
    bool ignores_actions = false;  // and says yes to them

    std::vector<AccessibleElement> elements_in(WindowId, std::span<const Point> points, Milliseconds,
                                               std::stop_token) override {
        // One default element for each point, so that answers still match the points by index.
        return std::vector<AccessibleElement>(points.size());
    }
    Result<std::vector<AccessibleNode>> descendants(WindowId, const Question& question,
                                                    std::stop_token) override {
        std::vector<AccessibleNode> found;
        for (const AccessibleNode& node : nodes) {
            const auto& types = question.types;
            // No types in the question means that any type will do.
            if (!types.empty() && std::ranges::find(types, node.type) == types.end()) continue;
            if (question.wanted && !question.wanted(node)) continue;
            // A node inside a page is reached only if the question goes into documents; without a
            // looks_into it goes everywhere.
            const bool is_entered =
                !node.in_page || !question.looks_into || question.looks_into(ControlType::document);
            // An empty box marks a hidden node, which is left out unless the question wants those
            // too.
            if ((!question.hidden_too && node.box.empty()) || !is_entered) continue;
            if (found.size() < question.enough) found.push_back(node);
        }
        return found;
    }
    Result<> show(const ElementReference&, Milliseconds, std::stop_token) override {
        return fail("it can't scroll");
    }
    Result<> act(const ElementReference& element, ElementAction action, Milliseconds,
                 std::stop_token) override {
        // The action is noted as its number, followed by a space and the path. The note is made
        // even for an element that isn't among the nodes.
        done.push_back(std::to_string(int(action)) + " " + element.path);
        const auto node = std::ranges::find(nodes, element, &AccessibleNode::reference);
        // Whatever the action, checked becomes its negation, and the next descendants() shows it.
        // With ignores_actions the caller hears of success while nothing has changed, as with a
        // program that swallows the action.
        if (node != nodes.end() && !ignores_actions) node->checked = !node->checked;
        return {};
    }
    Result<std::string> set_value(const ElementReference& element, std::string_view text, Milliseconds,
                                  std::stop_token) override {
        // Notes the path without the text and leaves the node alone. The text is returned as if
        // the control had taken it exactly.
        done.push_back("set " + element.path);
        return std::string(text);
    }
};

} // namespace zizo
