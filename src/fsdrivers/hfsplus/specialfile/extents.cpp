/*
 * Keeps the areas of a fork in order and finds where one of its blocks lies on the volume. Beside
 * the areas runs a list of the fork blocks at which they end, used for the total and for a binary
 * search, so a change to one list must reach the other. Append takes records in, and GetRecord
 * makes them again.
 */
#include "fsdrivers/hfsplus/specialfile/extents.h"

#include <algorithm>

namespace hfsplus {

// Doesn't join, so extents from records keep their places. Areas of 4, 6 and 5 blocks give ends of
// 4, 10 and 15.
void ExtentsDescriptorArray::push(Area area) {
  ends_.push_back(totalBlocks() + area.count);
  areas_.push_back(area);
}

void ExtentsDescriptorArray::Append(const ExtentRecord& record, std::uint32_t volumeBlocks) {
  for (const ExtentDescriptor& extent : record) {
    const Area area{extent.startBlock.value(), extent.blockCount.value()};
    if (area.first == 0 && area.count == 0) return;
    // Compares with what is left rather than with a sum, which could overflow: of 100 blocks with
    // 90 taken, an extent of 11 is refused.
    if (area.first == 0 || area.count == 0 || area.end() > volumeBlocks || area.count > volumeBlocks - totalBlocks())
      throw FileCorrupt();
    push(area);
  }
}

void ExtentsDescriptorArray::AppendRange(Area area) {
  if (areas_.empty() || areas_.back().end() != area.first) return push(area);
  areas_.back() = Area::Join(areas_.back(), area);
  ends_.back() += area.count;
}

void ExtentsDescriptorArray::AppendAll(const ExtentsDescriptorArray& other) {
  for (const Area& area : other.areas_) AppendRange(area);
}

ExtentsDescriptorArray ExtentsDescriptorArray::Truncate(std::uint32_t blocks) {
  ExtentsDescriptorArray removed;
  // MapBlock refuses the block just past the end, so keeping everything is answered here. Asking
  // for more throws before anything changes.
  if (blocks == totalBlocks()) return removed;
  const Area cut = MapBlock(blocks);
  // Of areas of 4, 6 and 5, keeping 7 blocks cuts the second after 3, and two areas stay. Keeping
  // 4 takes the second whole, and one stays.
  const std::size_t index = indexOf(blocks), kept = index + (cut.count != areas_[index].count);
  removed.push(cut);
  for (std::size_t i = index + 1; i < areas_.size(); ++i) removed.push(areas_[i]);
  areas_[index].count -= cut.count;
  ends_[index] = blocks;
  areas_.resize(kept);
  ends_.resize(kept);
  return removed;
}

ExtentsDescriptorArray ExtentsDescriptorArray::withReplaced(std::span<const Area> blocks,
                                                            ExtentsDescriptorArray others) const {
  ExtentsDescriptorArray made, rest = *this;
  for (const Area& area : blocks) {
    // made reaches as far as rest begins, hence the subtraction, which needs the areas in
    // ascending order. For 10 blocks and the area {2, 3}, 2 are kept, 3 come from others, and the
    // last 5 are the new rest.
    ExtentsDescriptorArray replaced = rest.Truncate(area.first - made.totalBlocks());
    made.AppendAll(rest);
    rest = replaced.Truncate(area.count);
    ExtentsDescriptorArray later = others.Truncate(area.count);
    made.AppendAll(std::exchange(others, std::move(later)));
  }
  made.AppendAll(rest);
  return made;
}

std::size_t ExtentsDescriptorArray::indexOf(std::uint64_t block) const {
  // The first end above the block: with ends of 4 and 10, block 3 gives 0 and block 4 gives 1.
  return static_cast<std::size_t>(std::upper_bound(ends_.begin(), ends_.end(), block) - ends_.begin());
}

Area ExtentsDescriptorArray::MapBlock(std::uint64_t block) const {
  if (block >= totalBlocks()) throw FileCorrupt();
  const std::size_t index = indexOf(block);
  Area rest = areas_[index];
  rest.TakeFront(block - SumBlockCounts(index));
  return rest;
}

ExtentRecord ExtentsDescriptorArray::GetRecord(std::size_t record) const {
  ExtentRecord made{};
  for (std::size_t i = 0; i < inRecord && record * inRecord + i < areas_.size(); ++i) {
    const Area& area = areas_[record * inRecord + i];
    made[i] = {u32(area.first), u32(area.count)};
  }
  return made;
}

}  // namespace hfsplus
