// The dock: its terminal next to xterm, its editor, and git's status next to git itself.

#include "end-to-end/open_dock.h"
#include "measure.h"
#include "processes.h"
#include "workspace/git/changes.h"

namespace zizo {
namespace {

// For the scripts below. `until` gives the milliseconds from `start` to the frame that shows it.
constexpr std::string_view helpers = R"js(
    window.drawn = () => new Promise(done => requestAnimationFrame(() => setTimeout(done))),
    window.until = async (start, isSo) => { while (!isSo()) await drawn(); return performance.now() - start; },
    window.shows = text => document.querySelector('.xterm-rows').textContent.replaceAll('\u00a0', ' ').includes(text),
    window.press = key => ['keydown', 'keyup'].forEach(
        type => document.querySelector('.xterm-helper-textarea').dispatchEvent(new KeyboardEvent(type, key))),
    window.named = (selector, name) => [...document.querySelectorAll(selector)].find(one => one.innerText.startsWith(name)),
    0)js";

std::string in_milliseconds(double time) { return fmt::format("{:.0f} ms", time); }

// The peaks of the program's and its pages' processes.
double most_megabytes(RunningProgram& program) {
    // The id follows the script and so arrives as $0. pgrep -s lists the processes of that
    // session, which requires that the program leads one. The peaks need not fall together, so
    // their sum is an upper bound.
    const auto sum = run_process({{"sh", "-c",
                                   "for id in $(pgrep -s $0); do grep VmHWM /proc/$id/status; done | awk '{ "
                                   "sum += $2 } END { print sum }'",
                                   std::to_string(program.process().id())}});
    return std::stod(sum.value().output.text()) / 1024;
}

// Expects the helpers in the page. Each part leaves the prompt free for the next, as the commands
// are typed into the same terminal.
void measure_terminal(OpenDock& dock) {
    DrivenPage& page = dock.page;
    dock.open_terminal();
    // Each round types one more @ and waits until that many stand in a row, so an earlier echo
    // cannot pass for the new one. The pause grows by a millisecond each time, which shifts the
    // key against the frames. Element 10 of 21 is the median, and Ctrl+U empties the line for the
    // next command.
    const double echo = page.run(R"js((async () => { const times = [];
        for (let count = 1; count <= 21; ++count) {
            await new Promise(done => setTimeout(done, 60 + count));
            const start = performance.now();
            press({ key: '@', keyCode: 50 });
            times.push(await until(start, () => shows('@'.repeat(count))));
        }
        press({ key: 'u', keyCode: 85, ctrlKey: true });
        return times.sort((a, b) => a - b)[10]; })())js");
    print_row("a key's echo on the terminal's screen", in_milliseconds(echo), "40 ms");

    // Base64 makes four characters of three bytes: 37.5 million bytes become 50 million
    // characters, and the line breaks come on top.
    dock.sh("head -c 37500000 /dev/urandom | base64 > ../long.txt");
    const double memory_before = most_megabytes(dock.program);
    // A timer that notes the longest gap between two of its ticks. While the page is busy the tick
    // comes late; with nothing in the way the result stays near 10 ms.
    page.run("window.stall = 0, window.last = performance.now(), window.watch = setInterval(() => {"
             " stall = Math.max(stall, performance.now() - last); last = performance.now(); }, 10)");
    // The typed line shows the sum and only the output shows 42, so the wait below cannot end at
    // the echo of the command.
    dock.enter("clear; cat ../long.txt; echo all $((6 * 7))");
    const double ours = page.run("until(performance.now(), () => shows('all 42'))");
    const double stall = page.run("clearInterval(watch), stall");
    // xterm closes when its cat is done, so the time of the shell command is the time of the
    // output, the start of xterm included.
    const double theirs = milliseconds([&] { dock.sh("xterm -e cat ../long.txt"); });
    print_row("cat of 50 MB in the terminal", in_milliseconds(ours), "half of xterm's",
              "xterm " + in_milliseconds(theirs));
    print_row("the window's longest stall meanwhile", in_milliseconds(stall), "500 ms");
    print_row("more memory meanwhile, at most",
              fmt::format("{:.0f} MB", most_megabytes(dock.program) - memory_before), "bounded");

    std::vector<double> interrupts;
    // Nothing but y is printed after the clear, so the word project can only appear again with the
    // prompt, once yes has ended.
    for (int round = 0; round < 5; ++round) {
        dock.enter("clear; yes");
        interrupts.push_back(
            page.run("(async () => { await new Promise(done => setTimeout(done, 1500));"
                     " const start = performance.now(); press({ key: 'c', keyCode: 67, ctrlKey: true });"
                     " return until(start, () => shows('project')); })()"));
    }
    print_row("Ctrl+C during endless output", in_milliseconds(median(interrupts)), "300 ms");
}

