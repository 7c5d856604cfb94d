#include "models/chat_completions.h"
#include "models/completion.h"
#include "net/http_server.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::HasSubstr;

Json json(std::string_view text) { return Json::parse(text); }

TEST(ConversationForAModel, TiesResultsToTheirCalls) {
    const Json conversation = json(R"([
        {"role": "user", "parts": [{"text": "Compare"}, {"text": "both"}]},
        {"role": "model", "parts": [{"text": "Reading"}, {"functionCall": {"name": "read", "args": {"path": "a"}}},
                                    {"functionCall": {"name": "list"}}, {"functionCall": {"name": "read", "args": null}}]},
        {"role": "user", "parts": [{"functionResponse": {"name": "list", "response": "x"}}, {"text": "  "},
                                   {"functionResponse": {"name": "read", "response": {"b": 1, "a": 2}}},
                                   {"functionResponse": {"name": "read"}},
                                   {"functionResponse": {"name": "unasked", "response": {}}}]},
        {"role": "model"}, 7])");
    const Json expected = json(R"([
        {"role": "system", "content": "Be good"},
        {"role": "user", "content": "Compare\nboth"},
        {"role": "assistant", "content": "Reading", "tool_calls": [
            {"id": "call_1", "type": "function", "function": {"name": "read", "arguments": "{\"path\":\"a\"}"}},
            {"id": "call_2", "type": "function", "function": {"name": "list", "arguments": "{}"}},
            {"id": "call_3", "type": "function", "function": {"name": "read", "arguments": "null"}}]},
        {"role": "tool", "tool_call_id": "call_2", "name": "list", "content": "\"x\""},
        {"role": "tool", "tool_call_id": "call_1", "name": "read", "content": "{\"a\":2,\"b\":1}"},
        {"role": "tool", "tool_call_id": "call_3", "name": "read", "content": "{}"},
        {"role": "tool", "tool_call_id": "call_4", "name": "unasked", "content": "{}"},
        {"role": "assistant", "content": ""}])");
    EXPECT_EQ(Json(gemini_to_openai_messages("Be good", conversation)), expected);
}

TEST(ConversationForAModel, ShowsPicturesOnlyToAModelThatSees) {
    const Json conversation = json(R"([{"role": "user", "parts": [
        {"text": "Look"}, {"inlineData": {"mimeType": "image/png", "data": "AA"}},
        {"inlineData": {"mimeType": "image/png", "data": "BB"}}]}])");
    const auto blind = gemini_to_openai_messages("", conversation);
    EXPECT_THAT(blind[1]["content"].get<std::string>(),
                testing::StartsWith("Look\n[A screenshot was attached here"));
    const auto seeing = gemini_to_openai_messages("", conversation, Sight::pictures);
    EXPECT_EQ(seeing[1]["content"], json(R"([{"type": "text", "text": "Look"},
        {"type": "image_url", "image_url": {"url": "data:image/png;base64,AA"}},
        {"type": "image_url", "image_url": {"url": "data:image/png;base64,BB"}}])"));
}

TEST(ToolsForAModel, AreShortAndLeaveOutWhatNeedsSight) {
    const Json tools = json(R"([{"name": "click"}, {"name": 3}, "read_file",
        {"name": "read_file", "description": " Reads a file. It may be long. ", "parameters": {"type": "object", "properties": {
            "description": {"type": "string", "description": "One two three four"}, "n": {"items": [{"description": "Five six seven"}]}}}},
        {"name": "wait"}])");
    EXPECT_EQ(openai_tool_decls(tools, 20, 10), json(R"([
        {"type": "function", "function": {"name": "read_file", "description": "Reads a file.", "parameters": {
            "type": "object", "properties": {"description": {"type": "string", "description": "One two..."},
                                             "n": {"items": [{"description": "Five six..."}]}}}}},
        {"type": "function", "function": {"name": "wait", "description": "", "parameters": {"type": "object", "properties": {}}}}])"));
    EXPECT_EQ(openai_tool_decls(tools, 20, 10, Sight::pictures).size(), 3u);
    EXPECT_EQ(openai_tool_decls("none", 20, 10), Json::array());
}

TEST(ToolsForAModel, AreDescribedUpToASentenceOrAWord) {
    struct Case {
        std::string text;
        std::size_t most;
        std::string expected;
    };
    const std::string words = std::string(50, 'a') + ". " + std::string(68, 'b') + " " + std::string(80, 'c');
    const Case cases[] = {
        {" exactly ", 7, "exactly"},
        {words, 170,
         std::string(50, 'a') + ". " + std::string(68, 'b') + "..."}, // the sentence ends too early
        {"x" + std::string(100, 'y'), 10, "x" + std::string(9, 'y') + "..."},
        {"ééééé ééééé", 7, "ééééé..."},
    };
    for (const Case& each : cases)
        EXPECT_EQ(shorten_description(each.text, each.most), each.expected);
}

TEST(AnswerOfAModel, LosesItsThoughts) {
    const std::pair<const char*, const char*> cases[] = {
        {"<think>a</think> One <think>b</think>two ", "One two"},
        {" a</think> b", "b"},
        {"a `</think>` c\n</think>\n\nb", "b"},
        {"`</think>` ends the thoughts", "`</think>` ends the thoughts"},
        {"<think>a", ""},
        {"b\n<think>a", "b"},
    };
    for (const auto& [text, answer] : cases)
        EXPECT_EQ(strip_think_tags(text), answer);
}

TEST(AnswerOfAModel, IsWholeWithItsReasonToEndAlsoWhereTheServerDoesntHangUp) {
    const auto serve = [](const ServedRequest&, std::stop_token) {
        return ServedResponse{
            .content_type = "text/event-stream", .stream = [](const auto& send, std::stop_token stop) {
                send("data: "
                     "{\"choices\":[{\"delta\":{\"content\":\"Done\"},\"finish_reason\":\"stop\"}]}\n\n");
                send("data: {\"choices\":[],\"usage\":{\"completion_tokens\":7}}\n\n");
                system_clock().sleep(10min, stop);
            }};
    };
    const auto server = HttpServer::listen(0, serve);
    HttpClient http;
    const auto answer = complete_chat(
        http, {.url = fmt::format("http://127.0.0.1:{}", server->port())}, Json::object(),
        [](CompletionPiece, std::string_view) {}, {}, 5min);
    ASSERT_TRUE(answer) << answer.error().sentence;
    EXPECT_EQ(answer->text, "Done");
    EXPECT_EQ(answer->completion_tokens, 7);
}

TEST(AnswerOfAModel, KeepsCallsAsText) {
    EXPECT_EQ(
        agent_parts("<tool_call>{}</tool_call>", {{"c", R"(Here: {"y": 2}.)"}, {" ", "{}"}}),
        json(
            R"([{"text": "<tool_call>{}</tool_call>"}, {"functionCall": {"name": "c", "args": {"y": 2}}}])"));
}

} // namespace
} // namespace zizo
