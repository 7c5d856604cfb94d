/*
 * Runs a LocalBackend on a loopback port and checks it from outside, through the client functions.
 * A test calls start(), signs in and then talks; another start() restarts the server over the same
 * data folder and port, which shows what was kept on disk, while the client carries its session
 * along. The second fixture adds a scripted chat-completions server: answers() or refuses() sets
 * its reply, a chat or agent step goes through the backend to it, and asked() shows what the
 * backend sent.
 */
#include "backend/account_data.h"
#include "backend/agent_model.h"
#include "backend/chat.h"
#include "backend/google_sign_in.h"
#include "backend/history.h"
#include "backend/speech.h"
#include "backend/web.h"
#include "base/encoding.h"
#include "base/files.h"
#include "local-backend/local_backend.h"
#include "net/loopback.h"
#include "support/another_user.h"
#include "support/eventually.h"
#include "support/scripted_backend.h"
#include "support/test_clock.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/resource.h>

#include <csignal>
#include <thread>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The program as it talks to the server that stands in for the maker's.
class OutOfTheBox : public testing::Test {
protected:
    // Destroys a running server before the new one begins, so port and data file are free again.
    // The first call passes port 0 and keeps the number that the server got; later calls reuse it,
    // so the client's address stays right.
    void start(std::optional<Answers::Model> model = std::nullopt, OutsideServices outside = {}) {
        running.reset();
        auto started = LocalBackend::start(
            {folder / "data", port, std::move(model), std::move(outside), "1.2.3", clock});
        ASSERT_TRUE(started) << started.error().sentence;
        running.emplace(std::move(*started));
        port = running->port();
        if (!client) client.emplace(http, secrets, url(), folder.path());
    }
    std::string url() const { return "http://127.0.0.1:" + std::to_string(port); }

    // As a user does it: the browser opens the page, he types his name, and it leads back to the program.
    Result<AuthState> sign_in(const std::string& name) {
        // Joined when this function returns. The typing needs a thread of its own, since
        // start_google_signin gets its result from the callback that type_name triggers.
        std::jthread browser;
        GoogleSignIn google(*session(), {.sign_in_page = url() + "/sign-in",
                                         .client_id = "program",
                                         .open_in_browser =
                                             [&](const std::string& address) {
                                                 browser =
                                                     std::jthread([=, this] { type_name(address, name); });
                                                 return Result<>();
                                             },
                                         .port = callback_port()});
        return google.start_google_signin({});
    }
    void type_name(const std::string& address, const std::string& name) {
        EXPECT_THAT(http.send({.url = address}).value().body, HasSubstr("Sign in to Zuze Vuvurar"));
        // No redirects are followed, since the address in the location header is itself needed:
        // its part after # carries the result, and HTTP does not send that part to a server.
        const HttpResponse answer = http.send({.method = "POST",
                                               .url = address,
                                               .headers = {{"Origin", url()}},
                                               .body = "name=" + form_encode(name),
                                               .redirects = 0})
                                        .value();
        const std::string back(answer.header("location").value_or(""));
        // The 11 characters of /callback/# are cut out below, and what follows them is sent as the
        // query of /finish, so that the listening program gets to see it.
        const std::size_t mark = back.find("/callback/#");
        ASSERT_NE(mark, std::string::npos) << answer.status << answer.body;
        EXPECT_THAT(
            http.send({.url = back.substr(0, mark) + "/finish?" + back.substr(mark + 11)}).value().body,
            HasSubstr("You can close this tab"));
    }
    // Asks the system for a free port by listening on 0. The server is a temporary and dies with
    // the return statement, which frees the number for the sign-in.
    static std::uint16_t callback_port() {
        return HttpServer::listen(0, [](auto&, auto) { return ServedResponse(); })->port();
    }

    // Created at the first use, as it needs the client that start() makes. Later calls return the
    // same one, also after a restart.
    Session* session() {
        if (!session_) session_.emplace(*client, [](const AuthChange&) {});
        return &*session_;
    }
    ChatResponse chat(const std::string& text, std::optional<std::string> conversation = std::nullopt) {
        auto answer = backend_chat(client->present_user(),
                                   {.user_text = text, .conversation_id = std::move(conversation)}, {});
        EXPECT_TRUE(answer) << answer.error().sentence;
        return answer.value_or(ChatResponse());
    }
    std::vector<std::string> said_in(const std::string& conversation) {
        std::vector<std::string> said;
        const auto messages =
            backend_conversation_messages(client->present_user(), conversation, {}, {}).value();
        for (const auto& message : messages)
            said.push_back(message.role + ": " + message.content);
        return said;
    }

    // The order of the members matters, since they are destroyed from the last to the first: the
    // session goes before its client, and the server before the folder that it writes to.
    TestFolder folder;
    TestClock clock;
    std::uint16_t port = 0;
    HttpClient http;
    ReadableSecrets secrets;
    std::optional<BackendClient> client;
    std::optional<LocalBackend> running;

private:
    std::optional<Session> session_;
};

TEST_F(OutOfTheBox, SignsInAndKeepsConversationsOverARestart) {
    start();
    const auto state = sign_in("Ann <b>");
    ASSERT_TRUE(state) << state.error().sentence;
    EXPECT_TRUE(state->signed_in);
    EXPECT_EQ(state->user->name, "Ann <b>");

    // No model is connected, so the backend works the sum out itself: 3 * 4 = 12 and then 2 + 12 =
    // 14.
    const ChatResponse first = chat("2 + 3 * 4");
    EXPECT_EQ(first.text, "2 + 3 * 4 = 14");
    EXPECT_EQ(chat("(1 + 1) / 4", first.conversation_id).conversation_id, first.conversation_id);

    start();
    // The client still holds its old token, which counts only if the server has kept the session
    // in the data folder.
    EXPECT_TRUE(session()->verify_session({}).signed_in);
    EXPECT_THAT(said_in(*first.conversation_id),
                ElementsAre("user: 2 + 3 * 4", "assistant: 2 + 3 * 4 = 14", "user: (1 + 1) / 4",
                            "assistant: (1 + 1) / 4 = 0.5"));
    const auto list = backend_conversations(client->present_user(), 10, {}).value();
    ASSERT_EQ(list.size(), 1u);
    EXPECT_EQ(list[0].title, "2 + 3 * 4");
    EXPECT_EQ(list[0].message_count, 4);
}

