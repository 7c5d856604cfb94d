#include "meeting/profile.h"

#include "base/text.h"

namespace zizo {

MeetingProfileFile::MeetingProfileFile(const std::optional<fs::path>& data_folder, Events& events)
    : file_(data_folder ? *data_folder / "meeting_profile.json" : fs::path()), events_(events) {}

MeetingProfile MeetingProfileFile::load_meeting_profile() const { return file_.get(); }

Result<MeetingProfile> MeetingProfileFile::change(const std::function<void(MeetingProfile&)>& edit) {
    auto changed = file_.change(edit);
    if (!changed && !file_.path().empty()) return fail("Failed to save profile: " + changed.error().sentence);
    if (changed) events_.emit("meeting-profile", *changed);
    return changed;
}

Result<> MeetingProfileFile::meeting_set_profile(const MeetingProfile& profile) {
    TRY(change([&](MeetingProfile& stored) { stored = profile; }));
    return {};
}

Result<MeetingProfile> MeetingProfileFile::meeting_context_append(const std::string& field,
                                                                  const std::string& text) {
    if (is_blank(text)) return fail("Nothing to add.");
    return change([&](MeetingProfile& profile) {
        std::string& target = field == "projects"   ? profile.projects
                              : field == "research" ? profile.research
                              : field == "about"    ? profile.about
                                                    : profile.session_context;
        if (!is_blank(target)) target += "\n\n";
        target += trim(text);
    });
}

} // namespace zizo
