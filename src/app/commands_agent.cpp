#include "agent/run/agent_run.h"
#include "agent/run/resume.h"
#include "app/commands.h"

namespace zizo {

namespace {

Later<ChatReply> run_for_page(Services& services, const CallingWindow& caller, const std::string& task,
                              std::optional<std::int32_t> x, std::optional<std::int32_t> y,
                              const std::optional<std::string>& source, std::optional<bool> autonomous,
                              const std::optional<std::string>& image, std::optional<std::int64_t> window,
                              std::optional<bool> live, std::optional<bool> voice,
                              std::optional<bool> resume) {
    AgentRunRequest request{.source = source.value_or("main"),
                            .user = services.backend.present_user(),
                            .task = task,
                            .image_data_url = image,
                            .target_window = WindowId(window.value_or(0)),
                            .autonomous = autonomous.value_or(true),
                            .resumes = resume.value_or(false)};
    // Who asks in one of our windows means the one that he came from.
    if (request.target_window == 0 && services.windows->describe(services.windows->foreground()).ours)
        request.target_window = services.application_window.remembered();
    request.registration = std::make_shared<ActiveRun>(services.runs, request.source);
    std::optional<LiveTask> live_task = live_task_in(task);
    if (!live_task && (live == true || voice == true)) live_task = LiveTask{task};
    if (voice == true) live_task->voice = true;
    OpenConversation& open = services.conversation_of(caller.label);
    return [&, turn = open.begin_turn(request.user), request = std::move(request), x, y,
            live_task](std::stop_token stop) mutable -> Result<ChatReply> {
        if (live_task)
            return agent_run_live(services.live_services, open, turn, std::move(request), *live_task,
                                  std::move(stop));
        request.point = x && y ? Point{*x, *y} : services.screen->pointer();
        return agent_run(services.run_services, open, turn, std::move(request), std::move(stop));
    };
}

} // namespace

void add_agent_commands(CommandTable& table, Services& services) {
    static constexpr std::string_view usual_run = "main";
    auto& runs = services.runs;
    const auto run_or_main = [](const std::optional<std::string>& source) {
        return source.value_or(std::string(usual_run));
    };
    table.add(
        "runs",
        {
            command("agent_active_runs", Runs::at_once, {}, runs, &RunRegistries::agent_active_runs),
            command("agent_cancel", Runs::at_once, {"source"},
                    [&, run_or_main](const std::optional<std::string>& source) {
                        runs.cancel_run(run_or_main(source));
                    }),
            command("agent_cancel_all", Runs::at_once, {}, runs, &RunRegistries::cancel_all_runs),
            command("agent_run", Runs::on_workers,
                    {"task", "x", "y", "source", "autonomous", "imageDataUrl", "targetHwnd", "live", "voice",
                     "resume"},
                    services, &run_for_page),
            command("agent_can_resume", Runs::on_workers, {"source"},
                    [&](const std::string& source) {
                        return can_resume(services.checkpoints, source,
                                          services.backend.present_user().user_id());
                    }),
            command("agent_steer", Runs::at_once, {"source", "text"},
                    [&, run_or_main](const std::optional<std::string>& source, const std::string& text) {
                        const std::string run = run_or_main(source);
                        const bool is_taken = runs.agent_steer(run, text);
                        if (is_taken) services.confirmations.answer_in_words(run);
                        return is_taken;
                    }),
            command("note_unsent_text", Runs::at_once, {"waits"},
                    [&](const CallingWindow& caller, bool waits) {
                        services.users_desktop.note_unsent_text(caller.label, waits);
                    }),
        });
    table.add("safety", {
                            command("agent_confirm", Runs::at_once, {"requestId", "approved"},
                                    services.confirmations, &Confirmations::agent_confirm),
                            command("guard_get", Runs::in_order, {}, services.guard_settings,
                                    &GuardSettings::guard_get),
                            command("guard_set", Runs::in_order, {"config"}, services.guard_settings,
                                    &GuardSettings::guard_set),
                        });
    auto& jobs = services.jobs;
    table.add(
        "jobs",
        {
            command("agent_jobs_list", Runs::on_workers, {}, jobs, &BackgroundJobs::agent_jobs_list),
            command("agent_job_output", Runs::on_workers, {"jobId"}, jobs, &BackgroundJobs::agent_job_output),
            command("agent_job_stop", Runs::on_workers, {"jobId"}, jobs, &BackgroundJobs::agent_job_stop),
        });
    auto& skills = services.skills;
    table.add("skills", {
                            command("skills_list", Runs::in_order, {}, skills, &Skills::list_skills),
                            command("skill_save", Runs::in_order, {"name", "description", "body", "replaces"},
                                    skills, &Skills::save_skill),
                            command("skill_delete", Runs::in_order, {"name"}, skills, &Skills::skill_delete),
                        });
    auto& memory = services.memory;
    auto& backend = services.backend;
    table.add("memory", {
                            command("agent_memory_list", Runs::in_order, {},
                                    in_the_users_name(backend, &AgentMemory::agent_memory_list, memory)),
                            command("agent_memory_forget", Runs::in_order, {"id"},
                                    in_the_users_name(backend, &AgentMemory::agent_memory_forget, memory)),
                            command("agent_memory_clear", Runs::in_order, {},
                                    in_the_users_name(backend, &AgentMemory::agent_memory_clear, memory)),
                        });
}

} // namespace zizo
