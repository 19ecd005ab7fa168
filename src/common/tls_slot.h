// Values of which each thread has its own, under numbers that are drawn while the program runs.
#pragma once

#include <cstdint>

namespace Common {

/// A new slot. It holds the value for the calling thread, and null for all others.
std::uint32_t allocateTlsSlot(void* value);
void* getTlsValue(std::uint32_t slot);
void setTlsValue(std::uint32_t slot, void* value);

}  // namespace Common
