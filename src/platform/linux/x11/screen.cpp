// Monitors by RandR and screenshots by the Composite extension, through XCB.
#include "platform/screen.h"

#include "platform/linux/x11/pixel_reader.h"
#include "platform/linux/x11/window_tree.h"
#include "platform/session.h"

#include <xcb/composite.h>
#include <xcb/randr.h>
#include <xcb/shape.h>

#include <algorithm>
#include <array>
#include <unistd.h>

namespace zizo {

namespace {

// A see-through pixel's colours are already multiplied with its opacity, as X programs draw them.
std::uint32_t laid_over(std::uint32_t upper, std::uint32_t lower) {
    const auto through = 255 - (upper >> 24);
    std::uint32_t result = 0;
    for (int shift = 0; shift < 24; shift += 8) {
        const auto colour = (upper >> shift & 255) + (lower >> shift & 255) * through / 255;
        result |= std::min(colour, 255u) << shift;
    }
    return result;
}

enum class Paint { as_it_is, see_through };

void paint(const ScreenPicture& onto, const ScreenPicture& from, Rect place, Paint how) {
    place = common_part(place, common_part(onto.shows, from.shows));
    for (auto y = place.y; y < place.bottom(); ++y) {
        const auto* source = from.pixels.row(y - from.shows.y) + (place.x - from.shows.x);
        auto* target = onto.pixels.row(y - onto.shows.y) + (place.x - onto.shows.x);
        if (how == Paint::see_through)
            std::transform(source, source + place.width, target, target, laid_over);
        else
            std::copy_n(source, place.width, target);
    }
}

class XScreen : public Screen {
public:
    XScreen() {
        if (!x_.has(xcb_composite_id)) return;
        const auto version = x_.ask(xcb_composite_query_version, xcb_composite_query_version_reply, 0, 4);
        // From now on the server keeps all pixels of every window, also where others cover it. A program
        // draws the covered parts as soon as this begins, so it has to begin before the first picture is
        // wanted.
        const auto redirected =
            xcb_composite_redirect_subwindows_checked(x_, x_.root(), XCB_COMPOSITE_REDIRECT_AUTOMATIC);
        keeps_all_pixels_ = version && !Reply<xcb_generic_error_t>(xcb_request_check(x_, redirected));
    }

    std::vector<Monitor> monitors() override {
        x_.discard_events();
        std::vector<Monitor> monitors;
        if (x_.has(xcb_randr_id)) monitors = monitors_by_randr();
        if (monitors.empty() && x_.screen()) monitors.push_back({"screen", whole_screen(), true});
        return monitors;
    }

    Point pointer() override {
        const auto pointer = x_.pointer();
        return pointer ? Point{pointer->root_x, pointer->root_y} : Point{};
    }

    bool blends_windows() override { return x_.owner_of("_NET_WM_CM_S0") != XCB_NONE; }

    Result<ScreenPicture> picture_of(Rect area, OurWindows ours) override {
        TRY(reach_other_windows());
        x_.discard_events();
        if (!x_.works()) return fail("There is no screen");
        const auto shown = common_part(area, whole_screen());
        if (shown.empty()) return fail("Area size is invalid");
        auto pixels = reader_.read(x_.root(), x_.screen()->root_depth, shown);
        if (!pixels) return fail("The screen could not be read");
        ScreenPicture picture{std::move(*pixels), shown};
        if (ours == OurWindows::left_out) leave_out_our_windows(picture);
        return picture;
    }

    Result<ScreenPicture> picture_of(WindowId window) override {
        TRY(reach_other_windows());
        x_.discard_events();
        const auto frame = frame_of(x_, xcb_window_t(window));
        const auto place = frame == XCB_NONE ? std::nullopt : place_of_frame(x_, frame);
        if (!place) return fail("window is gone");
        if (!x_.is_shown(window)) return fail("window is minimized", FailureKind::unreachable);
        const auto shown = without_shadow(place->outer, shadow_of(x_, xcb_window_t(window)));
        auto pixels = read_window(frame, *place, shown);
        if (!pixels) return fail("The window's pixels could not be read");
        return ScreenPicture{std::move(*pixels), shown};
    }

private:
    Rect whole_screen() {
        // The connection's own record of the size is as old as the connection.
        const auto root = place_of_frame(x_, x_.root());
        return root ? root->outer : Rect{};
    }

