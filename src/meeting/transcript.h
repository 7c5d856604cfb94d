#pragma once

#include "base/record.h"

#include <cstdint>
#include <span>
#include <string>

namespace zizo {

struct TranscriptEntry {
    std::uint64_t id = 0;
    std::string speaker; // "them", "me", "note" (typed) or "coach" (a practice question)
    std::string text;
    std::int64_t at_ms = 0;

    FIELDS(TranscriptEntry, id, speaker, text, at_ms)
};

// The newest lines that fit, as "THEM: ...", the oldest first. The very newest always fits.
std::string transcript_tail_text(std::span<const TranscriptEntry> entries, std::size_t budget_bytes);

// The first real sentence of the other side, or else the time.
std::string session_title(std::span<const TranscriptEntry> entries, std::int64_t started_ms);

} // namespace zizo
