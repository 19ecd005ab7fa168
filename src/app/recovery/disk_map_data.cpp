/*
 * Walks the engine's disks and, for each one, the holders on it, and copies them into plain
 * structures that no longer need the engine. The walk moves the engine's own selection, so the
 * order of the commands matters.
 */
#include "app/recovery/disk_map_data.h"

#include "app/recovery/partition_item.h"
#include "engine/lu_api.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

namespace {

MapBlock makeBlock(const FXQPartitionItem& item) {
  MapBlock block;
  block.kind = !item.has(FXQPartitionItem::isPartition) ? MapBlock::freeSpace
               : item.has(FXQPartitionItem::isPrimary)  ? MapBlock::primary
                                                        : MapBlock::logical;
  block.start = item.start;
  block.count = item.length;
  block.name = item.name;
  block.label = item.label;
  block.fileSystem = item.fileSystem;
  if (item.has(FXQPartitionItem::hasFreeSpace) && item.length) {
    // A share of 0.25 means a quarter is used. If it isn't measured, or the length is 0, the block
    // keeps its -1 for unknown.
    block.usedShare = static_cast<double>(item.usedSectors()) / static_cast<double>(item.length);
  }
  return block;
}

}  // namespace

std::vector<MapDisk> readDiskMap() {
  std::vector<MapDisk> disks;
  lu_api_set(Do::selectLocalComputer, 0);
  lu_api_set(Do::selectDisk, 0);
  // A disk number of 0 ends the walk.
  for (lu_api_set(Do::nextDisk, 0); const std::uint64_t number = lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 0)) {
    MapDisk disk;
    disk.disk = number;
    disk.sectors = lu_api_get(Ask::lastSector) + 1;
    disk.sectorSize = static_cast<std::uint32_t>(lu_api_get(Ask::sectorSize));
    disk.scheme = static_cast<std::uint8_t>(lu_api_get(Ask::coveringType));
    disk.isReadable = lu_api_get(Ask::diskOpen) != 0;
    // Either name may be missing: a null pointer leaves the text empty.
    if (const auto* name = reinterpret_cast<const char16_t*>(lu_api_get(Ask::diskDeviceName))) disk.name = name;
    if (const auto* model = reinterpret_cast<const char*>(lu_api_get(Ask::diskModel))) {
      disk.model = Common::fromUtf8(model);
    }
    lu_api_set(Do::selectHolder, 0);
    lu_api_set(Do::selectDisk, number);
    for (lu_api_set(Do::nextHolderOfDisk, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextHolderOfDisk, 0)) {
      FXQPartitionItem item;
      item.fill();
      if (item.has(FXQPartitionItem::isPartition) || item.has(FXQPartitionItem::isFreeSpace)) {
        disk.blocks.push_back(makeBlock(item));
      } else if (disk.scheme != 0) {
        disk.blocks.push_back({MapBlock::unsupported, item.start, item.length, {}, {}, 0, -1});
      }
    }
    // The inner loop has moved the selection, so this disk is selected again for nextDisk to go on
    // from it.
    lu_api_set(Do::selectHolder, 0);
    lu_api_set(Do::selectDisk, number);
    disks.push_back(std::move(disk));
  }
  return disks;
}
