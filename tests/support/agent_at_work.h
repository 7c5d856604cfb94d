/*
 * Runs whole tasks of the agent inside the test process, against a pretended screen and a scripted
 * backend. A test first queues the model's answers in ScriptedModel, then calls run(), which hands
 * the bundled services to the real loop. The loop's requests reach the backend, which takes the
 * next answer from the queue and keeps the request. Afterwards the test reads the requests, the
 * tool results in them and the feed of events.
 */
#pragma once

#include "agent/mcp/registry.h"
#include "agent/run/entry.h"
#include "agent/run/model/backend_model.h"
#include "agent/skills/skills.h"
#include "agent/state/checkpoint.h"
#include "agent/state/connection_health.h"
#include "agent/state/known_files.h"
#include "agent/state/memory.h"
#include "agent/state/past_tasks.h"
#include "chat/saved_notes.h"
#include "settings/window_preferences.h"
#include "support/pretended_desktop.h"
#include "support/pretended_screen.h"
#include "support/recorded_shell.h"
#include "support/scripted_backend.h"
#include "support/test_clock.h"
#include "support/test_home.h"

#include <atomic>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace zizo {

// The backend's model, which says what a test has written down for it, one thing a step.
class ScriptedModel {
public:
    // The handler keeps this object's address. The mutex makes the class neither copyable nor
    // movable, so the address stays right as long as the object lives.
    explicit ScriptedModel(ScriptedBackend& backend) {
        backend.on("POST /api/agent/step", [this](const ServedRequest& request) { return answer(request); });
    }

    static Json call(std::string_view tool, Json args) {
        return {{"functionCall", {{"name", tool}, {"args", std::move(args)}}}};
    }
    // One reply is one step, and several parts let the model speak and call tools in the same
    // step.
    static ServedResponse reply(std::vector<Json> parts) {
        return ScriptedBackend::reply(write_json({{"parts", parts}}));
    }
    // The methods that add to the script return the model, so that steps can be chained:
    // says("a").calls("b", {}) is two steps, not one.
    ScriptedModel& says(std::string_view text) { return gives({{{"text", text}}}); }
    ScriptedModel& calls(std::string_view tool, Json args) { return gives({call(tool, std::move(args))}); }
    ScriptedModel& gives(std::vector<Json> parts) { return answers(reply(std::move(parts))); }
    ScriptedModel& fails(int status, std::string body = "", std::vector<HttpHeader> headers = {}) {
        ServedResponse response = ScriptedBackend::reply(std::move(body), status);
        // Replaces all headers of the reply, so without an argument it has none.
        response.headers = std::move(headers);
        return answers(std::move(response));
    }
    ScriptedModel& answers(ServedResponse response) {
        return does([response = std::move(response)] { return response; });
    }
    // The function is called when its step arrives, not when it is written down. It can therefore
    // look at the state of that moment, hold the step up or change something while the run waits.
    ScriptedModel& does(std::function<ServedResponse()> answer) {
        const std::lock_guard held(lock_);
        script_.push_back(std::move(answer));
        return *this;
    }

    // A copy, because further requests may arrive while the test looks at it.
    std::vector<Json> requests() const {
        const std::lock_guard held(lock_);
        return requests_;
    }
    // What the tools had given back last when that request was sent.
    std::vector<Json> results_in(std::size_t request) const {
        std::vector<Json> results;
        // Requests count from 0, and a number too high throws. The contents are copied, because
        // requests() returns a temporary that is gone after this line. Only the last content is
        // searched, since those before it belong to earlier steps. Parts without a
        // functionResponse are skipped, so a last content of mere text gives an empty list.
        const Json contents = requests().at(request).at("contents");
        for (const Json& part : contents.back().at("parts"))
            if (part.contains("functionResponse")) results.push_back(part["functionResponse"]["response"]);
        return results;
    }

private:
    ServedResponse answer(const ServedRequest& request) {
        std::function<ServedResponse()> next;
        {
            const std::lock_guard held(lock_);
            // Kept before the script is looked at, so a request that comes after its end can be
            // seen too.
            requests_.push_back(parse_json(request.body).value());
            if (script_.empty()) return ScriptedBackend::reply(R"({"error":"the script is over"})", 400);
            next = std::move(script_.front());
            script_.pop_front();
        }
        // Called without the lock, because the function may itself add to the script or read the
        // requests, and locking the same std::mutex twice on one thread would hang.
        return next();
    }

    mutable std::mutex lock_;
    std::deque<std::function<ServedResponse()>> script_;
    std::vector<Json> requests_;
};

// Only counts how often it was told.
class NotedDriving : public DrivingNotice {
public:
    // Atomic, so that a test can read it while another thread is still counting.
    std::atomic<int> shown = 0;

    void shield_begin_run(std::string_view, std::string_view) override {}
    void shield_show(std::string_view) override { ++shown; }
    void shield_show_microphone(std::string_view) override {}
    void shield_end_run(std::string_view) override {}
};

