/*
 * Sends single tool calls through the same path as in a run, without a model. Each call runs on a
 * second thread while the test's thread watches the recorded events and answers the questions in
 * them. The stop source, desktop state and mandate last for the whole test, so one call can affect
 * the next.
 */
#pragma once

#include "agent/run/calls/perform_call.h"
#include "support/agent_at_work.h"

#include <gtest/gtest.h>

#include <functional>
#include <future>

namespace zizo {

// A task's calls on their whole way, with a user who is asked where a question is due.
class CallsOfATask : public testing::Test {
protected:
    explicit CallsOfATask(const char* where) : folder(agent.home / where) {}

    ToolOutcome call(const std::string& tool, const Json& arguments) {
        const ToolCallContext context{.run_id = "main",
                                      .user = user,
                                      .stop = stop.get_token(),
                                      .desktop = desktop,
                                      .mandate = mandate,
                                      .task = task};
        // On a thread of its own, because the call may wait for an answer that only this thread
        // gives. The references to the locals hold, as the function doesn't return before the call
        // has. The tool has to be in agent.tools, since the result of find is used unchecked.
        auto called = std::async(std::launch::async, [&] {
            return perform_call(agent.services, context, *agent.tools.find(tool), arguments);
        });
        // Questions stay among the events after their answer, so each pass answers all of them
        // again, including those of earlier calls, with the present user_agrees.
        while (called.wait_for(1ms) != std::future_status::ready)
            for (const AgentProgress& question : questions())
                agent.confirmations.agent_confirm(question.request_id.value(), user_agrees);
        // Also passes on an exception from the call.
        return called.get();
    }
    ToolOutcome run(const std::string& line) {
        return call("run_command", {{"command", line}, {"cwd", folder.string()}});
    }

    std::vector<AgentProgress> questions() const {
        std::vector<AgentProgress> found;
        // Payloads that don't read as progress are passed over, as they belong to other events.
        for (const auto& [name, payload] : agent.events.told())
            if (auto progress = read_json<AgentProgress>(payload); progress && progress->kind == "confirm")
                found.push_back(std::move(*progress));
        return found;
    }
    // How many more there are after the calls.
    std::size_t asked_by(const std::function<void()>& calls) {
        // The list only grows, so the difference is what the calls added: 2 before and 5 after
        // make 3.
        const std::size_t before = questions().size();
        calls();
        return questions().size() - before;
    }

    // Before agent, which keeps a reference to it. Likewise folder and user come after agent, from
    // which they are made.
    HurriedClock clock;
    AgentAtWork agent{clock};
    const fs::path folder; // where its commands run
    const UserSession user = agent.backend.user();
    std::stop_source stop;
    DesktopState desktop;
    std::shared_ptr<Mandate> mandate = std::make_shared<Mandate>();
    std::string task{}; // in the user's words
    // The user refuses unless a test says otherwise.
    bool user_agrees = false;
};

} // namespace zizo
