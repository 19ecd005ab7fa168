// The two walks of a repair: one for the loaders and their menus, one for the systems that these start.
#pragma once

#include "boot/detection/partition_set.h"
#include "boot/grub/grub_reference.h"
#include "boot/linux/loader_walker.h"

namespace RestoreAnywhere {

/// Leaves a loader alone that still finds its files.
class GrubActivator final : public LoaderWalker {
 public:
  using LoaderWalker::LoaderWalker;

  void visitUefiLoaderDirectory(const kel::DiskPtr& disk, const kel::PartitionPtr& esp, i_dir& directory) override;
  void visitLegacyPlace(const kel::DiskPtr& disk, const kel::SectorsPtr& sectors) override;

 private:
  struct Place {
    kel::DiskPtr disk;
    kel::SectorsPtr sectors;
    kel::PartitionPtr esp;  // with the directory, for a loader that UEFI starts
    i_dir* directory = nullptr;
  };

  void follow(const Place& place, const kel::GrubReference& reference);
  kel::PartitionPtr findMovedStage(const Place& place) const;
  void activateLoader(const Place& place, const kel::PartitionPtr& target, bool changesFile,
                      const kel::PartitionPtr& former = nullptr);
  void retargetMenu(const Place& place);
};

/// Changes nothing while it walks.
class OSActivator final : public LoaderWalker {
 public:
  using LoaderWalker::LoaderWalker;

  bool visitDisk(const kel::ComputerPtr& computer, const kel::DiskPtr& disk) override;
  void visitPartitionPlaces(const kel::DiskPtr& disk, const kel::PartitionPtr& partition) override;
  void visitUefiLoaderDirectory(const kel::DiskPtr& disk, const kel::PartitionPtr& esp, i_dir& directory) override;
  void visitLegacyPlace(const kel::DiskPtr& disk, const kel::SectorsPtr& sectors) override;

  const std::vector<kel::LoaderPtr>& loaders() const { return loaders_; }
  /// Makes the fstab of each Linux in its menu follow.
  void processLoader(const kel::LoaderPtr& loader);

 private:
  std::vector<kel::LoaderPtr> loaders_;
  const kel::PartitionSetPtr known_ = kel::PartitionSet::create();
};

}  // namespace RestoreAnywhere
