// 1,000 mixed characters typed into other programs, or pasted, as the agent does with long texts.

#include "base/text.h"
#include "desktop/agent_window.h"
#include "measure.h"
#include "support/accessible_desktop.h"
#include "support/chinese_input.h"
#include "support/hands.h"

#include <functional>

namespace zizo {
namespace {

// Goes round the lines until there are 1000 characters, counted as characters and not as bytes.
// Then it cuts to 999 and adds a full stop, so the text has exactly 1000 and doesn't end in a
// space or a new line.
std::string mixed_text() {
    constexpr std::string_view lines[] = {
        "Çà et là, où l'été naît: œuvre, Größe, señor, šťastný žluťoučký kůň, Łódź, Ærø.\n",
        "Ξεσκεπάζω την ψυχοφθόρα βδελυγμία, ΑΒΓΔ ΕΖΗΘ, ώρα μηδέν.\n",
        "🚀 👩‍💻 ❤️ 🎉 🐍 🔥 💡 🌍 👍🏽 😀\n",
        "if (rows[i] != 'x' && n >= 0x1F) { s += \"\\t\" + `${n}`; } // <b>@me #1 50% ~^|_\n",
    };
    std::string text;
    for (std::size_t line = 0; count_characters(text) < 1000; ++line)
        text += lines[line % std::size(lines)];
    return std::string(first_characters(text, 999)) + ".";
}

class TypingBench {
public:
    // content reads back what the program has received; enter compares it with the text.
    void type_into(std::string_view name, const std::function<std::string()>& content) {
        enter("typed into", name, content, [this] { return hands_.input->type_text(text_); });
    }

    // While the user writes Chinese. Beside it: xdotool with Chinese switched off, which doesn't wait for
    // anybody.
    void type_while_composing(ChineseInput::Method method, const std::string& gtk) {
        const TestFolder folder;
        const ChineseInput chinese(method);
        const OpenProgram program(ChineseInput::field(method, gtk, folder / "field"), "Field");
        eventually([&] { return !chinese.engine().empty(); }); // its window has turned to it
        std::string english, expected;
        while (english.size() < 1000)
            english += "The quick brown fox jumps over the lazy dog and away. ";
        english.resize(1000);
        // Times the whole way, from the first key until the file has as many bytes as expected. It
        // looks at the size only, so whether the text is right is checked apart. If characters get
        // lost, the wait runs out after 60 seconds and that is the time given. expected has to be
        // set before each call.
        const auto arrives_after = [&](const std::function<void()>& type) {
            const Stopwatch watch;
            type();
            eventually([&] { return read_file(folder / "field").value_or("").size() >= expected.size(); },
                       std::chrono::seconds(60));
            return watch.milliseconds() / 1000;
        };
        expected = english;
        const double ours = arrives_after([&] { (void)hands_.input->type_text(english); });
        // Has to be read before xdotool adds its own text to the same file.
        const bool whole = read_file(folder / "field") == expected;
        const bool is_ibus = method == ChineseInput::Method::ibus;
        (void)run_process({is_ibus ? std::vector<std::string>{"ibus", "engine", "xkb:us::eng"}
                                   : std::vector<std::string>{"fcitx5-remote", "-s", "keyboard-us"}});
        // The field still holds the first text, so the second has arrived at 2000 bytes.
        expected += english;
        const double theirs =
            arrives_after([&] { (void)run_process({{"xdotool", "type", "--delay", "0", english}}); });
        print_row(fmt::format("1000 characters typed into {} past {}", gtk.empty() ? "xterm" : "GTK " + gtk,
                              is_ibus ? "ibus" : "fcitx5"),
                  fmt::format("{:.2f} s, {}", ours, whole ? "whole" : "CHANGED"), "1 s, whole",
                  fmt::format("xdotool {:.2f} s", theirs));
    }

    void fill_documents_while_composing(ChineseInput::Method method) {
        const ChineseInput chinese(method);
        const bool is_ibus = method == ChineseInput::Method::ibus;
        const auto open = [&](const std::vector<std::string>& program, const char* title) {
            // Set through env, so that it holds for this one program and not for the bench.
            std::vector<std::string> start{"env", is_ibus ? "GTK_IM_MODULE=ibus" : "GTK_IM_MODULE=fcitx"};
            std::ranges::copy(program, std::back_inserter(start));
            auto opened = std::make_unique<OpenProgram>(start, title);
            wait_for_field();
            return opened;
        };
        const TestFolder folder;
        {
            // The block closes Writer before Firefox opens, since keys and clipboard go to
            // whatever is in front.
            const auto writer = open(office_with(folder, "--writer"), "Writer");
            type_into(is_ibus ? "Writer past ibus" : "Writer past fcitx5", [this] { return copied(); });
        }
        const std::string page = folder / "page.html";
        EXPECT_TRUE(create_file(page, "<title>Field</title><textarea autofocus rows=30 cols=90></textarea>"));
        const auto firefox = open(firefox_with(folder, {"file://" + page}), "Field");
        // The same check as for typing, but the text goes in through the clipboard.
        enter(
            "pasted into", is_ibus ? "Firefox past ibus" : "Firefox past fcitx5", [this] { return copied(); },
            [this] { return hands_.keyboard.paste_text(text_); });
    }

