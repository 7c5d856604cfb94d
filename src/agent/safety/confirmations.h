#pragma once

#include "agent/tool.h"
#include "base/result.h"
#include "base/waiting.h"
#include "platform/events.h"

#include <map>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The page words its card from the fields, never from the sentence.
struct Question {
    std::string message; // all of it in one sentence, for peers
    // Which call needs the answer; "request_confirmation" for the model's own question, "control_program" for
    // the use of a program.
    std::string tool;
    std::string subject; // all of what would be done, however long
    std::optional<std::string> folder{}, risk{}, risky_part{}, change{}; // as in AgentProgress
    // The answer holds for them.
    std::vector<ChangedPath> at_stake{};
};

// Questions of running tasks that only the user can answer. Any number may wait at once.
class Confirmations {
public:
    explicit Confirmations(Events& events, Milliseconds patience = 300s)
        : events_(events), patience_(patience) {}

    // Shows the question and waits. A no fails with `if_no`, which is for the model. No answer in time, and
    // the end of the run, are a no.
    Result<> request_user_confirmation(std::string_view run_id, const Question& question, Failure if_no,
                                       std::stop_token stop);
    // The same for a call, whose run remembers the answer.
    Result<> ask(const ToolCallContext& context, const Question& question, Failure if_no);
    // False: the question has ended already.
    bool agent_confirm(const std::string& request_id, bool approved);
    // The user has typed something to that run. Whatever it means, nobody has pressed Allow.
    void answer_in_words(std::string_view run_id);

    // Asks once in a task for each program that it wants to control. Fails with the sentence for the model.
    Result<> ensure_app_control_consent(const ToolCallContext& context, std::string_view process_name,
                                        std::string_view label);

private:
    enum class Answer { yes, no, in_words };
    struct Waiting {
        std::string run_id;
        OneAnswer<Answer>::Sender answer;
    };

    Events& events_;
    Milliseconds patience_;
    std::mutex lock_;
    std::map<std::string, Waiting, std::less<>> waiting_;
};

} // namespace zizo
