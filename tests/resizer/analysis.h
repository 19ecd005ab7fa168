// What the resizer says of a disk, and what blkid says.
#pragma once

#include "resizer/recognition.h"
#include "support/volume.h"

/// All of the disk from start on, to be tried for every type.
inline resizer::GenericPartitionInfo partitionOn(Fdisk::SimpleDisk& disk, std::uint64_t start = 0) {
  resizer::GenericPartitionInfo partition;
  partition.drive = &disk;
  partition.start = start;
  partition.size = disk.lastSector() + 1 - start;
  partition.candidates = ~0u;
  return partition;
}

inline std::string labelOf(const resizer::GenericPartitionInfo& partition) {
  return Common::toUtf8(partition.label.data());
}

/// The identifier as blkid writes it.
std::string idOf(const resizer::GenericPartitionInfo& partition);

/// What blkid says of one of these: TYPE, LABEL, UUID. Empty when it says nothing.
std::string blkid(const Volume& volume, const std::string& tag);

/// Bytes at a place of a disk.
struct Edit {
  std::uint64_t place;
  std::string bytes;
};
void edit(Fdisk::SimpleDisk& disk, const std::vector<Edit>& edits);
