// What a check counts of the files of a Linux volume, by their kinds.
#pragma once

#include <cstdint>

#include "resizer/partition_info.h"

namespace resizer {

struct UnixFileCounts {
  UnixFileCounts() = default;
  explicit UnixFileCounts(const GenericPartitionInfo& info);
  void storeIn(GenericPartitionInfo& info) const;

  /// By the mode that stat gives. Size and links count for regular files only.
  void add(std::uint16_t mode, std::uint64_t size, std::uint32_t links);

  std::uint64_t bytes = 0, files = 0, folders = 0;
  std::uint64_t furtherLinks = 0;  // beside the first of each file
  std::uint64_t symbolicLinks = 0, blockDevices = 0, characterDevices = 0, sockets = 0, fifos = 0;
};

}  // namespace resizer
