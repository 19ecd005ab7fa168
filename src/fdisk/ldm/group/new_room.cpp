/*
 * Writes the content of plexes and columns that edits have noted in the group's `newRoom`.
 * fillNewRoom goes through the notes in order, skips those that later changes have made void, and
 * syncs the disks at the end. For each one a RoomFiller either copies from a whole plex of the
 * same shape or, for RAID-5, computes a column or the parity from the other columns. Both ways
 * reach the disks through PlexColumns, which turns a column and a sector in it into places on
 * disks. placesOf tells which sectors such a note covers without writing them.
 */
#include "fdisk/ldm/group/new_room.h"

#include <algorithm>

#include "fdisk/ldm/group/edit.h"
#include "fdisk/mapper/raid_parity.h"

namespace Fdisk::Ldm {

namespace {

// The most that one pass handles. The RAID-5 way divides it among the columns.
constexpr std::uint64_t sectorsAtOnce = 16384;

/// The columns of a plex, as its records have them.
class PlexColumns {
 public:
  PlexColumns(const LdmDiskGroup& group, std::uint64_t plexRid, const DM::SectorDisks& disks) : disks_(disks) {
    const Vblk& plex = *group.records.findRecordByRid(plexRid);
    const std::uint32_t number = group.plexNumber(plex);
    for (const LdmExtentEntry& extent : group.GetVolumeLayout(*group.records.parentOf(plex))) {
      // The layout is that of the whole volume, so the extents of its other plexes are left out.
      if (extent.plex != number) continue;
      extents_.push_back({extent.column, extent.start, extent.size, extent.diskId});
      // A column with several extents is made at the first of them, and try_emplace leaves it as
      // it is for the rest.
      columns_.try_emplace(extent.column, listeners_, extents_, disks_, extent.column, false);
    }
  }
  PlexColumns(const PlexColumns&) = delete;
  PlexColumns& operator=(const PlexColumns&) = delete;

  // `first` counts from the start of the column. A column without extents gives an error.
  Common::Error io(IoOp operation, std::uint32_t column, std::uint64_t first, void* buffer, std::uint64_t sectors) {
    const auto found = columns_.find(column);
    return found == columns_.end() ? ldmError(ErrorCode::ldmVolumeFailed)
                                   : found->second.io(operation, first, buffer, sectors);
  }

 private:
  const DM::SectorDisks& disks_;
  DM::Listeners listeners_;
  std::vector<DM::ExtentRecord> extents_;
  // Declared last, so that the columns are destroyed before the listeners and extents they were
  // made with.
  std::map<std::uint32_t, DM::SubDiskUnion> columns_;
};

class RoomFiller {
 public:
  // `columns_` and `end_` are computed from `plex_`, so it has to stay declared before them. A
  // concatenated plex counts as one column.
  RoomFiller(const LdmDiskGroup& group, const DM::SectorDisks& disks, const NewRoom& room)
      : group_(group),
        disks_(disks),
        room_(room),
        plex_(*group.records.fieldsOf<PlexFields>(room.plexRid)),
        columns_(plex_.Layout == PlexFields::concatenated ? 1 : static_cast<std::uint32_t>(plex_.NumCol)),
        end_(columnSizeFor(plex_, group.records.fieldsOf<VolumeFields>(room.volumeRid)->VolSize)) {}

  Common::Error run() { return plex_.Layout == PlexFields::raid ? computeFromOthers() : copyFromMirror(); }

 private:
  const Vblk* findSource() const {
    const Vblk& volume = *group_.records.findRecordByRid(room_.volumeRid);
    for (const Vblk* plex : group_.records.childrenOf(volume)) {
      const auto& fields = *plex->as<PlexFields>();
      // Only with the same number of columns and the same stripe size does a sector of a column
      // hold the same data in both plexes, as the copy goes column by column.
      const bool isAlike = fields.NumCol == plex_.NumCol && fields.StripeSiz == plex_.StripeSiz;
      if (isAlike && group_.lostColumns(*plex).empty()) return plex;
    }
    return nullptr;
  }

  Common::Error copyFromMirror() {
    const Vblk* sourcePlex = findSource();
    if (!sourcePlex) return ldmError(ErrorCode::ldmVolumeFailed, "No whole plex to copy from");
    PlexColumns source(group_, sourcePlex->rid, disks_), target(group_, room_.plexRid, disks_);
    AlignedBuffer buffer(sectorsAtOnce * sectorSize);
    for (std::uint32_t column = 0; column < columns_; ++column) {
      // Begins at the room's start, so what lies before it in each column stays untouched. From 0
      // to 40000 the passes are 16384, 16384 and 7232 sectors.
      for (std::uint64_t first = room_.start; first < end_; first += sectorsAtOnce) {
        const std::uint64_t count = std::min(sectorsAtOnce, end_ - first);
        Common::Error error = source.io(IoOp::Read, column, first, buffer.data(), count);
        if (error.ok()) error = target.io(IoOp::Write, column, first, buffer.data(), count);
        if (error.failed()) return error;
      }
    }
    return {};
  }

