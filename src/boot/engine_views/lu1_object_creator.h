// Makes the views over the running engine. They hold nothing but a number and ask anew each time; none of their
// operations is queued or leaves a trace in the engine's selection.
#pragma once

#include "boot/views/views.h"

namespace kel {

class lu1_object_creator {
 public:
  static const lu1_object_creator& instance();

  PartitionId createPartitionIdentifier(std::uint32_t id) const;
  DiskId createDiskIdentifier(std::uint32_t disk) const;
  ComputerId createComputerIdentifier(std::uint32_t computer) const;
  PitId createPitIdentifier(std::uint32_t computer, std::uint32_t pit) const;
  LocationPtr createVolumeLocation(std::uint32_t disk, std::uint64_t firstSector, std::uint64_t sectorCount) const;
  PartitionPtr createPartitionInfo(std::uint32_t id) const;
  /// The disk's own partitions, then the dynamic volumes that begin on it.
  IteratorPtr<partition_info> createPartitionIterator(std::uint32_t disk) const;
  DiskPtr createDiskInfo(std::uint32_t disk) const;
  IteratorPtr<disk_info> createDiskIterator(std::uint32_t computer) const;
  ComputerPtr createComputerInfo(std::uint32_t computer) const;
  IteratorPtr<computer_info> createComputerIterator() const;
  WorkspacePtr createWorkspace() const;
};

inline const lu1_object_creator& engineViews() { return lu1_object_creator::instance(); }
inline WorkspacePtr makeEngineWorkspace() { return engineViews().createWorkspace(); }

/// The engine's number for it; 0 for what the engine doesn't name.
std::uint32_t engineNumberOf(const PartitionId& partition);
std::uint32_t engineNumberOf(const DiskId& disk);

/// While one lives, the engine asks the user nothing about sectors that fail.
class FdiskErrorCallBackPreserver {
 public:
  virtual ~FdiskErrorCallBackPreserver() = default;
};
std::unique_ptr<FdiskErrorCallBackPreserver> makeFdiskErrorCallBackPreserver();

}  // namespace kel
