#pragma once

#include "backend/user_session.h"
#include "base/files.h"
#include "platform/events.h"

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

namespace zizo {

// A link that was researched.
struct SourceNote {
    std::string url, title;
    std::uint64_t chars = 0;
    std::string error; // empty: it was read
    std::int64_t fetched_at_ms = 0;

    static constexpr auto fields() {
        return record(field("url", &SourceNote::url), field("title", &SourceNote::title).or_default(),
                      field("chars", &SourceNote::chars).or_default(),
                      field("error", &SourceNote::error).or_default(),
                      field("fetched_at_ms", &SourceNote::fetched_at_ms).or_default());
    }
};

// What the user tells about himself and the call at hand.
struct MeetingProfile {
    std::string about, projects, session_context, style;
    std::vector<SourceNote> sources;
    std::string research;
    bool skip_context = false; // no model or service is told any of it but the style

    FIELDS_OR_DEFAULTS(MeetingProfile, about, projects, session_context, style, sources, research,
                       skip_context)
};

struct OwnedProfile : MeetingProfile {
    std::optional<std::string> user{}; // whose it is; none: his who writes next, and until then everybody's

    static constexpr auto fields() {
        return std::tuple_cat(MeetingProfile::fields(),
                              record(field("user", &OwnedProfile::user).left_out()));
    }
};
struct StoredProfiles : OwnedProfile {
    std::vector<OwnedProfile> others{}; // of those who have used the computer after him

    static constexpr auto fields() {
        return std::tuple_cat(OwnedProfile::fields(),
                              record(field("others", &StoredProfiles::others).or_default().left_out()));
    }
};

// meeting_profile.json. Every change is told as "meeting-profile", unless its user has left. From any thread
// but the window's.
class MeetingProfileFile {
public:
    MeetingProfileFile(const std::optional<fs::path>& data_folder, Events& events);

    MeetingProfile load_meeting_profile(const UserSession& user) const;
    Result<MeetingProfile> change(const UserSession& user, const std::function<void(MeetingProfile&)>& edit);

    Result<> meeting_set_profile(const UserSession& user, const MeetingProfile& profile);
    Result<MeetingProfile> meeting_context_append(const UserSession& user, const std::string& field,
                                                  const std::string& text);

private:
    StateFile<StoredProfiles> file_;
    Events& events_;
};

} // namespace zizo
