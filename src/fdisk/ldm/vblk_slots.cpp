/*
 * Reads, writes and finds single slots, though the disk is accessed by whole sectors. WriteVBLK
 * therefore reads the sector, replaces one slot in it and writes it back, which keeps the
 * neighbours. Reading and writing share readSectorOf, which checks the index and finds the sector.
 */
#include "fdisk/ldm/vblk_slots.h"

#include <cstring>

#include "common/byte_view.h"

namespace Fdisk::Ldm {

namespace {

constexpr std::uint32_t slotsPerSector = sectorSize / vblkSize;

using Sector = std::array<std::byte, sectorSize>;

Common::Error readSectorOf(SimpleDisk& disk, const DatabaseHeads& heads, std::uint32_t index, Sector& sector) {
  // An index equal to the slot count passes here, for it may be read. WriteVBLK refuses it itself.
  if (index < firstVblkIndex || index > heads.slotCount()) return ldmError(ErrorCode::ldmNoSuchSlot);
  return readSectors(disk, heads.vblkAreaStart + index / slotsPerSector, sector);
}

}  // namespace

Common::Error readVblk(SimpleDisk& disk, const DatabaseHeads& heads, std::uint32_t index, VblkSlot& slot) {
  Sector sector;
  Common::Error error = readSectorOf(disk, heads, index, sector);
  // The remainder is the slot's place in its sector: with four to a sector, index 6 is the third
  // slot of sector 1.
  if (error.ok()) std::memcpy(slot.data(), &sector[index % slotsPerSector * vblkSize], vblkSize);
  return error;
}

Common::Error WriteVBLK(SimpleDisk& disk, const DatabaseHeads& heads, std::uint32_t index, const VblkSlot& slot) {
  Sector sector;
  const bool isBehindRecords = index == heads.slotCount();
  Common::Error error = isBehindRecords ? ldmError(ErrorCode::ldmNoSuchSlot) : readSectorOf(disk, heads, index, sector);
  // Errors are only told apart for the trace. All of them return below, before the sector is
  // changed.
  if (error.code() == ErrorCode::ldmNoSuchSlot) {
    const bool isOfVmdb = index < firstVblkIndex;
    ldmTrace("WriteVBLK: Invalid VBLK index (%s)", isOfVmdb ? "less 4" : "out of range");
  } else if (error.failed()) {
    ldmTrace("WriteVBLK: Error read VBLK");
  }
  if (error.failed()) return error;
  std::memcpy(&sector[index % slotsPerSector * vblkSize], slot.data(), vblkSize);
  error = writeSectors(disk, heads.vblkAreaStart + index / slotsPerSector, sector);
  if (error.failed()) ldmTrace("WriteVBLK: Error write VBLK");
  return error;
}

std::optional<std::uint32_t> findVblkIndex(SimpleDisk& disk, const DatabaseHeads& heads, std::uint32_t groupNumber,
                                           std::uint16_t recordNumber) {
  // Reads the disk once for each slot until one matches, and stops before the index that lies
  // behind the records.
  for (std::uint32_t index = firstVblkIndex; index < heads.slotCount(); ++index) {
    VblkSlot slot{};
    if (readVblk(disk, heads, index, slot).failed()) {
      ldmTrace("I/O error read VBLK");
      continue;
    }
    const VblkHeader header = *Common::ByteView(slot).at<VblkHeader>(0);
    // A block count of 0 marks a free slot. Without this test, one full of zeros would match group
    // 0 and record 0.
    const bool isUsed = header.blockCount.value() != 0;
    if (isUsed && header.groupNumber.value() == groupNumber && header.recordNumber.value() == recordNumber)
      return index;
  }
  return std::nullopt;
}

}  // namespace Fdisk::Ldm
