/*
 * Tests tool servers on three levels: a single connection, the registry that keeps servers alive
 * between runs, and whole runs in which a scripted model uses them. The servers are real processes
 * or local HTTP servers; unruly() describes one that misbehaves in a way chosen by its arguments
 * or by the tool called. In whole runs the model's turns are laid out first, mcp_search has to
 * come before a tool that it finds, and results are then read by the number of the request. The
 * tests at the end check plain functions for entries, schemas, arguments, names and ranking.
 */
#include "agent/mcp/run_state.h"
#include "agent/tools/files/undo.h"
#include "base/text.h"
#include "support/agent_at_work.h"
#include "support/eventually.h"
#include "support/mcp_servers.h"
#include "support/processes.h"

#include <gmock/gmock.h>

#include <csignal>
#include <future>

namespace zizo {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The habit and the file are part of the entry, so another habit makes another entry for the
// registry. The key in the environment is the value that must turn up as [redacted] wherever the
// server repeats it.
McpServerConfig unruly(std::string habit = "", std::string file = "") {
    McpServerConfig config = node_server("unruly", {TEST_PROGRAMS "/unruly-mcp-server.mjs", habit, file});
    config.env = {{"KEY", "hush-1234567"}};
    return config;
}

// The text of the result, or the failure's sentence.
std::string call(McpServerHandle& server, std::string_view tool, Json arguments = Json::object(),
                 Milliseconds limit = 60s, std::stop_token stop = {}) {
    // Reads the first piece of content as text, so it suits tools that answer with text; at()
    // throws for other answers.
    const auto result =
        server.mcp_request("tools/call", {{"name", tool}, {"arguments", arguments}}, limit, stop);
    return result ? result->at("content").at(0).at("text").get<std::string>() : result.error().sentence;
}

class McpServers : public testing::Test {
protected:
    // Lets work in the background finish while home and http still exist. A test's own registry is
    // a local and already gone by now.
    ~McpServers() override { workers.finish(10s); }

    auto try_connect(const McpServerConfig& config) {
        return McpServerHandle::mcp_connect(config, http, "0.2.26", {});
    }
    // For servers that have to come up; a test that expects a refusal takes try_connect and reads
    // the error.
    auto connect(const McpServerConfig& config) { return try_connect(config).value(); }

