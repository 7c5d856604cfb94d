#pragma once

#include "base/clock.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace zizo {

class Ibus;

// As long as it is held, it can hand a text as a whole to the program with the keyboard.
class TextWriter {
public:
    virtual ~TextWriter() = default;
    // Returns when the program has dealt with so many presses since the last call. False: what has the
    // keyboard takes no text from it.
    virtual bool has_passed(int presses) = 0;
    virtual bool write(const std::string& text) = 0; // false: nobody knows what has arrived
};

// An input method, fcitx5 or ibus, makes words of the keys that a program gets, also of ours.
class InputMethod {
public:
    InputMethod();
    ~InputMethod();

    struct Aside {
        std::shared_ptr<void> held; // as long as it is, keys come through as they are; null: none is at work
        std::string dropped;        // what the user was composing, if the input method hasn't written it
        std::uint32_t process = 0;  // of the input method, also when nothing was put aside
        bool is_ibus = false;
        // True: keys go through it for a while, false: no longer. Null where that makes no difference.
        // fcitx5's plain keyboard hands GTK 3 programs a key with the time of an earlier press, and what they
        // copy then is lost.
        std::function<void(bool)> let_in;
    };
    // The one with the keyboard.
    struct Program {
        std::uint64_t window = 0;
        std::function<bool()> is_busy;
        // In each field it may turn to fcitx5 only with the first key there. So one that means nothing is
        // pressed, and has passed through the input method's process when the function returns.
        bool turns_late = false;
        std::function<void(std::uint32_t process)> press_any_key;
    };
    Aside put_aside(const Program& program);

    // By ibus; null: it isn't there. The function returns when all keys pressed so far have had their effect.
    std::shared_ptr<TextWriter> writer(std::function<void()> wait_for_keys);

private:
    std::unique_ptr<Ibus> ibus_;
    std::uint64_t asked_for_ = 0;
};

} // namespace zizo
