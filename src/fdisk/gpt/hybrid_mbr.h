// The partitions that a GPT disk also names in sector 0, beside the protective entry, for systems that know no GPT.
#pragma once

#include "fdisk/format/mbr.h"

namespace Fdisk::Gpt {

/// An entry that begins with a GPT partition is its twin, and follows it: after a power cut it may still have the size
/// of before. Any other is a partition of its own. What fails is thrown as Gpt::Error.
class HybridMbr {
 public:
  struct Place {
    std::uint64_t first = 0, count = 0;

    bool operator==(const Place&) const = default;
  };

  /// Reads sector 0.
  explicit HybridMbr(SimpleDisk& disk);

  /// A partition of the GPT takes another place. A new one has none before, a deleted one none afterwards.
  void follow(Place before, Place after);
  /// A twin goes before its partition, and otherwise changes after it: whatever a power cut leaves can be changed
  /// again.
  bool goesFirst() const { return loses_; }
  /// Writes only if a twin has changed.
  void commit();

 private:
  SimpleDisk* disk_;
  Format::MbrSector sector_{};
  bool changed_ = false, loses_ = false;
};

}  // namespace Fdisk::Gpt
