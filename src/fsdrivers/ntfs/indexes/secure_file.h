// $Secure, where a volume of version 3 keeps each security descriptor once. Files name theirs by its id.
#pragma once

#include "fsdrivers/ntfs/indexes/index.h"

namespace ntfs {

class SecureFile {
 public:
  /// Two lists of 64 KiB, an owner and a group.
  static constexpr std::size_t largestDescriptor = 132 << 10;

  explicit SecureFile(NTFSDriver& driver);

  /// Stores the descriptor unless an equal one is there. 0 for an empty one.
  std::uint32_t GetSecurityId(ByteSpan descriptor);
  Bytes ReadDescriptor(std::uint32_t id);

 private:
  /// MoveNext() leads to it, if there is one.
  IndexIterator FindFirstSdhEntry(std::uint32_t hash);
  std::optional<std::uint32_t> findEqual(ByteSpan descriptor, std::uint32_t hash);
  void FindLastSiiEntry();
  std::uint32_t add(ByteSpan descriptor, std::uint32_t hash);
  Bytes read(const disk::SecurityHeader& header);

  const FileRecordRef record_;
  const AttributeRef stream_;
  Index byId_, byHash_;
  // Found for the first new descriptor
  std::uint32_t nextId_ = 0;
  std::uint64_t end_ = 0;  // of the last one in the stream
};

}  // namespace ntfs