    // Reads a field by selecting all and copying, which gives an empty text if the clipboard has
    // none. It leaves everything selected, so the next key replaces the content.
    std::string copied() {
        (void)hands_.keyboard.press_key_combo("ctrl+a");
        (void)hands_.keyboard.press_key_combo("ctrl+c");
        return hands_.clipboard->text().value_or("");
    }

    // The window of a browser comes before the page in it, and LibreOffice's before its document.
    void wait_for_field() {
        // Types an x until one can be copied back. As copied() leaves it selected, the x of the
        // next try replaces it and they don't pile up. The delete after the loop then removes the
        // last one, and the field is empty again.
        eventually([&] {
            (void)hands_.keyboard.type_unicode_text("x");
            return copied().starts_with("x");
        });
        (void)hands_.keyboard.press_key_combo("delete");
    }

private:
    void enter(std::string_view how, std::string_view name, const std::function<std::string()>& content,
               const std::function<Result<>()>& enter_text) {
        const Stopwatch watch;
        const auto entered = enter_text();
        // Taken before the content is read back, so this is the time of entering alone, without
        // the copying and the retries. If entering failed, the content isn't read and the row says
        // CHANGED.
        const double seconds = watch.milliseconds() / 1000;
        const bool whole = entered && eventually([&] { return content() == text_; });
        print_row(fmt::format("{} characters {} {}", count_characters(text_), how, name),
                  fmt::format("{:.2f} s, {}", seconds, whole ? "whole" : "CHANGED"), "1 s, whole");
    }

    std::string text_ = mixed_text();
    Hands hands_;
};

// Before the first key after the user has turned to another program.
void measure_coming_back() {
    const OpenProgram editor({"mousepad", "--disable-server"}, "Mousepad");
    Hands hands;
    AgentWindow window(*hands.windows, hands.seen);
    // The editor has just opened and is in front, so this is the window the run begins in. The
    // terminal opened after it takes its place and plays the program the user turned to.
    const WindowId own = hands.windows->foreground();
    window.begin_in(own);
    const OpenProgram film({"xterm", "-title", "Film"}, "Film");
    const WindowId users = hands.windows->foreground();
    double slowest = 0;
    // Each time starts with the other program in front. The slowest of the five counts, not the
    // median, and the check of the foreground comes after the time is taken.
    for (int time = 0; time < 5; ++time) {
        EXPECT_TRUE(hands.windows->activate(users));
        const Stopwatch watch;
        EXPECT_TRUE(window.come_to_front());
        slowest = std::max(slowest, watch.milliseconds());
        EXPECT_EQ(hands.windows->foreground(), own);
    }
    print_row("a run's window comes back before its first key", fmt::format("{:.0f} ms", slowest), "100 ms",
              "-");
}

void measure() {
    AccessibleDesktop desktop;
    TestFolder folder;
    // Set before the programs start, as they inherit it; the terminal needs a UTF-8 locale for the
    // mixed text.
    setenv("LC_ALL", "C.UTF-8", 1);
    measure_coming_back();
    TypingBench bench;
    {
        const OpenProgram editor({"mousepad", "--disable-server"}, "Mousepad");
        bench.type_into("a GTK field", [&] { return bench.copied(); });
    }
    {
        const OrderForm form(folder);
        bench.type_into("a Qt field", [&] { return bench.copied(); });
    }
    {
        const std::string file = (folder / "typed").string();
        // Without -icanon the terminal would hold back a line until its new line, and the last
        // line of the text has none. -echo keeps it from writing the text back.
        const OpenProgram terminal(
            {"xterm", "-title", "Terminal", "-e", "stty -icanon -echo; cat > '" + file + "'"}, "Terminal");
        bench.type_into("a terminal", [&] { return read_file(file).value_or(""); });
    }
    {
        const OpenProgram browser(
            browser_with(folder, "data:text/html,<title>Field</title><textarea autofocus rows=30 cols=90>"),
            "Field");
        // The window can be there before the page takes keys, and the first characters would be
        // lost.
        bench.wait_for_field();
        bench.type_into("a Chromium field", [&] { return bench.copied(); });
    }
    // Two input methods, each with xterm, which the empty name stands for, GTK 3 and GTK 4: six
    // rows.
    for (const auto method : {ChineseInput::Method::fcitx5, ChineseInput::Method::ibus})
        for (const char* gtk : {"", "3.0", "4.0"})
            bench.type_while_composing(method, gtk);
    for (const auto method : {ChineseInput::Method::fcitx5, ChineseInput::Method::ibus})
        bench.fill_documents_while_composing(method);
}

} // namespace
} // namespace zizo

int main() { zizo::measure(); }
