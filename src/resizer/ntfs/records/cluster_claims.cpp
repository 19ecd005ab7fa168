#include "resizer/ntfs/records/cluster_claims.h"

namespace resizer::Ntfs {

/// Only a value's first piece is sure to say it.
static std::uint64_t unitOf(const Attribute& piece) {
  constexpr unsigned usual = 4, largest = 7;
  if (piece.isResident) throw internalError("only non-resident attribute has runlist");
  const unsigned exponent = piece.extent().compressionUnit;
  return piece.flags & Attribute::Compressed ? 1u << std::min(exponent ? exponent : usual, largest) : 1;
}

CountingRunlist::CountingRunlist(const Attribute& piece, const Geometry& geometry)
    : reader_(piece.content, geometry.clusterCount), unit_(unitOf(piece)), position_(piece.firstCluster) {}

bool CountingRunlist::Next(Run& run) {
  if (!reader_.Next(run)) return false;
  if (run.length > ~position_) throw CorruptRunList();
  const std::uint64_t first = std::exchange(position_, position_ + run.length);
  if (run.isHole()) return true;
  counts_[0] += run.length;
  const std::uint64_t unitsStart = first / unit_ * unit_, unitsEnd = roundUp(position_, unit_);
  const auto added = [&](unsigned scale) {
    const std::uint64_t counted = allocatedEnd_ ? ((allocatedEnd_ - 1) >> scale) + 1 : 0;
    return ((unitsEnd - 1) >> scale) + 1 - std::max(counted, unitsStart >> scale);
  };
  unpacked_ += added(0);
  for (unsigned scale = 1; scale < counts_.size(); ++scale) counts_[scale] += added(scale);
  allocatedEnd_ = unitsEnd;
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

CountingRunlist claimClusters(Bitmap& claimed, const Attribute& piece, const Geometry& geometry, Fail fail) {
  CountingRunlist runs(piece, geometry);
  for (Run run; runs.Next(run);) MarkRun(claimed, run);
  if (runs.position() != piece.lastCluster + 1) fail();
  return runs;
}

bool isRebuiltValue(std::uint64_t file, AttributeType type, std::u16string_view name) {
  return std::ranges::any_of(rebuiltValues, [&](const RebuiltValue& each) {
    return each.file == file && each.type == type && AttrNameEquals(each.name, name);
  });
}

}  // namespace resizer::Ntfs
