#pragma once

#include <memory>
#include <string>

namespace zizo {

class Ibus;

// An input method, fcitx5 or ibus, makes words of the keys that a program gets, also of ours.
class InputMethod {
public:
    InputMethod();
    ~InputMethod();

    struct Aside {
        std::shared_ptr<void> held; // as long as it is, keys come through as they are; null: none is at work
        std::string dropped;        // what the user was composing, if the input method hasn't written it
    };
    Aside put_aside();

private:
    std::unique_ptr<Ibus> ibus_;
};

} // namespace zizo