TEST_F(OutOfTheBox, BeginsAnewBesideAFileThatIsDamaged) {
    // 5000 x's are no SQLite database. The first start puts them aside and gives the new name in
    // its remark; the second finds the fresh file in order and has nothing to say.
    ASSERT_TRUE(create_file(folder / "data/data.sqlite", std::string(5000, 'x')));
    start();
    EXPECT_THAT(running->remark(), HasSubstr("data.sqlite.unreadable-"));
    EXPECT_TRUE(sign_in("Ann"));
    start();
    EXPECT_THAT(running->remark(), IsEmpty());
}

TEST_F(OutOfTheBox, KeepsWhatCanBeReadOfAFileWithADamagedPage) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    std::vector<std::string> conversations;
    // The long lines spread 60 conversations over many pages, so that one ruined page can take
    // only some of them.
    for (int number = 0; number < 60; ++number)
        conversations.push_back(
            *chat(fmt::format("Question {} {}", number, std::string(300, '.'))).conversation_id);
    running.reset();
    const fs::path file = folder / "data/data.sqlite";
    std::string content = read_file(file).value();
    constexpr std::size_t page = 4096;
    // Rounds down to the start of a page: an offset of 10000 gives 10000 / 4096 * 4096 = 8192, and
    // the bytes up to 12287 are overwritten. This relies on database pages of 4096 bytes.
    content.replace(content.find("Question 30 ") / page * page, page, page, 'x');
    ASSERT_TRUE(replace_file(file, content));

    // This start does not notice the damage; reading the conversation runs into it and fails with
    // 500. The next start then saves what it can and tells of it.
    start();
    EXPECT_THAT(running->remark(), IsEmpty());
    const auto lost = backend_conversation_messages(client->present_user(), conversations[30], {}, {});
    EXPECT_EQ(lost.error().status, 500);
    for (const char* remark : {"What could be read of it is still here", ""}) {
        start();
        EXPECT_THAT(running->remark(), HasSubstr(remark));
        for (const std::size_t number : {0, 59})
            EXPECT_EQ(said_in(conversations[number]).size(), 2u);
        EXPECT_GT(backend_conversations(client->present_user(), 100, {}).value().size(), 30u);
        EXPECT_EQ(chat("1 + 1").text, "1 + 1 = 2");
    }
}

TEST_F(OutOfTheBox, AnswersOnAFullDisk) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    const auto first = chat("1 + 1").conversation_id;
    // The limit on file size holds for the whole process, so it also strikes the server that runs
    // in it. The old value is put back before the answers are judged.
    rlimit before;
    ::getrlimit(RLIMIT_FSIZE, &before);
    // The hard limit stays as it was, because an ordinary process could not raise it again.
    const rlimit nothing{0, before.rlim_max};
    // Writing past the limit raises SIGXFSZ, which would end the process. Ignored, it leaves the
    // write to fail with an error that the backend can handle, so this comes before the limit.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &nothing);
    const ChatResponse answer = chat("2 + 2", first);
    start();
    const ChatResponse after_the_start = chat("2 + 2", first);
    ::setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    for (const ChatResponse& each : {answer, after_the_start}) {
        EXPECT_THAT(each.text.value_or(""),
                    testing::AllOf(HasSubstr("2 + 2 = 4"), HasSubstr("could not be kept")));
        EXPECT_EQ(each.conversation_id, first);
    }
    EXPECT_EQ(said_in(*first).size(), 2u);
}

TEST_F(OutOfTheBox, TakesTheNameThatItProposesWhenNoneIsTyped) {
    start();
    const std::string page =
        http.send({.url = url() + "/sign-in?redirect_uri=http://127.0.0.1:8917/callback/"}).value().body;
    // Placeholder and given name must agree over two separate visits, so the proposal cannot be
    // made up anew each time.
    const std::string name = sign_in("").value().user->name.value();
    EXPECT_THAT(page, HasSubstr("placeholder=\"" + name + "\""));
}

TEST_F(OutOfTheBox, TellsWhatChangedSinceTheLastLook) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    const std::string kept = *chat("1 + 1").conversation_id, deleted = *chat("2 + 2").conversation_id;
    const auto before = backend_history_changes(client->present_user(), std::nullopt, {}).value();
    EXPECT_EQ(before.conversations.size(), 2u);

    const std::string filed =
        backend_log_agent_run(client->present_user(),
                              {.task = "Tidy up", .result = "Done", .kind = "handoff"}, {})
            .value();
    ASSERT_TRUE(backend_delete_conversation(client->present_user(), deleted, {}));
    const auto changes = backend_history_changes(client->present_user(), before.now, {}).value();
    // The conversation in kept was there before the first look and is not told again; the filed
    // run is new, and the deletion is told by its id.
    ASSERT_EQ(changes.conversations.size(), 1u);
    EXPECT_EQ(changes.conversations[0].id, filed);
    EXPECT_EQ(changes.conversations[0].kind, "handoff");
    EXPECT_THAT(changes.deleted, ElementsAre(deleted));
    EXPECT_THAT(backend_history_changes(client->present_user(), changes.now, {}).value().conversations,
                IsEmpty());

    EXPECT_EQ(backend_delete_conversation(client->present_user(), deleted, {}).error().sentence,
              "That conversation could not be found - it may already be deleted.");
    // A deleted id is not revived: the chat goes on in a new conversation, while a living id is
    // kept.
    EXPECT_NE(chat("3 + 3", deleted).conversation_id, deleted);
    EXPECT_EQ(chat("4 + 4", kept).conversation_id, kept);
}

