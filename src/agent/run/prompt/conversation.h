#pragma once

#include "base/json.h"

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What a run and its model have told each other: turns of the user (our notes and the results of tools) and
// turns of the model, each a list of parts. A part of the model's stays as it came, with all that is in it.
//
// Every request sends the whole, and a long run sends hundreds: each part keeps its JSON text, so that only
// what is new or changed is written again.
class Conversation {
public:
    Conversation() = default;
    explicit Conversation(std::string_view task) { add_note(task); }

    void add_user_turn(std::vector<Json> parts);
    void add_model_turn(std::vector<Json> parts);
    // These join the last turn when it is the user's.
    void add_note(std::string_view text);
    void add_screenshot(Json picture);
    void add_attachment(Json picture); // the user's own picture, which doesn't grow old

    // Shorten or drop all but the newest. Providers charge little for what begins like the request before,
    // and a change makes all that follows it new: so these wait until enough has come together.
    void trim_results(std::size_t keep, std::size_t least_saved = 0);
    void drop_old_screenshots(std::size_t keep, std::size_t most = 0);
    // What is longer there than half of the longest piece is cut. False: none is long.
    bool halve_newest_results();
    // Puts the summary in the place of the early turns when there are many or large ones; with `force` also
    // when there are few. False: nothing has changed.
    bool compact(std::string_view summary, bool force = false);

    // A JSON array as text, as requests have it. The pieces last until the next change.
    std::vector<std::string_view> pieces() const;

private:
    struct Part {
        explicit Part(Json json) : value(std::move(json)) { write(); }
        void write() { text = write_json(value); } // after each change of the value
        bool is_picture() const;

        Json value;
        std::string text;
        bool attached = false, trimmed = false;
    };
    struct Turn {
        bool of_model;
        std::vector<Part> parts{};
        bool has_results() const;
    };

    void add_turn(bool of_model, std::vector<Json> parts);
    Part& add_to_user(Json part);
    std::vector<std::size_t> tool_result_turn_indexes() const;
    std::size_t size_without_images() const;

    std::vector<Turn> turns_;
};

// What a tool's result says, as people would read it.
std::string tool_result_text(const Json& result);

} // namespace zizo
