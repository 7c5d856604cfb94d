/*
 * Checks what a mention of a file, a link or a window turns into, and what ask_about_hover sends
 * about the place under the cursor. The fixture joins pretended windows, screen, controls and file
 * manager in one ScreenContext, while a scripted backend answers the chat requests. said_of shows
 * the outcome of a mention as one text; ask runs a whole question, after which sent reads single
 * fields of the request that went out.
 */
#include "base/files.h"
#include "chat/hover_question.h"
#include "chat/mentions.h"
#include "support/pretended_desktop.h"
#include "support/pretended_screen.h"
#include "support/recorded_shell.h"
#include "support/scripted_backend.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace zizo {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// A window that is not in the list has no rectangle, which is how the tests play one that has
// closed: they point at 9, which is not there.
class WindowsThatClose : public PretendedWindows {
    std::optional<Rect> rect(WindowId id) override {
        return describe(id).id == 0 ? std::nullopt : std::optional(Rect{0, 0, 40, 30});
    }
};

class OneFolder : public FileManagers {
public:
    std::optional<fs::path> shown;
    std::optional<fs::path> folder_in(WindowId, std::stop_token) override { return shown; }
};

class ButtonsOfMail : public PretendedControls {
    std::vector<AccessibleElement> elements_in(WindowId window, std::span<const Point> points, Milliseconds,
                                               std::stop_token) override {
        // Gives one element for each point asked about. In window 7 they are the same button, so
        // its single line in the expected text shows that repeats are dropped.
        return {points.size(),
                window == 7 ? AccessibleElement{"Send", "", "push button"} : AccessibleElement()};
    }
};

// An area can be pictured but a single window cannot. The kind of failure decides what follows:
// after "other" the question still gets a picture, after "unreachable" it goes without one or
// fails.
class ScreenOfWindows : public PretendedScreen {
public:
    Result<ScreenPicture> picture_of(Rect area, OurWindows ours) override {
        return PretendedScreen::picture_of(area, ours);
    }
    Result<ScreenPicture> picture_of(WindowId) override {
        return fail("no picture", windows_are_hidden ? FailureKind::unreachable : FailureKind::other);
    }
    bool windows_are_hidden = false;
};

class InTheLens : public testing::Test {
protected:
    InTheLens() {
        backend.sign_in();
        backend.on("POST /api/chat", R"({"success":true,"text":"A letter","conversationId":"c1"})");
        // Zizo's own window stands first, so a mention that names no window has to pass over it to
        // reach the mail.
        windows.windows = {{.id = 1, .title = "Zizo Lens", .program = "zizo", .ours = true},
                           {.id = 7, .title = "Inbox", .program = "mail"},
                           {.id = 8, .program = "game"}};
    }

    Result<MentionResult> resolve(const Mention& mention) {
        return resolve_mention({backend.user(), backend.http, clipboard, capture, context}, mention);
    }
    // What the model gets for it, or the user.
    std::string said_of(const Mention& mention) {
        const auto result = resolve(mention);
        if (!result) return result.error().sentence;
        // Text comes before a picture. A window that gives both shows its text here, so a test
        // that wants the picture has to call resolve.
        return result->text.value_or(result->image_data_url.value_or(""));
    }
    std::string file(const char* name, const std::string& content) {
        EXPECT_TRUE(replace_file(folder / name, content, Access::as_it_was, SafeFrom::crashes));
        return folder / name;
    }
    Result<ChatReply> ask(const HoverQuestion& question) {
        return ask_about_hover(context, history, open, open.begin_turn(backend.user()), question);
    }
    std::string sent(const char* key) {
        return text_member(parse_json(backend.last_request().body).value(), key).value_or("none");
    }

