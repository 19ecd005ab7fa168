// Visits every place where a loader of Linux can lie: the first sector of each disk and partition, and the folders of
// each EFI system partition.
#pragma once

#include "boot/linux/file_repair.h"
#include "boot/linux/layout_mapping.h"
#include "boot/repair/repair_run.h"

namespace RestoreAnywhere {

class DiskSubsystemVisitor {
 public:
  virtual ~DiskSubsystemVisitor() = default;

  // False: what lies below isn't visited.
  virtual bool visitComputer(const kel::ComputerPtr& computer) = 0;
  virtual bool visitDisk(const kel::ComputerPtr& computer, const kel::DiskPtr& disk) = 0;
  virtual void visitPartition(const kel::ComputerPtr& computer, const kel::DiskPtr& disk,
                              const kel::PartitionPtr& partition) = 0;
};

/// The disk that a BIOS starts from comes first.
void walkComputer(const kel::ComputerPtr& computer, DiskSubsystemVisitor& visitor);
void walkDisk(const kel::ComputerPtr& computer, const kel::DiskPtr& disk, DiskSubsystemVisitor& visitor);

/// What is thrown at one place is traced, and the walk goes on.
class LoaderWalker : public DiskSubsystemVisitor {
 public:
  LoaderWalker(const LayoutMapping& layouts, FileRepair& files, kel::RepairRun& run)
      : layouts_(layouts), files_(files), run_(run) {}

  bool visitComputer(const kel::ComputerPtr&) override { return true; }
  bool visitDisk(const kel::ComputerPtr& computer, const kel::DiskPtr& disk) override;
  void visitPartition(const kel::ComputerPtr& computer, const kel::DiskPtr& disk,
                      const kel::PartitionPtr& partition) override;

  virtual void visitDiskSector(const kel::DiskPtr& disk);
  virtual void visitPartitionPlaces(const kel::DiskPtr& disk, const kel::PartitionPtr& partition);
  virtual void visitEfiDirectory(const kel::DiskPtr& disk, const kel::PartitionPtr& esp, i_dir& efiDirectory);
  virtual void visitUefiLoaderDirectory(const kel::DiskPtr& disk, const kel::PartitionPtr& esp, i_dir& directory) = 0;
  /// The sectors are the disk's or a partition's, and the first is the place.
  virtual void visitLegacyPlace(const kel::DiskPtr& disk, const kel::SectorsPtr& sectors) = 0;

 protected:
  const LayoutMapping& layouts_;
  FileRepair& files_;
  kel::RepairRun& run_;
};

}  // namespace RestoreAnywhere
