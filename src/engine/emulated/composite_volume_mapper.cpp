/*
 * Translates changes on the disks under a composite volume into changed sectors of the volume. The
 * tracking id records every piece with its disk's own tracking name, and a later change query
 * takes that text apart, checks it against the present layout and asks each disk about its piece.
 * What the disks report is mapped to volume sectors, cut to the wanted range and merged. Lines and
 * layout entries are matched by position, so their order matters.
 */
#include "engine/emulated/composite_volume_mapper.h"

#include <algorithm>

#include "common/number.h"
#include "common/rounding.h"
#include "engine/local/local_failure.h"
#include "texts/snapshots.h"

using Common::Error;
using Fdisk::SectorExtent;

namespace {

constexpr LocalFailure badBaseline{0x101C04, Text::changesBaselineInvalid},
    noColumns{0x10200C, Text::volumeWithoutColumns}, layoutChanged{0x101C06, Text::volumeLayoutChanged},
    diskUnknown{0x10200D, Text::volumeLacksDisk};

struct PieceId {
  std::uint64_t first = 0, count = 0;
  std::string disk;
};

// "2048,1000,A" gives first 2048, count 1000 and disk A. A comma within the name would make a
// fourth field and fail, so tracking names must have neither commas nor line breaks.
bool parse(const std::string& line, PieceId& id) {
  const std::vector<std::string> fields = splitString(line, ',');
  if (fields.size() != 3 || fields[2].empty()) return false;
  id.disk = fields[2];
  return Common::parseNumber(id.first, fields[0].c_str()) && Common::parseNumber(id.count, fields[1].c_str());
}

// Needs the sort, because each extent is compared with the last merged one only: {0, 10} and {5,
// 10} become {0, 15}, while extents that merely touch stay separate.
void merge(std::vector<SectorExtent>& extents) {
  std::ranges::sort(extents, {}, &SectorExtent::first);
  std::vector<SectorExtent> merged;
  for (const SectorExtent& extent : extents) {
    if (merged.empty() || extent.first >= merged.back().first + merged.back().count) {
      merged.push_back(extent);
    } else {
      SectorExtent& last = merged.back();
      last.count = std::max(last.first + last.count, extent.first + extent.count) - last.first;
    }
  }
  extents = std::move(merged);
}

}  // namespace

std::vector<std::string> splitString(const std::string& text, char separator) {
  std::vector<std::string> pieces;
  std::size_t start = 0;
  for (std::size_t end; (end = text.find(separator, start)) != std::string::npos; start = end + 1) {
    pieces.push_back(text.substr(start, end - start));
  }
  // After a trailing separator start equals the length, for which substr gives an empty piece and
  // doesn't throw.
  pieces.push_back(text.substr(start));
  return pieces;
}

Error CompositeVolumeMapperImpl::create(const CompositeLayout& layout, EmulationSource& source,
                                        std::unique_ptr<CompositeVolumeMapper>& mapper) {
  // A single column needs no stripe unit, since mapBack then counts in units of 1; with more
  // columns it divides by the unit.
  if (layout.dataColumns == 0 || (layout.dataColumns > 1 && layout.stripeUnit == 0)) return fail(noColumns);
  if (layout.entries.empty()) return fail(layoutChanged);
  mapper.reset(new CompositeVolumeMapperImpl(layout, source));
  return {};
}

void CompositeVolumeMapperImpl::getTrackingId(std::string& id) {
  id.clear();
  // Collected apart from id, so that a piece without a name leaves id empty and not half filled.
  std::string lines;
  for (const CompositeLayout::Entry& piece : layout_.entries) {
    std::unique_ptr<ProvidedDisk> disk;
    if (source_.lookupDiskByNumber(piece.systemNumber, disk).failed() || !disk) return;
    const std::string name = disk->getTrackingName();
    if (name.empty()) return;
    if (!lines.empty()) lines += '\n';
    lines += std::to_string(piece.first) + ',' + std::to_string(piece.count) + ',' + name;
  }
  id = std::move(lines);
}

Error CompositeVolumeMapperImpl::getChangedExtents(const std::string& baseline, SectorExtent range,
                                                   std::vector<SectorExtent>& changed) {
  changed.clear();
  const std::vector<std::string> lines = splitString(baseline, '\n');
  std::vector<PieceId> ids;
  for (const std::string& line : lines) {
    if (!parse(line, ids.emplace_back())) return fail(badBaseline);
  }
  if (ids.size() != layout_.entries.size()) return fail(badBaseline);

  std::vector<SectorExtent> found;
  for (std::size_t i = 0; i < ids.size(); ++i) {
    const CompositeLayout::Entry& piece = layout_.entries[i];
    // The recorded numbers must still fit the piece, or the old disk name would be applied to
    // other sectors.
    if (ids[i].first != piece.first || ids[i].count != piece.count) return fail(layoutChanged);
    std::unique_ptr<ProvidedDisk> disk;
    if (Error error = source_.lookupDiskByNumber(piece.systemNumber, disk); error.failed()) return error;
    if (!disk) return fail(diskUnknown);
    std::vector<SectorExtent> onDisk;
    // Asks about the whole piece, because the range is in volume sectors; mapBack cuts the answer
    // down to it.
    if (Error error = disk->getChangedExtents(ids[i].disk, {piece.first, piece.count}, onDisk); error.failed())
      return error;
    for (const SectorExtent& extent : onDisk) mapBack(piece, extent, range, found);
  }
  // Changes in different columns of one stripe each yield the same row, so duplicates are normal
  // here.
  merge(found);
  changed = std::move(found);
  return {};
}

// A change in one column marks the stripe's whole row.
void CompositeVolumeMapperImpl::mapBack(const CompositeLayout::Entry& piece, SectorExtent onDisk, SectorExtent range,
                                        std::vector<SectorExtent>& changed) const {
  // Only the part of the change that lies within the piece counts.
  const std::uint64_t first = std::max(onDisk.first, piece.first);
  const std::uint64_t last = std::min(onDisk.first + onDisk.count, piece.first + piece.count);
  if (first >= last) return;
  const std::uint64_t unit = layout_.dataColumns == 1 ? 1 : layout_.stripeUnit;
  const std::uint64_t row = unit * layout_.dataColumns;
  const std::uint64_t inColumn = first - piece.first + piece.columnOffset;
  // Rounds outwards to whole rows. With 3 columns and a unit of 128, a row has 384 sectors; a
  // change to sectors 130 up to 140 of a column covers 384 up to 768 of the volume. For the range
  // {500, 1000} that leaves {0, 268}.
  const std::uint64_t start = std::max(inColumn / unit * row, range.first);
  const std::uint64_t end =
      std::min(Common::divideUp(inColumn + (last - first), unit) * row, range.first + range.count);
  if (start < end) changed.push_back({start - range.first, end - start});
}
