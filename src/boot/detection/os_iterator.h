// The operating systems of a computer: detected on its disks, or as a backup archive has stored them.
#pragma once

#include "boot/detection/os_info.h"

namespace kel {

/// What computer_info::getEngineValue198 points to.
class StoredOsInformation {
 public:
  virtual ~StoredOsInformation() = default;
  /// The document that readOsInformation takes.
  [[nodiscard]] virtual Common::Error read(std::uint32_t pit, std::string& text) = 0;
};

/// Each system once, disk by disk: those of its EFI system partitions, then those of its first sector and its
/// partitions' boot sectors. With a pit, what the archive has stored of it comes first. It only reads; the whole
/// detection is done when it returns.
IteratorPtr<os_info> createOsIterator(const ComputerPtr& computer, const PitId& diskFilter = {});

}  // namespace kel
