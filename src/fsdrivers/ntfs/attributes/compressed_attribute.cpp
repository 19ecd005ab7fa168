#include "fsdrivers/ntfs/attributes/compressed_attribute.h"

#include "fsdrivers/ntfs/ntfs_driver.h"
#include "resizer/ntfs/lznt1.h"

namespace ntfs {

/// 0 for a value without units. A sparse one names a size too, but its holes lie anywhere.
std::uint64_t CompressedAttribute::unitSize() const {
  constexpr unsigned largestShift = 4;
  if (!(stored_->flags & AttributeFlag::Compressed) || stored_->compressionUnit == 0) return 0;
  if (stored_->compressionUnit > largestShift) throw FileCorrupt();
  return std::uint64_t{GetClusterSize()} << stored_->compressionUnit;
}

/// The bytes before the unit's hole, which makes it a packed one; nothing for a unit that is stored as it is.
std::optional<std::uint64_t> CompressedAttribute::CollectUnitRuns(std::uint64_t start) const {
  const std::uint64_t first = start / GetClusterSize(), end = (start + unitSize()) / GetClusterSize();
  for (auto run = stored_->runs.Find(first); run != stored_->runs.end() && run->vcn < end; ++run) {
    if (run->isHole()) return (std::max(run->vcn, first) - first) * GetClusterSize();
  }
  return std::nullopt;
}

void CompressedAttribute::DecompressUnit(std::span<std::byte> unit, std::uint64_t start,
                                         std::uint64_t packedSize) const {
  Bytes packed(packedSize);
  ReadClusters(start, packed);
  resizer::Lznt1Decompress(unit, packed);
}

std::size_t CompressedAttribute::Read(std::uint64_t offset, std::span<std::byte> buffer) {
  const std::uint64_t unit = unitSize();
  if (unit == 0) return NonresAttribute::Read(offset, buffer);
  buffer = clip(offset, buffer);
  for (std::span<std::byte> rest = clearUninitialised(offset, buffer); !rest.empty();) {
    const std::uint64_t inUnit = offset % unit, start = offset - inUnit;
    const std::span<std::byte> part = rest.first(std::min<std::uint64_t>(rest.size(), unit - inUnit));
    const std::optional<std::uint64_t> packedSize = CollectUnitRuns(start);
    if (!packedSize) {
      ReadClusters(offset, part);
    } else if (part.size() == unit) {
      DecompressUnit(part, start, *packedSize);
    } else {
      if (lastUnitStart_ != start) {
        lastUnit_.resize(unit);
        DecompressUnit(lastUnit_, start, *packedSize);
        lastUnitStart_ = start;
      }
      std::memcpy(part.data(), &lastUnit_[inUnit], part.size());
    }
    offset += part.size();
    rest = rest.subspan(part.size());
  }
  return buffer.size();
}

SectorRun CompressedAttribute::MapPosition(std::uint64_t offset) const {
  if (stored_->flags & AttributeFlag::Compressed) throw FileNotSupported();
  return NonresAttribute::MapPosition(offset);
}

std::vector<FileRange> CompressedAttribute::GetAllocatedRanges(std::uint64_t offset, std::uint64_t length) const {
  if (isPlain()) return NonresAttribute::GetAllocatedRanges(offset, length);
  return GetStoredRanges(offset, length, std::max<std::uint64_t>(unitSize(), GetClusterSize()));
}

std::size_t CompressedAttribute::Write(std::uint64_t offset, ByteSpan data) {
  if (!isPlain() && GetSize() > 0) throw FileWriteFailed();
  if (!isPlain()) SetSize(0);  // nobody empties a file that is empty
  return NonresAttribute::Write(offset, data);
}

std::uint64_t CompressedAttribute::SetSize(std::uint64_t size) {
  if (isPlain()) return NonresAttribute::SetSize(size);
  if (size != 0) throw FileWriteProtected();
  record_->Change([&] {
    record_->editor().ShrinkAllocation(*stored_, 0);
    StoredAttribute& stored = record_->editor().Edit(*stored_);
    stored.flags &= ~flags;
    stored.compressionUnit = 0;
    stored.dataSize = stored.initialisedSize = 0;
  });
  return 0;
}

/// The old clusters hold the value until the change has ended, and the record goes from them to the new ones at once.
void CompressedAttribute::Unpack() {
  if (isPlain()) return;
  constexpr std::uint64_t portion = 1 << 20;
  const std::uint64_t size = GetSize();
  CompressedAttribute packed(*record_, std::make_shared<StoredAttribute>(*stored_));
  record_->Change([&] {
    SetSize(0);
    SetSizeExactly(size);
    Bytes buffer;
    for (std::uint64_t done = 0; done < size; done += buffer.size()) {
      buffer.resize(std::min(portion, size - done));
      packed.ReadExactly(done, buffer);
      WriteExactly(done, buffer);
    }
  });
}

}  // namespace ntfs
