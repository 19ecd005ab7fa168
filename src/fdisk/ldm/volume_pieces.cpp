/*
 * Reads the dynamic disk database, first from its MBR place and, if that fails, from the usual GPT
 * one, and lists this disk's sub-disks that hold only part of a volume.
 */
#include "fdisk/ldm/volume_pieces.h"

#include "fdisk/ldm/database.h"

namespace Fdisk::Ldm {

/// The last sector of the metadata partition that Windows makes behind a GPT.
constexpr std::uint64_t usualGptPrivHeadSector = 34 + 2047;

std::vector<VolumePiece> findVolumePieces(SimpleDisk& disk) {
  Database database;
  if (readDatabase(disk, mbrPrivHeadSector, database).failed() &&
      readDatabase(disk, usualGptPrivHeadSector, database).failed()) {
    return {};
  }
  const Vblk* own = database.ownDisk();
  if (!own) return {};

  std::vector<VolumePiece> pieces;
  for (const Vblk* record : database.records.childrenOf(*own)) {
    const Vblk* plex = database.records.parentOf(*record);
    const Vblk* volume = plex ? database.records.parentOf(*plex) : nullptr;
    if (!volume) continue;
    const SubdiskFields& subdisk = *record->as<SubdiskFields>();
    const std::uint64_t volumeSize = volume->as<VolumeFields>()->VolSize;
    // 1000 sectors of a 3000-sector volume are a piece; a mirror half with all 3000 is whole.
    const bool isWhole = plex->as<PlexFields>()->Layout == PlexFields::concatenated && subdisk.Size >= volumeSize;
    if (isWhole || subdisk.Start >= database.privHead.pubLen.value()) continue;
    // Sub-disks count from the public region: start 100 in a region at 63 is sector 163.
    pieces.push_back({database.privHead.pubStart.value() + subdisk.Start, subdisk.Size, volumeSize});
  }
  return pieces;
}

}  // namespace Fdisk::Ldm