    TestFolder folder;
    ScriptedBackend backend;
    PretendedClipboard clipboard;
    ScreenOfWindows screen;
    WindowsThatClose windows;
    ButtonsOfMail controls;
    OneFolder file_manager;
    // Members are built in the order they are declared, and capture and context are built from
    // those above them, so they have to stay below.
    ScreenCapture capture{screen, windows};
    ScreenContext context{screen, windows, controls, file_manager, capture};
    RecordedEvents events;
    Workers workers;
    HistoryWriter history{backend.client, events, workers, {}};
    OpenConversation open;
};

TEST_F(InTheLens, AFileIsAttachedOrRefusedInOneSentence) {
    // Nothing writes to the pipe, so a plain blocking open would hang the test. The huge file is
    // given a length of 64 GiB without any content being written.
    const std::string pipe = folder / "pipe", huge = file("huge.log", "");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    fs::resize_file(huge, 1ull << 36);
    // 12000 letters of two bytes each make 24000 bytes. The whole text passes and two letters more
    // are cut, so the limit counts characters and not bytes.
    std::string longest;
    for (int count = 0; count < 12000; ++count)
        longest += "ä";
    // Bytes that are not UTF-8 are still read: a lone FC becomes "ü", and FF FE at the start marks
    // two-byte characters. That text has its length given, as it contains zeros that would end it
    // early; a zero without such a mark makes the file binary. For pictures 6 << 20 bytes,
    // 6291456, still pass and one more does not. "eHh4" is "xxx" in base64, and .JPG counts as a
    // jpeg despite its capitals.
    const std::pair<std::string, testing::Matcher<std::string>> cases[] = {
        {"   ", "No file chosen."},
        {file("a.txt", "M\xFCller"), "[FILE - " + (folder / "a.txt").string() + "]\n```\nMüller\n```"},
        {file("excel.txt", std::string("\xFF\xFE\xFC\0;\0", 6)), EndsWith("]\n```\nü;\n```")},
        {file("whole", longest), EndsWith("]\n```\n" + longest + "\n```")},
        {file("cut", longest + "bc"), EndsWith("\n…[truncated at 12000 characters]\n```")},
        {file("program", std::string("ELF\0", 4)),
         "program is a binary file; attach text, code or an image."},
        {file("a.JPG", std::string(6 << 20, 'x')), StartsWith("data:image/jpeg;base64,eHh4")},
        {file("b.png", std::string((6 << 20) + 1, 'x')), "b.png is too large to attach (max 6 MB)."},
        {huge, "huge.log is too large to attach (max 64 MB)."},
        {pipe, StartsWith("Could not read pipe: ")},
        {"/dev/zero", StartsWith("Could not read zero: ")},
    };
    for (const auto& [path, expected] : cases)
        EXPECT_THAT(said_of({"file", path}), expected) << path;
}

TEST_F(InTheLens, ALinkIsReadDirectlyWhenTheBackendCannot) {
    const std::string url = backend.url() + "/page";
    EXPECT_EQ(said_of({"link", " " + url}), "Not a web link.");
    EXPECT_EQ(said_of({"Link", url}), "Unknown mention: Link");
    // Nothing is scripted yet, so both ways fail, and the sentence ends with the failure of the
    // direct one.
    EXPECT_THAT(said_of({"link", url}), EndsWith(" / HTTP 404"));
    backend.on("GET /page", "<p>Seen from here");
    EXPECT_EQ(said_of({"link", url}),
              "[LINK - " + url.substr(7) + " (" + url + ")]\n```\nSeen from here\n```");
    backend.on("POST /api/agent/fetch", R"({"success":true,"title":" News ","text":"Seen from there"})");
    EXPECT_EQ(said_of({"link", url}), "[LINK - News (" + url + ")]\n```\nSeen from there\n```");
}

