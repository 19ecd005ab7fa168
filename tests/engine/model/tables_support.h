// Disk images with partition tables, as the model shows them.
#pragma once

#include <string>
#include <vector>

#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model_support.h"
#include "support/disk_image.h"

/// A disk image as the only disk of a model, read from the image.
class TableDisk {
 public:
  explicit TableDisk(DiskImage& image) : model({&image}), disk(model.disk(1)) { read(); }

  void read() {
    error = readDiskLayout(disk, true);
    rescanDisk(disk);
  }
  /// The data partitions as the model has them.
  std::vector<ListedPartition> partitions() {
    std::vector<ListedPartition> found;
    for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
      const holder& item = *walk.current();
      if (item.isPartition()) found.push_back({item.getNumber(0), item.first, item.count});
    }
    std::sort(found.begin(), found.end());
    return found;
  }
  holder* find(std::uint64_t first) {
    for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
      if (walk.current()->isPartition() && walk.current()->first == first) return walk.current();
    }
    return nullptr;
  }
  /// First sector and count of each free area in the disk's list.
  std::vector<std::pair<std::uint64_t, std::uint64_t>> freeAreas() {
    std::vector<std::pair<std::uint64_t, std::uint64_t>> areas;
    for (const holder* item = disk.holders.head; item; item = item->link.next) {
      if (item->isFreeSpace()) areas.emplace_back(item->first, item->count);
    }
    return areas;
  }
  holder* create(std::uint64_t start, std::uint64_t tableStart, std::uint64_t length, bool direct = true) {
    CreateRequest request;
    request.primary = start == tableStart;
    request.mbrType = 0x83;
    request.value102 = 4;
    return createPartitionFromRequest(start, tableStart, length, disk, request, direct, &error);
  }
  /// The sector of a logical partition's table; for others the partition's own start.
  std::uint64_t tableOf(std::uint64_t first) {
    const holder* partition = find(first);
    return partition->isPrimary() ? first : partition->parent->first;
  }
  Common::Error remove(std::uint64_t first) {
    holder* found = find(first);
    return found ? found->removeSelf(removeWritesTable) : Common::ErrorRecord::create(1);
  }

  TestModel model;
  ModelDisk& disk;
  Common::Error error;
};