    TestHome home;
    HttpClient http;
    Workers workers;
};

TEST_F(McpServers, ThatCannotBeHadSayWhy) {
    const std::pair<McpServerConfig, const char*> cases[] = {
        {{"a"}, "needs a \"command\" (stdio) or a \"url\" (HTTP)"},
        {{.name = "a", .command = "node", .url = " HTTP://a "},
         "\"url\" must start with http:// or https:// (got HTTP://a)"},
        {{"a", "no-such-program"},
         "couldn't start 'no-such-program': No such file or directory - is it installed and on PATH?"},
        {unruly("dies"), "the server exited - server said: no such key: [redacted] (initialize)"},
    };
    for (const auto& [config, sentence] : cases)
        EXPECT_EQ(try_connect(config).error().sentence, sentence);
    EXPECT_EQ(connect(unruly("pages"))->tools().size(), 20u);
}

TEST_F(McpServers, AreUnderstoodWhateverElseTheySay) {
    // One connection serves all these calls, so their order counts: "noise" after "half" shows
    // that a timed out answer does not spoil the next one, and "dies" has to come last.
    const auto server = connect(unruly());
    EXPECT_EQ(call(*server, "noise"), "found");
    // The server asks two things in return. One gets an empty result, the other -32601, which is
    // JSON-RPC's code for an unknown method.
    EXPECT_EQ(call(*server, "asks"), "[{},-32601]");
    EXPECT_EQ(call(*server, "complains"), "MCP error: bad key [redacted]");
    EXPECT_EQ(call(*server, "half", Json::object(), 200ms), "timed out (tools/call)");
    EXPECT_EQ(call(*server, "noise"), "found");
    EXPECT_EQ(call(*server, "dies"), "the server exited (tools/call)");
    EXPECT_FALSE(server->mcp_server_alive());
}

TEST_F(McpServers, HoldNobodyForEver) {
    const auto deaf = connect(unruly());
    call(*deaf, "deaf");
    // 4 << 20 is 4 MiB, far more than a pipe holds, so the writing itself blocks once the server
    // has stopped reading. The limit has to cover that as well, and a server with a half-written
    // message is given up.
    EXPECT_EQ(call(*deaf, "pid", {{"long", std::string(4 << 20, 'a')}}, 300ms), "timed out (tools/call)");
    EXPECT_FALSE(deaf->mcp_server_alive());
    // Output that keeps coming must not extend the limit.
    EXPECT_EQ(call(*connect(unruly()), "endless_lines", Json::object(), 300ms), "timed out (tools/call)");
    // Here the size ends the call, long before the default limit of 60s: a line without an end
    // would otherwise fill the memory.
    EXPECT_EQ(call(*connect(unruly()), "endless_line"),
              "read error: the answer is larger than 64 MiB (tools/call)");
}

TEST_F(McpServers, LearnThatTheirCallWasStopped) {
    const auto server = connect(unruly("", home / "log"));
    std::stop_source stop;
    auto said = std::async(std::launch::async,
                           [&] { return call(*server, "silent", Json::object(), 60s, stop.get_token()); });
    // The file shows that the call has arrived. Stopped any earlier, the call might never have
    // been sent, and there would be nothing to cancel.
    EXPECT_TRUE(eventually([&] { return is_there(home / "log"); }));
    stop.request_stop();
    EXPECT_EQ(said.get(), "Stopped.");
    // The caller has its answer before the server has dealt with the cancelling, so the log is
    // awaited.
    EXPECT_TRUE(eventually([&] { return read_file(home / "log") == "called\ncancelled\n"; }));
}

TEST_F(McpServers, AreKeptBetweenRunsAndEndWithTheProgram) {
    McpRegistry registry(workers, http, "0.2.26", 60s);
    // Each use is a run of its own that is over when the lambda returns. An equal process id from
    // two uses therefore shows that the server outlived the run.
    const auto in_a_run = [&](const McpServerConfig& config, const char* tool = "pid") {
        McpRunState run(registry, {config});
        run.mcp_tools_to_declarations({});
        return std::stoi(call(*run.running_server("unruly", {}).value(), tool));
    };
    // The second use has the same entry and so reaches the same server, which makes its_child a
    // child of first.
    const pid_t first = in_a_run(unruly()), its_child = in_a_run(unruly(), "child");
    EXPECT_EQ(in_a_run(unruly()), first);
    const pid_t changed = in_a_run(unruly("other"));
    EXPECT_NE(changed, first);

    ::kill(changed, SIGKILL);
    // A killed process stays in /proc until its parent has collected it. Its files being closed
    // and one thread being left show that it is dead, so the registry meets a dead server and not
    // a dying one.
    ASSERT_TRUE(eventually([&] {
        return !is_there(fmt::format("/proc/{}/fd/0", changed)) &&
               std::ranges::distance(fs::directory_iterator(fmt::format("/proc/{}/task", changed))) == 1;
    }));
    const pid_t anew = in_a_run(unruly("other"));
    registry.mcp_registry_clear();
    // After the clearing a run can still have a server, but nothing would end it later, so it has
    // to go together with its run.
    const pid_t late = in_a_run(unruly());
    // The process called changed is not in this list because the test has killed it itself.
    for (const pid_t id : {first, its_child, anew, late})
        EXPECT_TRUE(eventually([&] { return !is_running(id); }));
}

TEST_F(McpServers, ThatHangAreReplacedInTheSameRunAndInTheNext) {
    McpRegistry registry(workers, http, "0.2.26", 60s);
    // SIGSTOP freezes the process without ending it: it still exists, but the next call times out.
    // The id returned lets the caller check that a different process has taken over.
    const auto hang = [&](McpRunState& run) {
        McpServerHandle& server = *run.running_server("unruly", {}).value();
        const std::string process = call(server, "pid");
        EXPECT_EQ(::kill(std::stoi(process), SIGSTOP), 0);
        EXPECT_EQ(call(server, "noise", Json::object(), 200ms), "timed out (tools/call)");
        return process;
    };
    std::string hung;
    {
        McpRunState run(registry, {unruly()});
        run.mcp_tools_to_declarations({});
        const std::string first = hang(run);
        // The server is asked for again, since the one that hung has been replaced within the same
        // run.
        EXPECT_NE(call(*run.running_server("unruly", {}).value(), "pid"), first);
        // Hangs the replacement as well, right before the run ends, so that the next run would
        // inherit it if it were kept.
        hung = hang(run);
    }
    McpRunState next(registry, {unruly()});
    next.mcp_tools_to_declarations({});
    EXPECT_NE(call(*next.running_server("unruly", {}).value(), "pid"), hung);
}

TEST_F(McpServers, SaveWhatTheyHaveWhenTheProgramEnds) {
    McpRegistry registry(workers, http, "0.2.26", 60s);
    {
        // The run state is a temporary and gone at the end of this statement, while its server
        // lives on in the registry. That is why nothing is saved yet.
        McpRunState(registry, {unruly("saves", home / "state")}).mcp_tools_to_declarations({});
    }
    EXPECT_FALSE(is_there(home / "state"));
    // The server gets the chance to write its state, so it is not simply killed, and the file is
    // there when the clearing returns.
    registry.mcp_registry_clear();
    EXPECT_EQ(read_file(home / "state").value(), "saved");
}

TEST_F(McpServers, ThatStartSlowlyAreThereALittleLater) {
    McpRegistry registry(workers, http, "0.2.26", 1s);
    McpRunState run(registry, {unruly("slow", home / "go")});
    // The run goes on without the server after 1s, but the start itself is not broken off.
    EXPECT_THAT(run.mcp_tools_to_declarations({}),
                Each("MCP 'unruly' skipped: still starting after 1s - try again in a moment"));
    // The server waits for this file. Asking again then finds the start that was already under
    // way.
    ASSERT_TRUE(replace_file(home / "go", ""));
    EXPECT_TRUE(eventually([&] { return run.mcp_tools_to_declarations({}).at(0).contains("connected"); }));
    // The fixture's destructor would be too late for this, as registry is a local and is destroyed
    // before it.
    workers.finish(10s);
}

TEST_F(McpServers, AreNotWaitedForWhereAnotherIsNamed) {
    McpRegistry registry(workers, http, "0.2.26", 60s);
    McpServerConfig other = unruly();
    other.name = "other";
    McpRunState run(registry, {unruly("slow", home / "never"), other});
    // The first server never gets its file and could hold up the run for 60s. Naming the other, in
    // whatever case, leaves the first out of both the waiting and the notices.
    EXPECT_THAT(run.mcp_tools_to_declarations({}, "Other"),
                testing::ElementsAre(StartsWith("MCP 'other': connected")));
}

TEST_F(McpServers, OverHttpAreFoundAgainAfterTheirRestart) {
    EverythingOverHttp everything;
    const auto server = connect(everything.config());
    EXPECT_EQ(call(*server, "echo", {{"message", "é"}}), "Echo: é");
    everything.end();
    everything.start();
    // The handle is the one from before the restart, so it has to open a new session by itself
    // before it repeats the call.
    EXPECT_EQ(call(*server, "echo", {{"message", "again"}}), "Echo: again");
    everything.end();
    EXPECT_THAT(call(*server, "echo"), StartsWith("HTTP error: "));
    EXPECT_FALSE(server->mcp_server_alive());
}

TEST_F(McpServers, OverHttpShowTheirKeyToNobodyElse) {
    std::atomic<int> keys_elsewhere = 0;
    const auto elsewhere = HttpServer::listen(0, [&](const ServedRequest& request, std::stop_token) {
        // Adds 1 if the header came along and 0 if not. The counter is atomic because the requests
        // are served on other threads.
        keys_elsewhere += request.header("x-api-key").has_value();
        return ServedResponse{.status = 202};
    });
    // Declared after elsewhere, whose port it uses for the redirect, and so destroyed before it.
    const auto server = HttpServer::listen(0, [&](const ServedRequest& request, std::stop_token) {
        if (request.path == "/moved")
            return ServedResponse{
                .status = 307,
                .headers = {{"Location", fmt::format("http://127.0.0.1:{}/", elsewhere->port())}}};
        return ServedResponse{.status = 401, .body = "hush-1234567 has expired"};
    });
    const auto refusal_at = [&](std::string_view path) {
        // The header holds "Key hush-1234567" but the server repeats only the second word, so the
        // key has to be recognised without the word before it.
        return try_connect({.name = "a",
                            .url = fmt::format("http://127.0.0.1:{}{}", server->port(), path),
                            .headers = {{"X-Api-Key", "Key hush-1234567"}}})
            .error()
            .sentence;
    };
    EXPECT_EQ(refusal_at("/"), "HTTP 401 - check the server's API key / Authorization header in \"headers\": "
                               "[redacted] has expired (initialize)");
    // This sentence comes from the empty 202 of the other server, so the redirect was followed and
    // the count of 0 below means something.
    EXPECT_EQ(refusal_at("/moved"), "the server sent no reply for this request (initialize)");
    EXPECT_EQ(keys_elsewhere, 0);
}

class ARunWithMcpServers : public testing::Test {
protected:
    void set(const std::vector<McpServerConfig>& servers) {
        ASSERT_TRUE(agent.backend.client.set_mcp_servers(to_json_value(servers)));
    }
    void run() {
        // Three closing replies lie ready, so that the script does not run dry if the model is
        // asked again after its first one.
        model.says("Unable.").says("Unable.").says("Unable.");
        agent.run("Look");
    }
    // The first request carries no results yet, so result(1) belongs to the first call in the
    // script, result(2) to the second, and so on.
    std::string result(std::size_t step) const { return model.results_in(step).at(0).dump(); }

