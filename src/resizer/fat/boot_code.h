// What the code in the boot sector of a FAT volume starts, and code of our own for a new one.
#pragma once

#include "resizer/fat/layout.h"

namespace resizer::Fat {

struct BootCode {
  enum Kind : std::uint32_t {
    none,
    dos,
    recoveryConsole,
    ntLoader,
    bootManager,
    ptsDos,
    ownLoaderA,
    ownLoaderB,
    ownLoaderC
  };

  Kind kind = none;
  ShortName loader = shortName("TRELLICKSYS");  // the file that the maker's own code loads
};

BootCode DetectBootCode(const BootSector& boot, bool isFat32);
/// Without parameters. A DOS is started only by its own code: for that, and for none, it returns to the firmware.
BootSector GetBootTemplate(const BootCode& code, bool isFat32);
/// All that describes the volume, from behind the maker's name up to the code.
void copyParameters(const BootSector& from, BootSector& to, bool isFat32);

}  // namespace resizer::Fat
