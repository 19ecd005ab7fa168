/*
 * Keeps a separate map from slot number to pointer for each thread, while an atomic counter shared
 * by the threads hands out the numbers.
 */
#include "common/tls_slot.h"

#include <atomic>
#include <map>

namespace Common {

static thread_local std::map<std::uint32_t, void*> values;

std::uint32_t allocateTlsSlot(void* value) {
  static std::atomic<std::uint32_t> next{0};
  const std::uint32_t slot = next++;
  setTlsValue(slot, value);
  return slot;
}

void* getTlsValue(std::uint32_t slot) {
  const auto found = values.find(slot);
  return found == values.end() ? nullptr : found->second;
}

void setTlsValue(std::uint32_t slot, void* value) { values[slot] = value; }

}  // namespace Common
