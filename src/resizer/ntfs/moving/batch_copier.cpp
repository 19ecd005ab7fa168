/*
 * Gathers source units into one buffer, with a single read for units that lie one behind the
 * other, and then lets the rewrite function change each finished cluster of the destination. The
 * buffer has to hold all units, and these have to cover the clusters.
 */
#include "resizer/ntfs/moving/batch_copier.h"

namespace resizer::Ntfs {

BatchCopier::BatchCopier(const FSProcessor& source, FSProcessor& destination, std::uint32_t sectorSize,
                         const Bitmap& structures, Rewrite rewrite)
    : source_(source),
      destination_(destination),
      unitSize_(std::min(source.blockSize(), destination.blockSize())),
      unitSectors_(unitSize_ / sectorSize),
      sourceScale_(source.blockSize() / unitSize_),
      structures_(structures),
      rewrite_(std::move(rewrite)) {}

Content BatchCopier::contentOf(std::uint64_t unit) const {
  // Units may be parts of a source cluster: with 4096 bytes against 1024, unit 9 lies in cluster
  // 2.
  return structures_.test(unit / sourceScale_) ? Content::Structures : Content::FileData;
}

void BatchCopier::PrepareCopyBatch(std::span<const std::uint64_t> units, std::span<const std::uint64_t> clusters,
                                   std::byte* buffer) const {
  for (std::size_t first = 0, end = 0; first < units.size(); first = end) {
    std::byte* const place = buffer + first * unitSize_;
    const std::uint64_t unit = units[end++];
    if (unit == zeros) {
      std::memset(place, 0, unitSize_);
      continue;
    }
    // A read carries one kind of content, so it ends where structures meet file data, even between
    // neighbours.
    const Content content = contentOf(unit);
    while (end < units.size() && units[end] == unit + (end - first) && contentOf(units[end]) == content) ++end;
    source_.ReadSectors(unit * unitSectors_, (end - first) * unitSectors_, place, content);
  }
  const std::size_t size = destination_.blockSize();
  for (std::size_t i = 0; i < clusters.size(); ++i) rewrite_(clusters[i], {buffer + i * size, size});
}

}  // namespace resizer::Ntfs