    HurriedClock clock;
    AgentAtWork agent{clock};
    ScriptedModel& model = agent.model;
};

TEST_F(ARunWithMcpServers, WritesAFileThroughOneUnlessTheGuardRefuses) {
    const std::string note = agent.home / "note.txt", secret = agent.home / "secret.txt";
    set({node_server("my files", {reference_server("filesystem"), agent.home.path()}),
         {"broken", "no-such-program"}});
    ASSERT_TRUE(agent.guard_settings.guard_set({.deny = {"*secret*"}}));
    // The search makes the tools known to the model. The server's name "my files" becomes my_files
    // in theirs.
    model.calls("mcp_search", {{"query", "write a file"}});
    model.calls("mcp__my_files__write_file", {{"path", note}, {"content", "milk"}});
    model.calls("mcp__my_files__write_file", {{"path", secret}, {"content", "milk"}});
    model.calls("mcp__my_files__write_file", {{"path", "/outside"}, {"content", "milk"}});
    run();

    // Before the search the model learns just the names of the servers; the tools are declared
    // from the second request on.
    EXPECT_THAT(model.requests()[0].dump(),
                AllOf(HasSubstr("Reach MCP servers (my files, broken)"), Not(HasSubstr("mcp__my"))));
    EXPECT_THAT(model.requests()[1]["tools"].dump(), HasSubstr("[MCP:my files] Create a new file"));
    EXPECT_THAT(result(1), HasSubstr("MCP 'broken' skipped: couldn't start"));
    EXPECT_EQ(read_file(note), "milk");
    EXPECT_FALSE(is_there(secret));
    // The guard stops the secret file, but the path outside the home folder is refused by the
    // server itself, which was given that folder as its root.
    EXPECT_THAT(model.results_in(4).at(0).value("error", ""), HasSubstr("Access denied"));
}

// No argument is the path of a file.
TEST_F(ARunWithMcpServers, TakesBackWhatOneHasDoneToTheUsersNotes) {
    add_undo_tool(agent.tools, agent.file_history, agent.past_tasks, agent.guard_settings);
    const fs::path soup = agent.home / "Notes/soup.md";
    ASSERT_TRUE(replace_file(soup, "a whole recipe"));
    set({unruly()});
    model.calls("mcp_search", {{"query", "shortens"}});
    // The second round shows that a file can be changed and taken back again after an undo.
    for (int i = 0; i < 2; ++i) {
        model.calls("mcp__unruly__shortens", {{"folder", soup.parent_path()}, {"name", "soup"}});
        // Runs when the model's turn comes, between the change and the undo. Without this check
        // the test would also pass if the tool had done nothing.
        model.does([&] {
            EXPECT_EQ(read_file(soup), "short");
            return ScriptedModel::reply({ScriptedModel::call("undo_edit", Json::object())});
        });
    }
    run();
    EXPECT_EQ(read_file(soup), "a whole recipe") << result(5);
}

TEST_F(ARunWithMcpServers, HoldsTheUsersRulesForRelativePathsToo) {
    const fs::path private_folder = agent.home / "private";
    fs::create_directory(private_folder);
    ASSERT_TRUE(replace_file(private_folder / "pin.txt", "1234"));
    ASSERT_TRUE(replace_file(agent.home / "a.txt", "open"));
    set({node_server("files", {reference_server("filesystem"), agent.home.path()})});
    // The rule names an absolute path while the calls below use relative ones, so the guard has to
    // resolve them from the server's folder, ".." included.
    ASSERT_TRUE(agent.guard_settings.guard_set({.deny = {private_folder.string() + "/*"}}));
    model.calls("mcp_search", {{"query", "read text file multiple"}});
    for (const char* path : {"private/pin.txt", "./private/../private/pin.txt"})
        model.calls("mcp__files__read_text_file", {{"path", path}});
    // The list arrives as text that holds JSON, and one forbidden path in it is enough to refuse
    // the whole call.
    model.calls("mcp__files__read_multiple_files", {{"paths", R"(["a.txt", "private/pin.txt"])"}});
    model.calls("mcp__files__read_text_file", {{"path", "a.txt"}});
    run();
    for (const std::size_t step : {2, 3, 4})
        EXPECT_THAT(result(step), AllOf(HasSubstr("deny rule"), Not(HasSubstr("1234"))));
    EXPECT_THAT(result(5), Not(HasSubstr("deny rule")));
}

TEST_F(ARunWithMcpServers, EndsWithAllThatItsServersHaveStartedForIt) {
    set({unruly("", agent.home / "log")}); // other tests run servers of the same entry at the same time
    // Has a server start a child process during a run, calls then() while the run is still going,
    // and returns the child's id with the run's last text.
    const auto start_child = [&](const std::function<void()>& then) {
        pid_t child = 0;
        model.calls("mcp_search", {{"query", "child pid"}});
        model.calls("mcp__unruly__child", Json::object());
        model.does([&] {
            // The newest request carries the result of the call just made, whatever number of
            // requests earlier runs have left behind.
            const Json started = model.results_in(model.requests().size() - 1).at(0);
            child = std::stoi(started.at("result").get<std::string>());
            then();
            return ScriptedModel::reply({{{"text", "It runs."}}});
        });
        const std::string text = agent.run("Look").text;
        return std::pair(child, text);
    };
    // A run that ends by itself leaves the child alone; one that is cancelled takes the child with
    // it and says so.
    const pid_t goes_on = start_child([] {}).first;
    EXPECT_TRUE(is_running(goes_on)) << "nobody has stopped it";
    const auto [child, text] = start_child([&] { agent.runs.cancel_run("main:1"); });
    EXPECT_THAT(text, HasSubstr("\"unruly\" had started was ended too"));
    EXPECT_FALSE(is_running(child));
}

TEST_F(ARunWithMcpServers, KeepsKeysOutOfItsFeedAndGoesOnWhenOneDies) {
    McpServerConfig everything = node_server("all", {reference_server("everything")});
    everything.env = {{"A_KEY", "hush-1234567"}};
    set({everything, unruly()});
    // The words have to find all four tools used below, because a tool that no search has found
    // cannot be called.
    model.calls("mcp_search", {{"query", "echo arguments dies tiny"}});
    model.calls("mcp__all__echo", {{"message", "hush-1234567"}});
    model.calls("mcp__all__get-tiny-image", Json::object());
    model.calls("mcp__unruly__dies", Json::object());
    // The server died in the call before, so this one needs it started anew. The text given as
    // filter arrives there as an object.
    model.calls("mcp__unruly__arguments", {{"filter", R"({"a":1})"}});
    run();

    EXPECT_THAT(agent.feed(), Contains("tool-result Echo: [redacted]"));
    EXPECT_THAT(result(3), HasSubstr("[image returned: image/png]"));
    EXPECT_THAT(result(4), HasSubstr("the server exited"));
    EXPECT_EQ(model.results_in(5).at(0)["result"], R"({"filter":{"a":1}})");
}

TEST_F(ARunWithMcpServers, LearnsWhatThereIsWhenItsWordsFindNothing) {
    set({unruly()});
    model.calls("mcp_search", {{"query", "remember somebody"}});
    run();
    // The names of the existing tools let the model search again with better words.
    EXPECT_THAT(result(1),
                AllOf(HasSubstr("No MCP tool matches"), HasSubstr("arguments"), HasSubstr("dies")));
}

TEST_F(ARunWithMcpServers, IsToldToSearchForAToolThatItOnlyRemembers) {
    set({unruly()});
    model.calls("mcp__unruly__arguments", Json::object());
    run();
    // The tool exists on the server, but without a search this run does not know it, so the hint
    // points the way.
    EXPECT_EQ(model.results_in(1).at(0)["error"], "unknown MCP tool: mcp__unruly__arguments");
    EXPECT_THAT(model.results_in(1).at(0).value("hint", ""), HasSubstr("mcp_search"));
}

TEST(McpServerEntries, CountAllOrNone) {
    const auto count = [](const char* stored) {
        return mcp_server_configs_from_json(parse_json(stored).value()).size();
    };
    // A null url is as good as none. The entry with a blank name and the disabled one are left out
    // one by one, which leaves "a".
    EXPECT_EQ(count(R"([{"name":"a","type":"stdio","url":null},{"name":" "},{"name":"b","disabled":true}])"),
              1u);
    // Here a single malformed entry, such as one without a name or with a number in args, voids
    // the whole list, the good "a" included.
    for (const char* bad :
         {"null", "{}", R"([{"name":"a"},{}])", R"([{"name":"a"},{"name":"b","args":[1]}])"})
        EXPECT_EQ(count(bad), 0u) << bad;
}

TEST(McpTools, GetSchemasThatAModelTakes) {
    // What the simple form cannot express is dropped or moved into the description: a required
    // name without a property goes, a default becomes a remark, and an object without known
    // properties becomes text marked as JSON. In a $ref "~1" stands for "/", so a~1b leads to
    // "a/b". The last case refers to itself and must end as text instead of going round for ever.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"type":["string","null"],"title":"x"})", R"({"nullable":true,"type":"string"})"},
        {R"({"anyOf":[{"type":"null"},{"type":"integer","minimum":1}],"description":"n"})",
         R"({"description":"n","minimum":1,"type":"integer"})"},
        {R"({"type":"object","description":"f"})",
         R"x({"description":"f (JSON) a JSON object","type":"string"})x"},
        {R"({"format":"uri","default":"a","enum":["a",1]})",
         R"x({"description":"(format: uri) (default: \"a\")","type":"string"})x"},
        {R"({"properties":{"a":true},"required":["b"]})",
         R"({"properties":{"a":{"type":"string"}},"type":"object"})"},
        {R"({"type":"array","minItems":-1,"maxItems":2})",
         R"({"items":{"type":"string"},"maxItems":2,"type":"array"})"},
        {R"({"properties":{"from":{"$ref":"#/$defs/a~1b","description":"Start"}},"$defs":{"a/b":{"type":"number"}}})",
         R"({"properties":{"from":{"description":"Start","type":"number"}},"type":"object"})"},
        {R"({"$ref":"https://example.com/schema"})",
         R"x({"description":"(JSON) nested value","type":"string"})x"},
        {R"({"allOf":[{"$ref":"#"}]})", R"x({"description":"(JSON) nested value","type":"string"})x"},
    };
    for (const auto& [given, simple] : cases) {
        const Json schema = parse_json(given).value();
        // The schema is passed twice, once to be simplified and once as the root in which a $ref
        // is looked up.
        EXPECT_EQ(write_json(sanitize_input_schema(schema, schema, 1)), simple);
    }
}

TEST(McpTools, AreCalledWithTheValuesThatTheyDeclare) {
    const Json schema = parse_json(R"x({"type":"object","properties":{
        "annotations":{"type":"array","items":{"type":"object"}},
        "place":{"type":"object","properties":{"style":{"type":"object"},"name":{"type":"string"}}},
        "count":{"type":"integer"},
        "body":{"type":"string","description":"The request's body (JSON)"}}})x")
                            .value();
    // The way back from the simple schema: text is parsed where the server wants an object, list
    // or number, and stays as it is if that fails or gives another type, as "three" for a count or
    // "{}" for a list. Nested text is unpacked twice. A real string stays text, even the body
    // whose own description happens to end in "(JSON)".
    const std::pair<const char*, const char*> cases[] = {
        {R"({"annotations":["{\"page\":1}",{"page":2}]})", R"({"annotations":[{"page":1},{"page":2}]})"},
        {R"({"place":{"name":"{}","style":"{\"bold\":true}"}})",
         R"({"place":{"name":"{}","style":{"bold":true}}})"},
        {R"({"body":"{\"a\":1}","unknown":"{}"})", R"({"body":"{\"a\":1}","unknown":"{}"})"},
        {R"({"annotations":["no JSON"]})", R"({"annotations":["no JSON"]})"},
        {R"({"annotations":"[\"{\\\"page\\\":1}\"]","count":"3"})",
         R"({"annotations":[{"page":1}],"count":3})"},
        {R"({"annotations":"{}","count":"three"})", R"({"annotations":"{}","count":"three"})"},
    };
    // Made from the same schema that the model is shown, as the arguments have to be matched with
    // what was declared to it.
    const Json parameters = sanitize_input_schema(schema, schema);
    for (const auto& [written, sent] : cases)
        EXPECT_EQ(write_json(arguments_for_server(parse_json(written).value(), parameters)), sent);
}

