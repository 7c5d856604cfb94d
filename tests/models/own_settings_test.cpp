/*
 * Checks how changes to the settings of an own model are brought into range, refused, shown and
 * stored. JSON updates go through after_update, which applies them to a fresh ResearchConfig,
 * while the tests of stored state change a ScriptedOwnModel. Those build further ResearchSettings
 * over the same secrets and folder to see what was really kept.
 */
#include "support/scripted_own_model.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::Not;

// A refused update comes back as the error of the validation; an accepted one is written out and
// parsed again, so the tests see the config as JSON.
Result<Json> after_update(std::string_view update) {
    ResearchConfig config;
    TRY(kaggle_config_validate(config, read_json<ConfigUpdate>(update).value()));
    return parse_json(write_record(config));
}

TEST(OwnModelSettings, AreCleanedAndBroughtIntoTheirRanges) {
    // Numbers outside a range move to its nearer end: 10000 max_minutes become 720. Zero
    // max_answer_tokens stays zero although 10 rises to 64, and a null temperature leaves 0.7.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"idle_minutes":0,"max_minutes":10000})", R"({"idle_minutes":5,"max_minutes":720})"},
        {R"({"temperature":5,"top_p":0})", R"({"temperature":2,"top_p":0.05})"},
        {R"({"max_answer_tokens":10,"context_tokens":65536})",
         R"({"max_answer_tokens":64,"context_tokens":32768})"},
        {R"({"max_answer_tokens":0,"temperature":null})", R"({"max_answer_tokens":0,"temperature":0.7})"},
        {R"({"kernel_slug":" My-Model ","kaggle_username":"  "})",
         R"({"kernel_slug":"my-model","kaggle_username":""})"},
        {R"({"hf_token":"export A=B=\" hf_a.b \"","kaggle_token":"''"})",
         R"({"hf_token":"hf_a.b","kaggle_token":""})"},
    };
    for (const auto& [update, wanted] : cases) {
        const Json config = after_update(update).value(), expected = parse_json(wanted).value();
        for (const auto& [key, value] : expected.items())
            EXPECT_EQ(config[key], value) << update;
        EXPECT_THAT(config["access_key"], testing::MatchesRegex("[0-9a-f]{64}"));
    }
}

TEST(OwnModelSettings, AreRefusedForTheFirstThingThatIsWrong) {
    // The first update has two faults, and the sentence about the username must win over the one
    // about the preset.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"kaggle_username":"a.b","preset":"huge"})", "The Kaggle username can only"},
        {R"({"hf_token":"a\"; import os"})", "That does not look like a Hugging Face token"},
        {R"({"kernel_slug":"my_model"})", "The kernel name must be"},
        {R"({"preset":"Fast"})", "Unknown model preset."},
        {R"({"chat_model":"My_AI"})", "Unknown model choice."},
        {R"({"chat_model":"my_ai","kaggle_token":""})", "Add your Kaggle token first"},
    };
    for (const auto& [update, sentence] : cases)
        EXPECT_THAT(after_update(update).error().sentence, HasSubstr(sentence));

    ScriptedOwnModel own;
    // The bad preset refuses the whole update, so the new username in it must not be kept either.
    EXPECT_FALSE(own.model.research_config_set({.kaggle_username = "bob", .preset = "huge"}));
    EXPECT_EQ(own.model.config().kaggle_username, "ana");
    EXPECT_EQ(own.model.research_config_set({.kaggle_token = ""})->chat_model, "gemini");
}

TEST(OwnModelSettings, ShowNoSecretToPagesOrInTheirFile) {
    ScriptedOwnModel own;
    const std::string view =
        write_record(own.model.research_config_set({.hf_token = "hub-token-90"}).value());
    EXPECT_THAT(view,
                HasSubstr(R"("has_kaggle_token":true,"kaggle_token_hint":"…1234","has_hf_token":true)"));
    const std::string file = read_file(own.server.folder() / "kaggle_model.json").value();
    for (const char* secret : {"kaggle-token-1234", "hub-token-90", "access-key-5678"})
        EXPECT_THAT(view + file + own.events.told().at(0).second, Not(HasSubstr(secret)));
    // The token stands in neither the view nor the file, yet a fresh load has to find it through
    // the secrets.
    EXPECT_EQ(ResearchSettings(own.server.secrets, own.server.folder()).kaggle_config_load().hf_token,
              "hub-token-90");
}

TEST(OwnModelSettings, KeepTheirSecretsWhileTheKeyRingIsLocked) {
    ScriptedOwnModel own;
    own.server.secrets.can_reveal = false;
    ResearchSettings locked(own.server.secrets, own.server.folder());
    EXPECT_EQ(locked.kaggle_config_load().kaggle_token, "");
    // This change is saved while the token reads as empty. Writing that empty value over the
    // stored secret would lose it.
    ASSERT_TRUE(locked.change(
        [](ResearchConfig& config) { return kaggle_config_validate(config, {.thinking = true}); }));

    own.server.secrets.can_reveal = true;
    const auto later = ResearchSettings(own.server.secrets, own.server.folder()).kaggle_config_load();
    EXPECT_EQ(later.kaggle_token, "kaggle-token-1234");
    EXPECT_TRUE(later.thinking);
}

} // namespace
} // namespace zizo
