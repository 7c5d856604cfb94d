/*
 * Replaces the pages and the windows on the screen by containers in memory. Code under test calls
 * the same interfaces as ever, and a test reads afterwards what arrived: told() gives the events
 * in their order, and the public members of RecordedWindows give the windows. A mutex in each
 * class guards the events and the changes of window state, as these can come from several threads.
 */
#pragma once

#include "platform/events.h"
#include "platform/own_windows.h"

#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace zizo {

// Keeps what the pages would have been told.
class RecordedEvents : public Events {
public:
    // Switched off, new events are dropped; those told before stay.
    bool keeps = true;

    void emit_json(std::string_view name, std::string payload) override {
        const std::lock_guard held(lock_);
        if (keeps) told_.emplace_back(name, std::move(payload));
    }
    // The receiver is not recorded, so an event to one page looks in told() like one to all.
    void emit_json_to(std::string_view, std::string_view name, std::string payload) override {
        emit_json(name, std::move(payload));
    }
    // Nobody has to take the event in, so this returns as soon as it is recorded.
    void emit_json_and_wait(std::string_view name, std::string payload) override {
        emit_json(name, std::move(payload));
    }
    // The listener is dropped: nothing a page says can reach the program through here.
    void listen(std::string_view, std::function<void(std::string_view)>) override {}

    std::vector<std::pair<std::string, std::string>> told() const { // name and payload
        // The copy is made under the lock, so a test can go through it while other threads go on
        // telling.
        const std::lock_guard held(lock_);
        return told_;
    }

private:
    mutable std::mutex lock_;
    std::vector<std::pair<std::string, std::string>> told_;
};

// Our windows as memory: a test sets their state and reads what was done to them.
class RecordedWindows : public OwnWindows {
public:
    std::map<std::string, OwnWindow, std::less<>> windows;
    std::map<std::string, bool, std::less<>> in_taskbar;
    std::map<std::string, std::vector<Panel>, std::less<>> shapes;
    std::vector<std::string> lowered;
    double monitor_scale = 1;

    std::optional<OwnWindow> state(std::string_view label) const override {
        const std::lock_guard held(lock_);
        const auto found = windows.find(label);
        // An unknown label has no state. For a known one the caller gets a copy, which later
        // changes don't touch.
        return found == windows.end() ? std::nullopt : std::optional(found->second);
    }
    double scale_at(Point) const override { return monitor_scale; }
    void show(std::string_view label, Activate) override {
        change(label, [](OwnWindow& window) { window.visible = window.on_top = true; });
    }
    void hide(std::string_view label) override {
        // Only the visibility changes; a hidden window keeps its place, its focus and on_top.
        change(label, [](OwnWindow& window) { window.visible = false; });
    }
    void focus(std::string_view label) override {
        // Takes the focus from no other window, so several can have it here at once.
        change(label, [](OwnWindow& window) { window.focused = true; });
    }
    void lower(std::string_view label) override { lowered.emplace_back(label); }
    void step_back(std::string_view label) override {
        change(label, [](OwnWindow& window) { window.on_top = false; });
    }
    void move(std::string_view label, Point place) override {
        change(label, [&](OwnWindow& window) { window.frame.x = place.x, window.frame.y = place.y; });
    }
    // The size is not recorded: the frame keeps the one that the test has set.
    void resize(std::string_view, double, double) override {}
    void set_in_taskbar(std::string_view label, bool wanted) override {
        in_taskbar[std::string(label)] = wanted;
    }
    void set_accepts_focus(std::string_view, bool) override {}
    void set_shape(std::string_view label, std::span<const Panel> panels) override {
        shapes[std::string(label)] = {panels.begin(), panels.end()};
    }
    void settle() override {}

private:
    void change(std::string_view label, const auto& change) {
        const std::lock_guard held(lock_);
        // A label that is not there yet gets a new window, so after hide("a") there is a state for
        // "a". The lock is held during the change, which therefore must not call state() or
        // change() itself.
        change(windows[std::string(label)]);
    }
    mutable std::mutex lock_; // workers ask and change them too
};

} // namespace zizo
