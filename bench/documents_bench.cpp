// Reading documents against the programs that people convert them with. LibreOffice writes the files.

#include "base/files.h"
#include "base/process.h"
#include "measure.h"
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

void measure_against(std::string_view what, double reach, std::string_view with,
                     const std::function<void()>& ours, const std::function<void()>& theirs) {
    const SideBySide times = compare(5, ours, theirs);
    const double our_best = std::ranges::min(times.ours), their_best = std::ranges::min(times.theirs);
    print_row(what, fmt::format("{:.0f} ms, {:.3f} of its time", our_best, our_best / their_best),
              fmt::format("{}", reach), fmt::format("{}: {:.0f} ms", with, their_best));
}

void must_work(const auto& result) {
    if (result) return;
    fmt::print("{}\n", result.error().sentence);
    std::exit(1);
}

// So many chapters of two pages.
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

// So little on each page that the text of all of them is within what we take of a document.
fs::path write_forms(int pages) {
    std::string html = "<html><body>";
    for (int page = 1; page <= pages; ++page) {
        html += fmt::format("<h1 style='page-break-before: always'>Form {}</h1>", page);
        for (int line = 1; line <= 10; ++line)
            html += fmt::format("<p>Line {} says <b>something</b> short.</p>", line);
    }
    must_work(create_file(folder / "forms.html", html + "</body></html>"));
    return folder / "forms.html";
}

fs::path write_million_cells(int columns) {
    std::mt19937 random(1);
    std::string text;
    for (int cells = 4; cells <= 1'000'000; cells += 4)
        text += fmt::format("{},{:.4f},text {},2023-{:02}-{:02}{}", random() % 100'000,
                            random() % 10'000 / 1e4, random() % 20'000, random() % 12 + 1, random() % 28 + 1,
                            cells % columns == 0 ? '\n' : ',');
    must_work(replace_file(folder / "cells.csv", text));
    return folder / "cells.csv";
}

void measure_memory(const std::string& format) {
    const fs::path reader = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "zizo-reader";
    const std::string used =
        run({"/usr/bin/time", "-f", "%M", reader, "sheet", folder / ("cells." + format)});
    int kilobytes = 0;
    std::from_chars(used.data(), used.data() + used.size(), kilobytes);
    print_row(fmt::format("its memory (.{})", format), fmt::format("{} MB", kilobytes / 1024), "100 MB");
}

void measure_pdf(std::string_view what, fs::path file) {
    convert(file, "pdf");
    file.replace_extension("pdf");
    measure_against(
        what, 1.2, "pdftotext", [&] { must_work(extract_document_text(file)); },
        [&] { run({"pdftotext", file, folder / "text.txt"}); });
}

// Statements of a page or two, as banks and shops send them.
void measure_tables() {
    constexpr int files = 100;
    std::vector<std::string> sheets;
    for (int file = 0; file < files; ++file) {
        std::string text = "Day,Text,Debit,Credit,Balance\n";
        for (int row = 0; row < 10 + file % 7 * 10; ++row)
            text += fmt::format("{:02}.03.,Booking number {},{},{}.25\n", row % 28 + 1, row * file,
                                row % 3 == 0 ? "12.50," : ",980.00", row * 31);
        sheets.push_back(folder / fmt::format("statement-{}.csv", file));
        must_work(create_file(sheets.back(), text));
    }
    std::vector<std::string> command = {
        "soffice",    "-env:UserInstallation=file://" + (folder / "settings").string(),
        "--headless", "--convert-to",
        "pdf",        "--outdir",
        folder.path()};
    command.insert(command.end(), sheets.begin(), sheets.end());
    run(command);
    const auto for_each_pdf = [&](const auto& read) {
        return [&sheets, read] {
            for (const std::string& sheet : sheets)
                read(fs::path(sheet).replace_extension("pdf").string());
        };
    };
    measure_against("text of 100 PDFs with tables", 1.2, "pdftotext -layout",
                    for_each_pdf([](const std::string& file) { must_work(extract_document_text(file)); }),
                    for_each_pdf([](const std::string& file) {
                        run({"pdftotext", "-layout", file, folder / "text.txt"});
                    }));
}

void measure_sheets(int columns) {
    const fs::path cells = write_million_cells(columns);
    for (const std::string format : {"xlsx", "ods", "xls"})
        convert(cells, format);
    for (const std::string format : {"xlsx", "ods", "xls"}) {
        const std::string file = folder / ("cells." + format);
        measure_against(
            fmt::format("first window of 1,000,000 cells in {} columns (.{})", columns, format), 0.05,
            "LibreOffice to CSV", [&] { must_work(doc_read_sheet(file, std::nullopt, {})); },
            [&] { convert(file, "csv"); });
        measure_memory(format);
    }
}

void measure() {
    convert(write_book("book", 100), "docx:Office Open XML Text");
    measure_against(
        "text of a 200-page .docx", 0.1, "pandoc",
        [] { must_work(extract_document_text(folder / "book.docx")); },
        [] { run({"pandoc", folder / "book.docx", "-t", "plain", "-o", folder / "book.txt"}); });

    measure_pdf("text of a 500-page PDF, up to our 200,000 bytes", write_book("long", 250));
    measure_pdf("text of a 500-page PDF, all of it", write_forms(500));

    measure_tables();

    measure_sheets(20);
    measure_sheets(100); // whose window is the largest that there is
}

} // namespace
} // namespace zizo

int main() { zizo::measure(); }
