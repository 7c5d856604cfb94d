#pragma once

#include "base/result.h"
#include "platform/pixels.h"

#include <array>
#include <cstdint>
#include <string>

namespace zizo {

// What a picture looks like from afar: 48 × 32 grey values. Enough to see whether something on the screen has
// changed.
using PixelSignature = std::array<std::uint8_t, 48 * 32>;
PixelSignature signature_of(const Pixels& pixels);
bool screen_changed(const PixelSignature& before, const PixelSignature& after);
// Closer than that: sees a short word that has come or gone, but no blinking caret.
bool shows_something_else(const Pixels& before, const Pixels& after);

// A picture on its way to a model. It becomes a data URL only where it leaves the program.
struct Picture {
    Pixels pixels; // as the JPEG shows them
    std::string jpeg;
    PixelSignature signature;

    std::string data_url() const;
};

// As JPEG of that quality (1 to 100), made smaller first when a side is longer than that.
Result<Picture> jpeg_picture(const Pixels& pixels, std::int32_t longest_side, int quality);

// Smaller, with its proportions, when a side is longer than that; else the same pixels.
Pixels fit_longest_side(const Pixels& pixels, std::int32_t longest_side);
Result<std::string> png_data_url(const Pixels& pixels);

} // namespace zizo
