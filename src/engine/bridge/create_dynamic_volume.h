// A new volume in the free space of a disk group.
#pragma once

#include "engine/model/holder.h"
#include "engine/model/letters.h"
#include "engine/model/vol_handler_ptr.h"

namespace Fdisk::Old {

struct DynamicVolumeRequest {
  std::uint32_t holderId = 0;  // 0: a new one
  std::uint32_t secondId = 0;
  std::uint8_t letter = noLetter;
  VolHandlerPtr volume;  // of a volume that is only planned
  /// Exactly as large as asked, and with partitions of its own, so that a computer can start from it.
  bool isRetained = false;
};

/// The source is free space of the group, or a volume like the one that is wanted. What there is no room for becomes a
/// simpler volume. Now: on the disks, and else only in the group's list, until the commit comes here again. Null says
/// with the reason why there is none.
holder* createDynamicVolume(bool now, const holder& source, const DynamicVolumeRequest& request, std::uint64_t size,
                            stddisk& group, Common::Error& reason);

}  // namespace Fdisk::Old
