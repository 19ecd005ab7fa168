// A walk over the holders of one layout, in the order in which they lie on the disk.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "engine/model/stddisk.h"

enum EnumeratorFlags : std::uint32_t {
  walkOnly = 8,
  walkKeepsLocked = 2,
  walkRefreshesState = 0x20  // takes over the layout's state at the end
};

/// Tables come before what they hold, the backup copy of a GPT comes last. Without walkOnly the walk also builds the
/// disk's flat list anew, without free areas, and numbers the partitions. It stays valid while nothing is added to the
/// layout or taken from it.
class HolderEnumerator {
 public:
  HolderEnumerator(stddisk& disk, std::uint32_t flags, DiskLayout* layout = nullptr);

  /// False at the end.
  bool next();
  holder* current() const { return current_; }
  /// 0 for free space: partitions whose place an operation has taken.
  unsigned currentKind() const { return current_ && !current_->isFreeSpace(); }
  /// Called whenever the walk leaves a table.
  void descend(std::function<void()> onLeave) { onLeave_ = std::move(onLeave); }
  /// Both stand on holders that say the same about their part of the disk.
  bool isSameItem(const HolderEnumerator& other) const;
  /// Whether the flat list came out different from before.
  bool changed() const { return changed_; }

  void assignNumbers();
  /// Letter sets 0 and 5.
  void assignLetters(std::uint8_t& cursor0, std::uint8_t& cursor5);

 private:
  struct Stop {
    holder* item;
    unsigned depth;
  };
  void collect(holder& item, unsigned depth);

  stddisk& disk_;
  std::uint32_t flags_;
  std::vector<Stop> stops_;
  std::size_t position_ = 0;
  holder* current_ = nullptr;
  bool changed_ = false;
  std::array<std::uint32_t, 3> counters_{};
  std::function<void()> onLeave_;
};
