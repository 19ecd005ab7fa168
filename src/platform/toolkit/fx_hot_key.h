// Access keys: the letter of a caption that is pressed together with Alt.
#pragma once

#include <cstdint>

#include "common/text.h"

/// The key code of the letter behind the mark U+2382; 0 when the text has none.
std::uint32_t fxparsehotkey(Common::WStringView text);
