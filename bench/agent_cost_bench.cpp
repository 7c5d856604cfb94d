// What an agent's steps cost: how much each request sends to the model, as characters divided by four and
// 1,000 for a picture, and how much of it repeats the beginning of the request before, which providers charge
// at a tenth. In three recorded jobs, whose calls are carried out anew.

#include "agent/tools/commands/run_command.h"
#include "agent/tools/files/file_search.h"
#include "agent/tools/files/files.h"
#include "agent/tools/pause.h"
#include "agent/tools/skill_tools.h"
#include "base/text.h"
#include "measure.h"
#include "support/agent_at_work.h"

#include <numeric>

namespace zizo {
namespace {

using Reply = std::vector<Json>; // the parts of a model's turn
constexpr auto call = ScriptedModel::call;

// Sums over the requests of one job. The first request counts in sent but not in repeatable, so
// the share that main prints is repeated / repeatable; a job therefore needs at least two
// requests. With requests of 1,000, 1,200 and 1,500, of which the later two repeat 1,000 and
// 1,200, the share is 2,200 / 2,700, or 81.5 %.
struct Cost {
    double sent = 0, repeated = 0, repeatable = 0; // the first request has nothing to repeat
    // Starts at the largest possible share, so that the first comparison replaces it. In the
    // example above it ends at 1,200 / 1,500, or 0.8.
    double least_repeated = 1;                     // share of a single request
    std::size_t requests = 0;
};

// A request in the order in which providers read it.
struct Request {
    struct Piece {
        std::string text;
        bool is_picture = false;
        // The text of a picture is its encoded data, whose length says little about its price,
        // hence the flat amount. A text of 400 characters costs 100.
        double cost() const { return is_picture ? 1000 : double(count_characters(text)) / 4; }
    };
    // The order matters: repeats() compares piece by piece from the front, so the system text has
    // to come first, then the tools, then the parts of the conversation.
    std::vector<Piece> pieces;

    explicit Request(const Json& body) {
        pieces.push_back({body["system"].get<std::string>()}); // the first turn tells the environment
        // Each tool is a piece of its own. A tool that changes, comes or goes ends the repetition
        // there, and the whole conversation behind it counts as new.
        for (const Json& tool : body["tools"])
            pieces.push_back({write_json(tool)});
        // The turns are flattened into their parts, so the roles of the turns are not counted.
        for (const Json& turn : body["contents"])
            for (const Json& part : turn["parts"])
                pieces.push_back({write_json(part), part.contains("inlineData")});
    }
    double cost() const {
        // The 0.0 makes the sum a double; with a plain 0 each step would be cut to a whole number.
        return std::accumulate(pieces.begin(), pieces.end(), 0.0,
                               [](double sum, const Piece& piece) { return sum + piece.cost(); });
    }
    // The cost of the common beginning of both requests, up to the first difference. If two pieces
    // of 100 and 50 are equal and the third differs after 40 characters, the result is 100 + 50 +
    // 10 = 160. What is equal behind a difference does not count.
    double repeats(const Request& before) const {
        double cost = 0;
        for (std::size_t at = 0; at < std::min(pieces.size(), before.pieces.size()); ++at) {
            const Piece &piece = pieces[at], &same = before.pieces[at];
            if (piece.text == same.text) {
                cost += piece.cost();
                continue;
            }
            // If the older text is merely the shorter one, the mismatch stands at its end, so a
            // piece that has grown still counts its whole former length.
            const auto differs = std::ranges::mismatch(piece.text, same.text).in1;
            // Half a picture cannot be repeated: one that differs adds nothing, however much of
            // its data is the same.
            return piece.is_picture ? cost : cost + double(differs - piece.text.begin()) / 4;
        }
        // Reached when one request is the beginning of the other, as in a conversation to which
        // turns were only added.
        return cost;
    }
};

// An agent with a project of twelve files in its home. main makes a new one for each recorded job,
// so that no job meets files which another has edited.
class Job {
public:
    Job() {
        agent_.backend.keeps_requests = false;
        for (const ToolRecord& tool : built_in_tools())
            if (!is_one_of(tool.declaration.name,
                           std::to_array<std::string_view>({"update_plan", "mcp_search"})))
                agent_.tools.add(tool.declaration.name, [](const ToolCallContext&, const ToolArguments&) {
                    return tool_ok("Done: \"Shop figures - Calc\".");
                });
        add_file_tools(agent_.tools);
        add_file_search_tools(agent_.tools, agent_.guard_settings);
        add_command_tool(agent_.tools, agent_.guard_settings);
        add_pause_tools(agent_.tools, agent_.confirmations, clock_);
        add_skill_tools(agent_.tools, agent_.skills);
        // The number has to match the loop in with_many_files, which edits these same twelve
        // files.
        for (int file = 0; file < 12; ++file)
            require(replace_file(path(file), source(file)).has_value(), "The project cannot be written");
    }

