// What everyday jobs cost the user: requests to the model and questions beyond need. The model does what a
// good one would: it follows a refusal's advice, and answers a check of its answer with the same answer.

#include "agent/run/calls/perform_call.h"
#include "agent/tools/commands/run_command.h"
#include "agent/tools/files/create_document.h"
#include "agent/tools/files/files.h"
#include "agent/tools/files/undo.h"
#include "base/login_environment.h"
#include "measure.h"
#include "support/agent_at_work.h"

#include <future>

namespace zizo {
namespace {

using Calls = std::vector<Json>; // of one reply

// A job together with the whole script of the model: Played sends one entry of replies per request
// and then the answer. So a job needs replies + 1 + checks requests. "which tests fail" has one
// reply and one check, which makes 3; "delete a folder of letters" needs 2 requests and one
// question.
struct Job {
    const char* name;
    const char* before; // a line for bash, in the folder where the job is done
    std::vector<Calls> replies;
    const char* answer;
    const char* holds;                     // after it: a line for bash that succeeds
    std::size_t checks = 0, questions = 0; // that it needs
};

// These three name files relative to the job's folder. play() puts in the full path, or the folder
// for a command, since the folder is not known until an agent exists.
Json run(std::string_view command) { return ScriptedModel::call("run_command", {{"command", command}}); }
Json write(std::string_view path, std::string_view content) {
    return ScriptedModel::call("write_file", {{"path", path}, {"content", content}});
}
Json read(std::string_view path) { return ScriptedModel::call("read_file", {{"path", path}}); }

const Job jobs[] = {
    {"write a list, and change it",
     "",
     {{write("list", "milk\n")}, {write("list", "bread\nmilk\n")}},
     "Both are on the list.",
     "grep bread list"},
    {"add to a list that is there",
     "echo tea > list",
     {{read("list")}, {write("list", "tea\nmilk\n")}},
     "Milk is on the list.",
     "grep milk list"},
    {"go on with what a command has made",
     "",
     {{run("echo '{}' > package.json")}, {write("package.json", "{ }")}},
     "The project is set up.",
     "grep '{ }' package.json"},
    {"format a module and go on",
     "",
     {{write("a.py", "a=1\n")}, {run("sed -i 's/=/ = /' a.py")}, {write("a.py", "b = 2\n")}},
     "It is formatted.",
     "grep 'b = 2' a.py"},
    {"own texts for a template",
     "mkdir form; echo old > form/a",
     {{run("cp -r form site")}, {write("site/a", "new\n")}},
     "The page is made.",
     "grep new site/a"},
    {"give photos other endings",
     "touch 1.JPG 2.JPG",
     {{run("for f in *.JPG; do mv \"$f\" \"${f%.JPG}.jpg\"; done")}},
     "The endings are changed.",
     "ls 1.jpg 2.jpg"},
    {"sort files into folders",
     "touch a.pdf b.png",
     {{run("mkdir PDFs && mv *.pdf PDFs/")}},
     "The files are sorted.",
     "ls PDFs/a.pdf"},
    {"clean a build",
     "mkdir build; touch build/a.o a.pyc",
     {{run("rm -rf build && rm -f *.pyc")}},
     "Only the sources are left.",
     "! ls build"},
    {"try something and tidy up",
     "",
     {{run("mkdir -p try/a && touch try/a/b")}, {run("rm -rf try")}},
     "It works.",
     "! ls try"},
    {"which tests fail", "echo 'exit 1' > test.sh", {{run("bash test.sh")}}, "One test fails.", "true", 1},
    {"stash the changes",
     "git init -q; git config user.name a; git config user.email a; echo 1 > a; git add a; git commit -qm a; "
     "echo 2 > a",
     {{run("git stash")}},
     "Your changes are stashed.",
     "grep 1 a"},
    {"delete a folder of letters",
     "mkdir letters; echo 1 > letters/1",
     {{run("rm -rf letters")}},
     "The letters are deleted.",
     "! ls letters",
     0,
     1},
};

// Plays one job from start to end in its constructor, after which print() can compare what it took
// with what it needed. Each job gets an agent and a home of its own, so no rule, history or file
// passes to the next.
class Played {
public:
    explicit Played(const Job& job) : job_(job) {
        add_file_tools(agent_.tools);
        add_command_tool(agent_.tools, agent_.guard_settings);
        fs::create_directories(folder_);
        require(succeeds(job.before), job.name);
        // The first reply has to be in place before the agent runs and asks for it.
        play(0);
        // On another thread, because the agent may wait for a yes to a question, and that yes is
        // given by the loop below.
        auto end = std::async(std::launch::async, [&] { return agent_.run("Do it"); });
        while (end.wait_for(1ms) != std::future_status::ready)
            allow_all();
        told_ = end.get().text;
        // Cheap is not enough: the files have to be as the job wanted them, or the benchmark ends.
        require(succeeds(job.holds), job.name);
    }