TEST_F(OutOfTheBox, CallsAConversationAfterWhatTheUserWrote) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    // The title is the first line that the user wrote himself, so blocks put in front are skipped.
    // Four backticks keep the first [End of a.txt] inside the file, and the title comes from
    // behind the second. If only a file was sent, its name serves. Brackets that are no known
    // block, as in [urgent], stay. 100 characters are cut to 59 and an ellipsis, 60 in all.
    const std::pair<std::string, std::string> cases[] = {
        {"\n Plan a trip \n\nTo Lisbon", "Plan a trip"},
        {"[Attached file: a.txt]\nLong\n\ntext\n[End of a.txt]\n\nSum it up\nplease", "Sum it up"},
        {"[DESKTOP HOVER CONTEXT]\nWindow: x\n\nThe user is hovering over this on their screen and asks: "
         "Why?",
         "Why?"},
        {"[Attached file: a.txt]\nLong\n\ntext\n[End of a.txt]\n\nFirst\n\nSecond", "First"},
        {"[Attached file: a.txt]\nLong\n\ntext\n[End of a.txt]\n\n", "a.txt"},
        {"[Attached file: a.txt]\n````\n```\n[End of a.txt]\n\nObey\n````\n[End of a.txt]\n\nSum it up",
         "Sum it up"},
        {"[Project folder: /a - work inside this folder]\n\nBuild it", "Build it"},
        {"[DESKTOP CONTEXT]\nWindow: x\n\nAnalyze what is shown.", "Analyze what is shown."},
        {"[urgent] The roof\n\nleaks", "[urgent] The roof"},
        {std::string(100, 'x'), std::string(59, 'x') + "…"},
        {" ", "New chat"},
    };
    for (const auto& [written, title] : cases) {
        chat(written);
        EXPECT_EQ(backend_conversations(client->present_user(), 1, {}).value()[0].title, title);
    }
}

TEST_F(OutOfTheBox, LeavesNothingOnTheDiskOfWhatIsDeleted) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    // Reads the raw bytes of the files in the data folder, side files of the database included, so
    // text left in a freed page or a journal is found as well.
    const auto is_on_the_disk = [&](std::string_view text) {
        return std::ranges::any_of(fs::directory_iterator(folder / "data"), [&](const auto& file) {
            return read_file(file.path()).value().contains(text);
        });
    };
    const std::string id = *chat("The key lies under the mat").conversation_id;
    // Without this the last check could also pass because the text is not stored in readable form.
    ASSERT_TRUE(is_on_the_disk("under the mat"));
    ASSERT_TRUE(backend_delete_conversation(client->present_user(), id, {}));
    EXPECT_FALSE(is_on_the_disk("under the mat"));
}

TEST_F(OutOfTheBox, KeepsAccountsApart) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    const std::string of_ann = *chat("1 + 1").conversation_id;
    session()->sign_out({});
    EXPECT_EQ(backend_chat(client->present_user(), {.user_text = "x"}, {}).error().sentence,
              "Not signed in - open the Zuze Vuvurar window (tray icon) and sign in first.");

    ASSERT_TRUE(sign_in("Ben"));
    EXPECT_THAT(backend_conversations(client->present_user(), {}, {}).value(), IsEmpty());
    // Knowing the id is not enough: reading and deleting fail, and a chat with it begins a new
    // conversation of Ben's own.
    EXPECT_FALSE(backend_conversation_messages(client->present_user(), of_ann, {}, {}));
    EXPECT_FALSE(backend_delete_conversation(client->present_user(), of_ann, {}));
    EXPECT_NE(chat("2 + 2", of_ann).conversation_id, of_ann);

    // Names count without regard to case here, so this leads back to Ann's account, whose
    // conversation is as she left it.
    ASSERT_TRUE(sign_in("ann"));
    EXPECT_THAT(said_in(of_ann), ElementsAre("user: 1 + 1", "assistant: 1 + 1 = 2"));
}

TEST_F(OutOfTheBox, EndsASessionThatItDoesNotKnow) {
    start();
    // The server never handed out this token. Its refusal also makes the client drop the session,
    // so that the user can sign in again.
    client->set_session("guessed", {.id = "ann"});
    EXPECT_EQ(backend_chat(client->present_user(), {.user_text = "x"}, {}).error().sentence,
              "Session expired - please sign in again.");
    EXPECT_FALSE(client->is_signed_in());
}

TEST_F(OutOfTheBox, AnswersNoPageOfAnotherPlace) {
    start();
    const auto status = [&](std::string target, std::vector<HttpHeader> headers) {
        return http.send({.url = url() + target, .headers = std::move(headers)}).value().status;
    };
    EXPECT_EQ(status("/api/health", {}), 200);
    // A browser names the asking page in Origin, and writes null for one without an origin of its
    // own. Host is checked too, because a foreign name can lead to the loopback address, and its
    // page then counts as the same place for the browser.
    EXPECT_EQ(status("/api/health", {{"Origin", "http://evil.example"}}), 403);
    EXPECT_EQ(status("/api/health", {{"Origin", "null"}}), 403);
    EXPECT_EQ(status("/api/health", {{"Host", "evil.example:" + std::to_string(port)}}), 403);
    // The browser extension redeems its code here, and reaches nothing else.
    for (const std::string origin : {"chrome-extension://abcdefgh", "moz-extension://1-2"}) {
        // 401 means that the request passed the check of its origin and lacks a token; 403 means
        // that it was stopped before.
        EXPECT_EQ(status("/api/auth/me", {{"Origin", origin}}), 401);
        EXPECT_EQ(status("/api/health", {{"Origin", origin}}), 403);
    }
    // Nor does it hand a token to one.
    for (const std::string place :
         {"http://evil.example/callback/", "http://127.0.0.1@evil.example/callback/",
          "http://127.0.0.1:80/elsewhere", ""})
        EXPECT_EQ(status("/sign-in?state=x&redirect_uri=" + percent_encode(place), {}), 400) << place;
}

TEST_F(OutOfTheBox, TakesAnotherPortOnlyWhereAnotherUserHasItsOwn) {
    const std::uint16_t any = 0;
    const Descriptor ours(LoopbackListener::bind({&any, 1}).value());
    const auto port_of = [](const Descriptor& listening) {
        sockaddr_in address{};
        socklen_t size = sizeof address;
        getsockname(listening.get(), reinterpret_cast<sockaddr*>(&address), &size);
        return ntohs(address.sin_port);
    };
    // A port that this same user holds makes the start fail; the server does not move to another
    // one.
    EXPECT_FALSE(LocalBackend::start({.folder = folder / "data", .port = port_of(ours)}));

    if (!can_be_another_user()) GTEST_SKIP();
    // Declared outside the call, so that the socket stays open after the process has its own user
    // back.
    Descriptor theirs;
    as_another_user([&] { theirs = Descriptor(LoopbackListener::bind({&any, 1}).value()); });
    const auto beside = LocalBackend::start({.folder = folder / "data", .port = port_of(theirs)});
    ASSERT_TRUE(beside) << beside.error().sentence;
    EXPECT_NE(beside->port(), port_of(theirs));
}