TEST_F(InTheLens, AWindowIsReadThroughTheBoxThatCoversIt) {
    EXPECT_EQ(said_of({"window"}), "[WINDOW - mail - Inbox]\n```\n- push button: Send\n```");
    // The game has neither a title nor readable elements, so the heading gets no second dash and a
    // picture goes along with the text.
    const auto mute = resolve({.kind = "window", .window = 8}).value();
    EXPECT_EQ(mute.text, "[WINDOW - game]\n```\n(no readable accessible content; see the screenshot)\n```");
    EXPECT_TRUE(mute.image_data_url);
    EXPECT_EQ(said_of({.kind = "window", .window = 9}), "The window you pointed at has closed.");
    for (const char* row : {"S10", "S11"}) // between the places that are looked at
        controls.nodes.push_back({.type = ControlType::text, .name = row, .box = {0, 0, 9, 9}});
    EXPECT_EQ(said_of({"window"}),
              "[WINDOW - mail - Inbox]\n```\n- text: S10\n- text: S11\n- push button: Send\n```");
}

TEST_F(InTheLens, AQuestionGoesWithAllThatIsKnownOfThePlace) {
    // A blank question is replaced by a request to explain, and a blank element leaves out its
    // line. The picture is there although window 7 itself cannot be pictured.
    ASSERT_TRUE(ask({.question = " ", .point = {1, -2}, .element_text = " ", .window = 7}));
    EXPECT_THAT(sent("userText"),
                StartsWith("[DESKTOP HOVER CONTEXT]\nApplication: \nWindow: \nCursor position: "
                           "(1, -2)\n\nBriefly explain"));
    EXPECT_THAT(sent("imageDataUrl"), StartsWith("data:image/png;base64,"));

    file("a.txt", "");
    file_manager.shown = folder.path();
    ASSERT_TRUE(ask({"Why?", {1, 2}, "mail", "Inbox", "Send", false, "notes", "data:own", 7}));
    // The order is the place, the folder shown in the file manager, what the user attached, and
    // his question last. His own picture replaces the one of the screen, and the message continues
    // in c1, which the first reply named.
    EXPECT_EQ(sent("userText"),
              "[DESKTOP HOVER CONTEXT]\nApplication: mail\nWindow: Inbox\nCursor position: (1, 2)\nHovered "
              "element: Send\n\n" +
                  folder_context_block(read_folder_context(folder.path())) +
                  "\n\n[ATTACHED BY THE USER]\nnotes\n\nThe user is hovering over this on their screen and "
                  "asks: Why?");
    EXPECT_EQ(sent("imageDataUrl"), "data:own");
    EXPECT_EQ(sent("conversationId"), "c1");
}

TEST_F(InTheLens, NoOtherWindowIsPicturedInPlaceOfOneThatHasClosed) {
    // With no question and no chat there is nothing to ask about but the closed window, so this
    // fails. A typed question in a running chat still goes out, without a picture.
    EXPECT_EQ(ask({.window = 9}).error().sentence, "The window you pointed at has closed.");
    open.set_conversation_id("c1");
    ASSERT_TRUE(ask({.question = "And now?", .window = 9}));
    EXPECT_EQ(sent("imageDataUrl"), "none");
}

TEST_F(InTheLens, NoOtherWindowIsPicturedInPlaceOfAHiddenOne) {
    screen.windows_are_hidden = true;
    EXPECT_EQ(ask({.window = 7}).error().sentence,
              "The window you pointed at is not visible now: it is minimized or on another workspace.");
    open.set_conversation_id("c1");
    ASSERT_TRUE(ask({.question = "And now?", .window = 7}));
    EXPECT_EQ(sent("imageDataUrl"), "none");
    // The model is told why the picture is missing, so the reason appears in the text and not just
    // as an absent field.
    EXPECT_THAT(sent("userText"), HasSubstr("There is no picture of it. The window you pointed at is not"));
}

TEST_F(InTheLens, ALateAnswerLeavesTheUserInTheChatThatHeHasGoneTo) {
    // The turn remembers where the question was asked. Its reply still names c1, but the open chat
    // stays the one chosen meanwhile.
    const auto turn = open.begin_turn(backend.user());
    open.set_conversation_id("other");
    EXPECT_EQ(ask_about_hover(context, history, open, turn, {}).value().conversation_id, "c1");
    EXPECT_EQ(open.current_conversation(), "other");
}

} // namespace
} // namespace zizo
