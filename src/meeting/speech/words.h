#pragma once

#include "meeting/profile.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What a speech service is told to expect, and what is believed of its answers.
namespace zizo {

// The names and terms in the profile, 40 at most.
std::vector<std::string> build_glossary(const MeetingProfile& profile);

struct SpokenLine {
    std::string speaker, text;
    bool operator==(const SpokenLine&) const = default;
};

// Without stutter, without what services make up over silence, and without the loudspeaker's echo in the
// microphone.
std::vector<SpokenLine> believable_lines(std::string_view them, std::string_view me);

// A model's transcript of both sides: lines that begin with "THEM:" or "ME:". None: it has written none, not
// even that nobody spoke.
std::optional<std::vector<SpokenLine>> labelled_lines(std::string_view reply);

} // namespace zizo
