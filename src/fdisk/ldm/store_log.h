// What a store is about to change of a disk's records, kept in unused sectors of the private region. A VMDB that isn't
// consistent and has the stamp of that store makes it count.
#pragma once

#include "fdisk/ldm/database.h"

namespace Fdisk::Ldm {

/// The places are sectors of the VBLK area, and its bytes those before the store. Fails when there is no room.
[[nodiscard]] Common::Error writeStoreLog(SimpleDisk& disk, const DatabaseHeads& heads, std::uint64_t stamp,
                                          std::span<const std::uint16_t> places, std::span<const std::byte> vblkArea);

/// Puts the old sectors back into the bytes of the area. False when there is no log of this store.
bool applyStoreLog(SimpleDisk& disk, const DatabaseHeads& heads, std::uint64_t stamp, std::span<std::byte> vblkArea);

/// Once the VMDB of the store is there, or the old one again.
[[nodiscard]] Common::Error eraseStoreLog(SimpleDisk& disk, const DatabaseHeads& heads);

}  // namespace Fdisk::Ldm
