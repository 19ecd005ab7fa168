// Texts that the engine answers by their address.
#pragma once

#include <cstdint>

#include "engine/lu_api.h"
#include "processor/string.h"

namespace LuProcessor {

/// Empty when the engine has none.
inline Processor::String engineText(std::uint32_t query) {
  return Processor::String(reinterpret_cast<const char16_t*>(lu_api_get(query)));
}

}  // namespace LuProcessor
