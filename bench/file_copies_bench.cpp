// What it costs a call that the file which it changes can be brought back: the copy before it, and the look
// at the file after it. The task has changed fifty others already.

#include "agent/state/file_history.h"
#include "measure.h"
#include "support/test_home.h"

namespace zizo {
namespace {

void measure(std::string_view what, std::size_t size, double reach) {
    const TestHome home;
    FileHistory history(home / "undo");
    const auto change = [&](const fs::path& file) {
        require(replace_file(file, std::string(size, 'a')).has_value(), "No file could be written.");
        const std::vector<ChangedPath> paths = {{file, ChangedPath::How::changed}};
        FileHistory::Kept kept;
        const double before = milliseconds([&] { kept = history.keep("task", "edit_file", paths); });
        require(!kept.warning && replace_file(file, std::string(size, 'b')), "There is no copy.");
        return before + milliseconds([&] { history.call_ended(kept); });
    };
    for (int i = 0; i < 50; ++i)
        change(home / fmt::format("Documents/{}.txt", i));
    std::vector<double> times;
    for (int i = 0; i < 100; ++i)
        times.push_back(change(home / "Documents/letter.txt"));
    print_row(fmt::format("a copy to go back to, of {}", what), fmt::format("{:.1f} ms", median(times)),
              fmt::format("{} ms", reach));
}

} // namespace
} // namespace zizo

int main() {
    zizo::measure("a text of 50 KB", 50 * 1024, 5);
    zizo::measure("a document of 2 MB", 2 * 1024 * 1024, 5);
}
