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
  virtual ~PartitionInfo() = default;

  virtual const kel::PartitionPtr& view() const = 0;
  virtual const Location& location() const = 0;
  /// Without "/dev/". It is the running system's name, which another system need not share.
  virtual std::string deviceName() const = 0;
  virtual Common::WString label() const = 0;
  virtual std::string uuid() const = 0;
  /// Opened anew each time: a change of a file closes what was open. Throws when it can't be opened.
  virtual std::shared_ptr<rio_dir> fileSystem() const = 0;
  virtual LinuxRole role() const = 0;
  virtual std::uint32_t fileSystemType() const = 0;

  // Of its disk; empty or 0 without one.
  virtual Common::WString diskId() const = 0;
  virtual std::uint32_t diskKind() const = 0;
  virtual std::string diskText() const = 0;

  virtual PartitionID id() const = 0;
  /// Writes it now, and fails unless it reads back.
  virtual Common::Error setLabel(const Common::WString& label) = 0;
  virtual void setRole(LinuxRole role) = 0;
};

class PartitionInfoImpl final : public PartitionInfo {
 public:
  PartitionInfoImpl(kel::PartitionPtr partition, Location location, LinuxRole role);

  const kel::PartitionPtr& view() const override { return partition_; }
  const Location& location() const override { return location_; }
  std::string deviceName() const override { return names_->getDeviceName(); }
  Common::WString label() const override { return label_ ? *label_ : names_->getLabel(); }
  std::string uuid() const override { return names_->getUuid(); }
  std::shared_ptr<rio_dir> fileSystem() const override;
  LinuxRole role() const override { return role_; }
  std::uint32_t fileSystemType() const override { return names_->getFileSystemType(); }

  Common::WString diskId() const override;
  std::uint32_t diskKind() const override;
  std::string diskText() const override;

  PartitionID id() const override { return PartitionID(partition_->getIdentifier()); }
  Common::Error setLabel(const Common::WString& label) override;
  void setRole(LinuxRole role) override { role_ = role; }

 private:
  kel::PartitionPtr partition_;
  std::unique_ptr<kel::PartitionHelper> names_;
  Location location_;
  LinuxRole role_;
  std::optional<Common::WString> label_;  // once it was changed
};

using PartitionInfoPtr = std::shared_ptr<PartitionInfo>;

/// "UUID=…", "LABEL=…" or "/dev/…", as it stands in fstab. Empty when the partition has no such name.
std::string makeFstabSpec(const PartitionInfo& info, const Common::WString& labelHint, bool preferDeviceName);
/// Fifteen random characters, which fit every label of Linux.
Common::WString makeSwapLabel();
bool isNullUuid(std::string_view uuid);

}  // namespace RestoreAnywhere
