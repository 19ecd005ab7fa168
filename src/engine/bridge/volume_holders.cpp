/*
 * Keeps what a dynamic disk group's pseudo-disk shows, as holders in one list: volumes, other GPT
 * partitions and the group's free space. LdmFreeSpace::adjust keeps that list in balance: a
 * volume's room is cut out of the free pieces when it is planned and put back when it is removed.
 * A removal that is written deletes the volume on the disks first, then checks that the holder
 * still exists before touching the list. mergeLocation feeds in what was found free, disk by disk.
 * Both replace the free space holder instead of editing it, so pointers to it must not be kept
 * across these calls.
 */
#include "engine/bridge/volume_holders.h"

#include <algorithm>

#include "common/error_codes.h"
#include "engine/backup/backup_descriptions.h"
#include "engine/bridge/change_volumes.h"
#include "engine/bridge/easy_volumes.h"
#include "engine/bridge/volume_record.h"
#include "engine/model/computer.h"
#include "engine/model/holders.h"
#include "engine/model/not_supported.h"

namespace Fdisk::Old {

// Volumes.

LdmHolder::LdmHolder(stddisk* group, std::vector<VolumeExtent> extents, std::uint64_t sectors,
                     resizer::PartitionDescriptor descriptor, vol_handler* handler, const Common::Guid& underlying)
    : holder_easy_vol(group, std::move(extents), sectors, descriptor.volumeGuid, layoutDynamic),
      descriptor_(std::move(descriptor)),
      underlying_(underlying) {
  // One number for each partitioning scheme. A 0 in the descriptor is passed on as
  // noPartitionNumber.
  for (unsigned scheme = 0; scheme < descriptor_.numbers.size(); ++scheme) {
    setNumber(scheme, descriptor_.numbers[scheme] ? descriptor_.numbers[scheme] : noPartitionNumber);
  }
  if (handler) LdmHolder::setVolumeHandler(handler);
}

void LdmHolder::describe(BackupPartitionDescription& description) const { description.volume = descriptor_; }

std::unique_ptr<holder> LdmHolder::clone(stddisk* toDisk, holder* toParent) const {
  return place(std::make_unique<LdmHolder>(*this), toDisk, toParent);
}

void LdmHolder::setVolumeHandler(vol_handler* handler) {
  if (handler) BasePartitionHolder::setVolumeHandler(handler);
}

// With a null handler the present one stays, but the letter is set all the same.
Common::Error LdmHolder::attachVolume(bool, vol_handler* handler, std::uint8_t letter) {
  setVolumeHandler(handler);
  setLiveLetter(letter);
  return {};
}

Common::Error LdmHolder::removeSelf(std::uint32_t flags, RemovedHolderRecord* record) {
  if (!disk) return notSupported();
  // Copied up front, because this holder may no longer exist when the record is filled in.
  const RemovedHolderRecord removed{getId(), getSecondId(), first, count, volume};
  if (flags & removeWritesTable) {
    // Deleting may destroy this holder, so its serial has to be in a local by then.
    const std::uint64_t own = serial;
    if (Common::Error error = deleteVolumeNow(); error.failed()) return error;
    if (record) *record = removed;
    // Compares addresses only and reads no member. If the serial leads to another holder or to
    // none, the list has already been rebuilt, and giving room back here would count it twice.
    if (findLiveHolder(own) != this) return {};  // the disks were read anew
  } else if (record) {
    *record = removed;
  }
  HolderList& list = disk->holders;
  // Ownership passes to this local, which keeps the holder alive while adjust reads its disk and
  // extents. It is destroyed on return, so nothing may use the holder after that.
  const std::unique_ptr<holder> self = holderListRemove(list, this);
  if (!self) return notSupported();
  LdmFreeSpace::adjust(list, *self, LdmFreeSpace::giveBack);
  rebuildFilteredHolderList();
  return {};
}

Common::Error LdmHolder::deleteVolumeNow() const { return Old::deleteVolumeNow(*this); }

// Partitions.

GptHolder::GptHolder(stddisk* group, const VolumeExtent& extent, const Common::Guid& unique, std::uint32_t index,
                     vol_handler* handler, const Common::Guid& type)
    : holder_easy_vol(group, {extent}, extent.count, unique, layoutGpt), type_(type) {
  constexpr std::uint32_t namesAsLinux = 3;
  constexpr std::uint8_t linuxData = 0x83;
  entryIndex = index;
  const lu_computer* computer = group->getComputer();
  // For other kinds, or without a computer, the type byte stays 0.
  if (computer && computer->kind == namesAsLinux) typeByte_ = linuxData;
  if (handler) GptHolder::setVolumeHandler(handler);
}

void GptHolder::describe(BackupPartitionDescription& description) const {
  // Without a type GUID the description is left just as the caller passed it.
  if (type_.isZero()) return;
  description.volume.flags = resizer::PartitionDescriptor::describesGpt;
  description.volume.typeGuid = type_;
}

std::unique_ptr<holder> GptHolder::clone(stddisk* toDisk, holder* toParent) const {
  return place(std::make_unique<GptHolder>(*this), toDisk, toParent);
}

void GptHolder::setVolumeHandler(vol_handler* handler) {
  if (handler) BasePartitionHolder::setVolumeHandler(handler);
}

// Refuses whatever the flags are; the list and the record stay untouched.
Common::Error GptHolder::removeSelf(std::uint32_t, RemovedHolderRecord*) { return notSupported(); }

// Free space.

static std::uint64_t sumOf(const std::vector<VolumeExtent>& extents) {
  std::uint64_t sum = 0;
  for (const VolumeExtent& extent : extents) sum += extent.count;
  return sum;
}

// The sum is formed for the base class, which is initialized before the extents are moved into the
// member.
LdmFreeSpace::LdmFreeSpace(stddisk* group, const Common::Guid& groupGuid, std::vector<VolumeExtent> extents)
    : holder(group, 0, sumOf(extents), 0, nullptr), group_(groupGuid), extents_(std::move(extents)) {}

// Constructed anew for the target disk, not copied, so the parent and the remaining state have to
// be carried over afterwards.
std::unique_ptr<holder> LdmFreeSpace::clone(stddisk* toDisk, holder* toParent) const {
  auto copy = std::make_unique<LdmFreeSpace>(toDisk, group_, extents_);
  copy->parent = toParent;
  copy->takeStateOf(*this);
  return copy;
}

/// So many sectors of the disk, from whichever of its pieces has them. Where a volume will lie is not yet known.
static void takeFrom(std::vector<VolumeExtent>& free, std::uint32_t disk, std::uint64_t count,
                     std::vector<VolumeExtent>& taken) {
  // Pieces are used in list order, and one request may be split. With 300 sectors wanted from
  // pieces 0+100 and 500+400, it takes 0+100 and 500+200 and leaves 700+200. If the disk has less,
  // only what was there is taken.
  for (VolumeExtent& piece : free) {
    const std::uint64_t share = piece.diskId == disk ? std::min(piece.count, count) : 0;
    if (share == 0) continue;
    taken.push_back({disk, 0, piece.first, share});
    piece.first += share;
    piece.count -= share;
    count -= share;
  }
  // Used-up pieces are dropped after the loop, as erasing inside it would invalidate the
  // iteration.
  std::erase_if(free, [](const VolumeExtent& piece) { return piece.count == 0; });
}

/// To the piece behind it, if that is free.
static void returnTo(std::vector<VolumeExtent>& free, const VolumeExtent& given) {
  // Room 100+50 joins a piece that starts at 150: 150+200 becomes 100+250. A free piece that ends
  // at 100 is not looked for and stays separate.
  const auto next = std::ranges::find_if(free, [&](const VolumeExtent& piece) {
    return piece.diskId == given.diskId && piece.first == given.first + given.count;
  });
  if (next == free.end()) return free.push_back(given);
  next->first -= given.count;
  next->count += given.count;
}

std::vector<VolumeExtent> LdmFreeSpace::adjust(HolderList& list, const holder& volume, Mode mode) {
  const auto findFree = [&] {
    holder* item = list.head;
    while (item && !dynamic_cast<LdmFreeSpace*>(item)) item = item->link.next;
    return static_cast<LdmFreeSpace*>(item);
  };
  const LdmFreeSpace* old = findFree();
  const Common::Guid group = old ? old->group_ : groupOfDisk(*volume.getDisk());
  // A copy, since the old holder is destroyed below while its pieces are still needed.
  std::vector<VolumeExtent> free = old ? old->extents_ : std::vector<VolumeExtent>();
  std::vector<VolumeExtent> taken;
  if (mode == take) {
    // Only disk and count of the volume's extents matter here; the places come from the free
    // pieces and are answered to the caller.
    for (const VolumeExtent& piece : volume.getExtents()) takeFrom(free, piece.diskId, piece.count, taken);
  } else {
    // A planned volume returns the places it was given by an earlier take, not its extents.
    const auto* known = dynamic_cast<const LdmHolder*>(&volume);
    for (const VolumeExtent& piece : known ? known->room() : volume.getExtents()) returnTo(free, piece);
  }
  // The returned owner is discarded, which destroys the old holder. A group with nothing left free
  // gets no new one.
  if (old) holderListRemove(list, findFree());
  if (!free.empty()) holderListAppend(list, std::make_unique<LdmFreeSpace>(volume.getDisk(), group, std::move(free)));
  return taken;
}

void LdmFreeSpace::mergeLocation(stddisk& group, const LdmLocation& location) {
  // One MiB in sectors: 2048 with sectors of 512 bytes, 256 with 4096.
  const std::uint64_t smallest = (1 << 20) / group.sectorSize();
  const Common::Guid guid = guidOfDatabase(location.groupGuid);
  std::vector<VolumeExtent> free;
  for (holder* item = group.holders.head; item; item = item->link.next) {
    const auto* known = dynamic_cast<LdmFreeSpace*>(item);
    if (!known || known->unconfirmed) continue;
    free = known->extents_;
    holderListRemove(group.holders, item);
    // The item has just been destroyed, so the loop must not go on to read its link.
    break;
  }
  for (const auto& [key, piece] : location.subDisks) {
    // Pieces of exactly one MiB are left out too. Nothing is joined or checked for duplicates, so
    // each disk's location should be merged just once.
    if (piece.size > smallest) free.push_back({piece.diskId, 0, piece.start, piece.size});
  }
  if (!free.empty()) {
    holderListAppend(group.holders, std::make_unique<LdmFreeSpace>(&group, guid, std::move(free)));
  }
}

}  // namespace Fdisk::Old