    std::vector<Monitor> monitors_by_randr() {
        const auto reply = x_.ask(xcb_randr_get_monitors, xcb_randr_get_monitors_reply, x_.root(), 1);
        if (!reply) return {};
        std::vector<Monitor> monitors;
        for (auto each = xcb_randr_get_monitors_monitors_iterator(reply.get()); each.rem;
             xcb_randr_monitor_info_next(&each)) {
            const auto& info = *each.data;
            monitors.push_back(
                {x_.name_of(info.name), {info.x, info.y, info.width, info.height}, info.primary != 0});
        }
        return monitors;
    }

    // KWin draws the frames only while it puts the screen together. In the windows' own pixels there is
    // whatever once lay below them, so they get a colour instead.
    static constexpr std::uint32_t colour_of_frame = 0xffd8dadc;

    bool frames_have_pixels() {
        const auto manager = x_.numbers(x_.root(), "_NET_SUPPORTING_WM_CHECK");
        const bool is_kwin =
            !manager.empty() && bytes_of(x_.property(manager.front(), "_NET_WM_NAME")) == "KWin";
        return !is_kwin || !blends_windows();
    }

    void paint_frame(xcb_window_t frame, const ScreenPicture& picture) {
        const auto window = windows_in(x_, std::array{frame}).front();
        const auto content = place_on_screen(x_, window);
        if (window == frame || !content) return;
        for (std::int32_t y = 0; y < picture.shows.height; ++y)
            for (std::int32_t x = 0; x < picture.shows.width; ++x)
                if (!content->contains({picture.shows.x + x, picture.shows.y + y}))
                    picture.pixels.row(y)[x] = colour_of_frame;
    }

    // The window's own pixels, also where others cover it.
    std::optional<Pixels> read_window(xcb_window_t frame, const WindowPlace& place, Rect part_of_screen) {
        if (!keeps_all_pixels_) return {};
        const auto pixmap = xcb_generate_id(x_);
        const auto named = xcb_composite_name_window_pixmap_checked(x_, frame, pixmap);
        const Rect part{part_of_screen.x - place.outer.x, part_of_screen.y - place.outer.y,
                        part_of_screen.width, part_of_screen.height};
        auto pixels = reader_.read(pixmap, place.depth, part);
        const auto freed = xcb_free_pixmap_checked(x_, pixmap);
        xcb_discard_reply(x_, named.sequence);
        xcb_discard_reply(x_, freed.sequence);
        if (pixels && !frames_have_pixels()) paint_frame(frame, {*pixels, part_of_screen});
        return pixels;
    }

    struct Layer {
        xcb_window_t frame, window;
        WindowPlace place;
        bool ours;
    };

    // In their place comes what lies under them, put together from the other windows' own pixels.
    void leave_out_our_windows(const ScreenPicture& picture) {
        const auto layers = visible_layers(picture.shows);
        const auto wallpaper = colour_beside(layers, picture);
        for (const auto& layer : layers) {
            if (!layer.ours) continue;
            const auto others =
                picture_of_others(layers, common_part(layer.place.outer, picture.shows), wallpaper);
            for (const auto& part : shape_of(layer))
                paint(picture, others, part, Paint::as_it_is);
        }
    }

    ScreenPicture picture_of_others(const std::vector<Layer>& layers, Rect area, std::uint32_t wallpaper) {
        const auto picture = background(area, wallpaper);
        const bool mixes_colours = blends_windows();
        for (const auto& layer : layers) {
            const auto visible = common_part(layer.place.outer, area);
            if (layer.ours || visible.empty()) continue;
            const auto pixels = read_window(layer.frame, layer.place, visible);
            if (!pixels) continue;
            const auto how = mixes_colours && layer.place.depth == 32 ? Paint::see_through : Paint::as_it_is;
            for (const auto& part : shape_of(layer))
                paint(picture, {*pixels, visible}, part, how);
        }
        return picture;
    }

