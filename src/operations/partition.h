// A partition as windows show it.
#pragma once

#include <cstdint>

#include "operations/disk_space.h"

namespace LuProcessor {

/// What can change of a partition while it stays where it is.
struct PartitionDetails {
  std::uint32_t id = 0;      // the engine's, the same after every replay of its queue
  std::uint32_t number = 0;  // 0: none
  std::uint8_t type = 0;     // as an MBR has it
  bool isActive = false;
  bool isHidden = false;
  char16_t letter = 0;                    // 0: none
  char16_t letter95 = 0, letter9x = 0;    // under old systems
  Processor::String linuxName, biosName;  // "sda1", "d(0)p(1)"
  Processor::String volumePath;
  bool hasLinuxNames = false;  // the computer shows device names, not letters

  std::uint32_t fileSystem = 0;   // one of resizer::FSType
  Processor::String foreignKind;  // what it holds in place of one of those: "Btrfs", "LUKS"
  std::uint32_t fatWidth = 0;
  Processor::String label;
  std::uint64_t freeSectors = 0;  // never more than there are
  bool isMeasured = false;        // the free sectors are known
  std::uint64_t dataBytes = 0;
  Processor::String problem;  // what is wrong with the file system; empty if nothing

  bool operator==(const PartitionDetails&) const = default;
};

class Partition : public DefineItem<Partition, Processor::DefineInterface<0x19684864, DiskSpace>>,
                  public PartitionDetails {
 public:
  /// Of the engine's current holder.
  Partition();

  std::optional<Processor::String> textOf(std::uint32_t column) const override;
  std::uint32_t compareTree(Processor::Interface* other) override;
  std::uint32_t getColor() override;
  std::uint32_t getIcon(std::uint32_t variant) override;
  std::uint32_t getStateIcon() override { return problem.isEmpty() ? 0 : 1; }

  std::uint64_t usedSectors() const { return count - freeSectors; }

 private:
  std::optional<Processor::String> textOfUse(std::uint32_t column) const;
};

}  // namespace LuProcessor
