// ext volumes that e2fsprogs makes, fills and judges.
#pragma once

#include <memory>
#include <string>

#include "support/volume.h"

/// Without the checksums of metadata, which can't be rewritten.
inline const std::string mke2fs = "mke2fs -qF -O ^metadata_csum,^metadata_csum_seed ";

/// With files up to its end and gaps between them: one in 2,000 pieces, a large, a sparse and a preallocated one,
/// links, devices, attributes, and a folder with an index. The large one takes about a third of the volume.
std::unique_ptr<Volume> filledExt(const std::string& options, std::uint64_t bytes, std::uint32_t sectorSize = 512);

/// Runs debugfs with these commands, a line each, and lets it write.
std::string debugfs(const Volume& volume, const std::string& commands);

/// A line for each file, with its hash or target. Without those of lost+found.
std::string filesOfExt(const Volume& volume);
/// Empty when e2fsck finds nothing.
std::string complaintsAboutExt(const Volume& volume);
/// What dumpe2fs says of the superblock in that line, such as "Block count".
std::string fieldOfExt(const Volume& volume, const std::string& name);

/// It is sound, has these files, takes a new one and is still sound.
void expectSoundExt(const Volume& volume, const std::string& files);
