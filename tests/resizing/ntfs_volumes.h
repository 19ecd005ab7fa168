// NTFS volumes that ntfs-3g has filled, and what its tools say of those that we have changed.
#pragma once

#include "resizer/partition_info.h"
#include "support/ntfs_3g.h"

/// Has data up to its end, and gaps between: a file of 2,000 pieces and one above 16 MiB, a folder of three levels,
/// links, streams, an encrypted file, a sparse one and, where the clusters allow it, compressed ones in the folder
/// "packed".
struct FilledNtfs {
  static constexpr std::uint64_t size = 48 << 20;

  /// Made once for all tests of a process, which leave it as it is.
  static const FilledNtfs& with(std::uint32_t clusterSize, std::uint32_t sectorSize = 512);
  FilledNtfs(std::uint32_t clusterSize, std::uint32_t sectorSize);

  Volume volume;
  std::string files;
};

/// A line for each file and stream, with its checksum. One that can't be read has none.
std::string ntfsFiles(const Volume& volume);
/// The lines that don't hold this text.
std::string without(const std::string& files, const std::string& text);

/// Of a file that lies in one piece.
std::uint64_t firstClusterOf(const Volume& volume, const std::string& file);

/// All of a disk, as the resizer's entries take it.
resizer::GenericPartitionInfo wholeNtfs(Fdisk::SimpleDisk& disk);
/// Empty when ntfsresize and ntfsfix are content, and our own check, which alone follows the trees of folders.
std::string complaintsAboutNtfs(Volume& volume);
/// It is sound and has these files, and is still sound with one more.
void expectSoundNtfs(Volume& volume, const std::string& files);
