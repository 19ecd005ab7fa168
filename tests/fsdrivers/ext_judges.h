// What e2fsprogs says of an ext volume.
#pragma once

#include "fsdrivers/driver_suite.h"
#include "support/temporary_folder.h"

inline const VolumeJudges extJudges = {
    .complaints =
        [](const Volume& volume) {
          const std::string said = outputOf("e2fsck -fn " + volume.path() + " 2>&1");
          return std::ranges::count(said, '\n') == 7 ? "" : said;  // its version, five passes, and a summary
        },
    .isMarked =
        [](const Volume& volume) {
          // The state is a field 58 bytes into the superblock, which starts at byte 1024. That is
          // byte 58 of sector 2 with sectors of 512 bytes, but byte 1082 of sector 0 with 4096.
          // Its lowest bit is set while the volume is clean.
          constexpr std::size_t state = 1024 + 58;
          const std::byte bits = volume.sector(state / volume.sectorSize())[state % volume.sectorSize()];
          return (bits & std::byte{1}) == std::byte{0};
        },
    .read =
        [](const Volume& volume) {
          const TemporaryFolder folder;
          volume.run("debugfs -R 'rdump / " + folder.path() + "'");
          return treeOfFolder(folder.path());
        },
    .hasHardLinks = true,
    .hasSymbolicLinks = true,
};
