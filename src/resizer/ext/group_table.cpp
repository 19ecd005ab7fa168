#include "resizer/ext/group_table.h"

#include "fdisk/buffer.h"
#include "resizer/errors.h"

namespace resizer::Ext {

/// That of 256 TiB in ordinary groups. A superblock with tiny groups could ask for all memory.
constexpr std::uint64_t largestTable = 128 << 20;

GroupTable::GroupTable(const Layout& layout, const ReadBlock& read) : layout_(layout) {
  const std::uint64_t blocks = (layout.groupCount - 1) / layout.descriptorsPerBlock + 1;
  if (blocks * layout.blockSize > largestTable) throw CorruptGroupDescriptor();
  blocks_.resize(blocks * layout.blockSize);
  for (std::uint32_t group = 0; group < layout.groupCount; group += layout.descriptorsPerBlock) reload(group, read);
}

void GroupTable::reload(std::uint32_t group, const ReadBlock& read) {
  std::byte* const home = &blocks_[placeOf(group - group % layout_.descriptorsPerBlock)];
  Fdisk::AlignedBuffer block(layout_.blockSize);
  read(layout_.descriptorBlock(group), block.data());
  std::memcpy(home, block.data(), layout_.blockSize);
}

std::size_t GroupTable::placeOf(std::uint32_t group) const {
  if (group >= layout_.groupCount) throw CorruptGroupDescriptor();
  return std::size_t{group} * layout_.descriptorSize;
}

GroupDescriptor GroupTable::operator[](std::uint32_t group) const {
  GroupDescriptor descriptor{};
  std::memcpy(&descriptor, &blocks_[placeOf(group)], std::min<std::size_t>(sizeof descriptor, layout_.descriptorSize));
  return descriptor;
}

void GroupTable::set(std::uint32_t group, const GroupDescriptor& descriptor) {
  std::memcpy(&blocks_[placeOf(group)], &descriptor, std::min<std::size_t>(sizeof descriptor, layout_.descriptorSize));
}

std::span<const std::byte> GroupTable::bytes(std::uint32_t group) const {
  return std::span(blocks_).subspan(placeOf(group), layout_.descriptorSize);
}

}  // namespace resizer::Ext