TEST(McpTools, GetShortNamesOfTheirOwnAndAreRankedByThem) {
    std::vector<McpTool> tools;
    // "a.b" and "a_b" both turn into a_b, the number is no tool and is passed over, and the last
    // name is too long.
    const Json listed[] = {{{"name", "a.b"}, {"description", "Reads mail"}},
                           {{"name", "a_b"}},
                           3,
                           {{"name", "read" + std::string(70, 'x')}}};
    ASSERT_EQ(import_mcp_tools("é s", listed, tools), 3u);
    // The accented letter and the space of "é s" become one underscore each.
    EXPECT_EQ(tools[0].name, "mcp____s__a_b");
    // The name is already taken by the first tool, so six hexadecimal digits are added to tell
    // them apart.
    EXPECT_THAT(tools[1].name, testing::MatchesRegex("mcp____s__a_b_[0-9a-f]{6}"));
    EXPECT_EQ(tools[2].name.size(), 64u);

    // The case of the words does not matter. "read" in a name ranks above "Reads" in a
    // description, and the lone "a" does not bring in the tool a_b.
    const auto ranked = rank_mcp_tools("READ a", std::nullopt, tools);
    ASSERT_EQ(ranked.size(), 2u);
    EXPECT_EQ(ranked[0].name, tools[2].name);
    EXPECT_EQ(rank_mcp_tools("the mails", std::nullopt, tools).size(), 1u);
    // With the server named, all its tools are returned although "a" finds nothing by itself.
    EXPECT_EQ(rank_mcp_tools("a", "é S", tools).size(), 3u);
    EXPECT_EQ(rank_mcp_tools("", "other", tools).size(), 0u);
}

} // namespace
} // namespace zizo
