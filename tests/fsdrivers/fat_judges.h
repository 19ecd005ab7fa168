// What dosfstools and mtools say of a FAT volume.
#pragma once

#include "fsdrivers/driver_suite.h"
#include "support/temporary_folder.h"

// Asks fsck.fat whether a volume is sound, reads its mark of an unfinished shutdown from the boot
// sector, and lets mcopy read its files, so a driver is judged by other programs.
inline const VolumeJudges fatJudges = {
    .complaints =
        [](const Volume& volume) {
          const std::string said = outputOf("fsck.fat -n " + volume.path() + " 2>&1");
          return std::ranges::count(said, '\n') == 2 ? "" : said;  // its version, and a summary
        },
    .isMarked =
        [](const Volume& volume) {
          const std::vector<std::byte> boot = volume.sector(0);
          // Bytes 22 and 23 hold the 16-bit table size, zero on FAT32.
          const bool isFat32 = boot[22] == std::byte{0} && boot[23] == std::byte{0};
          return (boot[isFat32 ? 65 : 37] & std::byte{1}) != std::byte{0};
        },
    .read =
        [](const Volume& volume) {
          const TemporaryFolder folder;
          volume.run("LC_ALL=C.UTF-8 mcopy -s -i {} :: " + folder.path());
          return treeOfFolder(folder.path());
        },
};
