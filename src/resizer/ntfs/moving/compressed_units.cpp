#include "resizer/ntfs/moving/compressed_units.h"

#include "resizer/ntfs/lznt1.h"

namespace resizer::Ntfs {

void DecompressUnitInPlace(std::span<std::byte> unit) { Lznt1Decompress(unit, joined({unit})); }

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
  std::ranges::sort(ends_, {}, &End::cluster);
}

void CompressedUnits::add(const AttributeImage& attribute) {
  const StoredRunlist runs(attribute.runs);
  const std::uint64_t unit = attribute.compressionUnit, end = runs.EndVcn();
  for (std::uint64_t vcn = 0; vcn < end; vcn += unit) {
    const Run next = runs.Lookup(vcn);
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
    ends_.push_back({data.cluster + data.length - 1, {missing_, hole->length}});
    missing_ += hole->length;
    all_ += std::min(unit, end - vcn);
  }
}

Run CompressedUnits::missingBehind(std::uint64_t cluster) const {
  const auto found = std::ranges::lower_bound(ends_, cluster, {}, &End::cluster);
  return found != ends_.end() && found->cluster == cluster ? found->missing : Run{0, 0};
}

void CompressedUnits::forEachUnit(const std::function<void(const std::vector<Run>&)>& visit) const {
  std::vector<Run> unit;
  for (const Run& run : runs_) {
    unit.push_back(run);
    if (!run.isHole()) continue;
    visit(unit);
    unit.clear();
  }
}

}  // namespace resizer::Ntfs
