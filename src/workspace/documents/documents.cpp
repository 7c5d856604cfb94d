/*
 * Has documents read by a separate reader program and returns its output as text or as JSON. The
 * public functions each make up a short list of arguments, a task and a path, and
 * read_in_its_own_process() picks the program, runs it within limits and turns the way it ended
 * into an answer or a sentence. Plain text is the exception and is read here. only_reading()
 * starts nothing itself but puts the same reader in front of another command.
 */
#include "workspace/documents/documents.h"

#include "base/file_names.h"
#include "base/files.h"
#include "base/log.h"
#include "base/process.h"
#include "base/program_folder.h"
#include "base/text_in_file.h"
#include "workspace/documents/plain_text.h"

#include <fmt/format.h>

#include <unistd.h>

namespace zizo {

namespace {

// A large sheet takes its time. What a PDF hasn't said by then, it never will.
constexpr Milliseconds longest_reading = 60s, longest_reading_of_pdf = 20s;
// Whatever goes beyond this is dropped while the reader runs, so its output can't fill our memory.
constexpr std::size_t longest_answer = 64 * 1024 * 1024; // a small file can say one text a million times

// It stands beside us. What is built for tests stands one folder further down.
fs::path reader_program(std::string_view name) {
    const fs::path beside = program_folder() / name;
    return is_there(beside) ? beside : program_folder().parent_path() / name;
}

// `arguments` must hold the task and then the path; at() throws when either is missing.
Result<std::string> read_in_its_own_process(std::vector<std::string> arguments, std::stop_token stop) {
    // This has to be settled before the program is inserted below, which moves both arguments on
    // by one. Only the task "text" can mean a PDF.
    const bool is_pdf = arguments.at(0) == "text" && document_kind(arguments.at(1)) == DocumentKind::pdf;
    const std::string damaged = is_pdf ? "This PDF could not be read (it may be damaged)."
                                       : "This document could not be read (it may be damaged).";
    arguments.insert(arguments.begin(), reader_program(is_pdf ? "zizo-pdf-reader" : "zizo-reader"));
    auto finished = run_process({.arguments = std::move(arguments)},
                                {.limit = is_pdf ? longest_reading_of_pdf : longest_reading,
                                 .keep_head = longest_answer,
                                 .keep_tail = 0},
                                std::move(stop));
    if (!finished)
        return fail("The program that reads documents did not start: " + finished.error().sentence);
    // A missing sandbox is logged and doesn't end the reading by itself. Only the first line of
    // what the reader said is kept.
    if (const std::string_view said = finished->error.head; said.starts_with(not_confined))
        log("reader", said.substr(0, said.find('\n')));
    // How it ended is looked at before the exit code, because a reader that was stopped or ran out
    // of time has given no verdict on the document.
    if (finished->end == FinishedProcess::End::stopped)
        return fail("Reading the document was stopped.", FailureKind::stopped);
    if (finished->end == FinishedProcess::End::timed_out) return fail(damaged, FailureKind::timed_out);

    constexpr int refused = 1; // with the sentence in place of the answer
    // Code 1 with a sentence is the reader's own explanation and goes to the user as it is. Code 1
    // without one falls through to the general sentence below.
    if (finished->exit_code == refused && !finished->output.head.empty()) return fail(finished->output.head);
    if (!finished->succeeded()) return fail(damaged);
    // An answer that was cut is refused as a whole: half a JSON text could not be parsed.
    if (finished->output.truncated())
        return fail("It holds too much to preview here - open it with its usual app instead.");
    // The move is spelled out because this is a member of a local object, which a return would
    // copy.
    return std::move(finished->output.head);
}

Result<std::string> plain_text(const std::string& path) {
    constexpr std::uint64_t most_read = 400'000;
    const auto bytes = read_file(path, most_read);
    if (!bytes) {
        const bool was_opened = ::access(path.c_str(), R_OK) == 0;
        return fail(
            fmt::format("Could not {} {}: {}", was_opened ? "read" : "open", path, bytes.error().sentence));
    }
    // Tested on the bytes as read, before text_in_file() makes text of them.
    if (!holds_text(*bytes)) return fail("It's a binary file, so there's no text to share.");
    return truncate_text_200k(text_in_file(*bytes));
}

// The reader's output is passed on as JSON without being parsed here.
Result<JsonText> preview(std::vector<std::string> arguments, std::stop_token stop) {
    return JsonText{TRY(read_in_its_own_process(std::move(arguments), std::move(stop)))};
}

} // namespace

std::vector<std::string> only_reading(std::vector<std::string> command) {
    // {"tool", "file"} becomes {reader, "run", "tool", "file"}: the reader starts first and is
    // told what to run.
    command.insert(command.begin(), {reader_program("zizo-reader"), "run"});
    return command;
}

Result<std::string> extract_document_text(const std::string& path, std::stop_token stop) {
    // The name decides, so a document with an unknown ending is read as plain text, and
    // holds_text() then refuses it if it is binary.
    if (document_kind(path) == DocumentKind::plain_text) return plain_text(path_shown_as(path));
    return read_in_its_own_process({"text", path_shown_as(path)}, std::move(stop));
}

Result<JsonText> doc_read_docx(const std::string& path, std::stop_token stop) {
    return preview({"docx", path_shown_as(path)}, std::move(stop));
}

Result<JsonText> doc_read_pptx(const std::string& path, std::stop_token stop) {
    return preview({"pptx", path_shown_as(path)}, std::move(stop));
}

Result<JsonText> doc_read_sheet(const std::string& path, const std::optional<std::string>& sheet,
                                std::stop_token stop) {
    std::vector<std::string> arguments = {"sheet", path_shown_as(path)};
    // Without a name the argument is missing altogether, not empty, and the reader chooses the
    // sheet.
    if (sheet) arguments.push_back(*sheet);
    return preview(std::move(arguments), std::move(stop));
}

} // namespace zizo
