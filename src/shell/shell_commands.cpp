/*
 * Answers what a page asks of the window shell. A call must first be granted; then the dialog and
 * link commands take the answer function with them for later, while the others are looked up in a
 * table and answered at once. Functions in the table only return a result and leave the answering
 * to run_shell_command, so each call's answer is either called or handed on exactly once. Success
 * without a value is an empty Json.
 */
#include "shell/shell_commands.h"

#include "shell/dialogs.h"
#include "shell/granted_commands.h"
#include "shell/page.h"
#include "shell/qt_values.h"
#include "shell/window.h"

#include <fmt/format.h>

#include <map>

namespace zizo {

namespace {

// TRY hands this error on as the caller's own result, so a command that lacks a text does nothing.
Result<std::string> needed_text(const ShellCall& call, std::string_view key) {
    if (auto text = text_member(call.arguments, key)) return std::move(*text);
    return fail(fmt::format("The command \"{}\" needs the text \"{}\".", call.command, key));
}

Result<Json> listen(const ShellReach&, ShellCall& call) {
    call.page.channel().listen(TRY(needed_text(call, "event")));
    return Json();
}

Result<Json> unlisten(const ShellReach&, ShellCall& call) {
    call.page.channel().unlisten(TRY(needed_text(call, "event")));
    return Json();
}

Result<Json> emit_to(const ShellReach& reach, ShellCall& call) {
    // The payload may be left out: the event then carries the JSON text "null".
    const Json* payload = member(call.arguments, "payload");
    reach.emit_to(TRY(needed_text(call, "target")), TRY(needed_text(call, "event")),
                  payload ? write_json(*payload) : "null");
    return Json();
}

Result<Json> start_resize_dragging(const ShellReach&, ShellCall& call) {
    // Names must match exactly, and a corner joins two edges: "SouthEast" gives BottomEdge |
    // RightEdge, so width and height can change together.
    static const std::map<std::string, Qt::Edges, std::less<>> edges = {
        {"North", Qt::TopEdge},    {"NorthEast", Qt::TopEdge | Qt::RightEdge},
        {"East", Qt::RightEdge},   {"SouthEast", Qt::BottomEdge | Qt::RightEdge},
        {"South", Qt::BottomEdge}, {"SouthWest", Qt::BottomEdge | Qt::LeftEdge},
        {"West", Qt::LeftEdge},    {"NorthWest", Qt::TopEdge | Qt::LeftEdge},
    };
    const auto direction = edges.find(TRY(needed_text(call, "value")));
    if (direction == edges.end()) return fail("A window has no such edge.");
    call.window.drag_edges(direction->second);
    return Json();
}

// The user has clicked into a field of a window that otherwise leaves the keyboard where it is.
Result<Json> set_focus(const ShellReach&, ShellCall& call) {
    // First, since a window still marked as not accepting focus wouldn't be given the keyboard by
    // focus().
    call.window.set_accepts_focus(true);
    call.window.focus();
    return Json();
}

Result<Json> toggle_maximize(const ShellReach&, ShellCall& call) {
    call.window.toggle_maximized();
    return Json();
}

using Function = Result<Json> (*)(const ShellReach&, ShellCall&);

// The commands that pages really use. What they are granted beyond is not there.
const std::map<std::string_view, Function>& commands() {
    // The keys are views, so they must point to text that outlives the table, as literals do.
    static const std::map<std::string_view, Function> table = {
        {"plugin:app|version",
         [](const ShellReach& reach, ShellCall&) -> Result<Json> { return reach.version; }},
        {"plugin:event|emit_to", emit_to},
        {"plugin:event|listen", listen},
        {"plugin:event|unlisten", unlisten},
        {"plugin:process|restart",
         [](const ShellReach& reach, ShellCall&) -> Result<Json> { return reach.restart(), Json(); }},
        {"plugin:window|close",
         [](const ShellReach&, ShellCall& call) -> Result<Json> { return call.window.close(), Json(); }},
        {"plugin:window|hide",
         [](const ShellReach&, ShellCall& call) -> Result<Json> { return call.window.hide(), Json(); }},
        {"plugin:window|internal_toggle_maximize", toggle_maximize},
        {"plugin:window|is_maximized",
         [](const ShellReach&, ShellCall& call) -> Result<Json> { return call.window.isMaximized(); }},
        {"plugin:window|minimize",
         [](const ShellReach&, ShellCall& call) -> Result<Json> { return call.window.minimize(), Json(); }},
        {"plugin:window|set_focus", set_focus},
        {"plugin:window|start_dragging",
         [](const ShellReach&, ShellCall& call) -> Result<Json> { return call.window.drag(), Json(); }},
        {"plugin:window|start_resize_dragging", start_resize_dragging},
        {"plugin:window|toggle_maximize", toggle_maximize},
    };
    return table;
}

} // namespace

void run_shell_command(const ShellReach& reach, ShellCall call) {
    // Comes before everything else: an entry in the table alone doesn't open a command to pages.
    if (!is_granted(call.command))
        return call.answer(fail(fmt::format("Pages may not use the command \"{}\".", call.command)));

    // These answer later: when the user has chosen, when the link's program is there.
    if (call.command == "plugin:dialog|open")
        return open_dialog(call.window, call.arguments, std::move(call.answer));
    if (call.command == "plugin:dialog|save")
        return save_dialog(call.window, call.arguments, std::move(call.answer));

    if (call.command == "plugin:opener|open_url") {
        // Strict parsing makes a malformed address invalid where Qt's default would try to mend
        // it. A missing one goes on as an empty QUrl.
        const QUrl url(to_qt(text_member(call.arguments, "url").value_or("")), QUrl::StrictMode);
        // Mutable, because calling the moved-in answer needs a non-const one.
        return reach.links.open(url, [answer = std::move(call.answer)](Result<> opened) mutable {
            answer(opened ? Result<Json>(Json()) : std::unexpected(opened.error()));
        });
    }

    const auto command = commands().find(call.command);
    if (command == commands().end())
        return call.answer(fail(fmt::format("The command \"{}\" is not available here.", call.command)));
    // The function runs to its end first, so restart() is called before the page gets its answer.
    call.answer(command->second(reach, call));
}

} // namespace zizo