void measure_editor(OpenDock& dock) {
    DrivenPage& page = dock.page;
    // Clicks the element whose text begins with name and gives the time until shown holds. shown
    // is an expression in JavaScript, evaluated anew after each frame. The start is passed in as
    // an argument, so it is taken before the click.
    const auto time_of = [&](std::string_view selector, std::string_view name, std::string_view shown) {
        page.wait_until(fmt::format("!!named('{}', '{}')", selector, name));
        return in_milliseconds(
            page.run(fmt::format("(start => (named('{}', '{}').click(), until(start, () => {})))"
                                 "(performance.now())",
                                 selector, name, shown)));
    };
    print_row("open a file of 100,000 lines, the editor's loading included",
              time_of(".tree .item", "long.js", "document.querySelector('.cm-line')"), "500 ms");

    dock.click(".changed-files .item", "edited.js");
    const auto time =
        time_of(".diff-head button", "Side by side", "document.querySelector('.cm-changedLine')");
    // The editor keeps only the lines near the view in the document, so the count has to scroll
    // through and collect them. The set drops lines seen twice, which works because each changed
    // line carries its own number. The loop ends when scrolling no longer moves the view.
    const int chunks =
        page.run(R"js((async () => { const seen = new Set(), view = document.querySelector('.cm-mergeView');
        for (let before = -1; before !== view.scrollTop; view.scrollTop += 200) {
            before = view.scrollTop;
            await drawn();
            for (const line of document.querySelectorAll('.cm-merge-b .cm-changedLine')) seen.add(line.textContent);
        }
        return seen.size; })())js");
    print_row("compare 10,000 lines with 100 edits", fmt::format("{}, {} chunks", time, chunks),
              "1 s, 100 chunks");
    page.click("[aria-label='Close the file']");

    // 500,000 lines of 46 bytes, about 23 million in all. The log is written outside the project
    // and then moved in, so that it appears there complete.
    dock.sh("seq -f 'line %015g of a log that is written' 500000 > ../grows.log; mv ../grows.log .");
    page.run("dispatchEvent(new Event('focus'))");
    (void)time_of(".tree .item", "grows.log", "document.querySelector('.cm-line')");
    // Ticks twice as often as in the terminal, since the limit is only 50 ms here.
    page.run("window.stall = 0, window.last = performance.now(), window.watch = setInterval(() => {"
             " stall = Math.max(stall, performance.now() - last); last = performance.now(); }, 5)");
    // Each round adds one line and sends the page a focus event; the second of sleep spreads the
    // changes out.
    for (int line = 0; line < 5; ++line) {
        dock.sh("echo one more >> grows.log; sleep 1");
        page.run("dispatchEvent(new Event('focus'))");
    }
    const double stall = page.run("clearInterval(watch), stall");
    print_row("the longest stall while an open log of 20 MB grows", in_milliseconds(stall), "50 ms");
    page.click("[aria-label='Close the file']");

    // The files are named 1 to 50000. The measurement ends with the first entry drawn whose name
    // begins with 10000.
    dock.sh("mkdir many; cd many; seq 50000 | xargs touch");
    page.run("dispatchEvent(new Event('focus'))");
    print_row("open a folder of 50,000 entries",
              time_of(".tree .item", "many", "named('.tree .item', '10000')"), "-");
}

// 200 folders with 100 files each make the 20,000, and a line added to files 1 to 5 of each folder
// makes the 1,000 changes. The sleep makes the files older than git's index; otherwise git would
// have to read them again to be sure that they are unchanged.
void measure_git(OpenDock& dock) {
    const fs::path large = dock.program.home() / "large";
    dock.sh("git init -q ../large; cd ../large; for d in {1..200}; do mkdir $d; for f in {1..100}; do echo "
            "$d $f > $d/$f;"
            " done; done; sleep 1; git add -A; git -c gc.auto=0 commit -qm all; for f in */{1..5}; do echo "
            "more >> $f; done");
    // git needs two commands for the comparison, one for the states and one for the numbers of
    // lines.
    const auto times = compare(
        9, [&] { (void)git_status(large, {}); },
        [&] {
            (void)run_process({{"git", "status", "--porcelain=v1"}, large});
            (void)run_process({{"git", "diff", "--numstat", "HEAD"}, large});
        });
    print_row("git_status with 1,000 changed of 20,000 files", in_milliseconds(median(times.ours)),
              "1.3 times git's", "git " + in_milliseconds(median(times.theirs)));

    // The browser sends a storage event only to other windows, never to the one that stored the
    // value, so it is sent by hand here.
    dock.page.run(
        fmt::format("localStorage.setItem('vedid-av-active-project', '{}'),"
                    "dispatchEvent(new StorageEvent('storage', {{ key: 'vedid-av-active-project' }}))",
                    large.string()));
    // The change of folders has to be through before the load is measured.
    dock.wait_for(".dock-sum", "1000 files");
    dock.enter("clear; while sleep 1; do date; done");
    const auto used = [&] { return processor_seconds(processes_of(dock.program.process().id())); };
    std::this_thread::sleep_for(10s); // until what the change of folders cost is over
    const double before = used();
    std::this_thread::sleep_for(30s);
    // Seconds of processor time over 30 seconds: 0.9 give 3 %.
    print_row("a terminal that prints a line a second beside 20,000 files",
              fmt::format("{:.1f} % of a core", (used() - before) / 30 * 100), "3 %");
}

} // namespace
} // namespace zizo

int main() {
    zizo::OpenDock dock;
    dock.sh("git init -q; seq -f 'const line%g = work(1, 2);' 100000 > long.js; head -n 10000 long.js > "
            "edited.js;"
            "git add -A; git commit -qm all; sed -i '50~100s/work/other/' edited.js");
    dock.open();
    // Defined once in the page's window, so a reload between the measurements would lose them.
    dock.page.run(zizo::helpers);
    zizo::measure_terminal(dock);
    zizo::measure_editor(dock);
    // Last, because it switches the dock to another folder, while the two before it need the
    // project with its prompt and files.
    zizo::measure_git(dock);
}