    std::string path(int file) const {
        return (agent_.home / fmt::format("shop/src/part{}.py", file)).string();
    }
    std::string folder() const { return (agent_.home / "shop").string(); }

    // Queues the whole script first, because the agent asks for the replies while it runs. Then it
    // compares each request that the model received with the one directly before it.
    Cost run(const std::string& task, const std::vector<Reply>& replies) {
        for (const Reply& reply : replies)
            agent_.model.gives(reply);
        const RunEnd end = agent_.run(task);
        // A run that ended early would have sent fewer requests and look cheap, so its numbers are
        // refused.
        require(end.kind == RunEnd::Kind::done, end.text);

        Cost cost;
        // Empty for the first request, which is thereby kept out of repeatable and of the least
        // share.
        std::optional<Request> before;
        for (const Json& body : agent_.model.requests()) {
            const Request request(body);
            cost.sent += request.cost();
            if (before) {
                const double repeated = request.repeats(*before);
                cost.repeated += repeated;
                cost.repeatable += request.cost();
                cost.least_repeated = std::min(cost.least_repeated, repeated / request.cost());
            }
            before = request;
            ++cost.requests;
        }
        return cost;
    }

private:
    // A comment line and 160 functions of two lines. The number of the line is both in the name
    // and in the result: price_0_7 returns count * 7. The scripts below rely on these texts for
    // their edits.
    static std::string source(int file) {
        std::string text = fmt::format("# Part {} of the shop\n", file);
        for (int line = 0; line < 160; ++line)
            text += fmt::format("def price_{0}_{1}(count):\n    return count * {1}\n", file, line);
        return text;
    }

