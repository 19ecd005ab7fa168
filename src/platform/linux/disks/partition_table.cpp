/*
 * Turns the table that a disk's first sector holds or announces into a list of partitions sorted
 * by number. An entry of type 0xEE sends the reading to the GPT; otherwise the MBR's own entries
 * are taken, and an extended one brings in the logical ones chained behind it. Whatever is found
 * goes through List::add, which knows the disk's size, while List::nextLogical runs on across
 * extended partitions so that their numbers don't repeat.
 */
#include "platform/linux/disks/partition_table.h"

#include <algorithm>

#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/format/remains.h"

namespace vx {
namespace {

using Fdisk::Format::ExtendedTable;
using Fdisk::Format::MbrEntry;
using Fdisk::Format::MbrSector;

constexpr std::uint8_t protectiveType = 0xEE;

class List {
 public:
  explicit List(const Fdisk::SimpleDisk& disk) : sectors_(disk.lastSector() + 1) {}

  void add(TablePartition partition) {
    // The second test also keeps the subtraction below from wrapping. On a disk of 1000 sectors an
    // entry with first 900 and count 200 has room 100: one of an MBR is cut to 100, one of a GPT
    // is dropped.
    if (partition.count == 0 || partition.first >= sectors_) return;
    // The kernel shows what is left of a partition on a smaller disk, but none of a GPT's.
    const std::uint64_t room = sectors_ - partition.first;
    if (partition.isGpt && partition.count > room) return;
    partition.count = std::min(partition.count, room);
    partitions.push_back(partition);
  }

  std::vector<TablePartition> partitions;
  std::uint32_t nextLogical = 5;  // there may be two extended partitions

 private:
  const std::uint64_t sectors_;
};

void addGpt(const Fdisk::Format::Gpt& table, List& list) {
  for (std::uint32_t slot = 0; slot < table.slots(); ++slot) {
    const Fdisk::Format::GptEntry entry = table.entry(slot);
    // The last sector belongs to the partition: 2048 to 4095 makes 2048 sectors.
    if (entry.isFree() || entry.last.value() < entry.first.value()) continue;
    list.add({{slot + 1, entry.first.value(), entry.last.value() - entry.first.value() + 1},
              false,
              true,
              entry.type,
              entry.unique});
  }
}

void addLogical(Fdisk::SimpleDisk& disk, const MbrEntry& extended, List& list) {
  for (const ExtendedTable& table :
       Fdisk::Format::readExtendedTables(disk, extended.start.value(), extended.count.value())) {
    for (unsigned slot = 0; slot < table.table.entries.size(); ++slot) {
      const MbrEntry& entry = table.table.entries[slot];
      const std::uint64_t start = entry.start.value(), count = entry.count.value();
      if (count == 0 || Fdisk::Format::isExtendedType(entry.type) || table.isGarbage(slot)) continue;
      // The start counts from the sector of its own table. An entry of type 0 or start 0 isn't
      // listed but still uses up a number, so 6 follows a skipped 5.
      if (entry.type != 0 && start != 0) list.add({{list.nextLogical, table.sector + start, count}});
      ++list.nextLogical;
    }
  }
}

void addPrimary(Fdisk::SimpleDisk& disk, const MbrEntry& entry, std::uint32_t slot, List& list) {
  if (entry.type == 0) return;
  TablePartition partition{{slot + 1, entry.start.value(), entry.count.value()}};
  partition.isExtended = Fdisk::Format::isExtendedType(entry.type);
  list.add(partition);
  if (partition.isExtended) addLogical(disk, entry, list);
}

}  // namespace

Common::Error readPartitionTable(Fdisk::SimpleDisk& disk, std::vector<TablePartition>& partitions) {
  partitions.clear();
  MbrSector table;
  if (Common::Error error = Fdisk::Format::readTable(disk, 0, table); error.failed()) return error;
  if (!table.isSigned()) return {};
  const auto& entries = table.entries;
  List list(disk);
  if (std::any_of(entries.begin(), entries.end(), [](const MbrEntry& e) { return e.type == protectiveType; })) {
    // A GPT without a good primary table gives an empty list, not the MBR's entries.
    if (const auto gpt = Fdisk::Format::Gpt::read(disk); gpt && gpt->isPrimaryGood()) addGpt(*gpt, list);
  } else if (Fdisk::Format::looksLikeTable(table)) {
    for (std::uint32_t slot = 0; slot < entries.size(); ++slot) addPrimary(disk, entries[slot], slot, list);
  }
  partitions = std::move(list.partitions);
  // With an extended partition in the second slot they may come as 1, 2, 5, 6, 3, 4.
  std::sort(partitions.begin(), partitions.end(), [](const auto& a, const auto& b) { return a.number < b.number; });
  return {};
}

}  // namespace vx
