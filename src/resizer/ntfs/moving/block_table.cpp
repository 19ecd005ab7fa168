/*
 * Cuts the values of files into groups and notes the source cluster in each slot, how packed units
 * lie in the groups, and which group begins with which cluster. BuildBlockTable hands the values
 * to FillBlockTable, which calls markPackedUnit at holes inside units; indexGroups comes last
 * because it needs all first clusters. Each used cluster must turn up in exactly one value, or
 * building throws.
 */
#include "resizer/ntfs/moving/block_table.h"

#include "resizer/ntfs/lznt1.h"
#include "resizer/ntfs/records/cluster_claims.h"

namespace resizer::Ntfs {

BlockTable::BlockTable(const MasterFileTable& table, const VolumeMaps& maps, std::uint32_t groupSize,
                       std::uint64_t mostGroups)
    : groupSize_(groupSize), clusterSize_(table.geometry().clusterSize()), firstClusters_(maps.usedClusters.size()) {
  slots_.Reset(mostGroups * groupSize, maps.usedClusters.size() + FirstCluster);
  unitCodes_.Reset(mostGroups, LargestCode);
  BuildBlockTable(table, maps);
  indexGroups();
}

void BlockTable::BuildBlockTable(const MasterFileTable& table, const VolumeMaps& maps) {
  Bitmap unreferenced = maps.usedClusters;
  table.forEachRecord(maps.recordsToRemap, [&](std::uint64_t number, ByteSpan image) {
    if (!maps.mftBitmap.test(number)) return;
    const FileRecord record = table.Load(number, image);
    if (!record.IsBaseRecord()) return;
    if (const Attribute* list = record.FindAttr(AttributeType::AttributeList)) {
      FillBlockTable({*list, table.geometry()}, unreferenced);
    }
    AttributeListReader file(table, record);
    for (const AttributeImage& attribute : loadAttributes(file)) {
      // Rebuilt values are passed over, so their clusters must be missing from usedClusters, or
      // the check at the end throws.
      if (!isRebuiltValue(number, attribute.type, attribute.name)) FillBlockTable(attribute, unreferenced);
    }
  });
  if (unreferenced.CountSet()) throw internalError("found unrefernced blocks");
}

void BlockTable::FillBlockTable(const AttributeImage& attribute, Bitmap& unreferenced) {
  const std::uint32_t unit = attribute.compressionUnit;
  if (unit == 0) throw internalError("invalid compression method");
  std::uint64_t vcn = 0, groupsEnd = 0;  // how far the value's groups reach
  for (const Run& run : attribute.runs) {
    if (run.isHole()) {
      // A hole that begins inside a unit marks it as packed, and must reach at least the unit's
      // end. With a unit of 1 no hole does, so sparse values pass.
      if (vcn % unit && run.length < unit - vcn % unit) throw FullCopyingRequired();
      if (vcn % unit) {
        markPackedUnit(vcn, unit);
        // The blank groups of the unit are counted already, so the next data has to open a new one
        // behind them.
        groupsEnd = std::max(groupsEnd, roundUp(vcn, unit));
      }
      vcn += run.length;
      if (vcn % unit) throw FullCopyingRequired();
      continue;
    }
    const std::uint64_t end = run.cluster + run.length;
    if (unreferenced.CountSet(run.cluster, end) != run.length) throw internalError("block referenced twice");
    unreferenced.SetRange(run.cluster, end, false);
    for (std::uint64_t cluster = run.cluster; cluster < end; ++cluster, ++vcn) {
      if (vcn >= groupsEnd) {
        groupsEnd = roundUp(vcn + 1, groupSize_);
        firstClusters_.SetRange(cluster, cluster + 1, true);
        ++count_;
      }
      slots_.Set((count_ - 1) * groupSize_ + vcn % groupSize_, cluster + FirstCluster);
    }
  }
}

/// The unit's data ends in the last group, where the hole begins.
void BlockTable::markPackedUnit(std::uint64_t holeVcn, std::uint32_t unit) {
  const std::uint64_t last = count_ - 1;
  if (unit <= groupSize_) {
    unitCodes_.Set(last, Continuation + HighestBitIndex(unit));
    // The mark goes to the unit's last cluster, which lies in the hole: with groups of 32 and
    // units of 16, a hole from 21 on marks slot 31.
    slots_.Set(last * groupSize_ + (roundUp(holeVcn, unit) - 1) % groupSize_, EndOfPackedUnit);
  } else {
    // With units of 16 and groups of 4, a hole at 5 means divideUp(5, 4) = 2 groups with data, and
    // count_ grows by the 2 blank ones.
    const std::uint64_t first = count_ - divideUp(holeVcn % unit, groupSize_);
    count_ = first + unit / groupSize_;
    unitCodes_.Set(first, FirstOfUnit);
    for (std::uint64_t group = first + 1; group < count_; ++group) unitCodes_.Set(group, Continuation);
  }
}

void BlockTable::indexGroups() {
  firstRanks_.emplace(firstClusters_);
  groupsByRank_.Reset(count_, count_);
  for (std::uint64_t group = 0; group < count_; ++group) {
    // A group's rank is how many first clusters lie below its own: with groups that begin at 40,
    // 10 and 25, groupsByRank_ holds 1, 2, 0, and groupOf(25) finds rank 1, so group 2.
    if (!isBlank(group)) groupsByRank_.Set(firstRanks_->CountSet(0, slot(group, firstSlotOf(group))), group);
  }
}

std::uint32_t BlockTable::firstSlotOf(std::uint64_t group) const {
  std::uint32_t first = 0;
  while (first < groupSize_ && slot(group, first) == zeros) ++first;
  return first;
}

std::uint64_t BlockTable::slot(std::uint64_t group, std::uint32_t index) const {
  const std::uint64_t value = slots_.Get(group * groupSize_ + index);
  return value < FirstCluster ? zeros : value - FirstCluster;
}

std::uint64_t BlockTable::groupOf(std::uint64_t cluster) const {
  if (!firstClusters_.test(cluster)) throw internalError("non-first block in NTFSProcessor::RemapBlock");
  return groupsByRank_.Get(firstRanks_->CountSet(0, cluster));
}

static void DecompressUnitInPlace(std::span<std::byte> unit) { Lznt1Decompress(unit, joined({unit})); }

void BlockTable::unpack(std::uint64_t group, std::span<std::byte> data) const {
  const std::uint64_t code = unitCodes_.Get(group);
  if (code == FirstOfUnit) {
    std::uint64_t end = group + 1;
    while (end < count_ && continuesUnit(end)) ++end;
    DecompressUnitInPlace(data.first((end - group) * groupSize_ * clusterSize_));
  } else if (code > Continuation) {
    const std::size_t unit = std::size_t{1} << (code - Continuation);
    for (std::size_t first = 0; first < groupSize_; first += unit) {
      // slot() would show the mark as zeros, so the stored value is read. Units without it are
      // plain or empty and stay as they are.
      if (slots_.Get(group * groupSize_ + first + unit - 1) != EndOfPackedUnit) continue;
      DecompressUnitInPlace(data.subspan(first * clusterSize_, unit * clusterSize_));
    }
  }
}

}  // namespace resizer::Ntfs
