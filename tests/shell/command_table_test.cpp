/*
 * Calls commands of a CommandTable by name, with arguments as JSON text, and compares the JSON
 * text that comes back. The ACall tests fill the fixture's table with functions, then use call(),
 * which blocks for the answer, or begin(), which hands back a future so that one command can be
 * held open while others run. Tests of order let a slow command wait for a promise: they start it,
 * look at the others, and release it last. The final test calls nothing and looks at how a command
 * describes its parameters.
 */
#include "shell/command_table.h"
#include "support/eventually.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <stdexcept>

namespace zizo {
namespace {

struct Place {
    std::int32_t x = 0;
    std::optional<std::string> name;
    // The order here is the order of the keys in the JSON text that is written, as in
    // {"x":2,"name":"here"}. A place without a name can be read because that field is optional.
    static constexpr auto fields() { return record(field("x", &Place::x), field("name", &Place::name)); }
};

struct Answer {
    bool succeeded = false;
    std::string json;
    bool operator==(const Answer&) const = default;
};
// GoogleTest finds this by argument lookup, so a failed comparison prints "refused ..." with the
// JSON text instead of raw bytes.
std::ostream& operator<<(std::ostream& out, const Answer& answer) {
    return out << (answer.succeeded ? "value " : "refused ") << answer.json;
}

class ACall : public testing::Test {
protected:
    // A promise cannot be copied, so the callback holds it by a shared pointer, which also keeps
    // it alive after this method has returned. A second answer to the same call would throw
    // std::future_error from set_value.
    std::future<Answer> begin(std::string command, std::string arguments = "{}") {
        auto promise = std::make_shared<std::promise<Answer>>();
        auto answer = promise->get_future();
        table.invoke(
            {"main", std::move(command), std::move(arguments),
             [promise](bool succeeded, std::string json) { promise->set_value({succeeded, json}); }});
        return answer;
    }
    // Waits without a limit: a command that is never answered hangs the test here. Where something
    // must be released first, take begin().
    Answer call(std::string command, std::string arguments = "{}") {
        return begin(std::move(command), std::move(arguments)).get();
    }

