/*
 * Gives views their default searches and sums, worked out from the getters and iterators that each
 * implementation supplies. A search hands back the first match, so iteration order decides between
 * two that fit. The steps are virtual calls: a view that replaces its filtered disk iterator
 * changes the plain one, the search by letter and the flat partition list with it.
 */
#include "boot/views/views.h"

#include "boot/views/errors.h"
#include "common/rounding.h"
#include "resizer/fs_type.h"

namespace kel {

namespace {

// A FAT directory entry takes 32 bytes, so 16 fill a sector of 512.
constexpr std::uint32_t rootEntriesPerSector = 16;

std::uint8_t upperCase(std::uint8_t letter) { return letter >= 'a' && letter <= 'z' ? letter - 'a' + 'A' : letter; }

}  // namespace

std::uint64_t partition_info::getFirstDataSector() const {
  const std::uint32_t type = getFileSystemType();
  if (type != resizer::FSType::fat16 && type != resizer::FSType::fat32) return 0;

  // Widening the count first keeps the product from wrapping at 32 bits. With 1 reserved sector
  // and 2 tables of 250 sectors this is 501; 512 root entries then add 32 on FAT16, giving 533.
  const std::uint64_t behindTables = getReservedSectors() + std::uint64_t{getFatCount()} * getSectorsPerFat();
  // FAT32 keeps its root directory among the clusters, so no fixed area follows the tables.
  if (type == resizer::FSType::fat32) return behindTables;
  return behindTables + Common::divideUp(getRootEntryCount(), rootEntriesPerSector);
}

PartitionPtr disk_info::findPartitionAt(std::uint64_t firstSector) const {
  return findFirst(getPartitions(), [&](const PartitionPtr& each) { return each->getStartSector() == firstSector; });
}

PartitionPtr disk_info::findPartitionContaining(std::uint64_t sector) const {
  return findFirst(getPartitions(), [&](const PartitionPtr& each) {
    const std::uint64_t first = each->getStartSector();
    // The first test keeps the subtraction from wrapping below zero, and subtracting avoids an
    // overflow of start plus count. From 2048 with 100 sectors, 2147 is inside and 2148 is not.
    return sector >= first && sector - first < each->getSectorCount();
  });
}

PartitionPtr disk_info::findPartitionByNumber(std::uint32_t scheme, std::uint32_t number) const {
  return findFirst(getPartitions(), [&](const PartitionPtr& each) { return each->getNumber(scheme) == number; });
}

IteratorPtr<disk_info> computer_info::getDisks() const { return getDisksFiltered(nullptr); }

Common::Error computer_info::findPartitionByLetterInSet(const PitId& filter, std::uint8_t letter,
                                                        std::uint32_t letterSet, PartitionPtr& partition) const {
  // Cleared first, so that a failed search can't leave the caller's old partition in place.
  partition = nullptr;
  for (const DiskPtr& disk : all(getDisksFiltered(filter))) {
    partition = findFirst(disk->getPartitions(), [&](const PartitionPtr& each) {
      return upperCase(each->getDriveLetter(letterSet)) == upperCase(letter);
    });
    if (partition) return {};
  }
  return Common::ErrorRecord::create(DetectionError::noMatch);
}

ComputerPtr computers_workspace::getCurrentComputer() const {
  return findFirst(getComputers(), [](const ComputerPtr& each) { return each->isLocal(); });
}

std::vector<PartitionPtr> partitionsOf(const computer_info& computer) {
  std::vector<PartitionPtr> partitions;
  for (const DiskPtr& disk : all(computer.getDisks())) {
    for (PartitionPtr& partition : all(disk->getPartitions())) partitions.push_back(std::move(partition));
  }
  return partitions;
}

}  // namespace kel
