/*
 * Keeps the meeting profiles of several users in one file and picks the one that belongs to the
 * given user. Reading works on a copy, while edits go through change(), which applies them inside
 * the file's callback, stamps the owner and emits the result. A profile without an owner serves
 * whoever has none of his own, until a change claims it.
 */
#include "meeting/profile.h"

#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

using Owner = std::optional<std::string>;

Owner owner_of(const UserSession& user) {
    std::string id = user.user_id();
    return id.empty() ? Owner() : Owner(std::move(id));
}

// The first profile is the stored object itself, the rest are in others. The pointer may dangle
// once others grows.
OwnedProfile* find_profile(StoredProfiles& stored, const Owner& owner) {
    if (stored.user == owner) return &stored;
    const auto other = std::ranges::find(stored.others, owner, &OwnedProfile::user);
    return other == stored.others.end() ? nullptr : &*other;
}

OwnedProfile* profile_for(StoredProfiles& stored, const Owner& owner) {
    OwnedProfile* const his = find_profile(stored, owner);
    return his ? his : find_profile(stored, std::nullopt);
}

} // namespace

MeetingProfileFile::MeetingProfileFile(const std::optional<fs::path>& data_folder, Events& events)
    : file_(data_folder, "meeting_profile.json"), events_(events) {}

MeetingProfile MeetingProfileFile::load_meeting_profile(const UserSession& user) const {
    StoredProfiles stored = file_.get();
    const OwnedProfile* const his = profile_for(stored, owner_of(user));
    return his ? MeetingProfile(*his) : MeetingProfile();
}

Result<MeetingProfile> MeetingProfileFile::change(const UserSession& user,
                                                  const std::function<void(MeetingProfile&)>& edit) {
    const Owner owner = owner_of(user);
    MeetingProfile changed;
    const auto saved = file_.change([&](StoredProfiles& stored) {
        OwnedProfile* his = profile_for(stored, owner);
        if (!his) his = &stored.others.emplace_back();
        edit(*his);
        // Claims an ownerless profile: after user 7 has changed it, user 8 no longer finds it, and
        // his first change adds an entry to others.
        his->user = owner;
        changed = *his;
    });
    // Without a path there is no file that could have failed, so the error goes out as it is.
    if (!saved && !file_.path().empty()) return fail("Failed to save profile: " + saved.error().sentence);
    if (!saved) return std::unexpected(saved.error());
    if (!user.has_left()) events_.emit("meeting-profile", changed);
    return changed;
}

Result<> MeetingProfileFile::meeting_set_profile(const UserSession& user, const MeetingProfile& profile) {
    TRY(change(user, [&](MeetingProfile& stored) { stored = profile; }));
    return {};
}

Result<MeetingProfile> MeetingProfileFile::meeting_context_append(const UserSession& user,
                                                                  const std::string& field,
                                                                  const std::string& text) {
    if (is_blank(text)) return fail("Nothing to add.");
    return change(user, [&](MeetingProfile& profile) {
        // An unknown field lands in session_context. Appending " B " to "A" gives "A", a blank
        // line and "B".
        std::string& target = field == "projects"   ? profile.projects
                              : field == "research" ? profile.research
                              : field == "about"    ? profile.about
                                                    : profile.session_context;
        if (!is_blank(target)) target += "\n\n";
        target += trim(text);
    });
}

} // namespace zizo
