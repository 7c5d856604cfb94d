#pragma once

#include "base/file_identity.h"
#include "base/json.h"
#include "base/result.h"
#include "desktop/screen_capture.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What a call has shown the model of a file's text.
struct SeenText {
    std::filesystem::path file;
    FileIdentity state;                                   // before it was read
    std::uint64_t first_line = 0, end = 0, all_lines = 0; // equal ends: the whole
};

// What came of one tool call. The model reads `data`; `text` is for the progress feed.
struct ToolOutcome {
    std::string text{};
    std::optional<Screenshot> screenshot{}; // after it, or taken by it
    Json data{};

    struct ChangedLines {
        std::uint64_t added = 0, removed = 0;
    };
    std::optional<ChangedLines> changed_lines{}; // of a file that the tool wrote
    std::optional<SeenText> seen{};              // of a file that the tool read

    // Whether files, programs or windows are different now, as the tool saw it afterwards. None: it can't
    // tell.
    std::optional<bool> changed{};
    bool found_nothing = false; // by a command: its exit code 1 is an answer
    bool still_waiting = false; // for something that goes on, such as a job: neither progress nor its absence

    std::optional<std::string> amount{}; // for the feed, what it brought: "12 lines"
    FailureKind failure_kind =
        FailureKind::other; // `declined` also where the model gets the user's no as a result

    std::string advice{}; // the end of the failure's text, which is for the model alone

    // What was refused, where that isn't the call itself: what it had asked about, or others for it.
    std::vector<std::string> denied{};

    bool failed() const { return data.is_object() && data.contains("error"); }
};

ToolOutcome tool_ok(std::string message);
ToolOutcome tool_error(std::string message);
ToolOutcome tool_error(std::string what, std::string advice); // as fail() has it
ToolOutcome tool_error(Failure failure);
ToolOutcome tool_outcome(Result<std::string> done); // the one or the other

// "1 line", "2 matches"
std::string counted(std::uint64_t count, std::string_view what, std::string_view plural_ending = "s");

} // namespace zizo
