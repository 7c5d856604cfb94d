#pragma once

#include "base/result.h"

#include <string>
#include <utility>

namespace zizo {

// Why a run's step was not carried out, for people too, and what the model has to do about it.
inline std::unexpected<Failure> nothing_done(std::string why, std::string advice) {
    return fail(std::move(why) + ", so nothing was done.", std::move(advice));
}

} // namespace zizo
