// The records' slots, one at a time. Only a store (group/store.h) changes several so that a power cut does no harm.
#pragma once

#include <array>
#include <optional>

#include "fdisk/ldm/database.h"

namespace Fdisk::Ldm {

using VblkSlot = std::array<std::byte, vblkSize>;

// These fail for the first slots, which are the VMDB's, and above the last index. That one lies behind the records
// already: it can be read, but not written.
[[nodiscard]] Common::Error readVblk(SimpleDisk& disk, const DatabaseHeads& heads, std::uint32_t index, VblkSlot& slot);
[[nodiscard]] Common::Error WriteVBLK(SimpleDisk& disk, const DatabaseHeads& heads, std::uint32_t index,
                                      const VblkSlot& slot);

/// Where a block of a record lies. Slots that can't be read are passed over.
std::optional<std::uint32_t> findVblkIndex(SimpleDisk& disk, const DatabaseHeads& heads, std::uint32_t groupNumber,
                                           std::uint16_t recordNumber);

}  // namespace Fdisk::Ldm
