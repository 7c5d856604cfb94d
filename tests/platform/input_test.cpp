/*
 * Types texts, presses keys and clicks through desktop_input on a virtual desktop, then reads what
 * arrived: from a form, from a file that a terminal or text field writes, or from X events. The
 * user's part is played by TestKeyboard or xdotool, often from a second thread, so that his keys
 * fall among ours. Input is built on a UserActivity, whose since_own_input() stays at the maximum
 * until we have pressed something; several tests wait for that before they interfere. Most of them
 * check that a text arrives whole and in order, others that typing ends when the user, the caller
 * or another window demands it.
 */
#include "base/text.h"
#include "platform/input.h"
#include "platform/user_activity.h"
#include "support/accessible_desktop.h"
#include "support/chinese_input.h"
#include "support/test_keyboard.h"
#include "support/test_windows.h"

#include <gmock/gmock.h>

#include <thread>

namespace zizo {
namespace {

// Latin with accents, Greek, Cyrillic, signs beyond the first 65,536 with joiners, and code.
const std::string mixed_text = "Grüße, Éva & Łukasz: «ça va?» ¿Qué tal?\n"
                               "Ωραία μέρα, Привет мир, 你好\n"
                               "👩‍💻 🚀 ❤️ 🐍\n"
                               "if (a[i] != 'x' && b >= 0) { s += \"\\t~^`\"; } // $%@#|_\n"
                               "\tthe end";

struct Layout {
    std::string name;
    // Separate arguments for setxkbmap: the last layout below runs "setxkbmap de,gr -option
    // grp:toggle", which gives the keyboard two layouts to switch between.
    std::vector<std::string> options;
};

class TypedText : public testing::TestWithParam<Layout> {};

TEST_P(TypedText, arrives_whole_whatever_the_keyboard_layout) {
    AccessibleDesktop desktop;
    std::vector<std::string> set_layout{"setxkbmap"};
    set_layout.insert(set_layout.end(), GetParam().options.begin(), GetParam().options.end());
    ASSERT_TRUE(run_process({set_layout})->succeeded());
    TestFolder folder;
    const OrderForm form(folder);
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);

