#include "models/own/requests.h"
#include "support/eventually.h"
#include "support/scripted_own_model.h"
#include "support/stand_in_internet.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::Not;

// The script as Kaggle gets it, really running.
class TheKernelScript : public testing::Test {
protected:
    Result<DeployedServer> deploy(const std::vector<std::string>& mishaps = {}) {
        internet.emplace(mishaps);
        return kaggle_deploy({http, {}, clock, [](std::string) {}}, config, {});
    }
    int status_of(std::string method, std::string_view path, std::vector<HttpHeader> headers) {
        HttpRequest request = own_model_request(std::move(method), StandInInternet::tunnel, path, "", 60s);
        request.headers = std::move(headers);
        return http.send(request).value().status;
    }
    bool tells(std::string_view line) {
        return eventually([&] { return internet->relayed().contains(line); });
    }

    std::optional<StandInInternet> internet;
    HttpClient http;
    ImpatientClock clock;
    ResearchConfig config{.kaggle_username = "ana",
                          .kaggle_token = StandInInternet::kaggle_token,
                          .access_key = "access-key-5678"};
};

TEST_F(TheKernelScript, ServesWhoeverHasTheKeyUntilNobodyUsesIt) {
    const auto server = deploy();
    ASSERT_TRUE(server) << server.error().sentence << internet->logs();
    EXPECT_EQ(server->url, StandInInternet::tunnel);
    EXPECT_EQ(server->context, 32768u);
    EXPECT_THAT(internet->relayed(), HasSubstr("apt zstd did not work, going on"));
    EXPECT_THAT(internet->relayed(), HasSubstr("pull UD-Q5_K_XL again"));

    for (const char* path : {"/api/tags", "/docs", "/openapi.json", "/__shutdown"}) {
        EXPECT_EQ(status_of("GET", path, {}), 401) << path;
        EXPECT_EQ(status_of("POST", path, {{"Authorization", "Bearer äccess-key-5678"}}), 401) << path;
    }
    EXPECT_EQ(status_of("GET", "/api/tags", {{"Authorization", "bEARER access-key-5678"}}), 200);

    const std::string unused_since = internet->text_of("tmp/last_request");
    EXPECT_EQ(status_of("GET", "/api/tags", {{"x-api-key", "access-key-5678"}}), 200);
    EXPECT_EQ(internet->text_of("tmp/last_request"), unused_since) << "a look is no use";
    config.last_url = server->url;
    const ChatMsg question[] = {{"user", "Käse"}};
    EXPECT_EQ(my_ai_chat_stream(http, config, {research_chat_messages(question, "")}, {}).value().text,
              "You said: Käse");
    EXPECT_NE(internet->text_of("tmp/last_request"), unused_since);

    // The proxy may still be noting the last piece of that answer.
    EXPECT_TRUE(eventually([&] {
        replace_file(internet->folder / "tmp/last_request", "1").value();
        return internet->relayed().contains("LOG: SHUTDOWN idle for 45 min");
    }));
}

TEST_F(TheKernelScript, FetchesTheFileThatFitsASmallMachine) {
    config.preset = "fast";
    config.hf_token = StandInInternet::hub_token;
    const auto server = deploy({"small-gpu"});
    ASSERT_TRUE(server) << server.error().sentence << internet->logs();
    EXPECT_EQ(server->context, 8192u);
    EXPECT_THAT(internet->text_of("tmp/Modelfile"),
                HasSubstr("/Some-ggml-model-Q2_K.gguf\nPARAMETER num_ctx 8192\n"));
    EXPECT_TRUE(fs::is_empty(internet->folder / "models"));
    for (const auto secret : research_secrets)
        EXPECT_THAT(internet->relayed() + internet->logs() + internet->ran(), Not(HasSubstr(config.*secret)));
}

TEST_F(TheKernelScript, RunsNothingThatLacksItsChecksum) {
    EXPECT_EQ(deploy({"wrong-ollama"}).error().sentence,
              "FAILED ollama-linux-amd64.tar.zst does not have its published checksum");
    EXPECT_FALSE(is_there(internet->folder / "usr/bin/ollama"));
    EXPECT_EQ(deploy({"wrong-cloudflared"}).error().sentence,
              "FAILED cloudflared-linux-amd64 does not have its published checksum");
    EXPECT_FALSE(is_there(internet->folder / "tmp/cloudflared"));
    EXPECT_THAT(internet->ran(), Not(HasSubstr("cloudflared")));
}

TEST_F(TheKernelScript, KeepsTheAddressOfAnOpenTunnelToItself) {
    EXPECT_THAT(deploy({"open-tunnel"}).error().sentence, HasSubstr("(unauth=200 authed=200); URL withheld"));
    EXPECT_TRUE(tells("LOG: SHUTDOWN self-test failed"));
    EXPECT_THAT(internet->relayed(), Not(HasSubstr("https://")));
}

} // namespace
} // namespace zizo
