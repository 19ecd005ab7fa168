/*
 * Reads what the engine shows of a partition on one side of a planned operation into a plain
 * structure. It first selects the holder's disk, then names the disks, then asks for place, type
 * and file system. No guard is used: the disk stays selected for the caller, and the naming of
 * several disks must return to it before the other queries follow.
 */
#include "operations/partition_state.h"

#include <algorithm>
#include <vector>

#include "engine/model/volume_extent.h"
#include "operations/engine_text.h"
#include "operations/number_text.h"
#include "operations/partition_name.h"
#include "operations/type_names.h"

using Processor::String;
namespace Ask = EngineQuery;

namespace LuProcessor {

namespace {

constexpr std::uint64_t namesByDevice = 3;

std::uint32_t ask(std::uint32_t query) { return static_cast<std::uint32_t>(lu_api_get(query)); }

/// A volume may have several disks. One that is gone is known by the number that it had.
String namesOfDisks(std::uint32_t disk) {
  const std::uint64_t count = lu_api_get(Ask::spannedDiskCount);
  const auto* extents = reinterpret_cast<const VolumeExtent*>(lu_api_get(Ask::spannedDisks));
  // A volume without known disks is shown as a star; an ordinary partition gets the name of the
  // disk selected by the caller.
  if (!extents || !count) return lu_api_get(Ask::isVolumeDisk) ? String(u"*") : getDiskName();
  std::vector<String> names;
  for (std::uint64_t i = 0; i < count; ++i) {
    lu_api_set(EngineCommand::selectDisk, extents[i].diskId);
    // An id of 0 together with a system number marks a disk that is gone, so that number is shown.
    // In other cases getDiskName answers for the disk selected just above.
    const String name =
        extents[i].diskId || !extents[i].systemNumber ? getDiskName() : formatNumberText(extents[i].systemNumber);
    // Several extents may lie on one disk: "sda", "sdb", "sda" becomes "sda, sdb", in the order of
    // first appearance.
    if (std::ranges::find(names, name) == names.end()) names.push_back(name);
  }
  // The loop has moved the selection, and the queries that read makes next must speak of the
  // holder's disk again.
  lu_api_set(EngineCommand::selectDisk, disk);
  String text;
  for (const String& name : names) {
    if (!text.isEmpty()) text += u", ";
    text += name;
  }
  return text;
}

}  // namespace

PartitionState PartitionState::read() {
  PartitionState state;
  state.disk = ask(Ask::holderDisk);
  lu_api_set(EngineCommand::selectDisk, state.disk);
  state.diskName = namesOfDisks(state.disk);
  state.isOnArchive = lu_api_get(Ask::isArchiveComputer) != 0;
  state.isOnEmulation = lu_api_get(Ask::isEmulatedComputer) != 0;
  state.isVolume = lu_api_get(Ask::isVolumeDisk) != 0;
  state.hasLinuxNames = lu_api_get(Ask::namingStyle) == namesByDevice;

  // As a double, so that the products below are not formed in integers, which could overflow.
  // Sector 2048 at 512 bytes gives a start of 1048576.
  const auto sectorSize = static_cast<double>(lu_api_get(Ask::sectorSize));
  state.isPrimary = lu_api_get(Ask::isPrimary) != 0;
  state.start = static_cast<double>(lu_api_get(Ask::firstSector)) * sectorSize;
  state.size = static_cast<double>(lu_api_get(Ask::sectorCount)) * sectorSize;
  state.hidden = ask(Ask::hiddenValue);
  state.type = static_cast<std::uint8_t>(lu_api_get(Ask::partitionType));
  const std::uint64_t letter = lu_api_get(Ask::letter);
  // Any other answer leaves the letter at 0, for none.
  if (letter >= 'A' && letter <= 'Z') state.letter = static_cast<char16_t>(letter);
  state.deviceName = getPartitionName(PartitionNameLinux);

  state.fileSystem = ask(Ask::fileSystem);
  // A foreign kind names the contents itself; only without one does the name come from the file
  // system code and the FAT width.
  state.fileSystemName = engineText(Ask::foreignKind);
  if (state.fileSystemName.isEmpty()) {
    state.fileSystemName = getFileSystemTypeName(state.fileSystem, ask(Ask::fatWidth));
  }
  state.label = engineText(Ask::label);
  // Turned from sectors into bytes: 8 sectors of 512 bytes give 4096.
  state.clusterSize = static_cast<double>(lu_api_get(Ask::sectorsPerBlock)) * sectorSize;
  state.fatCount = ask(Ask::fatCount);
  state.bytesPerInode = ask(Ask::bytesPerInode);
  state.rootEntries = ask(Ask::rootEntries);
  return state;
}

}  // namespace LuProcessor
