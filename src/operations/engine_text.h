// Texts that the engine answers by their address.
#pragma once

#include <cstdint>

#include "common/escape_markup.h"
#include "engine/lu_api.h"
#include "processor/string.h"

namespace LuProcessor {

/// Empty when the engine has none. Labels and names come from disks: their controls are blanks here.
inline Processor::String engineText(std::uint32_t query) {
  const auto* text = reinterpret_cast<const char16_t*>(lu_api_get(query));
  return text ? Processor::String(withoutControls(text)) : Processor::String();
}

}  // namespace LuProcessor
