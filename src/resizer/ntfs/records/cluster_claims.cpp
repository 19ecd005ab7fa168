#include "resizer/ntfs/records/cluster_claims.h"

namespace resizer::Ntfs {

CountingRunlist::CountingRunlist(const Attribute& piece, const Geometry& geometry)
    : reader_(piece.content, geometry.clusterCount), position_(piece.firstCluster) {
  if (piece.isResident) throw internalError("only non-resident attribute has runlist");
}

bool CountingRunlist::Next(Run& run) {
  if (!reader_.Next(run)) return false;
  if (run.length > ~position_) throw CorruptRunList();
  const std::uint64_t first = std::exchange(position_, position_ + run.length);
  if (run.isHole()) return true;
  for (unsigned scale = 0; scale < counts_.size(); ++scale) {
    const std::uint64_t counted = allocatedEnd_ ? ((allocatedEnd_ - 1) >> scale) + 1 : 0;
    counts_[scale] += ((position_ - 1) >> scale) + 1 - std::max(counted, first >> scale);
  }
  allocatedEnd_ = position_;
  return true;
}

void MarkRun(Bitmap& claimed, const Run& run, std::uint64_t factor) {
  if (run.isHole()) return;
  const std::uint64_t first = run.cluster * factor, end = first + run.length * factor;
  if (claimed.CountSet(first, end)) throw CorruptRunList();
  claimed.SetRange(first, end, true);
}

void MarkRuns(Bitmap& claimed, const StoredRunlist& runs, std::uint64_t factor) {
  for (std::uint64_t vcn = 0; vcn < runs.EndVcn(); vcn += runs.Lookup(vcn).length) {
    MarkRun(claimed, runs.Lookup(vcn), factor);
  }
}

ScaledCounts claimClusters(Bitmap& claimed, const Attribute& piece, const Geometry& geometry, Fail fail) {
  CountingRunlist runs(piece, geometry);
  for (Run run; runs.Next(run);) MarkRun(claimed, run);
  if (runs.position() != piece.lastCluster + 1) fail();
  return runs.ReqBlocks();
}

bool isRebuiltValue(std::uint64_t file, AttributeType type, std::u16string_view name) {
  return std::ranges::any_of(rebuiltValues, [&](const RebuiltValue& each) {
    return each.file == file && each.type == type && AttrNameEquals(each.name, name);
  });
}

}  // namespace resizer::Ntfs
