// Taking every partition scheme off a disk.
#pragma once

#include <list>
#include <optional>

#include "fdisk/core/keys.h"
#include "fdisk/core/locations.h"

namespace Fdisk::Operation {

class LayerByDiskCuller : private DiskIdVisitor {
 public:
  /// The ids of the portions that lie on the disk, be it with one piece only.
  std::list<std::uint32_t> cull(const PortionMap& layer, std::uint32_t diskId);

 private:
  void visitDiskId(std::uint32_t id) override { found_ |= id == diskId_; }

  std::uint32_t diskId_ = 0;
  bool found_ = false;
};

class RawPortionSearcher {
 public:
  /// The id of the portion that is the whole disk.
  static std::optional<std::uint32_t> search(const PortionMap& rawLayer, std::uint32_t diskId);
};

/// Does its work in its constructor, and throws what fails. Each driver's ClearDisks gets its portions on the disk, the
/// disk's raw portion, and the disk as "DiskID": other disks of a group are to keep what they have.
class ClearDisk {
 public:
  explicit ClearDisk(const Parameters& parameters);
};

}  // namespace Fdisk::Operation
