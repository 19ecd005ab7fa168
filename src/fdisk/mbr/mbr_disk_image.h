// All tables of one MBR disk in memory: reading, listing, editing and writing them back.
#pragma once

#include <vector>

#include "fdisk/mbr/mbr_record.h"
#include "fdisk/mbr/write_plan.h"

namespace Fdisk {

/// Reading repairs nothing, and only what differs from the disk is written. An edit that throws may leave the image
/// half changed: edit a copy.
class MbrDiskImage {
 public:
  using Records = std::vector<MbrRecord>;

  explicit MbrDiskImage(SimpleDisk& disk) : disk_(&disk) {}
  void swap(MbrDiskImage& other) { std::swap(*this, other); }

  /// Fails for the whole disk when one table is unreadable or unsigned.
  [[nodiscard]] Common::Error read();
  /// The root alone. Throws.
  void readSector0();
  /// A table without entries. It reads sector 0, whose boot code stays. Throws.
  void initEmpty();
  bool hasEntriesOnDisk() const;
  /// One that was just made or emptied could pass for the boot sector of an older file system that has the disk as a
  /// whole.
  void signEmptyTable();
  /// Sector 0 is to hold no table and no signatures; its boot code stays.
  void clearSector();
  /// Whether the disk holds the tables that were last read or written.
  [[nodiscard]] Common::Error checkUnchanged() const;
  /// Fails when the tables contradict each other, or have misplaced entries.
  [[nodiscard]] Common::Error checkSound() const;
  /// Entries that overlap another or end behind the disk. A protective one may do both.
  std::size_t countMisplaced() const;

  /// Whether the tables can reach the disk in an order that survives a power cut.
  bool canWrite() const;
  // A failure is thrown.
  Common::Error write();
  /// Only sector 0.
  void writeImage();
  /// Of sector 0 only the tail is taken.
  [[nodiscard]] Common::Error writeSectors(std::uint64_t first, void* buffer, std::uint64_t count);

  SimpleDisk& disk() const { return *disk_; }
  std::uint32_t lastSector32() const { return MbrRecord::makeRoot(*disk_).count(); }
  /// By their starts, the root first.
  const Records& records() const { return records_; }
  void numberPartitions();
  /// The partitions, and the gaps as records of type 0: from the start of a track to the end of a cylinder.
  Records listLayout() const;

  /// Never the root.
  Records::iterator findAtOrAfter(std::uint64_t sector);
  MbrRecord& findContainer(const MbrRecord& record) { return tableAt(record.extendedBase); }
  MbrRecord& findTable(const MbrRecord& record) { return tableAt(record.tableSector); }
  /// Behind the last sector that the extended partition's tables and partitions take, or a link's own.
  std::uint64_t contentEnd(const MbrRecord& extended) const;

  // Edits. A partition is named by its start, and the answers are copies. Tables that contradict each other are never
  // edited. A logical partition's table lies at the given start, and the partition begins with the next track.
  MbrRecord addPartition(std::uint64_t start, std::uint64_t count, bool primary, std::uint32_t type, bool alignStart,
                         bool alignEnd);
  MbrRecord addPrimary(std::uint64_t start, std::uint64_t count, std::uint32_t type, bool alignStart, bool alignEnd);
  MbrRecord addLogical(std::uint64_t start, std::uint64_t count, std::uint32_t type, bool alignStart, bool alignEnd);
  MbrRecord addExtendedWithLogical(std::uint64_t start, std::uint64_t count, std::uint32_t type);
  /// Inserts nothing.
  MbrRecord makeLogical(std::uint64_t tableSector, std::uint64_t count, std::uint32_t type, std::uint64_t base) const;
  /// Answers whether its extended table went with it.
  bool removePartition(std::uint64_t start);
  bool setType(std::uint64_t start, std::uint32_t type);
  MbrRecord setHiddenMode(std::uint64_t start, Mbr::HiddenMode mode);
  bool setBootIndicator(std::uint64_t start, std::uint8_t status);
  /// The partition keeps its sectors. As a logical one it needs a free one in front for its table.
  MbrRecord setPrimary(std::uint64_t start, bool primary);
  /// To exactly this place, which is that of the partition itself. Slot, status and hidden mode stay.
  MbrRecord moveResize(std::uint64_t start, std::uint64_t newStart, std::uint64_t newCount);
  /// Drops empty tables, and moves far ones to the cylinder of their partition.
  void normalise() { normalise(0, UINT64_MAX); }
  /// The first table of the chain takes the extended partition's start with it.
  void moveTable(const MbrRecord& extended, std::uint64_t newStart);

 private:
  MbrRecord& root() { return records_.front(); }
  MbrRecord& tableAt(std::uint64_t sector);
  MbrRecord& partitionAt(std::uint64_t start);
  MbrRecord* container();
  MbrRecord* linkedFrom(const MbrRecord& table);
  void insert(const MbrRecord& record);
  void erase(const MbrRecord& record);
  void putBack(MbrRecord& record) { findTable(record).putEntry(record, record.slot); }
  Mbr::Tables tables() const;
  Common::Error giveBackUnused(const Mbr::Tables& old) const;

  bool contradictsItself() const;
  void requireEditable() const;
  bool isFree(std::uint64_t first, std::uint64_t count, const MbrRecord& old = {}) const;
  void requireFree(std::uint64_t first, std::uint64_t count, const MbrRecord& old = {}) const;
  void requireNoContainerIn(std::uint64_t first, std::uint64_t count) const;
  std::uint64_t tableSectorBefore(std::uint64_t start) const;

  MbrRecord insertPrimary(MbrRecord partition, int slot, const MbrRecord& old = {});
  MbrRecord insertLogical(MbrRecord partition, const MbrRecord& formerContainer = {});
  void fitToContent(MbrRecord& extended);
  void rebase(std::uint64_t oldBase, std::uint64_t newBase);
  void dropEmptyTables();
  /// Without entries, the table would count as the boot record of a file system over the whole disk. Where none was,
  /// code stands in the place of the disk's signature, too.
  void dropFileSystemUnderTable(bool wasTable);
  /// Moves only far tables whose sectors lie there. The place of another may be in a partition that somebody wants
  /// back.
  void normalise(std::uint64_t first, std::uint64_t count);
  void makeRoomBetweenTables(std::uint64_t first, std::uint64_t count);
  void dropFirstTable();

  SimpleDisk* disk_;
  Records records_;
  Mbr::Tables onDisk_;
  bool isDamaged_ = false;
};

}  // namespace Fdisk
