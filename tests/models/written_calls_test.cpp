/*
 * Checks which answers of a model count as ending in tool calls that it wrote as text.
 * calls_at_the_end gives back the calls, the text before them and whether all could be read, or
 * nothing when the answer merely mentions a call. is_call_in_fence covers the one case that the
 * former refuses: a fence that is the whole answer.
 */
#include "models/written_calls.h"
#include "support/written_call_forms.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(WrittenCalls, EndAnAnswer) {
    // The arguments of a are a string that holds JSON, those of b a plain object. The closing tag
    // inside b's text must not end the call early.
    const std::string a = R"(<tool_call>{"name":"a","arguments":"{\"x\":1}"}</tool_call>)",
                      b = R"(<tool_call>{"name":"b","parameters":{"text":"</tool_call>"}}</tool_call>)";
    struct Case {
        std::string text;
        const char* calls; // "-" for one that can't be read
        std::string before;
    };
    // Calls count when nothing but white space follows them, so in "a and b" the first stays part
    // of the text. Open fences, quotes, indented code and unfinished thinking turn a call into an
    // example.
    const Case cases[] = {
        {"So: " + a + "\n" + b + "\n", "ab", "So: "},
        {a + " and " + b, "b", a + " and "},
        {"```\nx\n```\n" + a.substr(0, a.find("</")), "a", "```\nx\n```\n"},
        {"<tool_call>{nonsense</tool_call>" + a, "-a", ""},
        {a + " is a call.", "", ""},
        {"The tag <tool_call> begins it.", "", ""},
        {"```json\n" + a, "", ""},
        {"````\n```\n" + a, "", ""},
        {"It says:\n> " + a, "", ""},
        {"It says:\n\n    " + a, "", ""},
        {"`" + a, "", ""},
        {"I could do this: <think>" + a, "", ""},
        {"[THINK]I could do this: " + a, "", ""},
        {"<thinking>No.</thinking>" + a, "a", "<thinking>No.</thinking>"},
    };
    for (const auto& [text, calls, before] : cases) {
        const auto found = calls_at_the_end(text);
        std::string names;
        // The dash comes first and readable names follow, so "-a" means that a broken call did not
        // hide the good one after it.
        if (found && !found->all_readable) names = "-";
        for (const WrittenCall& call : found ? found->calls : std::vector<WrittenCall>())
            names += call.name;
        EXPECT_EQ(names, calls) << text;
        EXPECT_EQ(found ? found->text : "", before) << text;
    }
}

TEST(WrittenCalls, AreKnownInEachForm) {
    const std::vector<std::string> offered = {"f"};
    for (const std::string& form : call_in_each_form("f", "a.txt")) {
        const auto found = calls_at_the_end(form, offered);
        ASSERT_TRUE(found && found->all_readable && found->calls.size() == 1) << form;
        const WrittenCall& call = found->calls[0];
        // A form may put a prefix with a dot before the name. Without a dot rfind gives npos, and
        // adding 1 wraps to 0, which keeps the whole name.
        EXPECT_EQ(call.name.substr(call.name.rfind('.') + 1), "f") << form;
        // Comparing parsed JSON ignores spacing and the order of keys, but "5" must still be a
        // string and not a number.
        EXPECT_EQ(Json::parse(call.arguments), (Json{{"path", "a.txt"}, {"content", "5"}})) << form;
        for (const std::string& shown :
             {"```\n" + form, "```\n" + form + "\n```", "> " + form, "`" + form + "`", "<think>" + form,
              form + "\nThat is a call.", "Das ist einer: „" + form + "“"})
            EXPECT_FALSE(calls_at_the_end(shown, offered)) << shown;
    }
}

TEST(WrittenCalls, MayBeAllThatStandsInAFence) {
    const std::vector<std::string> offered = {"f"};
    const std::string form = R"({"name": "f", "arguments": {"a": 1}})";
    // The last two pairs spell out std::string because all elements of the list need the same
    // type, and a bare literal would make a pair of another one.
    for (const auto& [text, is_all] :
         {std::pair("```json\n" + form + "\n```\n", true),
          std::pair("```\n<tool_call>" + form + "\n```", true),
          std::pair("So:\n```\n" + form + "\n```", false),
          std::pair("```\n" + form + "\n```\nThat is one.", false),
          std::pair("```\nmake\n```\n```\n" + form + "\n```", false),
          std::pair(std::string("```\nmake\n```"), false), std::pair(std::string("```"), false)})
        EXPECT_EQ(is_call_in_fence(text, offered), is_all) << text;
}

TEST(WrittenCalls, AreNotWhatOnlyLooksLikeThem) {
    const std::vector<std::string> offered = {"f"};
    for (const char* answer :
         {R"({"name": "Ann", "parameters": {}})", R"(So: {"name": "f", "parameters": {}})", "[f](a.html)",
          "std::function<void()> f", "List<Tool> tools", "[1, 2]", "", "<", "[", "<tool_call>"})
        EXPECT_FALSE(calls_at_the_end(answer, offered)) << answer;
}

// A call that breaks off is still reported, but as unreadable, which keeps it apart from plain
// text that gives no result at all.
TEST(WrittenCalls, MayBeCutOffInTheMiddle) {
    for (const char* text :
         {R"(<tool_call>{"name": "f", "arguments": {"a": "x)", "<function=f><parameter=a>x",
          R"([TOOL_CALLS]f[ARGS]{"a": )", "<|python_tag|>f.call(a='x"}) {
        const auto found = calls_at_the_end(text);
        EXPECT_TRUE(found && !found->all_readable) << text;
    }
}

} // namespace
} // namespace zizo
