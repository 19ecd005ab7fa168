#include "fsdrivers/ntfs/attributes/encrypted_attribute.h"

namespace ntfs {

std::vector<FileRange> EncryptedAttribute::GetAllocatedRanges(std::uint64_t offset, std::uint64_t length) const {
  if (stored_->flags & AttributeFlag::Sparse) return GetStoredRanges(offset, length, GetClusterSize());
  return NonresAttribute::GetAllocatedRanges(offset, length);
}

/// The last sector counts as a whole: its bytes behind the end are part of the cipher text.
std::size_t EncryptedAttribute::ReadRaw(std::uint64_t offset, std::span<std::byte> buffer) {
  if (offset % GetBlockSize() || buffer.size() % GetBlockSize()) throw FileReadFailed();
  buffer = buffer.first(roundUp(clip(offset, buffer).size(), GetBlockSize()));
  ReadClusters(offset, buffer.first(roundUp(clearUninitialised(offset, buffer).size(), GetBlockSize())));
  return buffer.size();
}

std::size_t EncryptedAttribute::Read(std::uint64_t offset, std::span<std::byte> buffer) {
  if (stored_->flags & AttributeFlag::Compressed) throw FileCorrupt();  // Windows does one or the other
  if (!cipher_) cipher_.emplace(EFSData::Create(*record_).GetFileEncryptionKey());
  buffer = clip(offset, buffer);
  std::ranges::fill(buffer, std::byte{0});
  for (const FileRange& range : GetStoredRanges(offset, clearUninitialised(offset, buffer).size(), GetClusterSize())) {
    const std::uint64_t inUnit = range.offset % EfsCipher::unit;
    Bytes units(roundUp(inUnit + range.length, EfsCipher::unit));
    ReadClusters(range.offset - inUnit, units);
    cipher_->DecryptSectors(range.offset - inUnit, units);
    std::memcpy(&buffer[range.offset - offset], &units[inUnit], range.length);
  }
  return buffer.size();
}

}  // namespace ntfs
