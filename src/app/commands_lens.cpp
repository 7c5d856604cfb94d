#include "app/commands.h"
#include "chat/hover_question.h"
#include "chat/mentions.h"
#include "platform/external_programs.h"

namespace zizo {

namespace {

using OptionalText = const std::optional<std::string>&;

Later<ChatReply> ask_for_page(Services& services, const CallingWindow& caller, OptionalText question,
                              std::int32_t x, std::int32_t y, OptionalText app_name,
                              OptionalText window_title, OptionalText element_text,
                              std::optional<bool> web_search, OptionalText extra_context, OptionalText image,
                              std::optional<std::int64_t> window, OptionalText turn_id) {
    HoverQuestion asked{.question = question.value_or(""),
                        .point = {x, y},
                        .app_name = app_name.value_or(""),
                        .window_title = window_title.value_or(""),
                        .element_text = element_text.value_or(""),
                        .web_search = web_search.value_or(false),
                        .extra_context = extra_context.value_or(""),
                        .image_data_url = image.value_or(""),
                        .window = WindowId(window.value_or(0))};
    OpenConversation& open = services.conversation_of(caller.label);
    auto ask = [&services, &open, turn = open.begin_turn(services.backend.present_user()),
                asked = std::move(asked)](std::stop_token stop) {
        return ask_about_hover(services.screen_context, services.history, open, turn, asked, std::move(stop));
    };
    return services.chat_turns.begin(turn_id.value_or(""), std::move(ask));
}

Later<MentionResult> mention_for_page(Services& services, const std::string& kind,
                                      std::optional<std::int32_t> x, std::optional<std::int32_t> y,
                                      OptionalText path, std::optional<std::int64_t> window) {
    return [&services, user = services.backend.present_user(), kind, x, y, path,
            window = WindowId(window.value_or(0))](std::stop_token stop) {
        return resolve_mention(
            {user, services.http, *services.clipboard, services.capture, services.screen_context},
            {kind, path, x && y ? Point{*x, *y} : services.screen->pointer(), window}, std::move(stop));
    };
}

Result<> copy_text(Services& services, const std::string& text) {
    const auto copied = services.clipboard->set_text(text);
    if (!copied) return fail("Clipboard unavailable: " + copied.error().sentence);
    return {};
}

void open_in_main(Services& services, const CallingWindow& caller, OptionalText wanted) {
    const auto id =
        wanted && !wanted->empty() ? wanted : services.conversation_of(caller.label).current_conversation();
    services.shell.bring_up("main");
    if (id) services.shell.emit_to("main", "open-conversation", services.history.present_id(*id));
}

} // namespace

void add_lens_commands(CommandTable& table, Services& services) {
    Lens& lens = services.lens;
    table.add("lens switch",
              {
                  command("get_ai_active", Runs::in_order, {}, lens, &Lens::get_ai_active),
                  command("set_ai_active", Runs::in_order, {"active"}, lens, &Lens::set_ai_active),
                  command("toggle_ai_active", Runs::in_order, {}, lens, &Lens::flip_ai_active),
              });
    table.add(
        "lens window",
        {
            command("application_name", Runs::on_workers, {"program", "windowClass"}, &application_name),
            command("ask_at_cursor", Runs::on_workers, {}, lens, &Lens::ask_at_cursor),
            command("expand_overlay", Runs::in_order, {"width", "height"}, lens, &Lens::expand_overlay),
            command("collapse_overlay", Runs::in_order, {}, lens, &Lens::collapse_overlay),
            command("hide_overlay", Runs::in_order, {}, lens, &Lens::hide_overlay),
            command("overlay_pill_size", Runs::at_once, {"width", "height"}, lens, &Lens::overlay_pill_size),
        });
    table.add("lens questions",
              {
                  command("ask_about_hover", Runs::on_workers,
                          {"question", "x", "y", "appName", "windowTitle", "elementText", "webSearch",
                           "extraContext", "imageDataUrl", "targetHwnd", "turnId"},
                          services, &ask_for_page),
                  command("resolve_mention", Runs::on_workers, {"kind", "x", "y", "path", "targetHwnd"},
                          services, &mention_for_page),
                  command("copy_text", Runs::in_order, {"text"}, services, &copy_text),
                  command("open_in_main", Runs::at_once, {"conversationId"}, services, &open_in_main),
              });
}

} // namespace zizo
