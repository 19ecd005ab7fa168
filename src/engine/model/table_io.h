// How the model's tables get from the disk and back.
#pragma once

#include "engine/model/stddisk.h"
#include "fdisk/format/gpt.h"

/// In bytes. Not all disks tell that they have such large sectors, and some tell nonsense.
inline constexpr std::uint32_t usualPhysicalSize = 4096;

/// A disk as its medium answers: a table that is written back must not come from skipped sectors. Only a known bad
/// start isn't tried again.
class Medium : public Fdisk::SimpleDisk {
 public:
  explicit Medium(stddisk& disk) : disk_(disk) {
    sectorSize_ = disk.sectorSize();
    lastSector_ = disk.lastSector();
    geometry_ = disk.geometry();
  }
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // In a commit the user may want to try a write again. What is read here is written back, so nothing may be skipped.
    return operation == IoOp::Read ? disk_.readExactly(first, buffer, count)
                                   : disk_.io(operation, first, buffer, count);
  }
  [[nodiscard]] Common::Error knownFailureAt(std::uint64_t sector) const { return disk_.knownFailureAt(sector); }
  [[nodiscard]] Common::Error sync() override { return disk_.sync(); }

 private:
  stddisk& disk_;
};

/// What the disk holds, as a layout of its own. Draws ids.
DiskLayout readTables(stddisk& disk);

/// Whether the disk's empty table may be only what a RAID has left in sector 0 that still has the disk.
bool isLeftByMember(stddisk& disk);

/// Whether no volume can begin at the sector, not even one that is encrypted.
bool isBlank(stddisk& disk, std::uint64_t first);
/// Whether an entry without a type leads to anything but an extended partition. Linux shows such a partition, and one
/// that begins with zeros may have its data farther in.
bool mayBeInUse(stddisk& disk, const Fdisk::Format::MbrEntry& entry, std::uint64_t tableSector);
/// The same for one of this table, which may have been a link.
bool mayBeInUse(const MbrTableHolder& table, const Fdisk::Format::MbrEntry& entry);
/// Whether the entry goes when a partition comes to this place: it lost its type, and describes just that partition or
/// the extended one around it, or seems to be empty. Only the user puts a partition over such a one.
bool givesWay(const MbrTableHolder& table, const MbrTableHolder::Entry& entry, std::uint64_t first,
              std::uint64_t count);
/// The one of these that the partition gets in any case.
std::optional<unsigned> findDeletedEntry(const MbrTableHolder& table, std::uint64_t first, std::uint64_t count);

/// On another disk partitions get ids of their own.
DiskLayout duplicateLayout(const DiskLayout& source, stddisk& to);
/// An empty layout. Where a GPT has no room it is an MBR.
DiskLayout makeLayout(std::uint32_t style, stddisk& disk);
/// The GPT with its entries, but without partitions, behind an MBR that is still to be written.
DiskLayout newGptLayout(stddisk& disk, const Fdisk::Format::Gpt& gpt);

/// Not 0, and no other disk of the computer has it.
std::uint32_t makeDiskSignature(const stddisk& disk);

/// How many sectors a table writes anew from the first one on, where that can't be read.
std::uint64_t countRenewedSectors(const stddisk& disk);

/// Ends every change of a table: builds the disk's lists anew and, if the change is direct, first writes it and tells
/// the system. After a write that failed the model shows what the disk holds; no holder of the disk survives that.
[[nodiscard]] Common::Error finishTableChange(stddisk& disk, bool direct);
