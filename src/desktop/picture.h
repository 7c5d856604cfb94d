#pragma once

#include "base/result.h"
#include "platform/pixels.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Smaller, with its proportions, when a side is longer than that; else the same picture.
Pixels fit_longest_side(const Pixels& picture, std::int32_t longest_side);

Result<std::string> encode_png(const Pixels& picture);
Result<std::string> encode_jpeg(const Pixels& picture, int quality); // 1 to 100
Result<Pixels> decode_picture(std::string_view file);                // PNG or JPEG, told by its content

// A picture as a model gets it: its JPEG. It becomes a data URL only where it leaves the program.
struct Jpeg {
    std::string file;
    std::string data_url() const;
};
Result<Jpeg> jpeg_of(const Pixels& picture, std::int32_t longest_side, int quality);
Result<std::string> png_data_url(const Pixels& picture);

// What a picture looks like from afar, 48 × 32 grey values: enough to see whether something on the screen
// changed.
using PictureSignature = std::vector<std::uint8_t>;
PictureSignature signature_of(const Pixels& picture);
bool looks_changed(const PictureSignature& before, const PictureSignature& after);

} // namespace zizo
