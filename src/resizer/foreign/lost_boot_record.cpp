#include "resizer/foreign/lost_boot_record.h"

#include <cstring>
#include <utility>

#include "fdisk/buffer.h"
#include "resizer/framework/boot_record.h"
#include "resizer/recognition.h"

namespace resizer {

namespace {

/// The disk as it was before, for reading only.
class RepairedDisk : public Fdisk::SimpleDisk {
 public:
  RepairedDisk(SimpleDisk& disk, const Fdisk::AlignedBuffer& firstSector) : disk_(disk), firstSector_(firstSector) {
    sectorSize_ = disk.sectorSize();
    lastSector_ = disk.lastSector();
    geometry_ = disk.geometry();
  }
  Common::Error io(IoOp, std::uint64_t first, void* buffer, std::uint64_t count) override {
    const Common::Error error = disk_.io(IoOp::Read, first, buffer, count);
    if (first == 0 && count != 0 && error.ok()) std::memcpy(buffer, firstSector_.data(), sectorSize_);
    return error;
  }

 private:
  SimpleDisk& disk_;
  const Fdisk::AlignedBuffer& firstSector_;
};

}  // namespace

std::optional<VolumeWithoutBootRecord> findVolumeWithoutBootRecord(Fdisk::SimpleDisk& disk) {
  constexpr std::uint64_t usualFat32Copy = 6, exFatCopy = 12;
  const std::pair<std::uint32_t, std::uint64_t> copies[] = {
      {FSType::ntfs, disk.lastSector()}, {FSType::fat32, usualFat32Copy}, {FSType::exFat, exFatCopy}};
  for (const auto& [type, place] : copies) {
    Fdisk::AlignedBuffer copy(disk.sectorSize());
    BootRecord record;
    if (place > disk.lastSector() || disk.io(IoOp::Read, place, copy.data(), 1).failed()) continue;
    std::memcpy(&record, copy.data(), sizeof record);
    if (!record.isValid() || record.backupSector(type) != place) continue;
    RepairedDisk repaired(disk, copy);
    GenericPartitionInfo volume;
    volume.drive = &repaired;
    volume.size = disk.lastSector() + 1;
    volume.candidates = 1u << type;
    if (ProbePartition(volume).failed() || volume.type != type || HasLostItsFolders(volume)) continue;
    if (const std::uint64_t lastUse = FindLastWrite(volume).value_or(0))
      return VolumeWithoutBootRecord{type, volume.fileSystemSize, lastUse};
  }
  return std::nullopt;
}

}  // namespace resizer
