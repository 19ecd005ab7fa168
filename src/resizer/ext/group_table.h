// The descriptors of all block groups of an ext volume, in memory.
#pragma once

#include <span>
#include <vector>

#include "resizer/ext/group_descriptor.h"
#include "resizer/ext/layout.h"

namespace resizer::Ext {

/// A group that the volume doesn't have is CorruptGroupDescriptor.
class GroupTable {
 public:
  GroupTable(const Layout& layout, const ReadBlock& read);

  const Layout& layout() const { return layout_; }
  /// Reads the block that holds this group's descriptor again.
  void reload(std::uint32_t group, const ReadBlock& read);

  /// The high halves are 0 where the volume has none.
  GroupDescriptor operator[](std::uint32_t group) const;
  void set(std::uint32_t group, const GroupDescriptor& descriptor);
  /// As it lies on the disk.
  std::span<const std::byte> bytes(std::uint32_t group) const;

 private:
  std::size_t placeOf(std::uint32_t group) const;

  Layout layout_;
  std::vector<std::byte> blocks_;
};

}  // namespace resizer::Ext
