#pragma once

#include "base/clock.h"
#include "base/json.h"
#include "desktop/screen_capture.h"

#include <functional>
#include <optional>
#include <stop_token>
#include <string_view>

namespace zizo {

// The model points with numbers from 0 to 1000 across the last picture, whatever its size; 1000 lies just
// beyond its last pixel. Fails, with what it has to do, when one is missing or there is no picture yet.
Result<Point> map_normalized_point(std::optional<double> x, std::optional<double> y, const Screenshot& last);

// Waits until the screen no longer changes, for so long at most, and takes the picture for the model. A busy
// program looks at rest before it has begun: so it also waits until the picture shows an effect, where
// somebody can tell. None when the screen can't be pictured or the stop came.
std::optional<Screenshot>
capture_after_settle(ScreenCapture& capture, Milliseconds settle, std::stop_token stop = {},
                     Clock& clock = system_clock(),
                     const std::function<bool(const Screenshot&)>& shows_effect = {});

// A picture as a part of the conversation with the model. From a data URL only when it is a PNG or a JPEG.
Json inline_data(const Picture& picture);
std::optional<Json> data_url_to_inline_data(std::string_view data_url);

} // namespace zizo
