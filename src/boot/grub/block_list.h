// The list of sectors by which the first sector of an image loads the rest. It lies at that sector's end, and grows
// downwards. Both generations of GRUB have one; their entries differ in the width of the start.
#pragma once

#include "boot/grub/disk_extents.h"
#include "boot/grub/image_bytes.h"

namespace kel {

template <class Start>
struct BlockEntry {
  Start start;
  le16 length;   // in sectors; 0 ends the list
  le16 segment;  // where they are loaded

  static BlockEntry of(std::uint64_t first, std::uint64_t count, std::uint64_t loadedAt) {
    return {Start(static_cast<typename Start::value_type>(first)), le16(static_cast<std::uint16_t>(count)),
            le16(static_cast<std::uint16_t>(loadedAt))};
  }
  DiskExtent extent() const { return {start.value(), length.value()}; }
  bool isEmpty() const { return !start.value() && !length.value() && !segment.value(); }
};
using BlockListEntry = BlockEntry<le64>;
using LegacyBlockListEntry = BlockEntry<le32>;
static_assert(sizeof(BlockListEntry) == 12 && sizeof(LegacyBlockListEntry) == 8);

template <class Entry>
bool isBlocklistTerminator(const Entry& entry) {
  return entry.length.value() == 0;
}

/// In memory, entry 0 is the first sector alone. The boot sector names it, so the list in the image lacks it.
template <class Entry>
class BlockList : public std::vector<Entry> {
 public:
  static BlockList over(const DiskExtents& extents, std::uint32_t segment, std::uint32_t sectorSize) {
    BlockList list;
    const auto append = [&](std::uint64_t first, std::uint64_t count) {
      if (count) list.push_back(Entry::of(first, count, segment));
      segment += static_cast<std::uint32_t>(count * sectorSize / paragraph);
    };
    for (const DiskExtent& extent : extents) {
      const std::uint64_t alone = list.empty() && extent.count ? 1 : 0;
      append(extent.first, alone);
      append(extent.first + alone, extent.count - alone);
    }
    return list;
  }

  void appendListIn(std::string_view image) {
    for (std::size_t slot = 0; slot < slots && !isBlocklistTerminator(entryIn(image, slot)); ++slot)
      this->push_back(entryIn(image, slot));
  }

  /// In place of the list that is there and the zeros below it, which must hold it and an empty entry.
  [[nodiscard]] bool writeInto(std::string& image) const {
    std::size_t room = 1;  // as a stage 1.5 is shipped, its one entry has no length yet
    while (room < slots && !isBlocklistTerminator(entryIn(image, room))) ++room;
    while (room < slots && entryIn(image, room).isEmpty()) ++room;
    if (room < this->size()) return false;
    for (std::size_t slot = 0; slot < room; ++slot)
      storeAt(image, offsetOf(slot), slot + 1 < this->size() ? (*this)[slot + 1] : Entry{});
    return true;
  }

  DiskExtents extents() const {
    DiskExtents extents;
    for (const Entry& entry : *this) extents.push_back(entry.extent());
    return extents;
  }

 private:
  static constexpr std::size_t slots = biosSectorSize / sizeof(Entry);
  static std::size_t offsetOf(std::size_t slot) { return biosSectorSize - (slot + 1) * sizeof(Entry); }
  static Entry entryIn(std::string_view image, std::size_t slot) { return fieldAt<Entry>(image, offsetOf(slot)); }
};

}  // namespace kel
