/*
 * Turns the raw disks of the layer below into partitions and gaps, by keeping a table image for
 * each disk whose MBR could be read or was made here. Edits change the images in memory, and
 * Commit() brings them to the disks. After a partition edit the list of portions is built anew,
 * and a map from disk and start to id lets a partition keep its id. Disks that got an empty table
 * here are remembered until Commit() has written it and finished the erasing that follows.
 */
#include "fdisk/mbr/mbr_driver.h"

#include <algorithm>

#include "fdisk/core/locations.h"
#include "fdisk/core_errors.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/whole_disk_member.h"
#include "fdisk/mbr/mbr_table_walker.h"

namespace Fdisk {

PortionMap PSMbrDriver::StoreMbrLocation::getStoreDisks() const {
  PortionMap stores;
  for (const auto& [diskId, portion] : rawPortionsByDisk(driver_.disks_)) {
    if (driver_.images_.contains(diskId)) addPortion(stores, *portion);
  }
  return stores;
}

PSDriver::Location::Sectors PSMbrDriver::StoreMbrLocation::getStoreSectors() const {
  Sectors stores;
  for (const auto& [portionId, portion] : getStoreDisks()) {
    std::list<std::uint64_t>& sectors = stores[portionId];
    // Walks the tables on the disk itself, so edits that are not yet committed don't show.
    MbrTableWalker walker(portion.view());
    walker.noExpand = true;
    for (walker.begin(); !walker.atEnd(); walker.next()) {
      if (walker.current().isExtended()) sectors.push_back(walker.current().start);
    }
  }
  return stores;
}

// The layer.

static bool isProtective(const MbrRecord& record) { return record.type == Format::MbrEntry::protectiveType; }

Common::Error PSMbrDriver::ProcessDisks(const PortionMap&, const PortionMap& headLayer) {
  mbrTrace("Enter to process disks in Mbr Driver (id = %d)", static_cast<int>(id()));
  disks_ = headLayer;
  images_.clear();
  portionIds_.clear();
  newTables_.clear();
  faults_.clear();
  for (const auto& [diskId, portion] : rawPortionsByDisk(disks_)) {
    MbrDiskImage image(portion->view());
    Common::Error unread = image.read();
    // Treated like a disk without a table, so that no image is made of what a member left behind.
    if (unread.ok() && Format::isLeftByMember(image.disk())) unread = coreError(ErrorCode::mbrMissing);
    const Common::Error fault = unread.ok() ? image.checkSound() : unread;
    // A disk that simply has no table is no fault. One with unsound tables is, but it keeps its
    // image, so its partitions are still listed.
    const bool hasNoTable = fault.code() == ErrorCode::mbrMissing && fault.cause().ok();
    if (fault.failed() && !hasNoTable) faults_[diskId] = fault;
    if (unread.ok()) images_.emplace(diskId, std::move(image));
  }
  rebuildLayer();
  mbrTrace("Exit from process disks in Mbr Driver (id = %d)", static_cast<int>(id()));
  return {};
}

PSPortion PSMbrDriver::portionOf(std::uint32_t diskId, const MbrDiskImage& image, const MbrRecord& record) const {
  // The location is built with a count capped at lastSector32(), and then gets the record's own,
  // which may reach behind the disk.
  auto location =
      std::make_unique<MbrLocation>(diskId, record.start, std::min(record.count(), image.lastSector32()), image.disk());
  location->count = record.count();
  location->relativeStart = record.entry.start.value();
  location->type = record.type;
  location->shownType = record.entry.type;
  location->inExtendedTable = record.tableSector != 0;
  location->active = record.entry.status == MbrRecord::activeStatus;
  location->numbers = record.numbers;
  return PSPortion(id(), std::move(location), record.type == 0);
}

void PSMbrDriver::rebuildLayer() {
  portions_.clear();
  for (const auto& [portionId, portion] : disks_) {
    const auto* whole = portion.locationAs<RawLocation>();
    if (!whole || !images_.contains(whole->diskId)) addPortion(portions_, portion);
  }
  std::map<Start, std::uint32_t> ids;
  for (auto& [diskId, image] : images_) {
    // The numbers must be in the records first, since the layout takes copies of them.
    image.numberPartitions();
    for (const MbrRecord& record : image.listLayout()) {
      PSPortion portion = portionOf(diskId, image, record);
      const Start start{diskId, record.start};
      // Ids are matched by disk and start. A gap gets no remembered id, so startOfPortion() can't
      // find one and an edit can't name it.
      if (!portion.freeSpace && portionIds_.contains(start)) portion.setId(portionIds_.at(start));
      if (!portion.freeSpace) ids[start] = portion.id();
      addPortion(portions_, portion);
    }
  }
  portionIds_ = std::move(ids);
}

Common::Error PSMbrDriver::CheckUnchanged(std::uint32_t diskId) {
  return images_.contains(diskId) ? images_.at(diskId).checkUnchanged() : Common::Error();
}

// Whole disks.

void PSMbrDriver::makeEmpty(std::uint32_t diskId, SimpleDisk& disk) {
  if (images_.contains(diskId)) return;
  MbrDiskImage image(disk);
  image.initEmpty();
  images_.emplace(diskId, std::move(image));
  newTables_.insert(diskId);
}

void PSMbrDriver::makeBlank(std::uint32_t diskId, SimpleDisk& disk) {
  if (!images_.contains(diskId)) {
    MbrDiskImage image(disk);
    // Sector 0 is enough here: a disk whose extended tables are damaged can still be blanked.
    const Common::Error error = resultOf([&] { image.readSector0(); });
    if (error.code() == ErrorCode::mbrMissing) return;  // what stands there is no table, and so not ours
    throwIfFailed(error);
    images_.emplace(diskId, std::move(image));
  }
  images_.at(diskId).clearSector();
}

Common::Error PSMbrDriver::InitDisks(PSDriverFactory*, const PortionMap&, const PortionMap& portions,
                                     const Parameters&) {
  return resultOf([&] {
    for (const auto& [diskId, portion] : rawPortionsByDisk(portions)) makeEmpty(diskId, *portion->location().disk());
  });
}

Common::Error PSMbrDriver::ConvertDisks(PSDriverFactory*, const DiskMap& disks, const PortionMap&, const Parameters&) {
  // A failure at the second disk must not leave the first with a new empty table, so both members
  // are saved and put back.
  const auto oldImages = images_;
  const auto oldNewTables = newTables_;
  const Common::Error error = resultOf([&] {
    for (const auto& [diskId, disk] : disks) makeEmpty(diskId, disk->simpleDisk());
  });
  if (error.failed()) {
    images_ = oldImages;
    newTables_ = oldNewTables;
  }
  rebuildLayer();
  return error;
}

Common::Error PSMbrDriver::ClearDisks(PSDriverFactory*, const PortionMap&, const PortionMap& portions,
                                      const Parameters&) {
  return resultOf([&] {
    for (const auto& [portionId, portion] : portions) {
      // A portion may be a whole disk or a partition of one; either way the entire table goes.
      if (const auto* whole = portion.locationAs<RawLocation>()) makeBlank(whole->diskId, *whole->disk());
      const auto* part = portion.locationAs<MbrLocation>();
      if (part && images_.contains(part->diskId)) images_.at(part->diskId).clearSector();
    }
  });
}

Common::Error PSMbrDriver::RemoveDisks(PSDriverFactory*, const DiskMap& disks, const PortionMap&, const Parameters&) {
  return resultOf([&] {
    for (const auto& [diskId, disk] : disks) makeBlank(diskId, disk->simpleDisk());
  });
}

Common::Error PSMbrDriver::CheckCommit() const {
  const auto isWritable = [](const auto& entry) { return entry.second.canWrite(); };
  return std::ranges::all_of(images_, isWritable) ? Common::Error() : coreError(ErrorCode::mbrPlaceTaken);
}

Common::Error PSMbrDriver::Commit() {
  for (auto& [diskId, image] : images_) {
    // A protective entry stands for a GPT, which the erasing below must then leave alone.
    const bool isNew = newTables_.contains(diskId) && std::ranges::none_of(image.records(), isProtective);
    // Looks at the tables that the disk had so far, so it must come before write(), which replaces
    // that knowledge. A new signature has to be in the table by then, too.
    if (isNew || image.hasEntriesOnDisk()) image.signEmptyTable();
    image.write();
    // Only now that the table is there: a power cut leaves the member whole, or an empty disk.
    if (isNew) throwIfFailed(Format::endWholeDiskMember(image.disk()));
    // Tools would go on finding the GPT that a new MBR replaces.
    if (isNew) throwIfFailed(Format::Gpt::eraseHeaders(image.disk()));
    // A disk whose steps failed stays marked, and another Commit() would run them again.
    newTables_.erase(diskId);
  }
  return {};
}

// Partitions.

PSMbrDriver::Start PSMbrDriver::startOfPortion(const Parameters& parameters) const {
  const std::uint32_t portionId = parameters.getRequired(Keys::portionId);
  for (const auto& [start, known] : portionIds_) {
    if (known == portionId) return start;
  }
  throw Mbr::Error(ErrorCode::noPortion);
}

void PSMbrDriver::edit(std::uint32_t diskId, const std::function<void(MbrDiskImage&)>& change) {
  if (!images_.contains(diskId)) throw Mbr::Error(ErrorCode::noDisk);
  MbrDiskImage copy = images_.at(diskId);
  // A GPT that can't be read may have the partition as well, and then keeps the old state of it.
  if (std::ranges::any_of(copy.records(), isProtective)) {
    const std::optional<Format::Gpt> gpt = Format::Gpt::read(copy.disk());
    if (!gpt || gpt->mayBeOld()) throw Mbr::Error(ErrorCode::gptMissing);
    if (gpt->isAssumed()) throw Mbr::Error(ErrorCode::gptCopyMayBeOld);
  }
  // Two overlapping partitions count as 2. Deleting one makes that 0 and is accepted; a new boot
  // flag leaves it at 2 and is refused.
  const std::size_t misplaced = copy.countMisplaced();
  change(copy);
  // A table with misplaced entries takes only changes that mend it.
  if (misplaced != 0 && copy.countMisplaced() >= misplaced) throw Mbr::Error(ErrorCode::entriesMisplaced);
  // The image is replaced only after the checks have passed, so a throw leaves the old one in use.
  images_.at(diskId).swap(copy);
}

Created PSMbrDriver::CreatePortion(const Parameters& parameters) try {
  const bool primary = parameters.getRequired(Keys::primaryFlag);
  const std::uint32_t type = parameters.getRequired(Keys::type);
  const std::uint64_t size = parameters.getRequired(Keys::size);
  std::uint64_t start = parameters.getRequired(Keys::start);
  const std::uint32_t diskId = parameters.getRequired(Keys::diskId);
  const bool alignStart = parameters.getOr(Keys::beginAligned, true);
  const bool alignEnd = parameters.getOr(Keys::endAligned, true);
  edit(diskId, [&](MbrDiskImage& image) {
    // Alignment may move the start, and the id is looked up by the final one.
    start = image.addPartition(start, size, primary, type, alignStart, alignEnd).start;
  });
  rebuildLayer();
  return {{}, portionIds_.at({diskId, start})};
} catch (const Common::Error& error) {
  return {error};
}

Common::Error PSMbrDriver::DeletePortion(const Parameters& parameters) {
  return resultOf([&] {
    const Start start = startOfPortion(parameters);
    edit(start.first, [&](MbrDiskImage& image) { image.removePartition(start.second); });
    rebuildLayer();
  });
}

Common::Error PSMbrDriver::ChangePortion(const Parameters& parameters) {
  return resultOf([&] {
    const Start old = startOfPortion(parameters);
    const std::uint32_t portionId = portionIds_.at(old);
    const std::uint64_t oldSize = portions_.at(portionId).locationAs<MbrLocation>()->count;
    const std::uint64_t start = parameters.getOr(Keys::start, old.second), size = parameters.getOr(Keys::size, oldSize);
    // The changes share one edit, so a throw in a later one discards the earlier ones too.
    edit(old.first, [&](MbrDiskImage& image) {
      // Goes first, since the steps below find the partition by its new start.
      if (start != old.second || size != oldSize) image.moveResize(old.second, start, size);
      if (parameters.contains(Keys::type)) image.setType(start, parameters.get(Keys::type));
      if (parameters.contains(Keys::hiddenFlag)) image.setHiddenMode(start, parameters.get(Keys::hiddenFlag));
      if (parameters.contains(Keys::primaryFlag)) image.setPrimary(start, parameters.get(Keys::primaryFlag));
      if (parameters.contains(Keys::activeBootStatus)) {
        image.setBootIndicator(start, parameters.get(Keys::activeBootStatus) ? MbrRecord::activeStatus : 0);
      }
    });
    // The id moves to the new start before the layer is rebuilt, or the partition would get
    // another one. Erasing comes first, because with an unchanged start it would otherwise remove
    // the entry just made.
    portionIds_.erase(old);
    portionIds_[{old.first, start}] = portionId;
    rebuildLayer();
  });
}

}  // namespace Fdisk
