/*
 * Appends, joins and overlays byte sequences from which NTFS structures are put together.
 */
#include "resizer/ntfs/bytes.h"

#include <algorithm>

#include "resizer/errors.h"

namespace resizer::Ntfs {

void append(Bytes& bytes, ByteSpan more) { bytes.insert(bytes.end(), more.begin(), more.end()); }

Bytes joined(std::initializer_list<ByteSpan> parts) {
  Bytes bytes;
  for (const ByteSpan part : parts) append(bytes, part);
  return bytes;
}

void overwrite(std::span<std::byte> bytes, std::uint64_t offset, ByteSpan part) {
  // The size is compared with what remains behind the offset, because a sum of offset and size
  // could overflow.
  if (offset > bytes.size() || bytes.size() - offset < part.size()) throw internalError("structure out of bounds");
  std::ranges::copy(part, bytes.subspan(offset).begin());
}

}  // namespace resizer::Ntfs