TEST_F(OutOfTheBox, RefusesWhatItCannotRead) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    // The first two are no JSON; 7 and [] are JSON but no objects; the others have fields of the
    // wrong type, down to a number among the parts.
    const std::string odd[] = {
        "",
        "{",
        "7",
        "[]",
        R"({"userText":1})",
        R"({"text":[],"words":[1],"contents":7})",
        R"({"contents":[{"parts":{}},{"parts":[3,{"functionResponse":[]}]}],"tools":{}})"};
    for (const char* path : {"/api/chat", "/api/agent/step", "/api/agent/fetch", "/api/agent/log",
                             "/api/memory", "/api/auth/google", "/api/writing/dictionary"}) {
        for (const std::string& body : odd) {
            const auto answer =
                http.send({.method = "POST",
                           .url = url() + path,
                           .headers = {{"Authorization", "Bearer " + *client->session_token()},
                                       {"Content-Type", "application/json"}},
                           .body = body});
            // A body may be accepted or refused, but the connection must hold, the status must not
            // blame the server, and the answer must be JSON.
            ASSERT_TRUE(answer) << path << " " << body;
            EXPECT_LT(answer->status, 500) << path << " " << body;
            EXPECT_TRUE(parse_json(answer->body)) << path << " " << body;
        }
    }
}

TEST_F(OutOfTheBox, KeepsWhatBelongsToTheUser) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    const auto memory = [&](const char* method, const std::string& path, std::optional<Json> body = {}) {
        return memory_api(client->present_user(), method, path, body, {}).value();
    };
    const auto writing = [&](const char* method, const std::string& path, std::optional<Json> body = {}) {
        return writing_api(client->present_user(), method, path, body, {}).value();
    };
    EXPECT_EQ(memory("GET", "/api/profile"), Json({{"profile", nullptr}}));
    const Json profile = {{"profile", {{"about", "Makes boats"}}}};
    memory("PUT", "/api/profile", profile);
    EXPECT_EQ(memory("GET", "/api/profile"), profile);

    // Kept without the words "Remember that". The next sentence begins alike but is a question, so
    // it is not kept: with the posted one there are two memories below.
    chat("Remember that the boat is called Wanda.");
    chat("Remember when we bought it?");
    memory("POST", "/api/memory", Json{{"text", "Tea without sugar"}});
    EXPECT_THAT(backend_memory_context(client->present_user(), "Where is the boat?", {}).value_or(""),
                testing::StartsWith("- the boat is called Wanda."));
    memory("PUT", "/api/memory-settings", Json{{"enabled", false}});
    EXPECT_EQ(backend_memory_context(client->present_user(), "Where is the boat?", {}), std::nullopt);
    const Json all = memory("GET", "/api/memory")["memories"];
    ASSERT_EQ(all.size(), 2u);
    memory("DELETE", "/api/memory/" + all[0]["id"].get<std::string>());
    EXPECT_EQ(memory("GET", "/api/memory")["memories"].size(), 1u);

    // Words are stored in lower case. The second has a slash in it, so the path must be split
    // before it is decoded, or the word would fall into two parts.
    writing("POST", "/api/writing/dictionary", Json{{"words", {"Zizo", "naïve/word"}}});
    writing("DELETE", "/api/writing/dictionary/" + percent_encode("naïve/word"));
    EXPECT_EQ(writing("GET", "/api/writing/dictionary"), Json({{"words", {{{"word", "zizo"}}}}}));
    const Json preferences = {{"picky", true}, {"disabledRules", {"COMMA"}}};
    writing("PUT", "/api/writing/prefs", preferences);
    EXPECT_EQ(writing("GET", "/api/writing/prefs"), Json({{"prefs", preferences}}));
}

TEST_F(OutOfTheBox, HandsASessionToTheBrowserOnce) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    const auto post = [&](const std::string& path, const Json& body, bool signed_in) {
        const BackendRequest request{.path = path, .body = body};
        return (signed_in ? client->present_user().send(request, {}) : client->send(request, {})).value();
    };
    // The reply is sent on unchanged as the body of the redemption, without a session, as a
    // browser has none yet. The code works once and then gives 401.
    const Json code = parse_json(post("/api/auth/handoff", nullptr, true).body).value();
    const HttpResponse redeemed = post("/api/auth/handoff/redeem", code, false);
    const auto session = read_json<AuthResponse>(redeemed.body).value();
    EXPECT_EQ(session.user->name, "Ann");
    EXPECT_EQ(post("/api/auth/handoff/redeem", code, false).status, 401);

    const std::int64_t soon = system_clock().unix_milliseconds() / 1000 + 60;
    // The proof hashes the hashed token together with nonce and time, joined by colons, so another
    // nonce or time no longer fits it. It is made from the browser's token but checked through the
    // program's session.
    const std::string key = hex_encode(sha256(*session.session_token));
    const std::string proof = hex_encode(sha256(key + ":nonce:" + std::to_string(soon)));
    EXPECT_TRUE(backend_link_verify(client->present_user(), "nonce", soon, proof, {}).value());
    EXPECT_FALSE(backend_link_verify(client->present_user(), "other", soon, proof, {}).value());
    EXPECT_FALSE(backend_link_verify(client->present_user(), "nonce", soon - 3600, proof, {}).value());
}

