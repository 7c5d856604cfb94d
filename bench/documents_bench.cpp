// Reading documents against the programs that people convert them with. LibreOffice writes the files.

#include "base/files.h"
#include "base/process.h"
#include "support/test_folder.h"
#include "workspace/documents/documents.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <functional>
#include <random>

namespace zizo {
namespace {

const TestFolder folder;

std::string run(std::vector<std::string> command) {
    const auto done = run_process({.arguments = command}, {.limit = 10min});
    if (done && done->succeeded()) return done->error.text();
    fmt::print("{} failed: {}\n", command[0], done ? done->error.text() : done.error().sentence);
    std::exit(1);
}

// The settings of the user's own LibreOffice stay out of it, and it may be running.
void convert(const fs::path& file, const std::string& format) {
    run({"soffice", "-env:UserInstallation=file://" + (folder / "settings").string(), "--headless",
         "--convert-to", format, "--outdir", folder.path(), file});
}

template<class Work>
double milliseconds(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

void compare(std::string_view name, double bound, std::string_view with, const std::function<void()>& ours,
             const std::function<void()>& theirs) {
    double our_best = 1e9, their_best = 1e9;
    for (int round = 0; round < 3; ++round) { // in turns, so that both see the same machine
        for (int again = 0; again < 3; ++again)
            our_best = std::min(our_best, milliseconds(ours));
        their_best = std::min(their_best, milliseconds(theirs));
    }
    fmt::print("{} | {:.0f} ms, {:.3f} | {} | {}: {:.0f} ms\n", name, our_best, our_best / their_best, bound,
               with, their_best);
    std::fflush(stdout);
}

void must_work(const auto& result) {
    if (result) return;
    fmt::print("{}\n", result.error().sentence);
    std::exit(1);
}

// So many chapters of two and a half pages.
fs::path write_book(std::string_view name, int chapters) {
    static constexpr const char* words[] = {"whoever", "reads", "long",   "documents", "wants",
                                            "to",      "know",  "what",   "they",      "say",
                                            "before",  "the",   "coffee", "is",        "cold"};
    std::mt19937 random(1);
    std::string html = "<html><body>";
    for (int chapter = 1; chapter <= chapters; ++chapter) {
        html += fmt::format("<h1>Chapter {}</h1>", chapter);
        for (int paragraph = 0; paragraph < 15; ++paragraph) {
            html += "<p>A <b>bold</b> and an <i>even bolder</i> word";
            for (int word = 0; word < 90; ++word)
                html += fmt::format(" {}", words[random() % std::size(words)]);
            html += ".</p>";
        }
        html += "<ul><li>one</li><li>two</li></ul><table><tr><td>a</td><td>b</td></tr></table>";
    }
    const fs::path file = folder / fmt::format("{}.html", name);
    must_work(create_file(file, html + "</body></html>"));
    return file;
}

fs::path write_million_cells() {
    std::mt19937 random(1);
    std::string text;
    for (int row = 0; row < 50'000; ++row)
        for (int column = 0; column < 5; ++column)
            text += fmt::format("{},{:.4f},text {},2023-{:02}-{:02}{}", random() % 100'000,
                                random() % 10'000 / 1e4, random() % 20'000, random() % 12 + 1,
                                random() % 28 + 1, column == 4 ? '\n' : ',');
    must_work(create_file(folder / "cells.csv", text));
    return folder / "cells.csv";
}

void measure_memory(const std::string& format) {
    const fs::path reader = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "zizo-reader";
    const std::string used =
        run({"/usr/bin/time", "-f", "%M", reader, "sheet", folder / ("cells." + format)});
    int kilobytes = 0;
    std::from_chars(used.data(), used.data() + used.size(), kilobytes);
    fmt::print("its memory (.{}) | {} MB | 100 | \n", format, kilobytes / 1024);
}

void measure() {
    convert(write_book("book", 80), "docx:Office Open XML Text");
    compare(
        "text of a 200-page .docx", 0.1, "pandoc",
        [] { must_work(extract_document_text(folder / "book.docx")); },
        [] {
            run({"pandoc", folder / "book.docx", "-t", "plain", "-o", folder / "book.txt"});
        });

    convert(write_book("long", 205), "pdf");
    compare(
        "text of a 500-page PDF", 1.2, "pdftotext",
        [] { must_work(extract_document_text(folder / "long.pdf")); },
        [] {
            run({"pdftotext", folder / "long.pdf", folder / "long.txt"});
        });

    const fs::path cells = write_million_cells();
    for (const std::string format : {"xlsx", "ods", "xls"}) {
        convert(cells, format);
        const std::string file = folder / ("cells." + format);
        compare(
            fmt::format("first window of 1,000,000 cells (.{})", format), 0.05, "LibreOffice to CSV",
            [&] { must_work(doc_read_sheet(file, std::nullopt, {})); }, [&] { convert(file, "csv"); });
        measure_memory(format);
    }
}

} // namespace
} // namespace zizo

int main() { zizo::measure(); }
