// A disk whose sectors are read and written through the partitions that hold them.
#pragma once

#include "boot/views/wrappers.h"

namespace kel {

class PartitionedIODiskInfo final : public DiskInfoWrapper {
 public:
  /// An empty view stays empty.
  static DiskPtr create(DiskPtr disk);
  explicit PartitionedIODiskInfo(DiskPtr disk);

  /// Stops at the first failure, with GrubError::transferFailed.
  Common::Error transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) override;

 private:
  SimpleWrapperObjectCreator ownViews_;
};

}  // namespace kel