    // Must stand before the table, which is constructed with it. Members go in reverse order, so
    // the table is destroyed while the workers still exist.
    Workers workers;
    // Work meant for the window's thread runs at once in whichever thread hands it over, so no
    // event loop is needed.
    CommandTable table{workers, [](std::function<void()> work) { work(); }};
};

struct Counter {
    int value = 1;
    int get() const { return value; }
};
void raise(Counter& counter, int step) { counter.value += step; }

TEST_F(ACall, ReachesTheFunctionsOfAnObject) {
    Counter counter;
    table.add("test", {command("raise", Runs::at_once, {"step"}, counter, &raise),
                       command("get", Runs::at_once, {}, counter, &Counter::get)});
    // The counter begins at 1 and is raised by 2. That the next call gets 3 shows that both
    // commands work on this one object and not on copies. A void function answers null.
    EXPECT_EQ(call("raise", R"({"step": 2})"), (Answer{true, "null"}));
    EXPECT_EQ(call("get"), (Answer{true, "3"}));
}

TEST_F(ACall, GetsTheValueOrTheSentence) {
    table.add("test", {
                          command("value", Runs::at_once, {"place"},
                                  [](const Place& place) { return Place{place.x + 1, "here"}; }),
                          command("nothing", Runs::on_workers, {}, [] {}),
                          command("refused", Runs::in_order, {},
                                  []() -> Result<int> { return fail("It is \"closed\"."); }),
                          command("another way", Runs::in_order, {},
                                  []() -> Result<> { return fail("Not so.", FailureKind::refused); }),
                          command("window", Runs::on_the_window, {"free"},
                                  [](const CallingWindow& window, const Json& free) {
                                      // The label "main" and the written null are joined to
                                      // mainnull, and the answer then puts quotes around it as a
                                      // JSON string. A Json parameter thus takes null as a value.
                                      return window.label + write_json(free);
                                  }),
                          command("broken", Runs::on_workers, {},
                                  []() -> int { throw std::runtime_error("a secret detail"); }),
                      });
    // The place lacks its optional name and the arguments have a key that the command does not
    // know; neither is an error. x goes in as 1 and comes out as 2.
    EXPECT_EQ(call("value", R"({"place": {"x": 1}, "unknown": 1})"),
              (Answer{true, R"({"x":2,"name":"here"})"}));
    EXPECT_EQ(call("nothing"), (Answer{true, "null"}));
    // A failure without a kind is answered as a bare JSON string, one with a kind as an object
    // that has both kind and message. Pages have to tell the two apart.
    EXPECT_EQ(call("refused"), (Answer{false, R"("It is \"closed\".")"}));
    EXPECT_EQ(call("another way"), (Answer{false, R"({"kind":"refused","message":"Not so."})"}));
    EXPECT_EQ(call("window", R"({"free": null})"), (Answer{true, R"("mainnull")"}));
    // The text of an exception must not reach the page, which gets a general sentence in its
    // place.
    EXPECT_EQ(call("broken"), (Answer{false, R"("Something went wrong inside Zuze Vuvurar.")"}));

    // Names match exactly: another case, a space at the end or a missing letter is refused, and
    // the sentence repeats the name that was asked for.
    for (const char* unknown : {"Value", "value ", "valu"}) {
        const auto answer = call(unknown);
        EXPECT_FALSE(answer.succeeded);
        EXPECT_THAT(answer.json, testing::HasSubstr(unknown));
    }
}

TEST_F(ACall, WithABadArgumentChangesNothing) {
    int runs = 0;
    table.add("test", {
                          command("capture", Runs::at_once, {"width", "name", "ids", "handle", "ready"},
                                  [&](std::uint32_t, std::optional<std::string>,
                                      std::optional<std::vector<std::string>>, std::optional<std::int64_t>,
                                      std::optional<bool>) { ++runs; }),
                      });
    // Numbers are judged by how they are written as well as by their range: 1.0 and 1e3 are whole
    // but refused. 4294967296 is one more than 32 bits hold, and 9223372036854775808 one more than
    // a signed 64-bit number holds. The last two rows have no key to blame, so the command itself
    // is named.
    const std::pair<const char*, const char*> bad[] = {
        // arguments, and the key that the sentence names
        {R"({})", "width"},
        {R"({"width": null})", "width"},
        {R"({"width": -1})", "width"},
        {R"({"width": 1.0})", "width"},
        {R"({"width": 1e3})", "width"},
        {R"({"width": 4294967296})", "width"},
        {R"({"width": "1"})", "width"},
        {R"({"width": 1, "name": 1})", "name"},
        {R"({"width": 1, "ids": ["a", 1]})", "ids"},
        {R"({"width": 1, "handle": 9223372036854775808})", "handle"},
        {R"({"width": 1, "ready": 0})", "ready"},
        {R"([1])", "capture"},
        {"no json", "capture"},
    };
    for (const auto& [arguments, key] : bad) {
        const auto answer = call("capture", arguments);
        EXPECT_FALSE(answer.succeeded) << arguments;
        EXPECT_THAT(answer.json, testing::AllOf(testing::HasSubstr(key), testing::HasSubstr("capture")));
    }
    // A bad argument in a later place, such as ready, also keeps the function from running, so all
    // are read before it is called.
    EXPECT_EQ(runs, 0);
    // The largest width that fits, a null for an optional argument, two left out altogether, and
    // 2^53 + 1, which a double could not hold exactly.
    EXPECT_TRUE(
        call("capture", R"({"width": 4294967295, "name": null, "handle": 9007199254740993})").succeeded);
    EXPECT_EQ(runs, 1);
}

TEST_F(ACall, InOrderWaitsForItsOwnFeatureOnly) {
    std::promise<void> go_on;
    std::string done;
    table.add("files",
              {
                  command("slow", Runs::in_order, {}, [&] { go_on.get_future().wait(), done += "slow "; }),
                  command("quick", Runs::in_order, {}, [&] { done += "quick"; }),
              });
    table.add("other", {command("unrelated", Runs::in_order, {}, [] {})});
    // The slow one is begun first and blocks, so quick has to queue behind it. Were it to
    // overtake, the text would read "quickslow ".
    auto slow = begin("slow"), quick = begin("quick");
    // Answered while slow still waits, since it was added under another feature's name. If the
    // features shared a queue, this line would never return.
    EXPECT_TRUE(call("unrelated").succeeded);
    go_on.set_value();
    // Also waits for slow, which comes before it. The commands hold references to this test's
    // locals, so both must be over before the test returns.
    quick.get();
    EXPECT_EQ(done, "slow quick");
}

TEST_F(ACall, MayWaitForThoseOfTheSameThingOnly) {
    std::promise<void> go_on;
    std::string done;
    table.add("terminals", {command("start", Runs::in_order_of_first, {"id"},
                                    [&](const std::string& id) {
                                        // The queue is chosen by the first argument, the id, so
                                        // only what is called for "hung" is held up.
                                        if (id == "hung") go_on.get_future().wait();
                                        done += "start " + id;
                                    }),
                            command("type", Runs::in_order_of_first, {"id", "text"},
                                    [&](const std::string&, const std::string& text) { done += text; })});
    auto start = begin("start", R"({"id": "hung"})"),
         type = begin("type", R"({"id": "hung", "text": ", b"})");
    // This call has ended before the promise is set, so two threads do not write to the text at
    // once. It adds "a, "; then come "start hung" and ", b" in the order of their calls.
    EXPECT_TRUE(call("type", R"({"id": "other", "text": "a, "})").succeeded);
    go_on.set_value();
    type.get();
    EXPECT_EQ(done, "a, start hung, b");
}

TEST_F(ACall, TakesWhatItDependsOnWhenItArrives) {
    std::string open_chat = "first";
    std::promise<void> go_on;
    table.add("chat", {
                          command("send", Runs::on_workers, {"text"},
                                  [&](const std::string& text) -> Later<std::string> {
                                      // The outer function runs when the call arrives and copies
                                      // the open chat into what it returns; that part runs later
                                      // on a worker. Reading open_chat inside the later part would
                                      // give "second".
                                      return [&, chat = open_chat,
                                              text](std::stop_token) -> Result<std::string> {
                                          go_on.get_future().wait();
                                          return text + " to " + chat;
                                      };
                                  }),
                      });
    auto answer = begin("send", R"({"text": "hello"})");
    open_chat = "second";
    go_on.set_value();
    EXPECT_EQ(answer.get(), (Answer{true, R"("hello to first")"}));
    EXPECT_FALSE(call("send").succeeded);
}

TEST_F(ACall, IsAnsweredWhenTheProgramEnds) {
    table.add("test", {
                          command("wait", Runs::on_workers, {},
                                  [](std::stop_token stop) {
                                      // Ends only through its stop token, so the test relies on
                                      // finish() asking for the stop and then waiting for the
                                      // worker.
                                      while (!stop.stop_requested())
                                          std::this_thread::yield();
                                  }),
                      });
    auto waits = begin("wait");
    EXPECT_TRUE(workers.finish(20s));
    // What this answer says is left open; it matters that one arrives. A call made after finish()
    // is refused with a sentence instead of waiting for ever.
    waits.get();
    EXPECT_EQ(call("wait"), (Answer{false, R"("Zuze Vuvurar is closing.")"}));
}

TEST(TheParametersOfACommand, AreDescribedAsThePagesWriteThem) {
    // Four names for five parameters: the calling window is supplied by the table, so pages do not
    // write it. An optional parameter gets a question mark after its name, a vector gets brackets,
    // and Json becomes unknown.
    const auto row = command(
        "any", Runs::at_once, {"text", "radius", "places", "free"},
        [](CallingWindow, std::string, std::optional<double>, std::vector<Place>, std::optional<Json>) {});
    EXPECT_THAT(row.parameters,
                testing::ElementsAre("text: string", "radius?: number", "places: Place[]", "free?: unknown"));
}

} // namespace
} // namespace zizo
