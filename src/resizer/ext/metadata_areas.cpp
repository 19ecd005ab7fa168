/*
 * Collects the metadata of all groups into areas, sorted and joined, and keeps the inode tables in
 * a second sorted list. The constructor does all the work; the queries then search by halving,
 * which needs the ends to ascend along with the starts. Ends are exclusive throughout.
 */
#include "resizer/ext/metadata_areas.h"

namespace resizer::Ext {

MetadataAreas::MetadataAreas(const GroupTable& groups) : blockCount_(groups.layout().blockCount) {
  const Layout& layout = groups.layout();
  std::vector<Area> all;
  const auto add = [&](std::uint64_t first, std::uint64_t count) {
    // Compares with what is left of the volume, since first + count could overflow.
    if (first >= blockCount_ || count > blockCount_ - first) areSound_ = false;
    if (first < blockCount_ && count != 0) all.push_back({first, first + count});
  };
  add(0, layout.firstDataBlock);
  for (std::uint32_t group = 0; group < layout.groupCount; ++group) {
    const GroupDescriptor descriptor = groups[group];
    add(layout.groupStart(group), layout.headLength(group));
    add(descriptor.blockBitmap(), 1);
    add(descriptor.inodeBitmap(), 1);
    add(descriptor.inodeTable(), layout.inodeTableBlocks);
    tables_.push_back({{descriptor.inodeTable(), descriptor.inodeTable() + layout.inodeTableBlocks},
                       std::uint64_t{group} * layout.inodeTableBlocks});
  }
  std::ranges::sort(tables_, {}, &Area::first);
  std::ranges::sort(all, {}, &Area::first);
  for (const Area& area : all) {
    // Areas that merely touch are joined: [10, 12) and [12, 13) become [10, 13). Only a real
    // overlap makes the layout unsound.
    if (areas_.empty() || area.first > areas_.back().end) {
      areas_.push_back(area);
      continue;
    }
    if (area.first < areas_.back().end) areSound_ = false;
    areas_.back().end = std::max(areas_.back().end, area.end);
  }
}

std::span<const MetadataAreas::Area> MetadataAreas::meeting(std::uint64_t first, std::uint64_t count) const {
  return {std::ranges::upper_bound(areas_, first, {}, &Area::end),
          std::ranges::lower_bound(areas_, first + count, {}, &Area::first)};
}

std::span<const MetadataAreas::Table> MetadataAreas::tablesMeeting(std::uint64_t first, std::uint64_t count) const {
  return {std::ranges::upper_bound(tables_, first, {}, &Area::end),
          std::ranges::lower_bound(tables_, first + count, {}, &Area::first)};
}

std::optional<std::uint64_t> MetadataAreas::GetInodeTableBlockIndex(std::uint64_t block) const {
  if (block >= blockCount_) return std::nullopt;
  const std::span<const Table> tables = tablesMeeting(block, 1);
  if (tables.empty()) return std::nullopt;
  // firstIndex counts by group, not by place: with 512 blocks per table, the third block of group
  // 2's table is 1026.
  return tables[0].firstIndex + block - tables[0].first;
}

bool MetadataAreas::isForFiles(std::uint64_t first, std::uint64_t count) const {
  return first < blockCount_ && count <= blockCount_ - first && meeting(first, count).empty();
}

}  // namespace resizer::Ext
