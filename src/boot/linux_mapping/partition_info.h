// One partition as a Linux sees it: its names, its place for the loader, and the part that it plays.
#pragma once

#include "boot/detection/partition_helper.h"
#include "boot/linux_mapping/location.h"

namespace RestoreAnywhere {

enum class LinuxRole : std::uint32_t { None = 0, Root = 1, Boot = 2, Home = 3, Var = 4, Usr = 5, Swap = 6, Esp = 7 };

class PartitionID {
 public:
  explicit PartitionID(kel::PartitionId identifier) : identifier_(std::move(identifier)) {}

  bool equals(const PartitionID& other) const { return kel::sameIdentifier(identifier_, other.identifier_); }

 private:
  kel::PartitionId identifier_;
};

class PartitionInfo {
 public:
  PartitionInfo(kel::PartitionPtr partition, Location location, LinuxRole role);

  const kel::PartitionPtr& view() const { return partition_; }
  const Location& location() const { return location_; }
  /// Without "/dev/". It is the running system's name, which another system need not share.
  std::string deviceName() const { return names_->getDeviceName(); }
  Common::WString label() const { return label_ ? *label_ : names_->getLabel(); }
  std::string uuid() const { return names_->getUuid(); }
  /// Opened anew each time: a change of a file closes what was open. Throws when it can't be opened.
  std::shared_ptr<rio_dir> fileSystem() const;
  LinuxRole role() const { return role_; }
  std::uint32_t fileSystemType() const { return names_->getFileSystemType(); }

  // Of its disk; empty or 0 without one.
  Common::WString diskId() const;
  std::uint32_t diskKind() const;
  std::string diskText() const;

  PartitionID id() const { return PartitionID(partition_->getIdentifier()); }
  /// Writes it now, and fails unless it reads back.
  Common::Error setLabel(const Common::WString& label);
  void setRole(LinuxRole role) { role_ = role; }

 private:
  kel::PartitionPtr partition_;
  std::unique_ptr<kel::PartitionHelper> names_;
  Location location_;
  LinuxRole role_;
  std::optional<Common::WString> label_;  // once it was changed
};

using PartitionInfoPtr = std::shared_ptr<PartitionInfo>;

/// "UUID=…", "LABEL=…" or "/dev/…". Empty when the partition has no such name.
std::string makeFstabSpec(const PartitionInfo& info, const Common::WString& labelHint, bool preferDeviceName);
/// Fifteen random characters, which fit every label of Linux.
Common::WString makeSwapLabel();
bool isNullUuid(std::string_view uuid);

}  // namespace RestoreAnywhere
