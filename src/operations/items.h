// Makes the items that windows show of the engine's model, and tells what an item is. For the engine's thread.
#pragma once

#include "operations/computer.h"
#include "operations/partition.h"

namespace LuProcessor {

using HolderPtr = Processor::CountedPtr<Holder>;
/// In place of a number: the engine's current one.
inline constexpr std::uint32_t currentNumber = ~std::uint32_t{0};

// Of what the engine stands at
/// The space or partition.
Processor::CountedPtr<DiskSpace> makeCurrentDiskSpaceItem();
/// That, else the disk, else the computer; null without any.
HolderPtr makeCurrentItem();

// The engine stands afterwards where it stood.
Processor::CountedPtr<Computer> makeComputerItem(std::uint32_t computer = currentNumber);
Processor::CountedPtr<Archive> makeArchiveItem(std::uint32_t computer = currentNumber,
                                               std::uint32_t archiveIndex = currentNumber);
Processor::CountedPtr<Disk> makeDiskItem(std::uint32_t disk);
Processor::CountedPtr<Disk> makeDiskItemIn(std::uint32_t computer, std::uint32_t disk);
/// The index is only asked for with a computer in an archive.
Processor::CountedPtr<Disk> makeDiskItemByNumbers(std::uint32_t computer, std::uint32_t disk,
                                                  std::uint32_t archiveIndex);

// Null when the item isn't one
inline Processor::CountedPtr<Computer> castToComputer(Processor::Interface* item) {
  return Processor::query<Computer>(item);
}
inline Processor::CountedPtr<Archive> castToArchive(Processor::Interface* item) {
  return Processor::query<Archive>(item);
}
inline Processor::CountedPtr<Disk> castToDisk(Processor::Interface* item) { return Processor::query<Disk>(item); }
inline Processor::CountedPtr<DiskSpace> castToDiskSpace(Processor::Interface* item) {
  return Processor::query<DiskSpace>(item);
}
inline Processor::CountedPtr<Partition> castToPartition(Processor::Interface* item) {
  return Processor::query<Partition>(item);
}
inline Processor::CountedPtr<FreeSpace> castToFreeSpace(Processor::Interface* item) {
  return Processor::query<FreeSpace>(item);
}

}  // namespace LuProcessor
