// An installed boot loader of Linux, whatever its kind, and one that can be installed again for another partition.
#pragma once

#include "boot/boot_errors.h"
#include "boot/grub/grub_layout.h"

namespace kel {

/// Its answers never fail: what it didn't find is empty.
class GrubLoader {
 public:
  virtual ~GrubLoader() = default;

  virtual DiskPtr disk() const = 0;
  /// Holds its menu.
  virtual PartitionPtr configPartition() const = 0;
  /// From the root of that partition, such as "boot/grub/menu.lst".
  virtual std::string configPath() const = 0;
  virtual bool hasConfigPartition() const { return configPartition() != nullptr; }
};
using LoaderPtr = std::shared_ptr<GrubLoader>;

/// A loader of which only its answers are known.
class KnownGrubLoader : public GrubLoader {
 public:
  explicit KnownGrubLoader(DiskPtr disk, PartitionPtr partition = nullptr, std::string path = {})
      : disk_(std::move(disk)), configPartition_(std::move(partition)), configPath_(std::move(path)) {}

  DiskPtr disk() const override { return disk_; }
  PartitionPtr configPartition() const override { return configPartition_; }
  std::string configPath() const override { return configPath_; }

 protected:
  DiskPtr disk_;
  PartitionPtr configPartition_;
  std::string configPath_;
};

class GrubActivator : public GrubLoader {
 public:
  /// Makes the loader start, and take its files from the partition. Only what differs is written. Some kinds throw
  /// their failure, others return it.
  [[nodiscard]] virtual Common::Error activate(const PartitionPtr& partition) = 0;
  /// The same, but without a new entry in the firmware or a fallback loader.
  [[nodiscard]] virtual Common::Error redirect(const PartitionPtr& partition) { return activate(partition); }
};
using ActivatorPtr = std::shared_ptr<GrubActivator>;

class DelegatedGrubActivator : public GrubActivator {
 public:
  explicit DelegatedGrubActivator(LoaderPtr delegate) : delegate_(std::move(delegate)) {}

  DiskPtr disk() const override { return delegate_->disk(); }
  PartitionPtr configPartition() const override { return delegate_->configPartition(); }
  std::string configPath() const override { return delegate_->configPath(); }
  bool hasConfigPartition() const override { return delegate_->hasConfigPartition(); }

 protected:
  LoaderPtr delegate_;
};

class CommonUefiLoader : public GrubLoader {
 public:
  explicit CommonUefiLoader(LayoutPtr layout) : layout_(std::move(layout)) {}

  DiskPtr disk() const override { return layout_->disk(); }
  bool hasConfigPartition() const override { return true; }

 protected:
  const LayoutPtr layout_;
};

class CommonUefiActivator : public DelegatedGrubActivator {
 public:
  using DelegatedGrubActivator::DelegatedGrubActivator;

  // The firmware reads the file system itself: there are no sectors to list.
  Common::Error activate(const PartitionPtr&) override { return {}; }
  Common::Error redirect(const PartitionPtr&) override { return {}; }
};

}  // namespace kel
