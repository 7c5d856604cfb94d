#include "meeting/transcript.h"

#include "base/clock.h"
#include "base/outside_text.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

std::string transcript_tail_text(std::span<const TranscriptEntry> entries, std::size_t budget_bytes) {
    std::vector<std::string> lines;
    std::size_t total = 0;
    for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {
        std::string line = upper_case(entry->speaker) + ": " + on_one_line(entry->text);
        total += line.size() + 1;
        if (total > budget_bytes && !lines.empty()) {
            lines.emplace_back("[… earlier transcript omitted]");
            break;
        }
        lines.push_back(std::move(line));
    }
    std::ranges::reverse(lines);
    return join(lines, "\n");
}

std::string session_title(std::span<const TranscriptEntry> entries, std::int64_t started_ms) {
    const auto telling = std::ranges::find_if(entries, [](const TranscriptEntry& entry) {
        return entry.speaker == "them" && count_characters(entry.text) > 24;
    });
    if (telling != entries.end()) {
        const std::string_view text = trim(telling->text), beginning = first_characters(text, 56);
        return beginning == text ? std::string(text) : std::string(trim_end(beginning)) + "…";
    }
    using Time = std::chrono::system_clock::time_point;
    constexpr auto latest = std::chrono::floor<Milliseconds>(Time::duration::max()).count();
    if (started_ms > latest || started_ms < -latest) return "Call";
    return "Call · " + local_time_text(Time(Milliseconds(started_ms)), "%b %-d, %H:%M");
}

} // namespace zizo
