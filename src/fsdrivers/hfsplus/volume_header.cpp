/*
 * Holds one copy of the volume header in memory, tests it, changes it and writes it back through
 * the cache. The constructor checks nothing, so isSound has to be asked before the fields are
 * relied on. The marks, the date and CopyFrom alter this object alone, and Flush then carries it
 * to its sector.
 */
#include "fsdrivers/hfsplus/volume_header.h"

#include <bit>
#include <ctime>

namespace hfsplus {

namespace {

// 24107 days of 86400 seconds.
constexpr std::uint32_t secondsFrom1904To1970 = 2082844800;

}  // namespace

std::uint32_t CurrentHFSDate() { return UnixMillisecondsToHFSDate(std::int64_t{std::time(nullptr)} * 1000); }

std::uint32_t UnixMillisecondsToHFSDate(std::int64_t milliseconds) {
  return static_cast<std::uint32_t>(milliseconds / 1000 + secondsFrom1904To1970);
}

std::uint64_t HFSDateToUnixMilliseconds(std::uint32_t date) {
  // The subtraction has to wrap in 32 bits before it is widened: date 0 gives 2212122496 seconds,
  // which is in 2040.
  return std::uint64_t{date - secondsFrom1904To1970} * 1000;
}

HFSPlusVolumeHeader::HFSPlusVolumeHeader(FileSystemDriver& driver, std::uint64_t position)
    : VolumeHeader{}, driver_(driver), position_(position) {
  // Read through the base, so the bytes fill the disk's fields and leave driver_ and position_
  // alone.
  driver.ReadBytes(position, std::as_writable_bytes(std::span(static_cast<VolumeHeader*>(this), 1)));
}

SectorRun HFSPlusVolumeHeader::GetBlockArea(std::uint64_t position) const {
  if (position >= sizeof(VolumeHeader) || position % driver_.GetBlockSize() != 0) throw FileCorrupt();
  // The sector that holds the header's first byte, whatever position was asked for. A header at
  // byte 1024 is in sector 2 of 512 bytes, or in sector 0 of 4096.
  return {position_ / driver_.GetBlockSize(), 1};
}

bool HFSPlusVolumeHeader::IsBadSignature() const {
  return !(signature.value() == plusSignature && version.value() == 4) &&
         !(signature.value() == extendedSignature && version.value() == 5);
}

bool HFSPlusVolumeHeader::IsBadBlockSize() const {
  // 0 has no single bit and is refused too. A block smaller than a sector would make the ratio in
  // BlocksToDeviceBlocks 0.
  return !std::has_single_bit(blockSize.value()) || blockSize.value() < driver_.GetBlockSize();
}

bool HFSPlusVolumeHeader::ExceedsVolume() const {
  return volumeBytes() / driver_.GetBlockSize() > driver_.GetBlockCount();
}

bool HFSPlusVolumeHeader::IsForkDataValid(const ForkData& fork, std::uint32_t id) const {
  // The attributes and startup files may be empty; the other three may not.
  if (fork.logicalSize.value() == 0) return id == NodeId::attributesFile || id == NodeId::startupFile;
  std::uint64_t sum = 0;
  for (const ExtentDescriptor& extent : fork.extents) {
    const std::uint64_t first = extent.startBlock.value(), count = extent.blockCount.value();
    // An empty extent ends the list, and the sum must then be exact: for a total of 10 blocks, 6
    // and 4 pass, but 6 and 3 don't.
    if (count == 0) return sum == fork.totalBlocks.value();
    if (first == 0 || first + count > totalBlocks.value()) return false;
    sum += count;
  }
  // The file of further extents has none of its own.
  return sum == fork.totalBlocks.value() || id != NodeId::extentsFile;
}

bool HFSPlusVolumeHeader::HasBadForkData() const {
  return !IsForkDataValid(allocationFile, NodeId::allocationFile) ||
         !IsForkDataValid(extentsFile, NodeId::extentsFile) || !IsForkDataValid(catalogFile, NodeId::catalogFile) ||
         !IsForkDataValid(attributesFile, NodeId::attributesFile) || !IsForkDataValid(startupFile, NodeId::startupFile);
}

void HFSPlusVolumeHeader::MarkMounted() {
  // From here until MarkUnmounted swaps the two bits back, WasNotUnmounted is true. Once flushed,
  // that shows the next mount that the volume was left in use.
  attributes = (attributes.value() | inconsistent) & ~std::uint32_t{unmounted};
  lastMountedVersion = fourCharacters("QRVX");
  add(writeCount, 1);
  TouchModifyDate();
}

void HFSPlusVolumeHeader::MarkUnmounted() {
  attributes = (attributes.value() | unmounted) & ~std::uint32_t{inconsistent};
}

void HFSPlusVolumeHeader::TouchModifyDate() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  // Shifted by the zone's offset: one hour east of UTC adds 3600 seconds.
  modifyDate = UnixMillisecondsToHFSDate((std::int64_t{now} + local.tm_gmtoff) * 1000);
}

void HFSPlusVolumeHeader::CopyFrom(const VolumeHeader& other) {
  // A field missing from these lists keeps its own value, as attributes and lastMountedVersion do.
  for (u32 VolumeHeader::*field :
       {&VolumeHeader::modifyDate, &VolumeHeader::fileCount, &VolumeHeader::folderCount, &VolumeHeader::freeBlocks,
        &VolumeHeader::nextAllocation, &VolumeHeader::nextCatalogId, &VolumeHeader::writeCount}) {
    this->*field = other.*field;
  }
  for (ForkData VolumeHeader::*fork :
       {&VolumeHeader::allocationFile, &VolumeHeader::extentsFile, &VolumeHeader::catalogFile,
        &VolumeHeader::attributesFile, &VolumeHeader::startupFile}) {
    this->*fork = other.*fork;
  }
  encodings = other.encodings;
  finderInfo = other.finderInfo;
}

void HFSPlusVolumeHeader::Flush(WritePhase phase) {
  // Seen as the base, so that comparing and storing take the disk's fields without the members
  // added to them.
  const VolumeHeader& image = *this;
  const BlockRef sector = driver_.GetBlocks(GetBlockArea().first, 1);
  const std::uint64_t offset = position_ % driver_.GetBlockSize();
  if (!std::ranges::equal(bytesOf(sector.load<VolumeHeader>(offset)), bytesOf(image)))
    sector.store(offset, image, phase);
}

}  // namespace hfsplus
