// The core's computer over the disks of the engine. It finds none by itself.
#pragma once

#include <vector>

#include "fdisk/core/computer.h"
#include "fdisk/core/locations.h"

class stddisk;

namespace Fdisk {

namespace Keys {
/// The engine's disks that the computer mirrors. One is taken out before it is destroyed.
inline constexpr KeyOf<std::vector<stddisk*>> oldDiskList{"OldDiskList"};
}  // namespace Keys

class LocalComputer final : public Computer {
 public:
  using Computer::Computer;

  // The list counts from the next refresh on.
  static void resetOldDiskList(Computer& computer);
  /// Not one that is excluded, or that the engine takes as a whole.
  static void addOldDisk(Computer& computer, stddisk& disk);
  static void removeOldDisk(Computer& computer, stddisk& disk);

  /// Also tells the engine's disks whose database is corrupted.
  void refresh() override;
  /// The engine reads the disks, too; while it has commands queued, only once those are gone.
  void readAfterChange() override;
  Common::Error checkFormat(std::uint32_t sectorSize, std::uint64_t sectors, const Parameters& parameters) override;
  Common::Error format(const FormatTarget& target, const Parameters& parameters) override;
};

class LdmDetector : public LocationVisitor {
 public:
  void visitLdm(LdmLocation& visited) override { location = &visited; }
  const LdmLocation* location = nullptr;
};

/// The type that covers a disk: 0x42 in place of 0xEE when a dynamic volume or its group's free space lies on it.
std::uint8_t detectDynamicDisk(Computer* computer, std::uint8_t style, std::uint32_t diskNumber);

}  // namespace Fdisk
