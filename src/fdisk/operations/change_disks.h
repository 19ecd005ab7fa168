// The frame of everything that the core writes.
#pragma once

#include <functional>

#include "fdisk/operations/disk_locker.h"

namespace Fdisk::Operation {

/// Tells each visited disk that its tables may have changed. Throws a failure, and for a disk that isn't in the map.
class InvalidateDiskVisitor : public DiskIdVisitor {
 public:
  explicit InvalidateDiskVisitor(const DiskMap& disks) : disks_(disks) {}
  void visitDiskId(std::uint32_t id) override;

 private:
  const DiskMap& disks_;
};

/// Locks the disks and, if their tables are still those that were read, runs the change. Whatever came of it, the disks
/// are then invalidated, unlocked and read anew: disks, drivers and portions are other objects afterwards, and only
/// volumes keep their ids. Throws the first failure.
void changeDisks(Utility::DiskLocker& locker, const std::function<void()>& change);

/// Gives the disk an empty table of the scheme, in place of all that it has. Throws.
void initialiseDisk(Computer& computer, std::uint32_t diskId, Scheme scheme);

/// Each partition of the disk becomes a volume of a disk group. Throws.
void makeDiskDynamic(Computer& computer, std::uint32_t diskId, const Common::Guid& group = {});

/// Takes a dynamic disk without volumes out of its group, which may be a missing one. Throws.
void makeDiskBasic(Computer& computer, std::uint32_t diskId);

/// The same frame for a change that takes everything off the disk: refused while the running system uses any of it.
void changeWholeDisk(Utility::DiskLocker& locker, std::uint32_t diskId, const std::function<void()>& change);

}  // namespace Fdisk::Operation
