/*
 * Lists the packed units of the volume's files, so that room for their plain data can be planned
 * and the data unpacked once it is copied. The constructor has add append each unit's runs to
 * runs_ and its last data cluster to ends_; missingBehind searches ends_, while readPackedData and
 * unpack walk runs_. UnpackingBatch reads the packed clusters of several units, expands them in
 * memory and writes the plain data.
 */
#include "resizer/ntfs/moving/compressed_units.h"

#include "fdisk/buffer.h"
#include "resizer/ntfs/lznt1.h"

namespace resizer::Ntfs {

CompressedUnits::CompressedUnits(const MasterFileTable& table, const VolumeMaps& maps) {
  table.forEachRecord(maps.recordsToRemap, [&](std::uint64_t number, ByteSpan image) {
    if (!maps.mftBitmap.test(number)) return;
    const FileRecord record = table.Load(number, image);
    if (!record.IsBaseRecord()) return;
    AttributeListReader file(table, record);
    for (const AttributeImage& attribute : loadAttributes(file)) {
      if (attribute.compressionUnit > 1) add(attribute);
    }
  });
  // missingBehind searches by halves, which needs this order.
  std::ranges::sort(ends_, {}, &End::cluster);
}

void CompressedUnits::add(const AttributeImage& attribute) {
  const StoredRunlist runs(attribute.runs);
  const std::uint64_t unit = attribute.compressionUnit, end = runs.EndVcn();
  for (std::uint64_t vcn = 0; vcn < end; vcn += unit) {
    const Run next = runs.Lookup(vcn);
    // A run may cover several units: of 40 clusters with units of 16, 32 are passed over, 16 here
    // and 16 by the loop, and the last 8 are looked at with the runs that follow.
    if (next.length >= unit) {
      // Empty, or stored as it is.
      vcn += next.length / unit * unit - unit;
      continue;
    }
    const std::vector<Run> parts = runs.part(vcn, std::min(unit, end - vcn));
    const auto hole = std::ranges::find_if(parts, &Run::isHole);
    if (hole == parts.end() || parts.size() == 1) continue;
    if (hole == parts.begin() || hole != parts.end() - 1) throw FullCopyingRequired();
    runs_.insert(runs_.end(), parts.begin(), parts.end());
    const Run& data = *std::prev(hole);
    // The missing clusters of all units are numbered through: holes of 10 and then 4 clusters get
    // {0, 10} and {10, 4}.
    ends_.push_back({data.cluster + data.length - 1, {missing_, hole->length}});
    missing_ += hole->length;
    all_ += std::min(unit, end - vcn);
  }
}

Run CompressedUnits::missingBehind(std::uint64_t cluster) const {
  const auto found = std::ranges::lower_bound(ends_, cluster, {}, &End::cluster);
  return found != ends_.end() && found->cluster == cluster ? found->missing : Run{0, 0};
}

constexpr std::size_t batchSize = 4 << 20;

void CompressedUnits::readPackedData(const FSProcessor& source) const {
  if (runs_.empty()) return;
  Fdisk::AlignedBuffer buffer(batchSize);
  std::vector<std::uint64_t> clusters;
  const auto read = [&] {
    source.ReadBlocks(clusters, buffer.data(), Content::FileData);
    clusters.clear();
  };
  for (const Run& run : runs_) {
    for (std::uint64_t i = 0; !run.isHole() && i < run.length; ++i) {
      clusters.push_back(run.cluster + i);
      // The buffer counts as full at exactly this size, so it has to be a multiple of the cluster
      // size, or the list would outgrow it.
      if (clusters.size() * source.blockSize() == batchSize) read();
    }
  }
  read();
}

namespace {

/// Units that are read and written together: what follows one another in a file mostly does so on the disk.
class UnpackingBatch {
 public:
  explicit UnpackingBatch(FSProcessor& volume)
      : volume_(volume), clusterSize_(volume.blockSize()), packed_(batchSize), ordered_(batchSize) {}

  /// The first so many clusters hold the packed data.
  void add(const std::vector<std::uint64_t>& clusters, std::size_t packedCount) {
    // A unit isn't split between batches, so batchSize must have room for a whole one.
    if ((clusters_.size() + clusters.size()) * clusterSize_ > batchSize) flush();
    units_.push_back({packedCount * clusterSize_, clusters.size() * clusterSize_});
    packedClusters_.insert(packedClusters_.end(), clusters.begin(), clusters.begin() + std::ptrdiff_t(packedCount));
    clusters_.insert(clusters_.end(), clusters.begin(), clusters.end());
  }

  void flush() {
    // The packed data of the batch is read before the first write, as the plain data goes to the
    // same clusters and more.
    volume_.ReadBlocks(packedClusters_, packed_.data(), Content::FileData);
    Bytes plain(clusters_.size() * clusterSize_);
    std::size_t from = 0, to = 0;
    for (const Unit& unit : units_) {
      Lznt1Decompress(std::span(plain).subspan(to, unit.size), packed_.bytes().subspan(from, unit.packedSize));
      from += unit.packedSize;
      to += unit.size;
    }
    std::vector<std::pair<std::uint64_t, std::size_t>> order;
    // Writes go by rising cluster: if the plain data belongs to 70, 71 and 30, its third cluster
    // comes first in ordered_.
    for (const std::uint64_t cluster : clusters_) order.emplace_back(cluster, order.size());
    std::ranges::sort(order);
    for (std::size_t i = 0; i < order.size(); ++i) {
      clusters_[i] = order[i].first;
      std::copy_n(&plain[order[i].second * clusterSize_], clusterSize_, ordered_.data() + i * clusterSize_);
    }
    volume_.WriteBlocks(clusters_, ordered_.data());
    units_.clear();
    packedClusters_.clear();
    clusters_.clear();
  }

 private:
  struct Unit {
    std::size_t packedSize, size;
  };

  FSProcessor& volume_;
  const std::size_t clusterSize_;
  Fdisk::AlignedBuffer packed_, ordered_;
  std::vector<Unit> units_;
  std::vector<std::uint64_t> packedClusters_, clusters_;
};

}  // namespace

void CompressedUnits::unpack(FSProcessor& destination, const Remap& remap) const {
  if (runs_.empty()) return;
  UnpackingBatch batch(destination);
  std::vector<Run> unit;
  std::uint64_t length = 0;
  for (const Run& run : runs_) {
    unit.push_back(run);
    length += run.length;
    if (!run.isHole()) continue;
    std::vector<std::uint64_t> clusters;
    // The hole is remapped along with the data, so remap must give it real clusters to take the
    // plain data.
    for (const Run& piece : remap(unit)) {
      for (std::uint64_t i = 0; i < piece.length; ++i) clusters.push_back(piece.cluster + i);
    }
    // Turns source clusters into those of the destination: a unit of 16 with a hole of 10 that
    // becomes 64 clusters has 64 / 16 * 6 = 24 of packed data.
    batch.add(clusters, clusters.size() / length * (length - run.length));
    unit.clear();
    length = 0;
  }
  batch.flush();
}

}  // namespace resizer::Ntfs
