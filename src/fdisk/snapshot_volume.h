// A view of a volume as it was at one moment, for reading while the system goes on writing to it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "fdisk/simple_disk.h"

namespace Fdisk {

/// A read without a buffer transfers nothing: it says that these sectors aren't needed any more.
class SnapshotVolume : public SimpleDisk {
 public:
  enum Control : std::uint32_t { holdsForReader = 0x40 };

  [[nodiscard]] virtual Common::Error control(std::uint32_t flags) = 0;
  /// Names the clusters that will be read, a bit each from the origin's sector on. Without bits: all of them.
  [[nodiscard]] virtual Common::Error setBitmap(std::uint64_t origin, std::uint64_t sectorsPerCluster,
                                                std::uint64_t clusters, const std::byte* bits) = 0;
  /// The place that the system waits to write to until it was read, in this volume or another of the same moment. The
  /// volume is null when there is none.
  [[nodiscard]] virtual Common::Error nextPendingRead(SnapshotVolume*& volume, std::uint64_t& sector) = 0;
  /// The files that were open at that moment, by the file system's own numbers.
  [[nodiscard]] virtual Common::Error getOpenedFileIds(std::vector<std::uint64_t>& ids) = 0;
  /// A number that changes when the volume is written to.
  [[nodiscard]] virtual Common::Error getVolumeStat(std::uint64_t& stamp) = 0;
  /// Nobody writes to the volume, so it may be read in any order and more than once.
  virtual bool isLocked() const = 0;
};

}  // namespace Fdisk
