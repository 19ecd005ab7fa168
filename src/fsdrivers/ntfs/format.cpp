#include "fsdrivers/ntfs/format.h"

#include <chrono>
#include <limits>

namespace ntfs {

void append(Bytes& bytes, ByteSpan more) { bytes.insert(bytes.end(), more.begin(), more.end()); }

Bytes joined(std::initializer_list<ByteSpan> parts) {
  Bytes bytes;
  for (const ByteSpan part : parts) append(bytes, part);
  return bytes;
}

Bytes makeFileName(FileName fields, Common::WStringView name) {
  if (name.size() > std::numeric_limits<std::uint8_t>::max()) throw FileBadName();
  fields.nameLength = static_cast<std::uint8_t>(name.size());
  return joined({bytesOf(fields), bytesOfText(name)});
}

std::uint64_t ticksNow() {
  using namespace std::chrono;
  return toTicks(duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

}  // namespace ntfs
