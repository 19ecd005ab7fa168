// One operating system that was found on a computer's disks.
#pragma once

#include "boot/detection/mount_points.h"
#include "boot/detection/os_types.h"

namespace kel {

/// What detection finds out of any system.
struct OsDescription {
  Common::WString name;
  PartitionPtr bootPartition;
  PartitionPtr systemPartition;
  std::vector<PartitionPtr> swapPartitions;
  Common::WString bootConfigPath;
  Common::WString systemRoot;
  OsType type = OsType::none;
  bool isGuess = false;
};

/// What an archive has stored of a system.
struct OsInformationRecord : OsDescription {
  std::vector<MountedPartition> mountedPartitions;
  bool isServer = false;
  std::uint32_t platform = 0;
  bool canBootFromBios = false;
  std::optional<bool> canBootFromUefi;
};

class os_info {
 public:
  virtual ~os_info() = default;

  virtual Common::WString getName() const = 0;
  /// Holds its loader or its menu.
  virtual PartitionPtr getBootPartition() const = 0;
  /// Holds Windows' folder, or the root of a Linux.
  virtual PartitionPtr getSystemPartition() const = 0;
  virtual std::vector<PartitionPtr> getLinuxSwapPartitions() const = 0;
  /// Of a Linux: its loader's menu, within the boot partition.
  virtual Common::WString getBootConfigPath() const = 0;
  /// Of a Windows: its folder, without a drive and a leading backslash.
  virtual Common::WString getSystemRoot() const = 0;
  virtual OsType getType() const = 0;
  /// Of a Linux: the entries of its menu name only others, which aren't found. It may well be none of that menu's.
  virtual bool isGuess() const { return false; }
  /// Of a Windows. Throws BootError::mountPointsUnknown when its registry can't be read.
  virtual std::vector<MountedPartition> getMountedPartitions() = 0;
  /// Null for a system that was detected.
  virtual std::shared_ptr<const OsInformationRecord> getInformationRecord() const = 0;
};
using OsPtr = std::shared_ptr<os_info>;

class os_info_impl final : public os_info {
 public:
  /// Named after its type.
  explicit os_info_impl(OsType type) : about_{.name = osTypeDisplayName(type), .type = type} {}
  explicit os_info_impl(const os_info& other);
  explicit os_info_impl(const OsInformationRecord& record)
      : about_(record), record_(std::make_shared<OsInformationRecord>(record)) {}

  Common::WString getName() const override { return about_.name; }
  PartitionPtr getBootPartition() const override { return about_.bootPartition; }
  PartitionPtr getSystemPartition() const override { return about_.systemPartition; }
  std::vector<PartitionPtr> getLinuxSwapPartitions() const override { return about_.swapPartitions; }
  Common::WString getBootConfigPath() const override { return about_.bootConfigPath; }
  Common::WString getSystemRoot() const override { return about_.systemRoot; }
  OsType getType() const override { return about_.type; }
  bool isGuess() const override { return about_.isGuess; }
  std::vector<MountedPartition> getMountedPartitions() override;
  std::shared_ptr<const OsInformationRecord> getInformationRecord() const override { return record_; }

  void setName(Common::WString name) { about_.name = std::move(name); }
  void setBootPartition(PartitionPtr partition) { about_.bootPartition = std::move(partition); }
  void setSystemPartition(PartitionPtr partition) { about_.systemPartition = std::move(partition); }
  void setLinuxSwapPartitions(std::vector<PartitionPtr> partitions) { about_.swapPartitions = std::move(partitions); }
  void setBootConfigPath(Common::WString path) { about_.bootConfigPath = std::move(path); }
  void setSystemRoot(Common::WString path) { about_.systemRoot = std::move(path); }
  void setType(OsType type) { about_.type = type; }
  void setGuess(bool isGuess) { about_.isGuess = isGuess; }

 private:
  OsDescription about_;
  MountPointsManager mountPoints_;
  std::shared_ptr<const OsInformationRecord> record_;
};

/// Walks like the iterators of the views, and all() makes a list of it.
using os_iterator = basic_iterator<os_info>;
using OsIteratorImpl = ListIterator<os_info>;

}  // namespace kel
