// The marks that protect a record, an index block or a log page against being written in part.
#pragma once

#include "fsdrivers/ntfs/format.h"
#include "resizer/ntfs/update_sequence.h"

namespace ntfs {

/// Before a write. False, with nothing changed, when the header names no list of marks that fits.
inline bool TryApplyUpdateSequence(std::span<std::byte> structure) { return disk::PatchRecord(structure); }

inline void ApplyUpdateSequence(std::span<std::byte> structure) {
  if (!TryApplyUpdateSequence(structure)) throw FileCorrupt();
}

/// After a read. False when a mark is wrong, or their list begins before minimumOffset.
inline bool TryRemoveUpdateSequence(std::span<std::byte> structure, std::size_t minimumOffset) {
  return disk::UnpatchRecord(structure, minimumOffset);
}

inline void RemoveUpdateSequence(std::span<std::byte> structure, std::size_t minimumOffset) {
  if (!TryRemoveUpdateSequence(structure, minimumOffset)) throw FileCorrupt();
}

}  // namespace ntfs
