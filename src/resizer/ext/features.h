// The features of an ext volume as one word, in which the engine asks for them and tells of them.
#pragma once

#include "resizer/ext/superblock.h"

namespace resizer::Ext {

namespace Feature {
inline constexpr std::uint32_t sparseSuperblocks = 0x2, fileTypes = 0x4, largeFiles = 0x8, extendedAttributes = 0x10,
                               directoryPreallocation = 0x20, directoryIndex = 0x40, metaGroups = 0x80,
                               resizeInode = 0x100, hugeFiles = 0x800, groupChecksums = 0x1000,
                               manySubdirectories = 0x2000, extents = 0x4000, sixtyFourBit = 0x8000,
                               flexibleGroups = 0x10000;
}

std::uint32_t ReadFeatureWord(const Superblock& super);
/// Replaces all three masks. None of them has the journal afterwards.
void writeFeatureWord(Superblock& super, std::uint32_t features);

/// Of a new volume of that type.
std::uint32_t DefaultFeatures(std::uint32_t type);

// Recognition takes far more than can be checked and rewritten.

bool HasUnsupportedFeatures(const Superblock& super, std::uint32_t type);
bool IsBlockSizeUnsupported(const Superblock& super, std::uint32_t type);
bool IsBlocksPerGroupInvalid(const Superblock& super, std::uint32_t type);
bool IsInodesPerGroupInvalid(const Superblock& super, std::uint32_t type);
/// None of these, and no journal on a device of its own.
bool canBeRewritten(const Superblock& super, std::uint32_t type);

/// Counts of a group have 16 bits, unless the volume is an ext4.
inline constexpr std::uint32_t largestSmallGroup = 0xFFF8;

}  // namespace resizer::Ext