    // Stands before agent_, which is built with it; members are initialised in the order of their
    // declaration.
    HurriedClock clock_;
    AgentAtWork agent_{clock_};
};

// Seven turns with calls and a last one with text only. It needs no path, so it takes no Job,
// unlike the scripts below.
std::vector<Reply> on_the_desktop() {
    return {
        {{{"text", "I look at the table first."}},
         call("update_plan",
              {{"plan", {"Find the table", "Sort it", "Save it"}}, {"done_when", "It is sorted"}}),
         call("focus_window", {{"title_contains", "figures"}})},
        {call("read_app_content", Json::object())},
        {call("find_elements", {{"query", "sort"}})},
        {call("click_element", {{"id", "u3"}})},
        {call("press_key", {{"keys", "enter"}}), call("wait", {{"seconds", 1}})},
        {call("press_key", {{"keys", "ctrl+s"}}), call("wait", {{"seconds", 1}})},
        {call("update_plan", {{"completed", 3}}), call("capture_screen", Json::object())},
        {{{"text", "The table is sorted by price and saved."}}},
    };
}

// The line break in old_text makes it unique, as "count * 7" alone would also match 70 to 79. The
// search then finds 13 lines: the seventieth price in each of the twelve files and the one just
// changed.
std::vector<Reply> with_a_file(const Job& job) {
    const std::string path = job.path(0);
    return {
        {call("read_file", {{"path", path}})},
        {call("edit_file", {{"path", path}, {"old_text", "count * 7\n"}, {"new_text", "count * 70\n"}})},
        {call("search_in_files", {{"folder", job.folder()}, {"query", "count * 70"}})},
        {{{"text", "The seventh price is changed."}}},
    };
}

// After each of these the model could be offered other tools, which stand at the beginning of a request.
std::vector<Reply> in_trouble(const Job& job) {
    // The folder holds only Python files, so make has nothing to build and the command fails,
    // three times in a row. The model claims success all the same, goes on with a search and
    // claims it twice more.
    const Reply fails = {call("run_command", {{"command", "make"}, {"cwd", job.folder()}})};
    const Reply says_so = {{{"text", "The shop is built."}}};
    return {{call("read_file", {{"path", job.folder() + "/gone"}})}, fails,   fails,  fails, says_so,
            {call("web_search", {{"query", "make: no rule"}})},      says_so, says_so};
}

// 52 turns: two to look around, four for each of the twelve files and two at the end. The results
// of the tools pile up in the conversation, which makes the later requests the large ones.
std::vector<Reply> with_many_files(const Job& job) {
    std::vector<Reply> replies = {
        {{{"text", "I go through the parts one after the other."}},
         call("update_plan", {{"plan", {"Look around", "Change each part", "Run the tests", "Tell"}},
                              {"done_when", "The tests pass and no old name is left"}}),
         call("list_directory", {{"path", job.folder() + "/src"}})},
        {call("search_in_files", {{"folder", job.folder()}, {"query", "price_1"}})},
    };
    const auto runs = [&](std::string_view command) {
        return call("run_command", {{"command", command}, {"cwd", job.folder()}});
    };
    for (int file = 0; file < 12; ++file) {
        const std::string path = job.path(file);
        // The bracket at the end of the name keeps price_0_7( apart from price_0_70(, so that the
        // edit has one place to go. The new name is cost_price_0_7(.
        const auto renames = [&](int line) {
            const std::string name = fmt::format("price_{}_{}(", file, line);
            return call("edit_file", {{"path", path}, {"old_text", name}, {"new_text", "cost_" + name}});
        };
        replies.push_back({call("read_file", {{"path", path}})});
        replies.push_back({renames(7), renames(8)});
        // 90 tests for each file, which gives the 1,080 of the last command. Colour codes and
        // progress lines that overwrite themselves are in the output because real test runners
        // print them too.
        replies.push_back(
            {runs(fmt::format("for i in $(seq 1 90); do printf '\\033[32mok\\033[0m {} test_%03d\\n' $i; "
                              "printf 'running %d%%\\r' $i; done",
                              file))});
        // completed stays at 1 throughout, since all the files belong to the plan's second step.
        // The search finds two more lines after each file, up to 24.
        replies.push_back(
            {call("update_plan", {{"completed", 1}, {"notes", fmt::format("part {} is done", file)}}),
             call("search_in_files", {{"folder", job.folder()}, {"query", "def cost_"}})});
    }
    replies.push_back({call("update_plan", {{"completed", 4}}), runs("echo 12 parts, 1080 tests passed")});
    replies.push_back({{{"text", "All twelve parts are changed, and the tests pass."}}});
    return replies;
}

void print(std::string_view job, const Cost& cost, std::string_view reach) {
    print_row(job,
              fmt::format("{:.0f} k in {} requests, {:.1f} % repeated", cost.sent / 1000, cost.requests,
                          100 * cost.repeated / cost.repeatable),
              reach);
}

} // namespace
} // namespace zizo

int main() {
    using namespace zizo;
    print("tokens of a short job on the desktop", Job().run("Sort the table", on_the_desktop()),
          "93 k, 90 %");
    // The jobs have to exist before their scripts, which contain paths in the home of the very job
    // that runs them.
    Job one, many, failing;
    print("tokens of a short job with a file", one.run("Change the seventh price", with_a_file(one)),
          "48 k, 90 %");
    print("tokens of 50 steps with files", many.run("Rename the prices", with_many_files(many)),
          "648 k, 90 %");
    const Cost trouble = failing.run("Build the shop", in_trouble(failing));
    print_row("least that a request repeats after a failure or a check",
              fmt::format("{:.1f} %", 100 * trouble.least_repeated), "90 %");
}
