// An entry of an MBR or of an extended table, with its absolute place, and with the table that it leads to if it does.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "fdisk/format/mbr.h"

namespace Fdisk {

/// The root stands for the MBR itself and starts at 0. An extended partition carries the first table of its chain, a
/// link the one that it names. What fails is thrown as Mbr::Error.
class MbrRecord {
 public:
  enum TableClass : std::uint32_t {
    ordinaryTable = 0,
    emptyTable = 1,  // no partition, and at most one link
    farTable = 2     // more than a cylinder before its partitions
  };
  static constexpr int anySlot = -1;
  static constexpr std::uint8_t extendedType = 0x05, activeStatus = 0x80;
  /// Of a table sector: the hidden-type record, the disk's signature, the entries and the boot signature.
  static constexpr std::size_t tailSize = 86;

  MbrRecord() = default;
  /// Of type 0. A gap has no disk.
  MbrRecord(SimpleDisk* onDisk, std::uint64_t first, std::uint32_t sectors);
  /// The caller says where it lies.
  static MbrRecord fromEntry(SimpleDisk& onDisk, const Format::MbrSector& holder, unsigned inSlot);
  /// The MBR's own record, still without its table.
  static MbrRecord makeRoot(SimpleDisk& onDisk);
  /// The record of a new table between two that follow each other in the chain; next is null at its end.
  static MbrRecord makeLink(std::uint64_t first, std::uint32_t sectors, MbrRecord& previous, MbrRecord* next);

  std::uint32_t count() const { return entry.count.value(); }
  std::uint64_t end() const { return start + count(); }
  /// An extended partition or a link; not the root.
  bool isExtended() const { return Mbr::isExtendedType(type) && start != 0; }
  bool isData() const { return type != 0 && !Mbr::isExtendedType(type); }

  // All but setHiddenMode choose between the type's forms for CHS and for LBA anew.
  void setType(std::uint32_t newType);
  void setHiddenMode(Mbr::HiddenMode mode);
  void setPrimary(bool isPrimary);
  void setCount(std::uint32_t sectors);
  /// The entry's relative start follows when the record is put into its table.
  void setStart(std::uint64_t first);
  /// The extended partition begins elsewhere. The links of the record's table follow.
  void setExtendedBase(std::uint64_t base);

  // On a record that carries a table; it gets an empty one first.
  /// Notes in the other record where it stands now.
  void putEntry(MbrRecord& other, int inSlot = anySlot);
  void clearSlot(int inSlot);
  void parseTail(std::span<const std::byte, tailSize> tail);
  /// Answers whether it is no ordinary one.
  bool readTable();
  /// Finds what old systems left in the table's last two slots. That is no partition, and stays as it is.
  void markGarbage(std::uint64_t extendedEnd);
  void writeTable();
  TableClass classify(const Format::MbrSector& sector) const;
  void reclassify() { tableClass = classify(ownTable()); }

  SimpleDisk* disk = nullptr;
  Format::MbrEntry entry{};
  std::uint64_t start = 0;
  std::uint64_t tableSector = 0;   // of the table that holds the entry
  std::uint64_t extendedBase = 0;  // the start of its extended partition; 0 for a primary partition
  bool primary = false;            // the entry stands in the MBR
  int slot = anySlot;
  std::uint32_t type = 0;  // its own, whatever the entry shows
  Mbr::HiddenMode hiddenMode = Mbr::Visible;
  std::optional<Format::MbrSector> table;
  std::array<bool, 4> isGarbage{};  // by the table's slots
  TableClass tableClass = ordinaryTable;
  bool changed = false;  // its table, since it was read or written
  /// As Linux counts: by slot, and logical ones from 5. Then two counts from 1 as Windows and DOS go.
  std::array<std::uint32_t, 3> numbers{};

 private:
  Format::MbrSector& ownTable();
  void updateEntry();
  void showType();
};

/// Writes the part of the sector that carries the format. Throws a failure.
void writeTableSector(SimpleDisk& disk, std::uint64_t sector, const Format::MbrSector& table);

}  // namespace Fdisk
