/*
 * Guesses a disk's scheme from sector 0, cuts the window of sectors that an MBR or GPT place reads
 * through, and sends a visitor to the method for the location's kind. The visitors then gather
 * disk ids or find whole disks without casts, and rawPortionsByDisk runs one of them over an
 * entire layer.
 */
#include "fdisk/core/locations.h"

#include <bit>

#include "fdisk/core/disk.h"
#include "fdisk/core_errors.h"
#include "fdisk/format/mbr.h"

namespace Fdisk {

RawLocation::SchemeCode RawLocation::probeScheme(SimpleDisk& disk) {
  constexpr std::pair<std::uint8_t, SchemeCode> telltaleTypes[] = {
      {0x42, dynamic}, {0x44, type44}, {0x54, type54}, {0x55, type55}, {Format::MbrEntry::protectiveType, protective}};
  Format::MbrSector sector;
  throwIfFailed(Format::readTable(disk, 0, sector));
  // Without the signature the entries aren't looked at; the first two bytes alone decide.
  if (!sector.isSigned()) return sector.bootCode[0] == 'E' && sector.bootCode[1] == 'R' ? apple : plain;
  // The order of the entries decides, not that of the list: type 0x55 followed by 0x42 gives
  // type55.
  for (const Format::MbrEntry& entry : sector.entries) {
    for (const auto& [type, code] : telltaleTypes) {
      if (entry.type == type) return code;
    }
  }
  return plain;
}

// Both lengths start out equal, and count can be set apart later. A clone copies the shared
// pointer, so it reads through the same window.
MbrLocation::MbrLocation(std::uint32_t id, std::uint64_t first, std::uint64_t sectors, SimpleDisk& wholeDisk)
    : diskId(id),
      start(first),
      length(sectors),
      count(sectors),
      window_(std::make_shared<ContiguousDisk>(wholeDisk, first, sectors)) {}

GptLocation::GptLocation(std::uint32_t id, std::uint64_t first, std::uint64_t sectors, std::uint32_t position,
                         const Common::Guid& partitionGuid, const Common::Guid& typeGuid, SimpleDisk& wholeDisk)
    : diskId(id),
      start(first),
      size(sectors),
      index(position),
      partitionGuid_(partitionGuid),
      typeGuid_(typeGuid),
      window_(std::make_shared<ContiguousDisk>(wholeDisk, first, sectors)) {}

PSPortion::Place GptLocation::place() const {
  return {diskId, start, std::bit_cast<std::array<std::uint8_t, 16>>(partitionGuid_)};
}

void RawLocation::accept(LocationVisitor& visitor) { visitor.visitRaw(*this); }
void MbrLocation::accept(LocationVisitor& visitor) { visitor.visitMbr(*this); }
void GptLocation::accept(LocationVisitor& visitor) { visitor.visitGpt(*this); }
void LdmLocation::accept(LocationVisitor& visitor) { visitor.visitLdm(*this); }
void DummyLocation::accept(LocationVisitor&) { throw Error(ErrorCode::operationNotSupported); }
SimpleDisk* DummyLocation::disk() const { throw Error(ErrorCode::operationNotSupported); }

void DiskIdVisitor::visitLdm(LdmLocation& location) {
  for (const auto& [key, piece] : location.subDisks) visitDiskId(piece.diskId);
}

void DiskIdVisitor::visitMissingDisk(DiskMissing& disk) { visitDiskId(disk.id()); }

void DiskIdVisitor::visitExtents(std::span<const LdmExtentEntry> extents) {
  for (const LdmExtentEntry& piece : extents) visitDiskId(piece.diskId);
}

void GetRawLocationVisitor::visitRaw(RawLocation& location) {
  // Sectors are numbered from 0: a last sector of 99 makes a size of 100.
  size = location.disk()->lastSector() + 1;
  diskId = location.diskId;
  found = true;
}

// The pointers lead into the layer and end with its entries. Of two portions with the same disk
// id, the first one stays.
std::map<std::uint32_t, const PSPortion*> rawPortionsByDisk(const PortionMap& layer) {
  std::map<std::uint32_t, const PSPortion*> portions;
  for (const auto& [id, portion] : layer) {
    // A fresh one for each portion, since found never goes back to false.
    GetRawLocationVisitor raw;
    portion.location().accept(raw);
    if (raw.found) portions.emplace(raw.diskId, &portion);
  }
  return portions;
}

}  // namespace Fdisk
