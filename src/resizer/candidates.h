// The search's first sieve: where on a disk a file system may begin.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "fdisk/simple_disk.h"

namespace resizer {

class ForeignNotes;

/// What a search keeps from one call to the next. One object goes with one area of a disk, whose places are asked for
/// in ascending order while nobody writes there.
struct SearchState {
  const std::atomic<std::uint8_t>* cancelFlag = nullptr;  // not 0: end as if nothing more were there
  ForeignNotes* notes = nullptr;                          // takes what else is met in the sectors that are read
  std::uint64_t unreadableSectors = 0;
  std::uint64_t firstUnreadable = 0;

  bool isCanceled() const { return cancelFlag && cancelFlag->load(std::memory_order_relaxed); }
  void addUnreadable(std::uint64_t sector);
  std::uint64_t nextWritten(Fdisk::SimpleDisk& disk, std::uint64_t sector);

 private:
  std::uint64_t uncounted_ = 0;  // unreadable sectors before it are counted
  std::uint64_t holeStart_ = 0, holeEnd_ = 0;
};

/// The next sector from first to last at which a known file system begins; nothing when there is none.
///
/// Asked for a single place it reads what that place needs. Asked for many it reads a disk as fast as it can be read,
/// passing over the holes of an image. Unreadable sectors count as empty.
std::optional<std::uint64_t> nextCandidate(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t last,
                                           SearchState& state);
std::optional<std::uint64_t> nextCandidate(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t last);

/// Reads the sectors from first to before end for the notes alone.
void noteForeignVolumes(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t end, ForeignNotes& notes,
                        const std::atomic<std::uint8_t>* cancelFlag = nullptr);

}  // namespace resizer