// Everything that runs need, without a desktop: the real loop, tools, guard and checkpoints.
struct AgentAtWork {
    // A null other_model means the backend's model. The pointer is not owned and has to outlive
    // this object. Signing in comes after all members have been made.
    explicit AgentAtWork(Clock& clock, AgentModel* other_model = nullptr)
        : clock(clock), other_model(other_model) {
        backend.sign_in();
    }
    // Called in the body, where all members are still alive, because the work that is left may use
    // any of them.
    ~AgentAtWork() { workers.finish(2s); }

    // From here on the order matters: members are made from top to bottom and destroyed the other
    // way round, and many take references to those above them. A new one belongs below what it
    // uses.
    Clock& clock;
    AgentModel* other_model; // that answers in place of the backend's
    TestHome home;
    ScriptedBackend backend;
    ScriptedModel model{backend};
    Workers workers;

    RecordedEvents events;
    RecordedWindows own_windows;
    PretendedScreen screen;
    PretendedWindows windows;
    PretendedSharedDesktop desktop;
    PretendedControls controls;
    NoFileManagers file_managers;
    ScreenCapture capture{screen, windows};
    ScreenContext screen_context{screen, windows, controls, file_managers, capture};

    // The services that keep something on disk share the backend's folder. The undo data, runs and
    // tasks have a folder of their own in it.
    HistoryWriter history{backend.client, events, workers, backend.folder(), clock};
    WindowPreferences preferences{backend.folder(), events, own_windows};
    UsageEvents usage_events{backend.client, preferences, workers, "0.2.26", backend.folder()};
    GuardSettings guard_settings{backend.folder()};
    Confirmations confirmations{events};
    Guard guard{guard_settings, confirmations, events,
                [this](std::string_view job) { return jobs.folder_of(job); }};
    Skills skills{backend.folder()};
    SavedNotes saved_notes{backend.folder()};
    HttpClient http;
    McpRegistry mcp_servers{workers, http, "0.2.26", 60s};
    FileHistory file_history{backend.folder() / "undo", clock};
    // Below file_history, which its callback uses, so that it is destroyed first.
    BackgroundJobs jobs{clock, [this] { file_history.take_over_from(FileHistory::Jobs::that_have_ended); }};
    ToolSet tools;

    RunRegistries runs;
    RunFiles files;
    InputLease input{runs, clock};
    NotedDriving notice;
    Checkpoints checkpoints{backend.folder() / "runs", clock};
    PastTasks past_tasks{backend.folder() / "tasks", clock};
    KnownFiles known_files;
    AgentMemory memory{backend.folder(), clock};
    ConnectionHealth connection{backend.folder(), clock};
    BackendModel backend_model{backend.client, connection, "0.2.26", clock};

    // Comes last, as it gathers the members above. Designated initializers have to follow the
    // order in which RunServices declares its fields.
    RunServices services{.workers = workers,
                         .backend = backend.client,
                         .history = history,
                         .model = other_model ? *other_model : backend_model,
                         .usage_events = usage_events,
                         .events = events,
                         .own_windows = own_windows,
                         .runs = runs,
                         .files = files,
                         .input = input,
                         .notice = notice,
                         .guard = guard,
                         .guard_settings = guard_settings,
                         .tools = tools,
                         .skills = skills,
                         .saved_notes = saved_notes,
                         .mcp_servers = mcp_servers,
                         .checkpoints = checkpoints,
                         .past_tasks = past_tasks,
                         .file_history = file_history,
                         .known_files = known_files,
                         .memory = memory,
                         .connection = connection,
                         .windows = windows,
                         .capture = capture,
                         .screen_context = screen_context,
                         .shared_desktop = desktop,
                         .end_jobs = [this](std::string_view task) { return jobs.end_of_task(task); },
                         .is_screen_locked = [] { return false; },
                         .clock = clock};

    // Runs on the thread of the test and returns when the run has ended, so the script has to be
    // written before, or from another thread. Two runs that should count as different need
    // different ids.
    RunEnd run(std::string task, std::string id = "main:1") {
        return run_agent_task(services,
                              {.source = std::move(id), .user = backend.user(), .task = std::move(task)}, {});
    }

    RunEnd run_in(WindowId window, std::string task) {
        return run_agent_task(
            services,
            {.source = "main:1", .user = backend.user(), .task = std::move(task), .target_window = window},
            {});
    }

    // "tool Reading a.txt", as the feed of the run shows it.
    std::vector<std::string> feed() const {
        std::vector<std::string> lines;
        for (const auto& [name, payload] : events.told()) {
            // Other events are recorded in the same list. Those of all runs so far stay in it, in
            // the order in which they were told. Each progress event has to have a kind and a
            // message, both strings: kind "tool" and message "Reading a.txt" give "tool Reading
            // a.txt".
            if (name != "agent-progress") continue;
            const Json event = parse_json(payload).value();
            lines.push_back(event["kind"].get<std::string>() + " " + event["message"].get<std::string>());
        }
        return lines;
    }
};

} // namespace zizo
