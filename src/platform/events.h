#pragma once

#include "base/json.h"

#include <functional>
#include <string>
#include <string_view>

namespace zizo {

// What the program tells its pages, and whoever of us listens. From any thread.
class Events {
public:
    virtual ~Events() = default;

    // The payload as JSON text. Returns when it is under way; pages get events in the order of the calls.
    virtual void emit_json(std::string_view name, std::string payload) = 0;
    virtual void emit_json_to(std::string_view window, std::string_view name, std::string payload) = 0;
    // As emit_json, and returns when the pages have taken it: for streams, so that nothing piles up.
    virtual void emit_json_and_wait(std::string_view name, std::string payload) = 0;

    // Called in the emitting thread. The listener stays as long as the program.
    virtual void listen(std::string_view name, std::function<void(std::string_view payload)> listener) = 0;

    template<class T>
    void emit(std::string_view name, const T& payload) {
        emit_json(name, write_record(payload));
    }
    template<class T>
    void emit_to(std::string_view window, std::string_view name, const T& payload) {
        emit_json_to(window, name, write_record(payload));
    }
};

} // namespace zizo
