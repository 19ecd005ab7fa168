// Makes the entries of one menu, a BCD store or a boot.ini, name the partitions as they are after a commit.
#pragma once

#include "boot/boot_errors.h"
#include "boot/menus/entry_device.h"
#include "boot/repair/correspondence.h"

namespace kel {

/// A device that works stays, and so does one whose partition the snapshot doesn't know, such as one on a disk that
/// isn't plugged in. For a device or an entry these two are BootError::nothingToChange and
/// BootError::partitionNotFound; for the whole menu they are no failure.
///
/// The kind says how partitions are followed: LoaderBios by identifier and pairs, LoaderEfi to their one copy.
class BcdEntryRetargeter {
 public:
  BcdEntryRetargeter(const RestoreContext& context, MenuPtr menu, PartitionPtr storePartition)
      : context_(context), menu_(std::move(menu)), storePartition_(std::move(storePartition)) {}

  /// The disk of the snapshot that a copied menu was written for.
  void setEntryDisk(DiskPtr disk) { entryDisk_ = std::move(disk); }
  /// An entry for this partition of the snapshot that can't be changed is replaced by a new one.
  void setRecreatePartition(PartitionPtr partition) { recreatePartition_ = std::move(partition); }

  /// All changes are written together. An entry that fails doesn't keep the others from theirs.
  [[nodiscard]] Common::Error run();
  bool hasChanged() const { return hasChanged_; }
  /// Whether a run would find nothing to do. Only reads.
  bool isUpToDate() const;

  [[nodiscard]] Common::Error retargetAllEntries(const DiskPtr& disk, LoaderKind kind);
  [[nodiscard]] Common::Error retargetEntry(nt_boot_entry& entry, const DiskPtr& disk, LoaderKind kind);
  [[nodiscard]] Common::Error retargetDevice(nt_boot_entry& entry, const DiskPtr& disk, LoaderKind kind,
                                             DeviceSelector which);
  [[nodiscard]] Common::Error findTargetPartition(const PartitionPtr& former, LoaderKind kind,
                                                  PartitionPtr& target) const;

  /// The loader changes between winload.exe and winload.efi when the device changes between MBR and GPT.
  [[nodiscard]] Common::Error updateDevice(nt_boot_entry& entry, const partition_info& target, std::uint32_t numbering,
                                           DeviceSelector which);
  [[nodiscard]] Common::Error updateDeviceChecked(nt_boot_entry& entry, const partition_info& target,
                                                  DeviceSelector which);

  [[nodiscard]] Common::Error createWindowsEntry(const partition_info& target, MenuEntryPtr& entry);
  [[nodiscard]] Common::Error createEntryForSystem(LoaderKind kind, MenuEntryPtr& entry);
  /// The menu's default goes over to the new entry.
  [[nodiscard]] Common::Error replaceEntry(const nt_boot_entry& entry, LoaderKind kind);

 private:
  LoaderKind loaderFor(bool isOnMbr) const;
  void readNumbers(const nt_boot_iterator& entries, const DiskPtr& disk, LoaderKind kind);
  PartitionPtr findByOrder(const BootEntryDevice& device, std::vector<PartitionPtr> partitions) const;
  PartitionPtr findByContents(const nt_boot_entry& entry, DeviceSelector which, const PartitionPtr& followed) const;
  bool knowsItsDisk() const;
  bool leadsToClone(const nt_boot_entry& entry, DeviceSelector which, const partition_info& target) const;
  bool startsRecreatePartition(const nt_boot_entry& entry, const DiskPtr& disk) const;

  const RestoreContext& context_;
  MenuPtr menu_;
  PartitionPtr storePartition_;
  DiskPtr entryDisk_;
  PartitionPtr recreatePartition_;
  // Of the entries that go by numbers, before any was changed.
  std::vector<BootEntryDevice> numberedDevices_;
  std::vector<KnownSystemRoot> startedSystems_;
  bool hasNumbersOfSnapshot_ = false;
  bool isDiskKnown_ = false;  // before any was changed
  bool isTrial_ = false;      // changes are noted and not made
  bool hasChanged_ = false;
};

}  // namespace kel
