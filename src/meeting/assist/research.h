#pragma once

#include "meeting/meeting_services.h"

namespace zizo {

struct ResearchServices {
    MeetingProfileFile& profile;
    UserSession user;
    HttpClient& http;
    Events& events;
    Clock& clock = system_clock();
};

// Reads the first eight links and has the model write a brief from them into the profile. What the user has
// written there stays, also what he writes meanwhile.
Result<MeetingProfile> meeting_research(const ResearchServices& services,
                                        const std::vector<std::string>& urls, std::stop_token stop);

} // namespace zizo
