// Tells by the file name in a boot sector's code which loader it would start.
#pragma once

#include <string_view>

#include "boot/views/views.h"

namespace kel {

enum class BootSectorKind : std::uint32_t {
  msDos,  // and Windows 9x
  ptsBio,
  ptsDos,
  kernelSys,
  ntSetup,
  ntldr,
  bootmgr,
  pcDos,
  os2,
  f11,
  otherFat,
  otherFileSystem,
  ownOrUnknown  // the maker's loader, other code on NTFS, or a sector that couldn't be read
};

BootSectorKind probeBootSector(partition_info& partition);
/// The same for a sector from a file, as if it were this partition's.
BootSectorKind classifyBootCode(const partition_info& partition, std::string_view sector);

}  // namespace kel
