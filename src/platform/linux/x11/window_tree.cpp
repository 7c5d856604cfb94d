// X11's window tree under a reparenting window manager (ICCCM).
#include "platform/linux/x11/window_tree.h"

#include <algorithm>
#include <set>
#include <unordered_map>

namespace zizo {

xcb_window_t frame_of(XConnection& x, xcb_window_t window) {
    while (true) {
        const auto tree = x.ask(xcb_query_tree, xcb_query_tree_reply, window);
        if (!tree || tree->parent == XCB_NONE) return XCB_NONE;
        if (tree->parent == tree->root) return window;
        window = tree->parent;
    }
}

bool lies_in(XConnection& x, xcb_window_t window, xcb_window_t outer) {
    while (window != outer && window != XCB_NONE) {
        const auto tree = x.ask(xcb_query_tree, xcb_query_tree_reply, window);
        window = tree ? tree->parent : XCB_NONE;
    }
    return window == outer;
}

namespace {

// A program's window carries this property as long as a window manager looks after it.
xcb_get_property_cookie_t ask_for_state(XConnection& x, xcb_window_t window) {
    return xcb_get_property(x, 0, window, x.atom("WM_STATE"), XCB_ATOM_ANY, 0, 0);
}

bool has_state(XConnection& x, xcb_get_property_cookie_t question) {
    Reply<xcb_get_property_reply_t> state(xcb_get_property_reply(x, question, nullptr));
    return state && state->type != XCB_ATOM_NONE;
}

struct Candidate {
    std::size_t frame; // its place in the list of frames
    xcb_window_t window;
};

// Those among them that are programs' windows settle their frame; the children of the others are the next to
// look at.
std::vector<Candidate> look_one_level(XConnection& x, std::span<const Candidate> candidates,
                                      std::span<xcb_window_t> found) {
    std::vector<xcb_get_property_cookie_t> states;
    std::vector<xcb_query_tree_cookie_t> trees;
    for (const auto& candidate : candidates) {
        states.push_back(ask_for_state(x, candidate.window));
        trees.push_back(xcb_query_tree(x, candidate.window));
    }
    std::vector<Candidate> below;
    for (std::size_t i = 0; i < candidates.size(); ++i) {
        const auto [frame, window] = candidates[i];
        const bool is_programs_window = has_state(x, states[i]);
        Reply<xcb_query_tree_reply_t> tree(xcb_query_tree_reply(x, trees[i], nullptr));
        if (is_programs_window && found[frame] == XCB_NONE) found[frame] = window;
        if (is_programs_window || !tree) continue;
        const auto* children = xcb_query_tree_children(tree.get());
        for (int child = 0; child < xcb_query_tree_children_length(tree.get()); ++child)
            below.push_back({frame, children[child]});
    }
    std::erase_if(below, [&](const Candidate& candidate) { return found[candidate.frame] != XCB_NONE; });
    return below;
}

} // namespace

// All windows of a program share the upper bits of their numbers.
std::uint32_t client_of(XConnection& x, xcb_window_t window) {
    return window & ~xcb_get_setup(x)->resource_id_mask;
}

std::vector<xcb_window_t> windows_in(XConnection& x, std::span<const xcb_window_t> frames) {
    // No window manager nests deeper; a program's own subwindows would go on for long.
    constexpr int deepest_level = 3;

    std::vector<xcb_window_t> found(frames.size(), XCB_NONE);
    std::vector<Candidate> candidates;
    for (std::size_t frame = 0; frame < frames.size(); ++frame)
        candidates.push_back({frame, frames[frame]});
    for (int level = 0; level < deepest_level && !candidates.empty(); ++level)
        candidates = look_one_level(x, candidates, found);
    for (std::size_t frame = 0; frame < frames.size(); ++frame)
        if (found[frame] == XCB_NONE) found[frame] = frames[frame];
    return found;
}

ProcessQuestion::ProcessQuestion(XConnection& x, std::span<const xcb_window_t> windows)
    : x_(x), windows_(windows.begin(), windows.end()) {
    if (windows_.empty() || !x_.has(xcb_res_id)) return;
    std::set<std::uint32_t> programs;
    for (auto window : windows_)
        programs.insert(client_of(x_, window));
    std::vector<xcb_res_client_id_spec_t> questions;
    for (auto program : programs)
        questions.push_back({program, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID});
    asked_ = xcb_res_query_client_ids(x_, std::uint32_t(questions.size()), questions.data());
}

std::vector<std::uint32_t> ProcessQuestion::answer() {
    std::vector<std::uint32_t> processes(windows_.size(), 0);
    if (!asked_) return processes;
    Reply<xcb_res_query_client_ids_reply_t> reply(xcb_res_query_client_ids_reply(x_, *asked_, nullptr));
    if (!reply) return processes;
    std::unordered_map<std::uint32_t, std::uint32_t> process_of_program;
    for (auto id = xcb_res_query_client_ids_ids_iterator(reply.get()); id.rem;
         xcb_res_client_id_value_next(&id))
        if (xcb_res_client_id_value_value_length(id.data) > 0)
            process_of_program[client_of(x_, id.data->spec.client)] = *xcb_res_client_id_value_value(id.data);
    std::ranges::transform(windows_, processes.begin(),
                           [&](xcb_window_t window) { return process_of_program[client_of(x_, window)]; });
    return processes;
}

namespace {

WindowPlace place_in(const xcb_get_geometry_reply_t& geometry) {
    const std::int32_t borders = 2 * geometry.border_width;
    return {{geometry.x, geometry.y, geometry.width + borders, geometry.height + borders},
            geometry.border_width,
            geometry.depth};
}

} // namespace

std::optional<WindowPlace> place_of_frame(XConnection& x, xcb_window_t frame) {
    const auto geometry = x.ask(xcb_get_geometry, xcb_get_geometry_reply, frame);
    return geometry ? std::optional(place_in(*geometry)) : std::nullopt;
}

std::vector<ShownFrame> shown_frames(XConnection& x) {
    const auto tree = x.ask(xcb_query_tree, xcb_query_tree_reply, x.root());
    if (!tree) return {};
    const std::span windows(xcb_query_tree_children(tree.get()), tree->children_len);
    std::vector<std::pair<xcb_get_window_attributes_cookie_t, xcb_get_geometry_cookie_t>> questions;
    for (const xcb_window_t window : windows)
        questions.emplace_back(xcb_get_window_attributes(x, window), xcb_get_geometry(x, window));
    std::vector<ShownFrame> shown;
    for (std::size_t i = 0; i < windows.size(); ++i) {
        const Reply<xcb_get_window_attributes_reply_t> kind(
            xcb_get_window_attributes_reply(x, questions[i].first, nullptr));
        const Reply<xcb_get_geometry_reply_t> geometry(
            xcb_get_geometry_reply(x, questions[i].second, nullptr));
        if (kind && geometry && kind->map_state == XCB_MAP_STATE_VIEWABLE &&
            kind->_class == XCB_WINDOW_CLASS_INPUT_OUTPUT)
            shown.push_back({windows[i], place_in(*geometry), kind->override_redirect != 0});
    }
    return shown;
}

namespace {

std::optional<Shadow> edges_told_by(XConnection& x, xcb_window_t window, std::string_view property) {
    const auto edges = x.numbers(window, property);
    if (edges.size() != 4 || std::ranges::any_of(edges, [](auto edge) { return edge > 1000; })) return {};
    return Shadow{std::int32_t(edges[0]), std::int32_t(edges[1]), std::int32_t(edges[2]),
                  std::int32_t(edges[3])};
}

} // namespace

Shadow shadow_of(XConnection& x, xcb_window_t window) {
    return edges_told_by(x, window, "_GTK_FRAME_EXTENTS").value_or(Shadow());
}

std::optional<Rect> drawn_part(XConnection& x, xcb_window_t window) {
    const auto content = place_on_screen(x, window);
    const auto frame = edges_told_by(x, window, "_NET_FRAME_EXTENTS");
    if (!content || !frame) return {};
    return Rect{content->x - frame->left, content->y - frame->top,
                content->width + frame->left + frame->right, content->height + frame->top + frame->bottom};
}

Rect without_shadow(Rect outer, Shadow shadow) {
    Rect inner{outer.x + shadow.left, outer.y + shadow.top, outer.width - shadow.left - shadow.right,
               outer.height - shadow.top - shadow.bottom};
    return inner.empty() ? outer : inner;
}

std::optional<Rect> place_on_screen(XConnection& x, xcb_window_t window) {
    const auto size = x.ask(xcb_get_geometry, xcb_get_geometry_reply, window);
    const auto corner =
        x.ask(xcb_translate_coordinates, xcb_translate_coordinates_reply, window, x.root(), 0, 0);
    if (!size || !corner) return {};
    return Rect{corner->dst_x, corner->dst_y, size->width, size->height};
}

std::vector<Rect> outlines_of(XConnection& x, xcb_window_t window) {
    const auto frame = place_of_frame(x, frame_of(x, window));
    const auto own = place_on_screen(x, window);
    if (!frame || !own) return {};
    return {without_shadow(*own, shadow_of(x, window)), *own, frame->outer};
}

namespace {

struct Popup {
    Rect place;
    xcb_atom_t type = XCB_NONE; // that fits best: menu bars, drop-down lists and tool tips have their own
};

std::vector<Popup> popups_with_types(XConnection& x, xcb_window_t window) {
    std::vector<Popup> popups;
    for (const auto& [popup, place, is_popup] : shown_frames(x)) {
        if (!is_popup || client_of(x, popup) != client_of(x, window)) continue;
        const auto types = x.numbers(popup, "_NET_WM_WINDOW_TYPE");
        popups.push_back({place.outer, types.empty() ? xcb_atom_t(XCB_NONE) : types.front()});
    }
    return popups;
}

// Asked for a window that isn't shown, the server refuses the keyboard in any case, and says why.
bool is_keyboard_held(XConnection& x) {
    const xcb_window_t hidden = xcb_generate_id(x);
    xcb_create_window(x, 0, hidden, x.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                      XCB_COPY_FROM_PARENT, 0, nullptr);
    const auto answer = x.ask(xcb_grab_keyboard, xcb_grab_keyboard_reply, true, hidden, XCB_CURRENT_TIME,
                              XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
    xcb_destroy_window(x, hidden);
    return answer && answer->status == XCB_GRAB_STATUS_ALREADY_GRABBED;
}

// A drop-down list holds the keyboard, while suggestions leave it to the field above them.
bool is_list_of_suggestions(XConnection& x, const Popup& popup) {
    return popup.type == x.atom("_NET_WM_WINDOW_TYPE_COMBO") && !is_keyboard_held(x);
}

} // namespace

std::vector<Rect> popups_of(XConnection& x, xcb_window_t window) {
    std::vector<Rect> places;
    std::ranges::transform(popups_with_types(x, window), std::back_inserter(places), &Popup::place);
    return places;
}

bool has_open_menu(XConnection& x, xcb_window_t window) {
    return std::ranges::any_of(popups_with_types(x, window), [&](const Popup& popup) {
        return popup.type != x.atom("_NET_WM_WINDOW_TYPE_TOOLTIP") &&
               popup.type != x.atom("_NET_WM_WINDOW_TYPE_NOTIFICATION") && !is_list_of_suggestions(x, popup);
    });
}

bool has_suggestions(XConnection& x, xcb_window_t window) {
    return std::ranges::any_of(popups_with_types(x, window),
                               [&](const Popup& popup) { return is_list_of_suggestions(x, popup); });
}

bool has_context_menu(XConnection& x, xcb_window_t window) {
    return std::ranges::any_of(popups_with_types(x, window), [&](const Popup& popup) {
        return popup.type == x.atom("_NET_WM_WINDOW_TYPE_POPUP_MENU") ||
               popup.type == x.atom("_NET_WM_WINDOW_TYPE_NORMAL"); // Qt 6
    });
}

} // namespace zizo