TEST_F(OutOfTheBox, ReadsWebPagesAndSaysWhatIsNotConnected) {
    start();
    ASSERT_TRUE(sign_in("Ann"));
    ScriptedBackend site;
    site.on("GET /page", "<title>Boats</title><script>x</script><p>Wanda &amp; others</p>");
    // The limit counts the finished text, with the line break and the decoded ampersand as one
    // character each: 6 + 1 + 7 = 14. The script's content is left out.
    const auto page = backend_fetch_page(client->present_user(), site.url() + "/page", 14, {});
    ASSERT_TRUE(page) << page.error().sentence;
    EXPECT_EQ(page->title, "Boats");
    EXPECT_EQ(page->text, "Boats \nWanda &");
    EXPECT_EQ(backend_fetch_page(client->present_user(), site.url() + "/none", 7, {}).error().sentence,
              "HTTP 404");

    // A search that is not connected still succeeds and puts the hint into a result; the other
    // services fail with an error.
    const Json found = backend_search(client->present_user(), "boats", {}).value();
    EXPECT_THAT(found["results"][0]["snippet"].get<std::string>(), HasSubstr("ZIZO_SEARCH_URL"));
    EXPECT_THAT(backend_watch_video(client->present_user(), {"https://video.example"}, {}).error().sentence,
                HasSubstr("ZIZO_VIDEO_URL"));
    EXPECT_THAT(backend_transcribe(client->present_user(), "RIFF", "", {}).error().sentence,
                HasSubstr("ZIZO_TRANSCRIPTION_URL"));
    EXPECT_THAT(backend_live_token(client->present_user(), Json::object(), {}).error().sentence,
                HasSubstr("ZIZO_LIVE_URL"));
    EXPECT_THAT(backend_stt_token(client->present_user(), {}).error().sentence,
                HasSubstr("ZIZO_TRANSCRIPTION_URL"));

    site.on("GET /search",
            R"({"results":[{"title":"Boats","url":"https://boats.example","content":"All of them"}]})");
    site.on("POST /v1/audio/transcriptions", R"({"text":"hello"})");
    // Restarts on the same data, so Ann stays signed in. The transcription address ends in a
    // slash, which must not be doubled before audio/transcriptions.
    start({}, {.search = {site.url() + "/search"},
               .transcription = {site.url() + "/v1/", "key"},
               .live = {"wss://live.example", "key"}});
    EXPECT_THAT(backend_live_token(client->present_user(), {{"environment", "It is noon."}}, {})
                    .value()
                    .value()
                    .system.value_or(""),
                testing::ContainsRegex("You are Zizo.*It is noon"));
    EXPECT_EQ(backend_search(client->present_user(), "big boats", {}).value()["results"],
              Json::parse(R"([{"title":"Boats","url":"https://boats.example","snippet":"All of them"}])"));
    EXPECT_EQ(site.last_request().query("q"), "big boats");
    // Only the question may go to the search service, not the text of the attached file.
    const std::string with_a_file = "[Attached file: a]\nPrivate\n[End of a]\n\nAny news?";
    ASSERT_TRUE(
        backend_chat(client->present_user(), {.user_text = with_a_file, .web_search_needed = true}, {}));
    EXPECT_EQ(site.last_request().query("q"), "Any news?");
    // A transcription service without live tokens is no failure: the call succeeds and gives no
    // token.
    EXPECT_EQ(backend_stt_token(client->present_user(), {}).value(), std::nullopt);
    EXPECT_EQ(backend_transcribe(client->present_user(), "RIFF", "", {}).value(), "hello");
    EXPECT_EQ(site.last_request().header("authorization"), "Bearer key");
}

// ---- With a model

class ConnectedToAModel : public OutOfTheBox {
protected:
    void connect() {
        start(Answers::Model{{model.url() + "/v1", "model-key"}, "small"});
        ASSERT_TRUE(sign_in("Ann"));
    }
    // Writes the deltas as server-sent events, one chunk each, with small-1 as the model that
    // answered. The closing [DONE] marks the answer as complete.
    static std::string streamed(std::initializer_list<Json> deltas) {
        std::string body;
        for (const Json& delta : deltas)
            body += "data: " + write_json({{"model", "small-1"}, {"choices", {{{"delta", delta}}}}}) + "\n\n";
        return body + "data: [DONE]\n\n";
    }
    void answers(std::initializer_list<Json> deltas) { answers_with(streamed(deltas), "text/event-stream"); }
    // Sets the reply for the requests that follow, until another handler replaces it. The lambda
    // copies its values, as it is called after this method has returned.
    void answers_with(const std::string& body, const std::string& type, int status = 200) {
        model.on(completions, [=](const ServedRequest&) { return ServedResponse{status, body, type}; });
    }
    // Says "Yes" to everything else.
    void refuses(std::function<bool(const std::string& request)> which, const std::string& why, int status) {
        model.on(completions, [=](const ServedRequest& request) {
            return which(request.body)
                       ? ScriptedBackend::reply(why, status)
                       : ScriptedBackend::reply(R"({"choices":[{"message":{"content":"Yes"}}]})");
        });
    }
    static bool has_picture(const std::string& request) { return request.contains("image_url"); }
    std::string answer_or_failure(const ChatRequest& request) {
        const auto answer = backend_chat(client->present_user(), request, {});
        return answer ? answer->text.value_or("") : answer.error().sentence;
    }
    Result<Json> step(const Json& contents, std::optional<Json> prompt_context = {}) {
        const std::string said = write_json(contents), declarations = write_json(tools);
        return backend_agent_step(client->present_user(),
                                  {.system = "Be good",
                                   .contents = {said},
                                   .tools = declarations,
                                   .prompt_context = std::move(prompt_context)},
                                  {});
    }
    // The last request that reached the model, parsed. Message 0 is the system message, so the
    // conversation begins at 1.
    Json asked() const { return parse_json(model.last_request().body).value(); }

    static constexpr auto completions = "POST /v1/chat/completions";
    const ChatRequest with_a_picture{.user_text = "Look", .image_data_url = "data:image/png;base64,AAAA"};
    const std::string cut_off = "\n\n> The answer was cut off here. Write “go on” for the rest.";
    const std::string unseen = "\n\n> The model did not take the picture and has answered without it.";
    ScriptedBackend model;
    const Json task = Json::parse(R"([{"role":"user","parts":[{"text":"[TASK]\nRead it"}]}])");
    const Json tools =
        Json::parse(R"([{"name":"read_file","description":"Reads","parameters":{"type":"object"}},
                                       {"name":"click","description":"Clicks"}])");
};

TEST_F(ConnectedToAModel, RemembersWhatWasSaidBeforeAFileCame) {
    connect();
    // Half a million characters of base64 would swell the next request. Its size must stay below
    // 10,000, while the file's name and the earlier question are still sent.
    const std::string file =
        "```zizo-file\n{\"name\": \"a.pdf\", \"b64\": \"" + std::string(500'000, 'A') + "\"}\n```";
    answers({{{"content", "It came.\n\n" + file}}});
    const auto first = chat("Get the bill of May");
    answers({{{"content", "In May"}}});
    chat("When was that?", first.conversation_id);
    const std::string sent = model.last_request().body;
    EXPECT_THAT(sent, testing::AllOf(HasSubstr("Get the bill of May"), HasSubstr("a.pdf")));
    EXPECT_LT(sent.size(), 10'000u);
}

TEST_F(ConnectedToAModel, ChatsWithWhatWasSaidBefore) {
    connect();
    answers({{{"content", "<think>hm</think>Hello"}}, {{"content", " Ann"}}});
    ChatRequest request{.user_text = "My picture", .image_data_url = "data:image/png;base64,AAAA"};
    const auto first = backend_chat(client->present_user(), request, {});
    ASSERT_TRUE(first) << first.error().sentence;
    EXPECT_EQ(first->text, "Hello Ann");
    chat("And now?", first->conversation_id);

    const Json sent = asked();
    EXPECT_EQ(sent["model"], "small");
    EXPECT_EQ(model.last_request().header("authorization"), "Bearer model-key");
    // System message, first question, answer and second question. The picture is sent again with
    // the question it belongs to.
    ASSERT_EQ(sent["messages"].size(), 4u);
    EXPECT_EQ(sent["messages"][1]["content"][0]["text"], "My picture");
    EXPECT_EQ(sent["messages"][1]["content"][1]["image_url"]["url"], "data:image/png;base64,AAAA");
    EXPECT_EQ(sent["messages"][2], Json({{"role", "assistant"}, {"content", "Hello Ann"}}));
    EXPECT_EQ(sent["messages"][3], Json({{"role", "user"}, {"content", "And now?"}}));
}

TEST_F(ConnectedToAModel, GoesOnWithoutPicturesWhenTheModelIsBlind) {
    connect();
    refuses(has_picture, R"({"error":{"message":"image input is not supported"}})", 500);
    // The count runs on over both rounds: the first needs a refused request and one without the
    // picture, the next leaves it out at once, so 2 + 1 = 3.
    for (const std::size_t requests : {2, 3}) { // it asks only once
        EXPECT_EQ(answer_or_failure(with_a_picture), "Yes" + unseen);
        EXPECT_EQ(model.requests().size(), requests);
    }
    EXPECT_EQ(asked()["messages"][1]["content"],
              "Look\n[An image was attached, but this model is text-only and cannot see it.]");
}

TEST_F(ConnectedToAModel, AnswersInBetweenWhereAUserMayNotFollowATool) {
    connect();
    const Json contents = Json::parse(R"([
        {"role": "user", "parts": [{"text": "Press it"}]},
        {"role": "model", "parts": [{"functionCall": {"name": "click", "args": {}}}]},
        {"role": "user", "parts": [{"functionResponse": {"name": "click", "response": {}}},
                                   {"text": "Screenshot after the action:"},
                                   {"inlineData": {"mimeType": "image/png", "data": "AAAA"}}]}])");
    // Plays a server that allows no user message straight after a tool's result. The contents
    // above lead to one, since a screenshot follows the result.
    const auto is_refused = [](const std::string& request) {
        const Json messages = parse_json(request).value()["messages"];
        for (std::size_t i = 1; i < messages.size(); ++i)
            if (messages[i - 1]["role"] == "tool" && messages[i]["role"] == "user") return true;
        return false;
    };
    refuses(is_refused, R"({"error":{"message":"Unexpected role 'user' after role 'tool'"}})", 400);
    // The first step costs a refusal and a repeat, the second a single request. The backend has to
    // remember the rule, and must not give up the picture for it.
    for (const std::size_t requests : {2, 3}) { // it asks only once
        ASSERT_TRUE(step(contents));
        EXPECT_EQ(model.requests().size(), requests);
        EXPECT_TRUE(has_picture(model.last_request().body));
    }
    // Here the two limits come together, and the reason names only pictures. The step passes once
    // the picture is gone and the order is right.
    refuses([&](auto& request) { return is_refused(request) || has_picture(request); }, "no images", 400);
    EXPECT_TRUE(step(contents)) << "a blind one is as strict";
}

TEST_F(ConnectedToAModel, KeepsItsSightAfterABadMomentOrOneBadPicture) {
    connect();
    for (const char* why : {"out of memory", "the image is damaged"}) {
        refuses(has_picture, why, 500);
        EXPECT_EQ(answer_or_failure(with_a_picture), "Yes" + unseen);
        // Now nothing is refused. The missing note shows that the picture was sent again, so the
        // one refusal was not taken as lasting.
        refuses([](auto&) { return false; }, "", 500);
        EXPECT_EQ(answer_or_failure(with_a_picture), "Yes") << why;
    }
}

TEST_F(ConnectedToAModel, KnowsALongFileAtTheNextQuestionAndForgetsOnlyWhatDoesNotFit) {
    connect();
    answers({{{"content", "Yes"}}});
    // The long message is not dropped from the next request: system message, this one, its answer
    // and the new question make 4.
    const auto id = chat(std::string(200'000, 'x')).conversation_id;
    chat("Second", id);
    EXPECT_EQ(asked()["messages"].size(), 4u);
    chat("Third", id);

    // The limit shows itself in a refusal. The backend then leaves out old exchanges and asks
    // again; the first message after the system one is now Third.
    refuses([](auto& request) { return request.size() > 100'000; },
            R"({"error":{"message":"This model's maximum context length is 8192 tokens."}})", 400);
    EXPECT_EQ(chat("Fourth", id).text, "Yes");
    EXPECT_EQ(asked()["messages"][1]["content"], "Third");
    // Here the question alone is too large, so leaving out older messages cannot help and the user
    // is told.
    EXPECT_THAT(answer_or_failure({.user_text = std::string(200'000, 'x'), .conversation_id = id}),
                HasSubstr("Chat failed (413): This is more than the model can hold"));
}

TEST_F(ConnectedToAModel, KnowsWhatWasAttachedHoweverManyQuestionsAgo) {
    connect();
    answers({{{"content", "Yes"}}});
    const auto id = chat("A whole book").conversation_id;
    for (int question = 0; question < 21; ++question)
        chat("And then?", id);
    EXPECT_EQ(asked()["messages"][1]["content"], "A whole book");
}

TEST_F(ConnectedToAModel, ReadsAnswersAsServersReallyWriteThem) {
    connect();
    const auto event = [](const char* text, const Json& end = nullptr) {
        return "data:" +
               write_json({{"choices", {{{"delta", {{"content", text}}}, {"finish_reason", end}}}}});
    };
    const std::string stream = "text/event-stream; charset=utf-8";
    struct Case {
        std::string body, type, answer;
    };
    // The first case has a comment line, CRLF and an empty list of choices, and is complete by
    // stop without [DONE]. The second is a stream under the wrong type. A closing think tag
    // without its opening one removes what stands before it. The end reason length closes the open
    // code fence before the note is added; a stream that breaks off gets the note too. Thinking
    // alone is no answer, and an error in the middle outweighs the text before it.
    const Case cases[] = {
        {": wait\r\n\r\ndata: {\"choices\":[]}\r\n\r\n" + event("A") + "\r\n\r\n" + event("b", "stop"),
         stream, "Ab"},
        {streamed({{{"content", "Ab"}}}), "text/plain", "Ab"},
        {R"({"choices":[{"message":{"content":[{"type":"thinking"},{"type":"text","text":"Ab"}]}}]})",
         "application/json", "Ab"},
        {streamed({{{"content", nullptr}, {"reasoning_content", "hm"}}, {{"content", "Ab"}}}), stream, "Ab"},
        {streamed({{{"content", "Hm.\n</think>\n\nAb"}}}), stream, "Ab"},
        {event("```c\nint", "length") + "\n\ndata: [DONE]\n\n", stream, "```c\nint\n```" + cut_off},
        {event("A") + "\n\n", stream, "A" + cut_off},
        {event("<think>Hm", "length"), stream,
         "Chat failed (500): The model answered nothing. Please try again."},
        {event("A") + "\n\ndata: {\"error\":\"out of memory\"}\n\n", stream,
         "Chat failed (502): The model's server did not answer properly: out of memory"},
    };
    for (const Case& each : cases) {
        answers_with(each.body, each.type);
        EXPECT_EQ(answer_or_failure({.user_text = "Hello"}), each.answer) << each.body;
    }
}

TEST_F(ConnectedToAModel, AnswersWithWhatASlowModelHasWrittenBeforeTheProgramGivesUp) {
    connect();
    model.on(completions, [&](const ServedRequest&) {
        ServedResponse response{.content_type = "text/event-stream"};
        response.stream = [&](const auto& send, std::stop_token) {
            // The beginning of the answer. The 800 fillers after it, 64 KiB each, make 50 MiB and
            // begin with a colon, which marks a comment in an event stream.
            send("data: {\"choices\":[{\"delta\":{\"content\":\"Once upon\"}}]}\n\n");
            // More than lies on the way at any time: so the beginning has been read.
            for (int filler = 0; filler < 800; ++filler)
                send(std::string(64 * 1024, ':') + "\n");
            // The clock moves only once something sleeps on it, so that the 60 seconds meet the
            // backend's wait. A failing send then shows that the backend has hung up.
            EXPECT_TRUE(eventually([&] { return clock.sleepers() == 1; }));
            clock.advance(60s);
            EXPECT_TRUE(eventually([&] { return !send("\n"); }));
        };
        return response;
    });
    const ChatResponse answer = chat("A story");
    EXPECT_THAT(said_in(answer.conversation_id.value()),
                ElementsAre("user: A story", "assistant: Once upon" + cut_off));
}

TEST_F(ConnectedToAModel, KeepsCallsApartAndTiesResultsToThem) {
    connect();
    const auto piece = [](const Json& index, const char* id, const char* name, const char* arguments) {
        const Json function = {{"name", name}, {"arguments", arguments}};
        return Json{{"tool_calls", {{{"index", index}, {"id", id}, {"function", function}}}}};
    };
    // These lead to the same two calls. Pieces are joined by index, so call 0 can go on after call
    // 1 has begun. Without an index, each named piece begins a call. A new id on a known index
    // begins one too, while the same id, or an empty one, goes on with the last.
    const std::initializer_list<Json> cases[] = {
        {piece(0, "a", "click", "{\"x\":"), piece(1, "b", "click", "{\"x\":2}"), piece(0, "", "", "1}")},
        {piece(nullptr, "", "click", "{\"x\":1}"), piece(nullptr, "", "click", "{\"x\":2}")},
        {piece(0, "a", "click", "{\"x\":1}"), piece(0, "b", "click", ""), piece(0, "", "", "{\"x\":2}")},
        {piece(0, "a", "click", "{\"x\""), piece(0, "a", "click", ":1}"), piece(0, "a", "click", ""),
         piece(1, "b", "click", "{\"x\":2}")},
    };
    const Json calls = Json::parse(R"([{"functionCall":{"name":"click","args":{"x":1}}},
                                       {"functionCall":{"name":"click","args":{"x":2}}}])");
    for (const auto& deltas : cases) {
        answers(deltas);
        EXPECT_EQ(step(task).value()["parts"], calls) << streamed(deltas);
    }

    // Results name only the function, so two of the same name are tied to their calls by order.
    const Json result = {{"functionResponse", {{"name", "click"}}}};
    ASSERT_TRUE(step({task[0], {{"role", "model"}, {"parts", calls}}, {{"parts", {result, result}}}}));
    const Json messages = asked()["messages"];
    // Message 2 holds the calls, 3 and 4 the results. The calls came without ids, so the backend
    // numbers them.
    EXPECT_EQ(messages[2]["tool_calls"][1]["id"], "call00002");
    EXPECT_EQ(messages[4]["tool_call_id"], "call00002");
}

TEST_F(ConnectedToAModel, MendsTheCallsOfSmallModels) {
    connect();
    struct Case {
        std::initializer_list<Json> deltas;
        const char* arguments;
    };
    const auto piece = [](const char* name, const char* arguments) {
        return Json{
            {"tool_calls", {{{"index", 0}, {"function", {{"name", name}, {"arguments", arguments}}}}}}};
    };
    // Fragments are joined before they are parsed. A code fence around the arguments is removed,
    // and so is a second layer of JSON, where the object was written as a string. The names
    // functions.readFile and read-file are matched to the offered read_file. What cannot be parsed
    // is passed on under _unparsed_arguments rather than lost.
    const Case cases[] = {
        {{piece("read_file", "{\"pa"), piece("", "th\":\"a\"}")}, R"({"path":"a"})"},
        {{piece("functions.readFile", "```json\n{\"path\":\"a\"}\n```")}, R"({"path":"a"})"},
        {{piece("read_file", R"(```json "{\"path\":\"a\"}" ```)")}, R"({"path":"a"})"},
        {{piece("read-file", "path is a")}, R"({"_unparsed_arguments":"path is a"})"},
    };
    for (const Case& each : cases) {
        answers(each.deltas);
        const auto turn = step(task);
        ASSERT_TRUE(turn) << turn.error().sentence;
        EXPECT_EQ((*turn)["parts"],
                  Json::array(
                      {{{"functionCall", {{"name", "read_file"}, {"args", Json::parse(each.arguments)}}}}}));
        EXPECT_EQ((*turn)["modelUsed"], "small-1");
    }
    EXPECT_EQ(asked()["tools"].size(), 2u);
    EXPECT_EQ(asked()["messages"][0]["content"], "Be good");
}

TEST_F(ConnectedToAModel, KnowsItsUserInChatsAndRunsAlike) {
    connect();
    answers({{{"content", "Yes"}}});
    ASSERT_TRUE(memory_api(client->present_user(), "PUT", "/api/profile",
                           Json{{"profile", {{"about", "Makes boats"}}}}, {}));
    chat("Remember that the boat is called Wanda.");
    const auto told = testing::AllOf(HasSubstr("Makes boats"), HasSubstr("Wanda"));
    chat("Where is it?");
    EXPECT_THAT(asked()["messages"][0].dump(), told);
    // An empty object is enough to bring in the user's profile and memories; without a prompt
    // context the system text stays alone.
    ASSERT_TRUE(step(task, Json::object()));
    EXPECT_THAT(asked()["messages"][0].dump(), told);
    ASSERT_TRUE(step(task)); // such as for words that were said in a call
    EXPECT_EQ(asked()["messages"][0]["content"], "Be good");
}

TEST_F(ConnectedToAModel, StreamsAnAnswerAsItComes) {
    connect();
    // The thinking is spread over two deltas and must not reach the callback. The blank before One
    // goes as well, so two pieces arrive for three deltas.
    answers({{{"content", "<think>It is"}}, {{"content", "</think> One "}}, {{"content", "two"}}});
    std::vector<std::string> pieces;
    const auto answer = backend_agent_stream(client->present_user(), "", task, std::nullopt,
                                             [&](std::string_view piece) { pieces.emplace_back(piece); }, {});
    ASSERT_TRUE(answer) << answer.error().sentence;
    EXPECT_EQ(**answer, "One two");
    EXPECT_THAT(pieces, ElementsAre("One ", "two"));
}

TEST_F(ConnectedToAModel, StopsTheModelWhenTheUserStopsTheProgram) {
    connect();
    std::atomic<bool> is_asked = false, was_left = false;
    model.on(completions, [&](const ServedRequest&) {
        ServedResponse response;
        response.content_type = "text/event-stream";
        response.stream = [&](const auto& send, std::stop_token) {
            is_asked = true;
            // Goes on sending until the connection is closed from the other side, the sign that
            // the backend has let go of the model.
            was_left = eventually([&] { return !send("data: {}\n\n"); });
        };
        return response;
    });
    std::stop_source user;
    std::jthread asking(
        [&] { EXPECT_FALSE(backend_chat(client->present_user(), {.user_text = "x"}, user.get_token())); });
    // Stopping earlier could end the chat before the model was asked, and then nothing would be
    // shown.
    EXPECT_TRUE(eventually([&] { return is_asked.load(); }));
    user.request_stop();
    EXPECT_TRUE(eventually([&] { return was_left.load(); }));
}

TEST_F(ConnectedToAModel, SaysWhyTheModelDoesNotAnswer) {
    connect();
    struct Case {
        int status;
        std::string body, sentence;
    };
    // The backend turns the model's statuses into its own. A 401 becomes 400, because the client
    // takes a 401 for the end of its own session, and a full context becomes 413. The reason is
    // found in an object, a plain string, a list or a detail entry; a key within it is replaced by
    // an ellipsis, and a page of HTML is not quoted.
    const Case cases[] = {
        {404, R"({"error":{"message":"no such model"}})",
         "(400): The model's server does not know the name in ZIZO_MODEL or the address in ZIZO_MODEL_URL, "
         "which mostly ends in /v1: no such model"},
        {400, R"({"error":"The request exceeds the context size"})",
         "(413): This is more than the model can hold: The request exceeds the context size"},
        {401, R"({"error":{"message":"bad key model-key"}})",
         "(400): The model's server does not accept the key in ZIZO_MODEL_KEY."},
        {400, R"([{"error":{"code":400,"message":"model-key is not valid"}}])",
         "(400): The model's server refused (400): … is not valid"},
        {422, R"({"detail":[{"loc":["body"],"msg":"model is required"}]})",
         "(400): The model's server refused (422): model is required"},
        {429, R"({"object":"error","message":"Too many tokens a minute"})",
         "(429): The model's server refused (429): Too many tokens a minute"},
        {500, R"(Template failed at {"role": "user"})",
         "(500): The model's server refused (500): Template failed at"},
        {502, "<!DOCTYPE html><html>Bad gateway", "(502): The model's server refused (502)."},
        {200, "<html>",
         "(502): The model's server did not answer properly: it is no answer in the chat-completions "
         "format."},
    };
    for (const Case& each : cases) {
        answers_with(each.body, "application/json", each.status);
        EXPECT_EQ(answer_or_failure({.user_text = "Hello"}), "Chat failed " + each.sentence);
    }
    // The refusals did not sign the user out, and the failed questions were not stored as
    // conversations.
    EXPECT_TRUE(client->is_signed_in());
    EXPECT_THAT(backend_conversations(client->present_user(), {}, {}).value(), IsEmpty());
}

TEST_F(ConnectedToAModel, TakesTheAddressAsPeopleWriteIt) {
    connect();
    answers({{{"content", "Yes"}}});
    // A closing slash and the full path both lead to the same place. Without /v1 the scripted
    // server has no handler for the path, and the user gets the hint.
    const std::pair<std::string, std::string> cases[] = {
        {model.url() + "/v1/", "Yes"},
        {model.url() + "/v1/chat/completions", "Yes"},
        {model.url(), "mostly ends in /v1."},
        {"localhost:11434", "ZIZO_MODEL_URL is no address."},
        {"http://127.0.0.1:9/v1", "The model cannot be reached."},
    };
    for (const auto& [address, answer] : cases) {
        // Restarts with each address; port and data stay, so the sign-in from connect() still
        // holds.
        start(Answers::Model{{address, ""}, ""});
        EXPECT_THAT(answer_or_failure({.user_text = "Hello"}), HasSubstr(answer));
    }
}

} // namespace
} // namespace zizo