    ASSERT_TRUE(input->type_text(mixed_text));
    EXPECT_TRUE(form.comes_to_hold("notes=" + mixed_text)) << form.content();
    // The maximum would mean that we have not pressed anything yet.
    EXPECT_LT(activity->since_own_input(), Milliseconds::max());
}

INSTANTIATE_TEST_SUITE_P(, TypedText,
                         testing::Values(Layout{"american", {"us"}}, Layout{"french", {"fr"}},
                                         Layout{"russian_alone", {"ru"}},
                                         Layout{"german_with_greek", {"de,gr", "-option", "grp:toggle"}}),
                         [](const auto& info) { return info.param.name; });

TEST(Typing, reaches_a_slow_terminal_with_more_characters_than_a_keyboard_has_keys) {
    AccessibleDesktop desktop;
    TestFolder folder;
    setenv("LC_ALL", "C.UTF-8", 1);
    const OpenProgram terminal({"xterm", "-title", "Terminal", "-e",
                                "stty -icanon -echo; cat > '" + (folder / "typed").string() + "'"},
                               "Terminal");
    // 400 different characters, while X has at most 248 key codes. Keys must therefore be given
    // new signs in the middle of the text.
    std::string text;
    for (char32_t character = U'一'; character < U'一' + 400; ++character)
        append_character(text, character);
    text += "end";

    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    // The terminal looks up the sign of a key only when it gets to read it. If a key were given
    // its next sign during this second, the terminal would show the wrong character for the press
    // before.
    terminal.hang();
    // On a thread of its own, since type_text may wait for the terminal and nobody else would wake
    // it.
    const std::jthread slow([&] {
        system_clock().sleep(1s);
        terminal.go_on();
    });
    ASSERT_TRUE(input->type_text(text));
    EXPECT_TRUE(eventually([&] { return read_file(folder / "typed") == text; }))
        << read_file(folder / "typed").value_or("");
}

class TypingIntoAForm : public testing::Test {
protected:
    AccessibleDesktop desktop;
    TestFolder folder;
    const OrderForm form{folder};
    const std::unique_ptr<UserActivity> activity = desktop_user_activity();
    // Made last and destroyed first, as it uses `activity` and the desktop.
    const std::unique_ptr<Input> input = desktop_input(*activity);
};

TEST_F(TypingIntoAForm, arrives_under_caps_lock_and_a_shortcut_that_is_still_held) {
    ASSERT_TRUE(run_process({{"xdotool", "key", "Caps_Lock"}})->succeeded());
    // Nothing lets these two go, so they are down during the whole text. Passed on as they are,
    // they would turn the letters into commands of the form.
    ASSERT_TRUE(run_process({{"xdotool", "keydown", "Control_L", "keydown", "Shift_L"}})->succeeded());
    ASSERT_TRUE(input->type_text("Ann, été"));
    EXPECT_TRUE(form.comes_to_hold("notes=Ann, été")) << form.content();
}

TEST_F(TypingIntoAForm, comes_before_what_the_user_types_while_his_keys_are_held) {
    std::string text;
    for (const auto where : {TestKeyboard::User::here, TestKeyboard::User::afar}) {
        TestKeyboard user(where);
        user.down(XKB_KEY_Control_L); // of the shortcut that brought us here
        // The shortcut's Ctrl is let go only after the hold has begun, so a hold must cope with a
        // key that was already down.
        const std::jthread hand([&] {
            system_clock().sleep(100ms);
            user.up(XKB_KEY_Control_L);
        });
        auto held = input->hold_users_keys();
        std::jthread typing([&] {
            // Each letter comes once with Shift and once without, which gives "AaBb" and so on to
            // "Ll". A Shift that got lost or came late would show in the text.
            for (const char letter : std::string_view("abcdefghijkl")) {
                user.down(XKB_KEY_Shift_L);
                system_clock().sleep(20ms);
                user.press({xcb_keysym_t(letter)});
                user.up(XKB_KEY_Shift_L);
                user.press({xcb_keysym_t(letter)});
            }
        });
        for (int word = 0; word < 20; ++word) {
            if (held) held->wait_anew(); // on a slow machine it takes longer than they are held
            // The O is pressed as a combination and the rest is typed, so the two ways have to
            // keep their order as well. Twenty rounds give "One " twenty times, with none of the
            // user's letters in between.
            ASSERT_TRUE(input->press(std::array{*key_named("shift"), *key_named("o")}, form.window()));
            ASSERT_TRUE(input->type_text("ne ", {}, form.window()));
        }
        // All the user's letters have been pressed by now, and are still waiting.
        typing.join();
        user.down(XKB_KEY_Shift_L); // and he is still typing
        user.down(XKB_KEY_x);
        // The hold ends between the press of X and its release. X must arrive once and as a
        // capital, and the y pressed afterwards must come behind it.
        held.reset();
        user.up(XKB_KEY_x);
        user.up(XKB_KEY_Shift_L);
        user.press({XKB_KEY_y});
        for (int word = 0; word < 20; ++word)
            text += "One ";
        // What the user typed meanwhile stands behind all of our words, in the order in which he
        // typed it.
        text += "AaBbCcDdEeFfGgHhIiJjKkLlXy";
        EXPECT_TRUE(form.comes_to_hold("notes=" + text)) << form.content();
    }
}

TEST_F(TypingIntoAForm, goes_where_the_user_has_turned_to_while_his_keys_are_held) {
    const auto windows = desktop_windows();
    const OtherProgram letter{{.title = "Letter"}};
    ASSERT_TRUE(eventually([&] { return windows->foreground() == letter.window(); }));
    std::string text;
    for (const auto where : {TestKeyboard::User::here, TestKeyboard::User::afar}) {
        // The round before has left the form in front.
        ASSERT_TRUE(windows->activate(letter.window()));
        auto held = input->hold_users_keys();
        TestKeyboard user(where);
        // Meant for the letter, so it must not turn up in the form although it is handed on late.
        user.press({XKB_KEY_x}); // in the letter
        user.down(XKB_KEY_Alt_L);
        // Alt is already down when the hold ends, and Tab follows half a second later. The text
        // after it belongs to the window that this brings to the front.
        const std::jthread hand([&] {
            system_clock().sleep(500ms);
            user.press({XKB_KEY_Tab});
            user.up(XKB_KEY_Alt_L);
            for (const char sign : std::string_view("to the form"))
                user.press({xcb_keysym_t(sign)});
        });
        held.reset();
        // The form isn't emptied between the rounds, so the second one expects the words twice.
        text += "to the form";
        EXPECT_TRUE(form.comes_to_hold("notes=" + text)) << form.content();
    }
}

TEST_F(TypingIntoAForm, brings_letters_that_the_keyboard_lacks_while_the_users_keys_are_held) {
    std::string text;
    for (const char* layout : {"de", "us"}) {
        ASSERT_TRUE(run_process({{"setxkbmap", layout}})->succeeded());
        for (const std::string_view part : {"käthe@web.de – 20 €", "€ é", "«Привет, 你好»"}) {
            // The user's x is pressed before the hold begins and therefore stands in front of each
            // part.
            TestKeyboard(TestKeyboard::User::here).press({XKB_KEY_x});
            const auto held = input->hold_users_keys();
            // Keys and text name the window they are meant for, and the caret is put at the end
            // before each part.
            ASSERT_TRUE(input->press(std::array{*key_named("ctrl"), *key_named("end")}, form.window()));
            ASSERT_TRUE(input->type_text(part, {}, form.window()));
            text += "x" + std::string(part);
        }
        EXPECT_TRUE(form.comes_to_hold("notes=" + text)) << layout << ": " << form.content();
    }
}

TEST_F(TypingIntoAForm, holds_no_users_key_for_long) {
    const auto held = input->hold_users_keys();
    TestKeyboard().press({XKB_KEY_h});
    EXPECT_TRUE(eventually([&] {
        // Renewed in each turn, and still the time waited has to add up to more than four seconds.
        // Afterwards nobody renews it, and the h must arrive although `held` exists until the end
        // of the test.
        held->wait_anew();
        return held->have_waited() > 4s;
    })) << "unless somebody still needs it";
    EXPECT_TRUE(form.comes_to_hold("notes=h")) << form.content();
}

struct Composing {
    std::string name;
    ChineseInput::Method method;
    std::string gtk; // of the program; empty: it is xterm
};

class WhileComposing : public testing::TestWithParam<Composing> {};

// Chinese is switched on, and the user has begun a word when he presses a shortcut of ours.
TEST_P(WhileComposing, typing_goes_past_the_input_method) {
    AccessibleDesktop desktop;
    TestFolder folder;
    const auto& [name, method, gtk] = GetParam();
    ChineseInput chinese(method);
    const OpenProgram program(ChineseInput::field(method, gtk, folder / "typed"), "Field");
    std::string users;
    // There is no engine until the window has turned to its input method. The name is kept, to be
    // compared after typing.
    ASSERT_TRUE(eventually([&] { return !(users = chinese.engine()).empty(); }))
        << "the window turns to none";
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    XConnection x;
    constexpr xcb_keycode_t f9 = 75;
    // Another client takes F9 from the field, as a program with a shortcut would. The checked call
    // returns an error or null, so ASSERT_FALSE means that the grab was granted.
    ASSERT_FALSE(xcb_request_check(x, xcb_grab_key_checked(x, 0, x.root(), XCB_MOD_MASK_ANY, f9,
                                                           XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC)));
    // The line break in front lets the first line of the file be checked in the same way as the
    // later ones.
    const auto typed = [&] { return "\n" + read_file(folder / "typed").value_or(""); };
    EXPECT_TRUE(eventually([&] { // an input method that has just started may not have come to the word yet
        EXPECT_TRUE(run_process({{"xdotool", "type", "--delay", "50", "ni"}})->succeeded());
        EXPECT_TRUE(run_process({{"xdotool", "key", "F9"}})->succeeded());
        EXPECT_TRUE(input->type_text("hello, my friend\n"));
        EXPECT_TRUE(eventually([&] { return typed().ends_with("hello, my friend\n"); })) << typed();
        // Something of the user's word must stand on the line before ours: "nihello, my friend"
        // will do. A bare "hello, my friend" means that the word was not there, and the whole is
        // tried again.
        return !typed().ends_with("\nhello, my friend\n");
    })) << "what the user has begun is lost";
    std::string much;
    // The size is in bytes, so signs beyond ASCII count for two to four each, and the text ends
    // with the first repetition that reaches 1000.
    while (much.size() < 1000)
        much += "the quick brown fox, Größe, ψυχή, 你好 🚀 ❤️ ";
    EXPECT_TRUE(input->type_text(much)); // much longer on its way than we need for it
    EXPECT_TRUE(eventually([&] { return typed().ends_with("\n" + much); })) << typed();
    // The user's engine must be in use again as soon as the text has been typed, and also after
    // `input` is gone.
    EXPECT_EQ(chinese.engine(), users);
    input.reset();
    EXPECT_EQ(chinese.engine(), users);
}

// It turns to its input method a moment after it has the keyboard.
TEST(TypingPastFcitx, begins_right_in_a_window_that_has_just_opened) {
    using enum ChineseInput::Method;
    AccessibleDesktop desktop;
    ChineseInput chinese(fcitx5);
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    for (const char* gtk : {"3.0", "4.0", ""}) {
        TestFolder folder;
        const OpenProgram program(ChineseInput::field(fcitx5, gtk, folder / "typed"), "Field");
        // Here nothing waits for the input method first, so the text must come out whole even if
        // the window turns to it in the middle.
        EXPECT_TRUE(input->type_text("hello, my friend"));
        const auto typed = [&] { return read_file(folder / "typed").value_or(""); };
        EXPECT_TRUE(eventually([&] { return typed() == "hello, my friend"; })) << gtk << ": " << typed();
    }
}

TEST(TypingPastFcitx, puts_a_long_text_where_the_caret_is) {
    using enum ChineseInput::Method;
    AccessibleDesktop desktop;
    ChineseInput chinese(fcitx5);
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    std::string much;
    while (much.size() < 300)
        much += "the quick brown fox, Größe, 你好 🚀 ";
    for (const bool has_lines : {true, false}) {
        TestFolder folder;
        auto start = ChineseInput::field(fcitx5, "4.0", folder / "typed");
        // One more argument gives a field with a single line, where the text has no line breaks.
        if (!has_lines) start.push_back("a single one");
        const OpenProgram program(start, "Field");
        EXPECT_TRUE(input->type_text("ab"));
        // Puts the caret between a and b, so the long text has to go into the middle rather than
        // to the end.
        EXPECT_TRUE(input->press({{Key{XKB_KEY_Left}}}));
        EXPECT_TRUE(input->type_text(has_lines ? much + "\n\n" + much : much));
        EXPECT_TRUE(input->type_text("!"));
        // The "!" shows where the caret was left: behind the long text and before the b.
        const std::string expected = "a" + much + (has_lines ? "\n\n" + much : "") + "!b";
        const auto typed = [&] { return read_file(folder / "typed").value_or(""); };
        EXPECT_TRUE(eventually([&] { return typed() == expected; })) << typed();
    }
}

// Which sees no Enter then, and is still in use.
TEST(TypingPastIbus, goes_on_where_a_program_takes_enter_for_itself) {
    AccessibleDesktop desktop;
    TestFolder folder;
    const ChineseInput chinese(ChineseInput::Method::ibus);
    auto start = ChineseInput::field(ChineseInput::Method::ibus, "4.0", folder / "typed");
    start.push_back("chat");
    const OpenProgram program(start, "Field");
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    // Long runs of Enter, with a word between them and a sentence after them. Typing must not wait
    // for a sign of each Enter from the input method, which gets none here.
    const std::string lines = "\n\n\n\n\n\none\n\n\n\n\n\nand the quick brown fox jumps over the lazy dog";
    EXPECT_TRUE(input->type_text(lines));
    const auto typed = [&] { return read_file(folder / "typed").value_or(""); };
    EXPECT_TRUE(eventually([&] { return typed() == lines; })) << typed();
}

INSTANTIATE_TEST_SUITE_P(, WhileComposing,
                         testing::Values(Composing{"fcitx5", ChineseInput::Method::fcitx5},
                                         Composing{"fcitx5_in_gtk_4", ChineseInput::Method::fcitx5, "4.0"},
                                         Composing{"ibus", ChineseInput::Method::ibus},
                                         Composing{"ibus_in_gtk_3", ChineseInput::Method::ibus, "3.0"},
                                         Composing{"ibus_in_gtk_4", ChineseInput::Method::ibus, "4.0"}),
                         [](const auto& info) { return info.param.name; });

TEST(Typing, leaves_the_keyboard_as_it_was) {
    AccessibleDesktop desktop;
    XConnection x;
    const auto keys = [&] {
        const auto* setup = xcb_get_setup(x);
        // The codes usually go from 8 to 255, which makes 248 and fits into the eight bits that
        // the request has for it.
        const auto count = std::uint8_t(setup->max_keycode - setup->min_keycode + 1);
        Reply<xcb_get_keyboard_mapping_reply_t> keys(xcb_get_keyboard_mapping_reply(
            x, xcb_get_keyboard_mapping(x, setup->min_keycode, count), nullptr));
        const auto* first = xcb_get_keyboard_mapping_keysyms(keys.get());
        // Copied, since the list lies within the reply and is freed with it.
        return std::vector(first, first + xcb_get_keyboard_mapping_keysyms_length(keys.get()));
    };
    const auto before = keys();
    {
        auto activity = desktop_user_activity();
        auto input = desktop_input(*activity);
        ASSERT_TRUE(input->type_text("Ωραία 🚀"));
        // The borrowed keys keep their new signs while `input` lives; they are given back when it
        // is destroyed at the end of this block.
        EXPECT_NE(keys(), before);
    }
    EXPECT_EQ(keys(), before);
}

TEST_F(TypingIntoAForm, ends_when_it_is_stopped) {
    std::stop_source source;
    std::jthread stopper([&] {
        // Stops only after the first key, so that it is typing itself that ends and not a call
        // that was stopped beforehand.
        eventually([&] { return activity->since_own_input() != Milliseconds::max(); });
        source.request_stop();
    });
    // Long enough not to be finished before the stop arrives.
    const auto typed = input->type_text(std::string(200'000, 'a'), source.get_token());
    ASSERT_FALSE(typed);
    EXPECT_EQ(typed.error().kind, FailureKind::stopped);
}

TEST(Typing, gives_way_to_the_user_and_follows_the_keyboard_into_no_other_program) {
    VirtualDesktop desktop;
    const OtherProgram editor{{.title = "Letter"}}, other{{.title = "Bank"}};
    const auto windows = desktop_windows();
    // What happens in the middle of the typing, and how the sentence about it must begin.
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[] { TestKeyboard().press({XKB_KEY_u}); }, "the user took the keyboard or mouse after "},
        {[] { (void)run_process({{"xdotool", "click", "2"}}); },
         "the user took the keyboard or mouse after "},
        {[&] { (void)windows->activate(other.window()); }, "another program got the keyboard after "},
    };
    for (const auto& [happens, why] : cases) {
        ASSERT_TRUE(
            eventually([&] { return windows->list().size() == 2 && windows->activate(editor.window()); }));
        // Made anew for each case, so that the wait below is for the first key of this case and
        // not for one of the case before.
        auto activity = desktop_user_activity();
        const std::jthread meanwhile([&] {
            eventually([&] { return activity->since_own_input() != Milliseconds::max(); });
            happens();
        });
        const auto typed = desktop_input(*activity)->type_text(std::string(200'000, 'A'));
        ASSERT_FALSE(typed) << why;
        // Only the beginning is compared, as the sentence goes on after it.
        EXPECT_THAT(typed.error().sentence, testing::StartsWith(why));
    }
}

TEST(Typing, reaches_no_other_window_than_the_one_it_is_meant_for) {
    AccessibleDesktop desktop;
    TestFolder folder;
    const OtherProgram letter{{.title = "Letter"}};
    const OpenProgram terminal({"xterm", "-title", "Terminal", "-e",
                                "stty -icanon -echo; cat > '" + (folder / "typed").string() + "'"},
                               "Terminal");
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    const auto typed = [&] { return read_file(folder / "typed").value_or(""); };
    // The terminal may not be reading yet, so an a is typed until one has arrived. There can be
    // more than one of them.
    ASSERT_TRUE(eventually([&] { return input->type_text("a") && typed().contains('a'); }));

    // The letter's window doesn't have the keyboard. Each of these calls must fail without a key
    // reaching the terminal, which does have it.
    EXPECT_FALSE(input->type_text("b", {}, letter.window()));
    EXPECT_FALSE(input->press(std::array{*key_named("enter")}, letter.window()));
    EXPECT_FALSE(input->type_text("b", {}, {letter.window(), true})) << "it was there before";
    EXPECT_TRUE(input->type_text("c", {}, desktop_windows()->foreground()));
    EXPECT_TRUE(eventually([&] { return typed().contains('c'); }));
    // The c was typed last, so a b or an Enter from the refused calls would stand before it and
    // break the pattern.
    EXPECT_THAT(typed(), testing::MatchesRegex("a+c"));
}

TEST(Keys, work_together_under_a_foreign_layout) {
    AccessibleDesktop desktop;
    ASSERT_TRUE(run_process({{"setxkbmap", "ru"}})->succeeded());
    TestFolder folder;
    const OrderForm form(folder);
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    // Presses the named keys together as one combination. A failed ASSERT_TRUE leaves only this
    // function, so the test goes on to the next combination.
    const auto press = [&](std::initializer_list<std::string_view> names) {
        std::vector<Key> keys;
        for (std::string_view name : names)
            keys.push_back(*key_named(name));
        ASSERT_TRUE(input->press(keys));
    };
    ASSERT_TRUE(input->type_text("one two"));
    // The text is cut and pasted twice, which gives "one twoone two". Shift+Home and Backspace
    // clear the line, and the last paste and Enter leave "one two" with a line break. A Ctrl
    // combination that didn't work under the Russian layout would show in the result.
    press({"ctrl", "a"});
    press({"ctrl", "x"});
    press({"Ctrl", "V"});
    press({"ctrl", "v"});
    press({"shift", "home"});
    press({"backspace"});
    press({"ctrl", "v"});
    press({"enter"});
    EXPECT_TRUE(form.comes_to_hold("notes=one two\n")) << form.content();
}

// On a German keyboard "/" is on the 7, and "@" on the Q.
TEST(Keys, mean_their_sign_wherever_the_layout_has_it) {
    AccessibleDesktop desktop;
    TestFolder folder;
    setenv("LC_ALL", "C.UTF-8", 1);
    // In raw mode the terminal passes control characters on as bytes; otherwise Ctrl+C would end
    // cat instead of reaching the file.
    const OpenProgram terminal(
        {"xterm", "-title", "Terminal", "-e", "stty raw -echo; cat > '" + (folder / "typed").string() + "'"},
        "Terminal");
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    std::string expected;
    for (const char* layout : {"us", "de", "fr", "ru"}) {
        ASSERT_TRUE(run_process({{"setxkbmap", layout}})->succeeded());
        for (const std::string_view name : {"@", "/", "?", "1", "é", "A"})
            ASSERT_TRUE(input->press({{*key_named(name)}}));
        // Together with Ctrl these give the control characters 0x1b, 0x1f and 0x03.
        for (const std::string_view name : {"[", "/", "c"})
            ASSERT_TRUE(input->press({{*key_named("ctrl"), *key_named(name)}}));
        // The name "A" means the key and not the capital, so it gives a small a. The file goes on
        // growing, so each layout adds the same bytes once more.
        expected += "@/?1éa\x1b\x1f\x03";
        EXPECT_TRUE(eventually([&] { return read_file(folder / "typed") == expected; }))
            << layout << ": " << read_file(folder / "typed").value_or("");
    }
}

// Capitals make no difference in a name, and a key may have several names. A single sign names its
// own key, while an unknown or empty name gives none.
TEST(Keys, have_names) {
    EXPECT_EQ(key_named("Return"), key_named("enter"));
    EXPECT_EQ(key_named("PGUP"), key_named("pageup"));
    EXPECT_EQ(key_named("Page_Down"), key_named("pagedown"));
    EXPECT_EQ(key_named("ArrowLeft"), key_named("left"));
    EXPECT_EQ(key_named("minus"), key_named("-"));
    EXPECT_NE(key_named("f1"), key_named("f11"));
    EXPECT_TRUE(key_named("é"));
    EXPECT_FALSE(key_named("foo"));
    EXPECT_FALSE(key_named(""));
}

TEST(Input, clicks_where_it_aimed_although_the_mouse_has_moved_on) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    XConnection x;
    const std::uint32_t presses = XCB_EVENT_MASK_BUTTON_PRESS;
    // The server lets only one client listen for button presses on the root window, which is why
    // no window manager runs here that could already do so.
    ASSERT_FALSE(
        xcb_request_check(x, xcb_change_window_attributes_checked(x, x.root(), XCB_CW_EVENT_MASK, &presses)));
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    ASSERT_TRUE(input->move_pointer({30, 40}));
    // Moves the pointer on to 39, 49. The click must still arrive at 30, 40, so the aim has to be
    // kept and taken up again.
    ASSERT_TRUE(run_process({{"xdotool", "mousemove_relative", "9", "9"}})->succeeded());
    ASSERT_TRUE(input->click(MouseButton::right));
    Reply<xcb_generic_event_t> event;
    // Passes over other events and waits without a limit for the press.
    do
        event.reset(xcb_wait_for_event(x));
    while (event->response_type != XCB_BUTTON_PRESS);
    const auto& press = reinterpret_cast<const xcb_button_press_event_t&>(*event);
    // Button 3 is the right one.
    EXPECT_EQ(std::tuple(press.detail, press.root_x, press.root_y), std::tuple(3, 30, 40));
}

TEST(Input, waits_until_a_slow_window_manager_has_handed_the_click_on) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    XConnection manager;
    // With this grab the pointer stands still at each press of the first button until the client
    // allows it to go on. Window managers do this to raise a window before they hand it the click.
    ASSERT_FALSE(xcb_request_check(
        manager,
        xcb_grab_button_checked(manager, 0, manager.root(), XCB_EVENT_MASK_BUTTON_PRESS, XCB_GRAB_MODE_SYNC,
                                XCB_GRAB_MODE_ASYNC, XCB_NONE, XCB_NONE, 1, XCB_MOD_MASK_ANY)));
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    std::atomic<bool> handed_on = false;
    const std::jthread slowly([&] {
        eventually([&] { return activity->since_own_input() != Milliseconds::max(); });
        system_clock().sleep(100ms);
        // Set before the click is handed on, so that it is true whenever the click returns because
        // of that.
        handed_on = true;
        // Replaying ends the grab and gives the press to the window that would have had it. The
        // request stays in the buffer until it is flushed.
        xcb_allow_events(manager, XCB_ALLOW_REPLAY_POINTER, XCB_CURRENT_TIME);
        xcb_flush(manager);
    });
    // Must not return while the press is still held back by the other client.
    ASSERT_TRUE(input->click(MouseButton::left));
    EXPECT_TRUE(handed_on);
}

TEST(Input, fails_without_a_desktop) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    setenv("DISPLAY", ":59999", 1);
    // Both objects can be made without a server; typing, pressing and clicking each report the
    // failure themselves.
    auto activity = desktop_user_activity();
    auto input = desktop_input(*activity);
    EXPECT_FALSE(input->type_text("a"));
    EXPECT_FALSE(input->press({{*key_named("a")}}));
    EXPECT_FALSE(input->click(MouseButton::left));
}

} // namespace
} // namespace zizo
