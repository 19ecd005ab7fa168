// Finds the disks that a change of portions touches, and locks them.
#pragma once

#include <list>

#include "fdisk/core/computer.h"
#include "fdisk/core/locations.h"

namespace Fdisk::Utility {

/// Visits a dynamic volume, then its driver, and knows the disks of the volume's group.
class LdmDiskGroupSeeker : public PSDriverVisitor, public LocationVisitor {
 public:
  void visitLdm(LdmLocation& location) override;
  void visitLdmDriver(DiskGroupDriver& driver) override;

  std::list<std::uint32_t> volumeDisks;
  std::list<std::uint32_t> groupDisks;  // sorted; empty when no group has any of the volume's
};

/// Its end unlocks nothing.
class DiskLocker {
 public:
  /// For no disk yet.
  explicit DiskLocker(Computer& computer) : computer_(computer) {}
  /// For a portion of the head layer.
  DiskLocker(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t portionId);
  /// For portions of any layer.
  DiskLocker(std::uint32_t stageId, std::uint32_t computerId, const std::list<std::uint32_t>& portionIds);
  virtual ~DiskLocker() = default;

  /// A dynamic volume brings all disks of its group.
  void addPortion(const PSPortion& portion);
  void addDisk(std::uint32_t diskId);

  /// All or none. Throws only when a disk that was locked can't be released again.
  [[nodiscard]] Common::Error lock();
  /// Tries every disk, then throws the first failure.
  Common::Error unlock();

  Computer& computer() const { return computer_; }
  /// In the order of locking, without those that the computer doesn't have.
  const std::list<std::uint32_t>& diskIds() const { return diskIds_; }

 private:
  void unlockUpTo(std::list<std::uint32_t>::const_iterator end);

  Computer& computer_;
  std::list<std::uint32_t> diskIds_;
};

// These throw nothing.
[[nodiscard]] Common::Error lockPortionDisks(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t portionId);
Common::Error unlockPortionDisks(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t portionId);

}  // namespace Fdisk::Utility
