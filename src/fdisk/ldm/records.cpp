/*
 * Keeps the records in a vector, and beside it a sorted index of mentions, which leads from a RID
 * to the record that has it and to those that name it as parent or disk. Searches by RID and from
 * parent to child go through this index. It holds places in the vector, so whatever moves a record
 * or changes its RID or links has to update it: leave() while the old values are still there,
 * enter() once the new ones are. Links may lead nowhere or to the wrong kind, so the queries check
 * what they find.
 */
#include "fdisk/ldm/records.h"

#include <algorithm>
#include <functional>
#include <map>
#include <utility>

namespace Fdisk::Ldm {

std::uint32_t Records::count(VblkKind kind) const {
  return static_cast<std::uint32_t>(std::ranges::count(records_, kind, &Vblk::kind));
}

// A replaced record keeps its place, and with it its rank among its siblings. Pointers to records
// may dangle after an addition, as the vector can grow.
void Records::add(Vblk record) {
  std::size_t place = records_.size();
  if (Vblk* old = findRecordByRid(record.rid)) {
    place = static_cast<std::size_t>(old - records_.data());
    // Reads the links of the old record, so it has to come before the new one overwrites them.
    leave(place);
    *old = std::move(record);
  } else {
    records_.push_back(std::move(record));
  }
  enter(place);
}

// Does nothing for an unknown RID. Children stay, and go on naming the RID that is gone.
void Records::deleteRecordByRid(std::uint64_t rid) {
  const Vblk* record = findRecordByRid(rid);
  if (!record) return;
  const std::ptrdiff_t place = record - records_.data();
  leave(static_cast<std::size_t>(place));
  records_.erase(records_.begin() + place);
  // The records behind the gap have moved up by one. After deleting place 2, place 1 stays and 3
  // becomes 2. The mentions remain sorted, since their order among each other doesn't change.
  for (Mention& mention : mentions_) mention.place -= mention.place > place;
}

// Changes only the record itself: those that name the old RID still do so afterwards. The new RID
// should be free, because a search finds just one of two records that share it.
void Records::renumber(std::uint64_t rid, std::uint64_t newRid) {
  Vblk* record = findRecordByRid(rid);
  if (!record) return;
  const auto place = static_cast<std::size_t>(record - records_.data());
  leave(place);
  record->rid = Rid(newRid);
  enter(place);
}

// Gives three entries for any kind and fills up with the record's own, which enter() drops as
// duplicates. A sub-disk with RID 9 at place 4, in plex 5 on disk 2, yields 9 as itself, then 5
// and 2 as others, all with place 4.
std::array<Records::Mention, 3> Records::mentionsIn(const Vblk& record, std::size_t at) {
  const auto place = static_cast<std::uint32_t>(at);
  const Mention itself{record.rid, false, place};
  if (const auto* plex = record.as<PlexFields>()) return {itself, {plex->Parent, true, place}, itself};
  if (const auto* subdisk = record.as<SubdiskFields>()) {
    return {itself, {subdisk->PlexRID, true, place}, {subdisk->DiskRID, true, place}};
  }
  return {itself, itself, itself};
}

void Records::enter(std::size_t place) {
  for (const Mention& mention : mentionsIn(records_[place], place)) {
    const auto next = std::ranges::lower_bound(mentions_, mention);
    if (next == mentions_.end() || *next != mention) mentions_.insert(next, mention);
  }
}

void Records::leave(std::size_t place) {
  for (const Mention& mention : mentionsIn(records_[place], place)) {
    const auto found = std::ranges::lower_bound(mentions_, mention);
    // A repeated mention is already gone the second time, so not finding it is normal.
    if (found != mentions_.end() && *found == mention) mentions_.erase(found);
  }
}

const Vblk* Records::findRecordByRid(std::uint64_t rid) const {
  // The record's own mention sorts before those by others, because false comes before true. If the
  // first one found is by another, no record has this RID.
  const auto found = std::ranges::lower_bound(mentions_, Mention{.rid = rid});
  return found != mentions_.end() && found->rid == rid && !found->isOfOther ? &records_[found->place] : nullptr;
}

Vblk* Records::findRecordByRid(std::uint64_t rid) {
  return const_cast<Vblk*>(std::as_const(*this).findRecordByRid(rid));
}

const Vblk* Records::findDiskByGuid(std::string_view guid) const {
  const auto found = std::ranges::find_if(records_, [&](const Vblk& record) {
    const auto* disk = record.as<DiskFields>();
    return disk && disk->DiskGuid.text == guid;
  });
  return found == records_.end() ? nullptr : &*found;
}

const Vblk* Records::findVolumeByGuid(const RecordGuid& guid) const {
  const auto found = std::ranges::find_if(records_, [&](const Vblk& record) {
    const auto* volume = record.as<VolumeFields>();
    return volume && volume->GUID == guid;
  });
  return found == records_.end() ? nullptr : &*found;
}

std::vector<const Vblk*> Records::childrenOf(const Vblk& parent) const {
  std::vector<const Vblk*> children;
  // Skips the record's own mention. The rest are sorted by place, which gives the children in the
  // order of the records.
  auto mention = std::ranges::lower_bound(mentions_, Mention{.rid = parent.rid, .isOfOther = true});
  for (; mention != mentions_.end() && mention->rid == parent.rid; ++mention) {
    const Vblk& record = records_[mention->place];
    const auto* plex = record.as<PlexFields>();
    const auto* subdisk = record.as<SubdiskFields>();
    // The index doesn't tell which link a mention stands for, so link and kind are both checked. A
    // sub-disk that names 7 as its plex is no child of a disk with RID 7, unless it names that as
    // its disk, too.
    if ((plex && parent.kind() == VblkKind::Volume && plex->Parent == parent.rid) ||
        (subdisk && parent.kind() == VblkKind::Plex && subdisk->PlexRID == parent.rid) ||
        (subdisk && parent.kind() == VblkKind::Disk && subdisk->DiskRID == parent.rid)) {
      children.push_back(&record);
    }
  }
  return children;
}

std::vector<const Vblk*> Records::piecesOf(const Vblk& volume) const {
  std::vector<const Vblk*> pieces;
  for (const Vblk* plex : childrenOf(volume)) {
    std::ranges::copy(childrenOf(*plex), std::back_inserter(pieces));
  }
  return pieces;
}

const Vblk* Records::parentOf(const Vblk& child) const {
  const auto findOfKind = [this](std::uint64_t rid, VblkKind kind) {
    const Vblk* found = findRecordByRid(rid);
    return found && found->kind() == kind ? found : nullptr;
  };
  if (const auto* plex = child.as<PlexFields>()) return findOfKind(plex->Parent, VblkKind::Volume);
  if (const auto* subdisk = child.as<SubdiskFields>()) return findOfKind(subdisk->PlexRID, VblkKind::Plex);
  return nullptr;
}

LdmVolType Records::volumeTypeOf(const Vblk& volume) const {
  const auto* fields = volume.as<VolumeFields>();
  const std::vector<const Vblk*> plexes = childrenOf(volume);
  if (!fields || plexes.empty()) return LdmVolType::Invalid;
  const bool isMirror = plexes.size() > 1;
  // The first plex decides the layout for all. It surely has PlexFields, since childrenOf gives a
  // volume nothing but plexes.
  switch (plexes[0]->as<PlexFields>()->Layout) {
    case PlexFields::striped:
      return isMirror ? LdmVolType::MirroredStripes : LdmVolType::Striped;
    case PlexFields::raid:
      if (isMirror) return LdmVolType::Invalid;
      return fields->VolFlags & VolumeFields::olderParityFlag ? LdmVolType::OlderRaid5 : LdmVolType::Raid5;
    case PlexFields::concatenated: {
      if (isMirror) return LdmVolType::Mirrored;
      const std::vector<const Vblk*> subdisks = childrenOf(*plexes[0]);
      const auto diskOf = [](const Vblk* subdisk) { return subdisk->as<SubdiskFields>()->DiskRID; };
      // Looks for two neighbours on different disks. Disks 3, 3, 5 differ at the second pair, so
      // the volume is spanned; a single sub-disk, or none, makes it simple.
      const bool isOnOneDisk = std::ranges::adjacent_find(subdisks, std::not_equal_to(), diskOf) == subdisks.end();
      return isOnOneDisk ? LdmVolType::Simple : LdmVolType::Spanned;
    }
    default:
      return LdmVolType::Invalid;
  }
}

bool Records::waitsForData(const Vblk& subdisk) const {
  // The record must be a sub-disk. If its plex is missing, its own flag decides alone.
  const auto& fields = *subdisk.as<SubdiskFields>();
  const auto* plex = fieldsOf<PlexFields>(fields.PlexRID);
  return fields.Flags & SubdiskFields::waitsForRebuild || (plex && plex->PlxFlags & PlexFields::waitsForCopy);
}

bool Records::lacksData(const Vblk& plex) const {
  // RAID-5 is left out because a column that waits there can be computed from the others.
  return plex.as<PlexFields>()->Layout != PlexFields::raid &&
         std::ranges::any_of(childrenOf(plex), [](const Vblk* subdisk) {
           return subdisk->as<SubdiskFields>()->Flags & SubdiskFields::waitsForRebuild;
         });
}

bool Records::tellDisksOf(std::uint64_t store) const {
  return std::ranges::any_of(records_, [&](const Vblk& record) {
    const auto* disk = record.as<DiskFields>();
    return disk && disk->LogId == store;
  });
}

std::uint64_t Records::maxRid() const {
  std::uint64_t highest = 0;
  for (const Vblk& record : records_) highest = std::max<std::uint64_t>(highest, record.rid);
  return highest;
}

std::uint64_t lastWriteOf(const Records& records, const Vblk& volume,
                          const std::function<std::uint64_t(const Vblk& piece)>& lastStoreOf) {
  std::size_t needed = 1;
  std::vector<std::uint64_t> stores;  // the last with each whole plex or column
  for (const Vblk* plex : records.childrenOf(volume)) {
    const auto& fields = *plex->as<PlexFields>();
    const bool isParity = fields.Layout == PlexFields::raid;
    // The lower bound of 2 keeps at least one column needed, and the subtraction from wrapping
    // around, when NumCol is 0 or 1.
    if (isParity) needed = std::max<std::uint64_t>(fields.NumCol, 2) - 1;
    std::map<std::uint64_t, std::uint64_t> parts;
    for (const Vblk* piece : records.childrenOf(*plex)) {
      const std::uint64_t store = lastStoreOf(*piece);
      // Each RAID-5 column is a part of its own, while other plexes are one part as a whole. A
      // part is complete only up to the earliest of its pieces' stores: pieces with 12 and 8 give
      // 8.
      std::uint64_t& part = parts.try_emplace(isParity ? piece->as<SubdiskFields>()->PlexIdx : 0, store).first->second;
      part = std::min(part, store);
    }
    for (const auto& [number, store] : parts) stores.push_back(store);
  }
  std::ranges::sort(stores, std::greater());
  // Sorted downwards, the entry at needed - 1 is the last store at which enough parts were there.
  // RAID-5 columns with 12, 9 and 7 need two, which gives 9; mirror halves with 12 and 9 need one,
  // which gives 12. With too few parts the result is 0.
  return stores.size() < needed ? 0 : stores[needed - 1];
}

}  // namespace Fdisk::Ldm
