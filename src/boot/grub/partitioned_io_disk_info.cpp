#include "boot/grub/partitioned_io_disk_info.h"

#include "boot/grub/grub_messages.h"
#include "texts/grub.h"

namespace kel {

DiskPtr PartitionedIODiskInfo::create(DiskPtr disk) {
  return disk ? std::make_shared<PartitionedIODiskInfo>(std::move(disk)) : nullptr;
}

PartitionedIODiskInfo::PartitionedIODiskInfo(DiskPtr disk) : DiskInfoWrapper(nullptr, std::move(disk)) {
  creator_ = &ownViews_;
}

Common::Error PartitionedIODiskInfo::transferSectors(IoOp mode, std::uint64_t first, void* buffer,
                                                     std::uint64_t count) {
  if (mode != IoOp::Read && mode != IoOp::Write) return wrapped_->transferSectors(mode, first, buffer, count);
  const TextId failure = mode == IoOp::Read ? Text::sectorNotRead : Text::sectorNotWritten;
  const std::uint32_t sectorSize = wrapped_->getSectorSize();
  for (auto* bytes = static_cast<std::byte*>(buffer); count > 0;) {
    const PartitionPtr partition = wrapped_->findPartitionContaining(first);
    const std::uint64_t inside = partition ? first - partition->getStartSector() : 0;
    std::uint64_t run = 1;
    // A volume of several extents counts its sectors in another way than the disk.
    if (partition && inside < partition->getSectorCount()) {
      run = std::min(count, partition->getSectorCount() - inside);
      const Common::Error error = partition->transferSectors(mode, inside, bytes, run);
      if (error.failed())
        return makeFormattedError2(GrubError::transferFailed, failure, partition, inside).setCause(error);
    } else if (const Common::Error error = wrapped_->transferSectors(mode, first, bytes, run); error.failed()) {
      return makeFormattedError2(GrubError::transferFailed, failure, wrapped_, first).setCause(error);
    }
    first += run;
    count -= run;
    bytes += run * sectorSize;
  }
  return {};
}

}  // namespace kel
