// Which clusters the attributes of a volume take, and how many they would take if clusters were larger.
#pragma once

#include "resizer/ntfs/records/master_file_table.h"

namespace resizer::Ntfs {

/// Entry k: with clusters that are 2 to the power of k times as large. With other ones all compressed data is unpacked.
using ScaledCounts = std::array<std::uint64_t, 8>;

/// Decodes the runs of a piece, and counts on the way.
class CountingRunlist {
 public:
  CountingRunlist(const Attribute& piece, const Geometry& geometry);

  bool Next(Run& run);
  /// The cluster of the value that comes next.
  std::uint64_t position() const { return position_; }
  const ScaledCounts& ReqBlocks() const { return counts_; }
  /// Clusters that unpacked data would need beyond those that it has.
  std::uint64_t savedClusters() const { return unpacked_ - counts_[0]; }

 private:
  RunlistReader reader_;
  const std::uint64_t unit_;  // of compression, in clusters
  std::uint64_t position_, allocatedEnd_ = 0;
  ScaledCounts counts_{};
  std::uint64_t unpacked_ = 0;
};

/// Sets so many bits for each cluster. Throws CorruptRunList when one was set already.
void MarkRun(Bitmap& claimed, const Run& run, std::uint64_t factor = 1);
void MarkRuns(Bitmap& claimed, const StoredRunlist& runs, std::uint64_t factor = 1);
/// Likewise for a piece that isn't resident, whose runs it answers at their end. It fails when they aren't as long as
/// the piece says.
CountingRunlist claimClusters(Bitmap& claimed, const Attribute& piece, const Geometry& geometry, Fail fail);

/// Values of the system files that depend on the volume's size. A copy makes them anew, and doesn't carry them.
struct RebuiltValue {
  SystemFile file;
  AttributeType type;
  std::u16string_view name;
};
inline constexpr std::array rebuiltValues{
    RebuiltValue{MftFile, AttributeType::Bitmap, {}}, RebuiltValue{JournalFile, AttributeType::Data, {}},
    RebuiltValue{BitmapFile, AttributeType::Data, {}}, RebuiltValue{BadClusterFile, AttributeType::Data, u"$Bad"}};
bool isRebuiltValue(std::uint64_t file, AttributeType type, std::u16string_view name);

}  // namespace resizer::Ntfs
