// What a store is about to change of a disk's records, kept in unused sectors of the private region. A VMDB that isn't
// consistent and has the stamp of that store makes it count.
#pragma once

#include "fdisk/ldm/database.h"

namespace Fdisk::Ldm {

struct StoreLog {
  std::uint64_t place = 0;  // on the disk
  std::vector<std::byte> sectors;
};

/// Of the VMDB and the sectors in which the VBLK area will differ. Packed, hundreds of volumes have room; fails when
/// there is none. It also keeps the numbers of stores that were cut off just before, of many the last ones.
[[nodiscard]] Common::Error drawStoreLog(const DatabaseHeads& heads, std::uint64_t stamp,
                                         std::span<const std::byte> before, std::span<const std::byte> after,
                                         StoreLog& log, const std::vector<std::uint64_t>& formerStores = {});
/// Whether there is one. It is erased when the disk has finished the store.
bool hasStoreLog(SimpleDisk& disk, const DatabaseHeads& heads);
/// Those numbers, of a log that wasn't erased.
std::vector<std::uint64_t> readFormerStores(SimpleDisk& disk, const DatabaseHeads& heads);

/// Puts the old sectors back into the bytes of the area. False when there is no log of this store. A stamp of 0
/// stands for any.
bool applyStoreLog(SimpleDisk& disk, const DatabaseHeads& heads, std::uint64_t stamp, std::span<std::byte> vblkArea);

/// Once the VMDB of the store is there, or the old one again.
[[nodiscard]] Common::Error eraseStoreLog(SimpleDisk& disk, const DatabaseHeads& heads);

}  // namespace Fdisk::Ldm
