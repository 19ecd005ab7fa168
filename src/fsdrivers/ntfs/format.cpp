/*
 * Builds the bytes of a $FILE_NAME value and reads the system clock in ticks.
 */
#include "fsdrivers/ntfs/format.h"

#include <chrono>
#include <limits>

namespace ntfs {

Bytes makeFileName(FileName fields, Common::WStringView name) {
  // The length is kept in one byte: 255 units fit, 256 throw.
  if (name.size() > std::numeric_limits<std::uint8_t>::max()) throw FileBadName();
  fields.nameLength = static_cast<std::uint8_t>(name.size());
  return joined({bytesOf(fields), bytesOfText(name)});
}

std::uint64_t ticksNow() {
  using namespace std::chrono;
  return toTicks(duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

}  // namespace ntfs
