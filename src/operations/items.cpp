/*
 * Makes the item that fits the engine's current place or the given numbers. Item constructors read
 * whatever the engine stands at, so the makers that take numbers first move it there, under a
 * guard, and only then construct. The steps go from the computer to the archive pit to the disk.
 */
#include "operations/items.h"

#include "engine/lu_api.h"
#include "operations/selection_guard.h"

using Processor::CountedPtr;
using Processor::makeCounted;
namespace Do = EngineCommand;
namespace Ask = EngineQuery;

namespace LuProcessor {

// Free space on a covered disk becomes a plain DiskSpace, so it can't be asked for as FreeSpace.
CountedPtr<DiskSpace> makeCurrentDiskSpaceItem() {
  if (lu_api_get(Ask::isPartition)) return makeCounted<Partition>();
  if (lu_api_get(Ask::isRootTable)) return makeCounted<MBR>();
  if (lu_api_get(Ask::isContainer)) return makeCounted<Table>();
  if (!lu_api_get(Ask::isFreeSpace)) return makeCounted<UnknownDiskSpace>();
  if (lu_api_get(Ask::coveringType)) return makeCounted<DiskSpace>();
  return makeCounted<FreeSpace>();
}

// Asks for the narrowest place first, as a current holder also has a disk and a computer. Null
// when the engine stands at none of them.
HolderPtr makeCurrentItem() {
  if (lu_api_get(Ask::holder)) return makeCurrentDiskSpaceItem();
  if (lu_api_get(Ask::disk)) return makeCounted<Disk>();
  return lu_api_get(Ask::computer) ? makeComputerItem() : nullptr;
}

/// To select an archive anew would lead from the backup that is current to its newest one.
static void selectOtherComputer(std::uint32_t computer) {
  if (computer != currentNumber && computer != lu_api_get(Ask::computer)) lu_api_set(Do::selectComputer, computer);
}

/// An item takes its name from what is current.
static void selectComputerItself() {
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::selectHolder, 0);
}

CountedPtr<Computer> makeComputerItem(std::uint32_t computer) {
  const SelectionGuard guard;
  selectOtherComputer(computer);
  selectComputerItself();
  // Can be asked only after the selection, as the answer is about the current computer.
  if (lu_api_get(Ask::isArchiveComputer)) return makeCounted<Archive>();
  return makeCounted<Computer>();
}

CountedPtr<Archive> makeArchiveItem(std::uint32_t computer, std::uint32_t archiveIndex) {
  const SelectionGuard guard;
  selectOtherComputer(computer);
  // With currentNumber the pit that is already selected stays.
  if (archiveIndex != currentNumber) lu_api_set(Do::selectArchivePit, archiveIndex);
  selectComputerItself();
  return makeCounted<Archive>();
}

// Passing the current computer means that selectOtherComputer has nothing to do, so an archive
// stays at its current backup.
CountedPtr<Disk> makeDiskItem(std::uint32_t disk) {
  return makeDiskItemIn(static_cast<std::uint32_t>(lu_api_get(Ask::computer)), disk);
}

CountedPtr<Disk> makeDiskItemIn(std::uint32_t computer, std::uint32_t disk) {
  return makeDiskItemByNumbers(computer, disk, currentNumber);
}

CountedPtr<Disk> makeDiskItemByNumbers(std::uint32_t computer, std::uint32_t disk, std::uint32_t archiveIndex) {
  const SelectionGuard guard;
  selectOtherComputer(computer);
  // An index given for a computer that isn't an archive is ignored.
  if (archiveIndex != currentNumber && lu_api_get(Ask::isArchiveComputer)) {
    lu_api_set(Do::selectArchivePit, archiveIndex);
  }
  lu_api_set(Do::selectDisk, disk);
  // Without this a holder left from before could give the disk its name.
  lu_api_set(Do::selectHolder, 0);
  return makeCounted<Disk>();
}

}  // namespace LuProcessor
