#pragma once

#include "agent/state/project.h"
#include "base/clock.h"
#include "base/files.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Durable facts that outlive a run: how a project is built, a port, a quirk that cost time, what the user
// likes. Kept in agent_memory.json. What tells of the computer is there for everybody who uses it, and what
// tells of a person for him alone: whoever asks says for which user, by his id, which is empty while it isn't
// known. From any thread.
class AgentMemory {
public:
    struct Entry {
        std::string id;
        std::string scope; // "global", or the path_compare_key() of a project folder
        std::string kind;  // "port", "command", "backend", "gotcha", "preference" or "fact"
        std::string text;
        std::uint32_t uses = 1;                // how often it was recorded
        std::int64_t created = 0, updated = 0; // Unix seconds
        std::optional<std::string> user{};     // whose it is; none: everybody's
        // The page, mail or stranger's file that the run had read before: these may be its words.
        std::optional<std::string> noted_while_reading{};

        static constexpr auto fields() {
            return record(field("id", &Entry::id), field("scope", &Entry::scope), field("kind", &Entry::kind),
                          field("text", &Entry::text), field("uses", &Entry::uses),
                          field("created", &Entry::created), field("updated", &Entry::updated),
                          field("user", &Entry::user).left_out(),
                          field("noted_while_reading", &Entry::noted_while_reading).left_out());
        }
    };
    static constexpr std::string_view everywhere = "global";

    // No folder: nothing can be remembered.
    explicit AgentMemory(const std::optional<fs::path>& folder, Clock& clock = system_clock());

    struct Remembered {
        std::string id;
        bool is_new; // false: it was known, and is now better confirmed
    };
    Result<Remembered> remember_fact(std::string_view user, std::string_view scope, std::string_view kind,
                                     std::string_view text, const std::string& noted_while_reading = {});
    // The 20 best confirmed with any of the words.
    std::vector<Entry> recall(std::string_view user, std::string_view query) const;

    // The section of a run's first turn that tells what was learned here before; empty when nothing was.
    std::string facts_for_run(std::string_view user, const std::optional<std::string>& project_folder) const;

    // For the settings page.
    std::vector<Entry> agent_memory_list(std::string_view user) const; // the newest first
    // False: there is no such entry.
    Result<bool> agent_memory_forget(std::string_view user, const std::string& id);
    Result<std::size_t> agent_memory_clear(std::string_view user); // how many there were

private:
    using Entries = std::vector<Entry>;
    Entries known_to(std::string_view user) const;

    StateFile<Entries> file_;
    Clock& clock_;
};

} // namespace zizo
