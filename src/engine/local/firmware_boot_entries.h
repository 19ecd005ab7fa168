// The entries of the firmware's start menu that belong to a partition, as a backup keeps them.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "common/error.h"
#include "common/text.h"

class holder;
namespace Uefi {
class BootEntry;
class LoadOptions;
}  // namespace Uefi

/// What stays true of an entry wherever its partition lies.
struct FirmwareBootEntryRecord {
  Common::WString description;
  Common::WString loaderPath;
  std::vector<std::byte> optionalData;

  bool operator==(const FirmwareBootEntryRecord&) const = default;
};

/// The code of every failure here, with the step's own as its cause.
inline constexpr std::uint32_t firmwareEntriesFailed = 0x10D022;
inline constexpr std::uint32_t partitionHasNoGuid = 0x101C01;

/// Makes the options name the partition; they are created when there are none.
[[nodiscard]] Common::Error makePartitionDevicePath(const holder& partition,
                                                    std::shared_ptr<Uefi::LoadOptions>& options);
[[nodiscard]] Common::Error readBootEntryRecord(Uefi::BootEntry& entry, FirmwareBootEntryRecord& record);
/// The entry isn't saved yet.
[[nodiscard]] Common::Error writeBootEntryRecord(const FirmwareBootEntryRecord& record, Uefi::BootEntry& entry);
