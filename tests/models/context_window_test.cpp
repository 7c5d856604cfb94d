#include "models/context_window.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::ElementsAre;
using Shape = std::vector<std::pair<std::string, std::size_t>>; // role and length of each message

Shape fitted(const Shape& shape, std::size_t budget, bool fits) {
    std::vector<Json> messages;
    for (const auto& [role, length] : shape)
        messages.push_back({{"role", role}, {"content", std::string(length, 'x')}});
    EXPECT_EQ(trim_to_context_window(messages, 100, budget + 100), fits);
    Shape left;
    for (const Json& message : messages)
        left.emplace_back(message["role"], message["content"].get<std::string>().size());
    return left;
}

TEST(AFullContextWindow, LosesFirstLongResultsThenOldStepsThenTheMiddleOfTheRest) {
    const Shape run = {{"system", 9000},  {"user", 9000}, {"assistant", 10}, {"tool", 1100},
                       {"tool", 5000},    {"user", 20},   {"assistant", 11}, {"tool", 600},
                       {"assistant", 12}, {"tool", 1101}};
    constexpr std::size_t note = 136;
    EXPECT_EQ(fitted(run, 9000, true), run);
    EXPECT_EQ(fitted(run, 7400, true)[4].second, 1051u);
    EXPECT_EQ(fitted(run, 7400, true).back().second, 1101u) << "no more than is needed";
    EXPECT_EQ(fitted(run, 6500, true), (Shape{{"system", 9000},
                                              {"user", 9000},
                                              {"user", note},
                                              {"user", 20},
                                              {"assistant", 12},
                                              {"tool", 1051}}));
    EXPECT_EQ(fitted(run, 5200, true)[1].second, 5051u);
    EXPECT_EQ(fitted(run, 3000, false), (Shape{{"system", 9000},
                                               {"user", 2451},
                                               {"user", note},
                                               {"user", 20},
                                               {"assistant", 12},
                                               {"tool", 1051}}));
    EXPECT_THAT(fitted({}, 0, true), ElementsAre());
}

// "Save that as a document" means the newest.
TEST(AFullContextWindow, LosesOlderAnswersBeforeAnyResult) {
    const std::vector<std::string> answers = {std::string(3000, 'n'), std::string(3000, 'm'),
                                              std::string(3000, 'o')};
    const auto shortened = [](char letter) { return std::string(400, letter) + "\n…[truncated, 3000 chars"; };
    const std::string result(3000, 'r');
    for (const auto& [budget, older] : {std::pair(3200, answers[1]), {2400, shortened('m')}}) {
        std::vector<Json> messages = {{{"role", "system"}, {"content", "s"}},
                                      {{"role", "user"}, {"content", answers[2] + answers[1] + answers[0]}},
                                      {{"role", "assistant"}, {"content", ""}},
                                      {{"role", "tool"}, {"content", result}}};
        EXPECT_TRUE(trim_to_context_window(messages, 0, std::size_t(budget), {}, answers));
        EXPECT_THAT(messages[1]["content"].get<std::string>(),
                    testing::AllOf(testing::StartsWith(shortened('o')), testing::HasSubstr(older),
                                   testing::EndsWith(answers[0])));
        EXPECT_EQ(messages[3]["content"], result);
    }
}

// The record of earlier steps stands behind the task in one message.
TEST(AFullContextWindow, KeepsWhatTheUserHasSaid) {
    const std::vector<std::string> said = {"Translate the offer", "No, leave it in English!"};
    const std::string first = std::string(9000, 'c') + "[TASK]\n" + said[0] + "\nThe user added: " + said[1] +
                              std::string(9000, 's');
    for (const std::size_t budget : {4000u, 2000u, 1000u}) {
        std::vector<Json> messages = {{{"role", "system"}, {"content", "s"}},
                                      {{"role", "user"}, {"content", first}}};
        trim_to_context_window(messages, 0, budget, said);
        const std::string left = messages[1]["content"];
        EXPECT_LT(left.size(), 6000u);
        for (const std::string& words : said)
            EXPECT_THAT(left, testing::HasSubstr(words)) << budget;
    }
}

} // namespace
} // namespace zizo
