#include "app/commands.h"
#include "base/waiting.h"
#include "meeting/assist/assist.h"
#include "meeting/assist/copilot_run.h"
#include "meeting/assist/research.h"

namespace zizo {

namespace {

// A stop that is asked for after this call ends it, whichever of their threads begins first.
Later<MeetingStatus> start_for_page(Meetings& meetings, const std::string& mode, bool mic, bool system,
                                    std::optional<bool> show_bar, std::optional<bool> resume) {
    const MeetingStart start{mode, mic, system, show_bar.value_or(true), resume.value_or(false)};
    return [&meetings, start, stopped = meetings.until_next_stop()](std::stop_token stop) {
        const AnyStop either(stopped, std::move(stop));
        return meetings.meeting_start_session(start, either.token());
    };
}

Point where_the_user_works(Services& services) {
    const auto window = services.windows->rect(services.application_window.remembered());
    if (!window || window->width <= 0) return services.screen->pointer();
    return {window->x + window->width / 2, window->y + window->height / 2};
}

Later<Json> run_for_bar(Services& services, const std::string& task,
                        const std::optional<std::string>& project) {
    CopilotTask wanted{.user = services.backend.present_user(),
                       .task = task,
                       .project = project.value_or(""),
                       .registration =
                           std::make_shared<ActiveRun>(services.runs, std::string(copilot_run_id))};
    return [&services, wanted = std::move(wanted)](std::stop_token stop) mutable -> Result<Json> {
        wanted.point = where_the_user_works(services);
        const auto call = services.meetings.current();
        auto& application = services.application_window;
        const auto history = services.activity->keep_history();
        const auto begun = system_clock().steady_now();
        const WindowId users = application.remembered();
        const RunEnd end = TRY(copilot_agent_run(services.run_services, *call, std::move(wanted), stop));
        // The answer is for the window that he was in, not for one that only the run has brought up.
        const DesktopWindow last = services.windows->describe(application.remembered());
        if (end.windows.own_one(last) && services.activity->history().user_pressed_in(last.id) < begun)
            application.remember(users);
        return Json{{"text", end.text}};
    };
}

void add_bar_commands(CommandTable& table, Services& services) {
    auto& bar = services.pilot_bar;
    auto& insertion = services.pilot_insertion;
    table.add(
        "pilot bar",
        {
            command("copilot_show", Runs::in_order, {}, bar, &PilotBar::copilot_show_at_cursor),
            command("copilot_hide", Runs::in_order, {}, bar, &PilotBar::copilot_hide_window),
            command("copilot_resize", Runs::in_order, {"width", "height"}, bar, &PilotBar::copilot_resize),
            command("copilot_focus", Runs::in_order, {}, bar, &PilotBar::copilot_focus),
            command("copilot_insert", Runs::on_workers, {"text", "mode"},
                    [&](const std::string& text, const std::string& mode, std::stop_token stop) {
                        const auto writing = services.users_desktop.write_for_user();
                        return insertion.copilot_insert(text, mode, std::move(stop));
                    }),
            command("copilot_insert_cancel", Runs::at_once, {}, insertion,
                    &PilotInsertion::copilot_insert_cancel),
            command("copilot_agent_run", Runs::on_workers, {"task", "project"}, services, &run_for_bar),
        });
}

void add_assist_commands(CommandTable& table, Services& services) {
    auto& profile = services.meeting_profile;
    auto& backend = services.backend;
    const AssistServices assist{services.meetings, profile, services.capture, services.shell};
    table.add(
        "meeting profile",
        {
            command("meeting_assist", Runs::on_workers, {"action", "question", "includeScreen", "requestId"},
                    [assist](const CallingWindow& caller, const std::string& action,
                             const std::optional<std::string>& question, std::optional<bool> screen,
                             const std::optional<std::string>& id, std::stop_token stop) {
                        return meeting_assist_run(
                            assist, {action, question.value_or(""), screen == true, id, caller.label}, stop);
                    }),
            command("meeting_save_notes", Runs::on_workers, {"notes", "includeTranscript"},
                    [assist](const std::string& notes, bool with_transcript, std::stop_token stop) {
                        return meeting_save_notes(assist, notes, with_transcript, stop);
                    }),
            command("meeting_research", Runs::on_workers, {"urls"},
                    in_the_users_name(backend,
                                      [&](const UserSession& user, const std::vector<std::string>& urls,
                                          std::stop_token stop) {
                                          return meeting_research(
                                              {profile, user, services.http, services.shell}, urls,
                                              std::move(stop));
                                      })),
            command("meeting_get_profile", Runs::in_order, {},
                    in_the_users_name(backend, &MeetingProfileFile::load_meeting_profile, profile)),
            command("meeting_set_profile", Runs::in_order, {"profile"},
                    in_the_users_name(backend, &MeetingProfileFile::meeting_set_profile, profile)),
            command("meeting_context_append", Runs::in_order, {"field", "text"},
                    in_the_users_name(backend, &MeetingProfileFile::meeting_context_append, profile)),
        });
}

} // namespace

void add_meeting_commands(CommandTable& table, Services& services) {
    auto& meetings = services.meetings;
    auto& saved = meetings.saved();
    table.add(
        "meetings",
        {
            command("meeting_start", Runs::on_workers,
                    {"mode", "captureMic", "captureSystem", "showBar", "resume"}, meetings, &start_for_page),
            command("meeting_stop", Runs::on_workers, {}, meetings, &Meetings::meeting_stop),
            command("meeting_status", Runs::at_once, {}, meetings, &Meetings::meeting_status),
            command("meeting_what_is_missing", Runs::on_workers, {}, meetings, &Meetings::what_is_missing),
            command("meeting_transcript", Runs::in_order, {},
                    [&] { return meetings.current()->transcript(); }),
            command("meeting_add_entry", Runs::in_order, {"speaker", "text"}, meetings,
                    &Meetings::meeting_add_entry),
            command("meeting_clear", Runs::in_order, {}, meetings, &Meetings::meeting_clear),
            command("meeting_restore", Runs::in_order, {"id"}, meetings, &Meetings::meeting_restore),
            command("session_save", Runs::in_order, {"id", "session"}, saved,
                    &SavedSessions::write_session_file),
            command("session_list", Runs::on_workers, {},
                    in_the_users_name(services.backend, &SavedSessions::session_list, saved)),
            command("session_get", Runs::in_order, {"id"},
                    in_the_users_name(services.backend, &SavedSessions::read_session_file, saved)),
            command("session_delete", Runs::in_order, {"id"}, meetings, &Meetings::session_delete),
        });
    add_assist_commands(table, services);
    add_bar_commands(table, services);
}

} // namespace zizo
