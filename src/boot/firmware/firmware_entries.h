// The firmware's boot entries, seen from the partitions that they start from.
#pragma once

#include "boot/boot_errors.h"
#include "boot/views/views.h"
#include "platform/uefi/load_options.h"

namespace kel {

/// Makes the options name the partition; they are created when there are none. File and description are the caller's.
[[nodiscard]] Common::Error makeLoadOptions(const partition_info& partition,
                                            std::shared_ptr<Uefi::LoadOptions>& options);

/// What an entry says of its partition and its loader.
struct FirmwareEntry {
  std::uint16_t number = 0;
  Common::WString description;
  Common::WString loaderPath;  // may be empty
  std::optional<Common::Guid> partitionGuid;
  std::optional<std::uint32_t> diskSignature;
  std::uint32_t partitionNumber = 0;
  std::uint64_t start = 0;
  std::uint64_t size = 0;

  /// As the firmware tells: by the GUID, or by signature and number.
  bool names(const partition_info& partition) const;
};

/// Those that can be read and name a partition, by number. None on a computer without UEFI.
std::vector<FirmwareEntry> listFirmwareEntries();
bool isNamedByFirmware(const partition_info& partition);

/// Whether the disk is one that this computer's firmware starts from. A disk that is only visiting gets no entry, and
/// loses none.
bool belongsToFirmware(const DiskPtr& disk);

/// Sees to it that the boot order has an entry for this file of the partition. One that is there stays where it is; a
/// new one goes behind the last whose partition exists, so that what started before still does. Does nothing unless the
/// disk belongsToFirmware.
Repair createUefiBootEntry(const PartitionPtr& esp, const Common::WString& loaderPath,
                           const Common::WString& description);

/// From the SMBIOS table; empty when it can't be read.
Common::WString readBiosVendor();
/// Firmware of that one vendor is left alone.
bool isNonHpFirmware();

}  // namespace kel
