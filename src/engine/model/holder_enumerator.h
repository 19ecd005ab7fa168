// A walk over the holders of one layout.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "engine/model/stddisk.h"

enum EnumeratorFlags : std::uint32_t { walkOnly = 8 };

/// In disk order, but tables come before what they hold, and logical partitions in the order of their numbers. There
/// are no free areas in it. Without walkOnly the disk's flat list is built anew before the walk, and next() numbers the
/// partitions. It stays valid while nothing is added to the layout or
/// taken from it.
class HolderEnumerator {
 public:
  HolderEnumerator(stddisk& disk, std::uint32_t flags, const DiskLayout* layout = nullptr);

  /// False at the end.
  bool next();
  holder* current() const { return current_; }
  /// 0 for free space.
  unsigned currentKind() const { return current_ && !current_->isFreeSpace(); }
  /// Whether both stand on holders that say the same about their part of the disk.
  bool isSameItem(const HolderEnumerator& other) const;

  void assignNumbers();
  /// Letter sets 0 and 5.
  void assignLetters(std::uint8_t& cursor0, std::uint8_t& cursor5);

 private:
  void collect(holder& item);

  const bool numbers_;
  std::vector<holder*> items_;
  std::size_t next_ = 0;
  holder* current_ = nullptr;
  std::array<std::uint32_t, 3> counters_{5, 1, 1};  // logical partitions are named from 5 on
  std::uint32_t firstInTable_ = 0;                  // the first number in the last extended table
};

/// What Linux calls the partitions whose entries in the current layout lost their types, by where they begin.
std::map<std::uint64_t, std::uint32_t> numberTypelessPartitions(stddisk& disk);