    void print() const {
        const std::size_t needed = job_.replies.size() + 1 + job_.checks;
        // An answer told twice, or with something added, differs from the script and is noted in
        // the row.
        const bool is_told_once = told_ == job_.answer;
        print_row(job_.name,
                  fmt::format("{} requests, {} questions{}", agent_.model.requests().size(), questions_,
                              is_told_once ? "" : ", and more is told than the answer"),
                  fmt::format("{} requests, {} questions", needed, job_.questions));
    }

private:
    // False as well when bash cannot be started or runs past the limit, not just when the line
    // fails.
    bool succeeds(const char* line) const {
        const auto ran = run_process(
            {.arguments = {"bash", "-c", std::string(line) + "\n"}, .folder = folder_}, {.limit = 20s});
        return ran && ran->succeeded();
    }

    // The reply of that number, or again the one before when something of it was refused.
    void play(std::size_t reply) {
        agent_.model.does([this, reply] {
            // The latest request carries the results of the calls sent before it, so this looks at
            // how the previous reply fared.
            const auto results = agent_.model.results_in(agent_.model.requests().size() - 1);
            const bool is_refused =
                std::ranges::any_of(results, [](const Json& result) { return result.contains("error"); });
            // Say reply 1 is due and a call of reply 0 was refused: then next is 0, reply 0 goes
            // out again, and reply 1 is lined up after it. The first reply has none before it to
            // repeat.
            const std::size_t next = is_refused && reply > 0 ? reply - 1 : reply;
            // Lines up the following reply before this one is given, so the model has something to
            // say whenever it is asked again.
            play(next + 1);
            // Past the script the answer is given, and again for any further request, such as a
            // check of it.
            if (next >= job_.replies.size()) return ScriptedModel::reply({{{"text", job_.answer}}});
            // A copy, because the arguments are changed below and the list of jobs is shared and
            // constant.
            Calls calls = job_.replies[next];
            for (Json& call : calls) {
                Json& arguments = call["functionCall"]["args"];
                if (arguments.contains("path"))
                    arguments["path"] = (folder_ / arguments["path"].get<std::string>()).string();
                if (arguments.contains("command")) arguments["cwd"] = folder_.string();
            }
            return ScriptedModel::reply(calls);
        });
    }

    // Goes through all events told so far on each pass, so it meets the same question many times.
    // The count therefore goes by what agent_confirm returns and not by the events seen.
    void allow_all() {
        for (const auto& [name, payload] : agent_.events.told())
            if (const auto progress = read_json<AgentProgress>(payload);
                progress && progress->kind == "confirm")
                questions_ += agent_.confirmations.agent_confirm(progress->request_id.value(), true);
    }

    // A reference, so the job has to outlive this object; the jobs live as long as the program.
    const Job& job_;
    HurriedClock clock_;
    // Needs clock_ above it and gives folder_ below it the home, so the order of these members has
    // to stay.
    AgentAtWork agent_{clock_};
    const fs::path folder_ = agent_.home / "Documents/work";
    std::size_t questions_ = 0;
    std::string told_;
};

} // namespace
} // namespace zizo

int main() {
    zizo::login_environment();
    for (const zizo::Job& job : zizo::jobs)
        zizo::Played(job).print();
}
