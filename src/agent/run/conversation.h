#pragma once

#include "base/json.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What a run and its model have told each other: turns of the user (our notes and the results of tools) and
// of the model, each a list of parts. A part stays as it came, with all that the model put into it.
//
// A request sends the whole, and a long run sends it hundreds of times: each part keeps its JSON text, so
// that only what is new or changed has to be written again.
class Conversation {
public:
    Conversation() = default;
    explicit Conversation(std::string task) { add_note(std::move(task)); }

    void add_user_turn(std::vector<Json> parts);
    void add_model_turn(std::vector<Json> parts);
    void add_note(std::string text);   // joins the user's turn when that is the last one
    void add_attachment(Json picture); // of the user's: stays when old screenshots go

    void forget_run_status(); // in all earlier results: only the newest one carries it
    void trim_results(std::size_t keep);
    void drop_old_screenshots(std::size_t keep);
    // Puts the summary in the place of the early turns. False when there is nothing worth it; `force` asks
    // for less.
    bool compact(std::string_view summary, bool force = false);

    std::string text() const; // as a request has it: a JSON array
    Json json() const;

private:
    struct Part {
        explicit Part(Json json) : value(std::move(json)), text(write_json(value)) {}
        void change(Json json) { *this = Part(std::move(json)); }

        Json value;
        std::string text; // always that of the value
        bool attached = false;
        bool trimmed = false; // a result that has been looked at, and shortened when it was long
    };
    struct Turn {
        enum class Role { user, model };
        Role role;
        std::vector<Part> parts;
        bool has_results() const;
    };

    std::vector<std::size_t> tool_result_turn_indexes() const;
    std::size_t size_without_images() const;

    std::vector<Turn> turns_;
};

// What a tool's result says, as people would read it.
std::string tool_result_text(const Json& result);

} // namespace zizo
