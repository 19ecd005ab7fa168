// Dynamic disks of our own making, as far as their database goes.
#pragma once

#include <vector>

#include "fdisk/ldm/vblk.h"
#include "support/disk_image.h"

/// A volume with one plex, of which this sub-disk lies on the disk.
struct DynamicVolume {
  std::uint8_t layout;
  std::uint64_t size;
  std::uint64_t start, count;
};

/// Writes what an MBR disk has of it: sector 6 and the last 2,048 sectors. The partition table is left alone.
void writeDynamicDatabase(DiskImage& disk, const std::vector<DynamicVolume>& volumes);
