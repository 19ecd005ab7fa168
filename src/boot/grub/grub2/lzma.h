// The raw LZMA streams in GRUB 2's core images. A failure has the coder's result in its field "token1".
#pragma once

#include <string>
#include <string_view>

#include "common/error.h"

namespace kel {

/// The destination arrives as long as it may get, and is cut to what was made. What was unpacked is all that stays of
/// the source.
[[nodiscard]] Common::Error lzmaDecompress(std::string& destination, std::string_view& source);
[[nodiscard]] Common::Error lzmaCompress(std::string& destination, std::string_view source);

}  // namespace kel
