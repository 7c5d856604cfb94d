#pragma once

#include "base/result.h"

#include <functional>

namespace zizo {

// Mouse and keyboard as one call of a run has them. Whoever only looks has neither.
class InputTurn {
public:
    virtual ~InputTurn() = default;
    static InputTurn& of_nobody() {
        static InputTurn nobodys;
        return nobodys;
    }

    using Act = std::function<Result<>()>;
    // Around a question to the user, who may be writing, and looks at what he writes: he has the keyboard
    // again, and other runs may act while he thinks. Fails like the question, or when mouse and keyboard
    // don't come back in time.
    virtual Result<> without_input(const Act& ask) { return ask(); }
    // For who only looks, but has to bring a window forward for it.
    virtual Result<> with_input(const Act& act) { return act(); }
};

} // namespace zizo