  /// One column, or the parity of every row: each is the XOR of all other columns.
  Common::Error computeFromOthers() {
    PlexColumns columns(group_, room_.plexRid, disks_);
    // With 5 columns this is 3276 sectors of each. The lower bound of 1 keeps the loop moving
    // however many columns there are.
    const std::uint64_t atOnce = std::max<std::uint64_t>(1, sectorsAtOnce / columns_);
    DM::StripeCache cache(columns_, atOnce);
    for (std::uint64_t first = room_.start; first < end_;) {
      // Sectors left in the current row. Parity changes its column from row to row, so a pass that
      // writes parity must end with the row: with a stripe size of 128 and `first` at 300, that is
      // 84 sectors, up to 384. A single column is the target throughout and needs no such limit.
      const std::uint64_t ofRow = plex_.StripeSiz - first % plex_.StripeSiz;
      const bool isParity = room_.column == NewRoom::allColumns;
      const std::uint32_t target = isParity ? parityColumnAt(first) : room_.column;
      cache.switchTo(first, std::min({atOnce, end_ - first, isParity ? ofRow : atOnce}));
      for (std::uint32_t column = 0; column < columns_; ++column) {
        // The target is not read, as its content is what has to be made.
        if (column == target) continue;
        Common::Error error = columns.io(IoOp::Read, column, first, cache.column(column), cache.rows());
        if (error.failed()) return error;
      }
      cache.rebuildColumn(target);
      Common::Error error = columns.io(IoOp::Write, target, first, cache.column(target), cache.rows());
      if (error.failed()) return error;
      first += cache.rows();
    }
    return {};
  }

  std::uint32_t parityColumnAt(std::uint64_t sector) const {
    const bool isOlder = typeOf(group_, room_.volumeRid) == LdmVolType::OlderRaid5;
    const DM::LayoutType layout = isOlder ? DM::LayoutType::rightAsymmetric : DM::LayoutType::leftSymmetric;
    // The number of the row's first data chunk. With 4 columns and a stripe size of 128, sector
    // 300 is in row 2, which starts at chunk 6. The layout must be the one by which the volume is
    // read, or parity would overwrite data.
    const std::uint64_t firstChunk = sector / plex_.StripeSiz * (columns_ - 1);
    return DM::ChunkIndex5().locate(layout, firstChunk, columns_ - 1, columns_).parityColumn;
  }

  const LdmDiskGroup& group_;
  const DM::SectorDisks& disks_;
  const NewRoom& room_;
  const PlexFields& plex_;
  std::uint32_t columns_;
  std::uint64_t end_;  // of each
};

/// Whether the room is still there after later changes.
bool isCurrent(const LdmDiskGroup& group, const NewRoom& room) {
  const auto* plex = group.records.fieldsOf<PlexFields>(room.plexRid);
  // A plex that was added and then removed again fails here, and its note is ignored.
  if (!plex || plex->Parent != room.volumeRid) return false;
  const Vblk* volume = group.records.findRecordByRid(room.volumeRid);
  return volume && group.isLayoutSound(*volume);
}

}  // namespace

Common::Error fillNewRoom(const LdmDiskGroup& group, const DM::SectorDisks& disks) {
  for (const NewRoom& room : group.newRoom) {
    if (!isCurrent(group, room)) continue;
    if (Common::Error error = RoomFiller(group, disks, room).run(); error.failed()) return error;
  }
  for (const auto& [id, disk] : disks) {
    // Without any notes nothing was written, so no disk is synced. Empty entries are passed over.
    if (group.newRoom.empty() || !disk) continue;
    if (Common::Error error = disk->sync(); error.failed()) return error;
  }
  return {};
}

std::vector<RoomOnDisk> placesOf(const LdmDiskGroup& group, const NewRoom& room) {
  std::vector<RoomOnDisk> places;
  if (!isCurrent(group, room)) return places;
  for (const std::uint64_t rid : subdisksOf(group, room.plexRid)) {
    const auto& subdisk = *group.records.fieldsOf<SubdiskFields>(rid);
    const bool isOfRoom = room.column == NewRoom::allColumns || room.column == subdisk.PlexIdx;
    // Cuts off what lies before the room's start. A piece at 1000 with 500 sectors, starting at
    // 2048 on its disk, gives 300 sectors from 2248 if the room starts at 1200.
    const std::uint64_t end = subdisk.VolOff + subdisk.Size, first = std::max(subdisk.VolOff, room.start);
    // A piece that ends before the room starts is dropped here, before `end - first` could wrap
    // around.
    if (!isOfRoom || first >= end) continue;
    places.push_back({rid, subdisk.DiskRID, {subdisk.Start + (first - subdisk.VolOff), end - first}});
  }
  return places;
}

}  // namespace Fdisk::Ldm