    // What is mostly to be seen of the desktop between all windows; black when it is nowhere to be seen.
    static std::uint32_t colour_beside(const std::vector<Layer>& layers, const ScreenPicture& picture) {
        constexpr std::int32_t samples = 40; // in each direction
        const Rect& area = picture.shows;
        std::vector<std::uint32_t> seen;
        for (std::int32_t sample = 0; sample < samples * samples; ++sample) {
            const Point inside{sample % samples * area.width / samples,
                               sample / samples * area.height / samples};
            const Point place{area.x + inside.x, area.y + inside.y};
            const auto covers = [&](const Layer& layer) { return layer.place.outer.contains(place); };
            if (std::ranges::none_of(layers, covers))
                seen.push_back(picture.pixels.row(inside.y)[inside.x] & 0xffffff);
        }
        if (seen.empty()) return 0;
        const auto brightness = [](std::uint32_t pixel) {
            return (pixel >> 16 & 255) + 2 * (pixel >> 8 & 255) + (pixel & 255);
        };
        const auto middle = seen.begin() + std::ptrdiff_t(seen.size() / 2);
        std::ranges::nth_element(seen, middle, {}, brightness);
        return *middle;
    }

    // Programs that set a wallpaper leave it where others find it. A desktop that draws its own doesn't.
    ScreenPicture background(Rect area, std::uint32_t colour) {
        const auto wallpaper = x_.numbers(x_.root(), "_XROOTPMAP_ID");
        if (!wallpaper.empty())
            if (auto pixels = reader_.read(wallpaper.front(), x_.screen()->root_depth, area))
                return {std::move(*pixels), area};
        Pixels plain({area.width, area.height});
        std::fill_n(plain.row(0), plain.count(), colour);
        return {std::move(plain), area};
    }

    // The top-level windows that touch the area, the lowest first.
    std::vector<Layer> visible_layers(Rect area) {
        std::vector<Layer> layers;
        std::vector<xcb_window_t> frames;
        for (const auto& [frame, place, is_popup] : shown_frames(x_)) {
            if (common_part(place.outer, area).empty()) continue;
            layers.push_back({frame, XCB_NONE, place, false});
            frames.push_back(frame);
        }
        const auto windows = windows_in(x_, frames);
        const auto processes = ProcessQuestion(x_, windows).answer();
        for (std::size_t i = 0; i < layers.size(); ++i) {
            layers[i].window = windows[i];
            layers[i].ours = processes[i] == std::uint32_t(getpid());
        }
        return layers;
    }

    std::vector<Rect> shape_of(const Layer& layer) {
        const auto& outer = layer.place.outer;
        const Rect drawn = common_part(outer, drawn_part(x_, layer.window).value_or(outer));
        if (!x_.has(xcb_shape_id)) return {drawn};
        const auto shape = x_.ask(xcb_shape_get_rectangles, xcb_shape_get_rectangles_reply, layer.frame,
                                  XCB_SHAPE_SK_BOUNDING);
        if (!shape) return {};
        std::vector<Rect> parts;
        const std::span rectangles(xcb_shape_get_rectangles_rectangles(shape.get()),
                                   std::size_t(xcb_shape_get_rectangles_rectangles_length(shape.get())));
        for (const auto& rectangle : rectangles) {
            // They count from inside the border.
            const Rect part{outer.x + layer.place.border + rectangle.x,
                            outer.y + layer.place.border + rectangle.y, rectangle.width, rectangle.height};
            if (auto inside = common_part(part, drawn); !inside.empty()) parts.push_back(inside);
        }
        return parts;
    }

    XConnection x_;
    PixelReader reader_{x_};
    bool keeps_all_pixels_ = false;
};

} // namespace

std::unique_ptr<Screen> desktop_screen() { return std::make_unique<XScreen>(); }

} // namespace zizo
