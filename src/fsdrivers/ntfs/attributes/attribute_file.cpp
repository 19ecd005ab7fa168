#include "fsdrivers/ntfs/attributes/attribute_file.h"

namespace ntfs {

std::size_t ReadAttributeAligned(Attribute& attribute, std::uint64_t offset, std::span<std::byte> buffer) {
  if (offset >= attribute.GetSize()) return 0;
  buffer = buffer.first(std::min<std::uint64_t>(buffer.size(), attribute.GetSize() - offset));
  // A short read is one transfer through the cache; cut up, it would be three.
  constexpr std::size_t leastCut = 128 << 10;
  const std::uint64_t sector = attribute.GetBlockSize();
  if (buffer.size() < std::max<std::uint64_t>(leastCut, sector)) return attribute.Read(offset, buffer);

  const std::size_t head = roundUp(offset, sector) - offset, tail = head + (buffer.size() - head) / sector * sector;
  std::size_t done = attribute.Read(offset, buffer.first(head));
  done += attribute.ReadDirect(offset + head, buffer.subspan(head, tail - head));
  return done + attribute.Read(offset + tail, buffer.subspan(tail));
}

}  // namespace ntfs
