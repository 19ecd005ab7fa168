/*
 * Shows the partitions and gaps of GPTs in place of the protective MBR entries that lead to them,
 * and keeps changes in memory until Commit() writes them. ProcessDisks() comes first: it forgets
 * what was pending, takes in the layers below and loads the tables. rebuildLayer() then makes
 * portions_ out of the tables and of the input that no GPT claims. Changes of partitions go
 * through edit(), after which the caller rebuilds the layer. Conversions and removals put another
 * object into tables_, which Commit() writes like the rest.
 */
#include "fdisk/gpt/gpt_driver.h"

#include "fdisk/core_errors.h"
#include "fdisk/format/remains.h"

namespace Fdisk {

using Gpt::GptPartitions;

PortionMap PSGptDriver::StoreGptContext::getStoreDisks() const {
  PortionMap stores;
  for (const auto& [diskId, portion] : rawPortionsByDisk(driver_.rawLayer_)) {
    if (driver_.tables_.contains(diskId)) addPortion(stores, *portion);
  }
  return stores;
}

// Keyed by the id of the disk's raw portion. Disks marked for removal are left out here, though
// getStoreDisks() still names them: their remover stays in tables_ until Commit().
PSDriver::Location::Sectors PSGptDriver::StoreGptContext::getStoreSectors() const {
  Sectors stores;
  for (const auto& [diskId, portion] : rawPortionsByDisk(driver_.rawLayer_)) {
    if (!driver_.tables_.contains(diskId) || driver_.removed_.contains(diskId)) continue;
    const std::vector<std::uint64_t> sectors = driver_.tables_.at(diskId)->tableSectors();
    stores[portion->id()].assign(sectors.begin(), sectors.end());
  }
  return stores;
}

// The layer.

void PSGptDriver::loadGptDisk(std::uint32_t diskId, SimpleDisk& disk, std::uint64_t start, std::uint64_t count) {
  // A table that can't be loaded leaves only a fault, and the disk's portions stay as the layer
  // below has them. One that loads but isn't sound is kept along with its fault.
  auto table = std::make_unique<GptPartitions>(disk, start, count);
  if (Common::Error error = table->load(); error.failed()) {
    faults_[diskId] = std::move(error);
    return;
  }
  faults_.erase(diskId);  // of an earlier protective entry
  if (Common::Error fault = table->checkSound(); fault.failed()) faults_[diskId] = std::move(fault);
  tables_[diskId] = std::move(table);
}

// What fails on one disk goes to faults_ and doesn't fail the call. As identities_ is emptied too,
// partitions get new ids here, unlike after an edit.
Common::Error PSGptDriver::ProcessDisks(const PortionMap& rawLayer, const PortionMap& headLayer) {
  gptTrace("Enter to process disks in Gpt Driver (id = %d)", static_cast<int>(id()));
  tables_.clear();
  hybrids_.clear();
  faults_.clear();
  removed_.clear();
  converted_.clear();
  identities_.clear();
  protectiveDrivers_.clear();
  blankingDrivers_.clear();
  rawLayer_ = rawLayer;
  inputLayer_ = headLayer;
  const auto disks = rawPortionsByDisk(rawLayer_);
  for (const auto& [portionId, portion] : inputLayer_) {
    IsEfiTypeVisitor entry;
    portion.location().accept(entry);
    // The first entry that loads wins. After one that failed, the disk has no table yet, and its
    // next protective entry gets a try.
    if (entry.category != IsEfiTypeVisitor::protectiveEntry || tables_.contains(entry.diskId)) continue;
    if (disks.contains(entry.diskId))
      loadGptDisk(entry.diskId, disks.at(entry.diskId)->view(), entry.start, entry.count);
  }
  rebuildLayer();
  gptTrace("Exit from process disks in Gpt Driver (id = %d)", static_cast<int>(id()));
  return {};
}

/// The partitions of a hybrid MBR stay beside those of the GPT. Its gaps go: what lies there is for the GPT to say.
bool PSGptDriver::isClaimed(const PSPortion& portion) const {
  const std::uint32_t diskId = portion.location().place().diskId;
  if (portion.locationAs<LdmLocation>() || !tables_.contains(diskId)) return false;
  IsEfiTypeVisitor entry;
  portion.location().accept(entry);
  // A converted disk gives up all of its input but LDM portions, as inputLayer_ still has the
  // partitions from before the conversion.
  return entry.category == IsEfiTypeVisitor::protectiveEntry || portion.freeSpace || converted_.contains(diskId);
}

void PSGptDriver::rebuildLayer() {
  portions_.clear();
  for (const auto& [portionId, portion] : inputLayer_) {
    if (!isClaimed(portion)) addPortion(portions_, portion);
  }
  // Partitions keep id and index over a rebuild, found by disk, GUID and first sector. Extracting
  // hands an identity out once, so that two entries with the same key can't share an id. Gaps
  // aren't noted, and get a new id each time.
  std::map<Partition, Identity> old = std::exchange(identities_, {});
  for (const auto& [diskId, table] : tables_) {
    if (removed_.contains(diskId)) continue;
    std::uint32_t partitionsBefore = 0;
    for (const Gpt::GptEntry& entry : table->listLayout()) {
      const bool isFree = Gpt::isEmptyGptEntry(entry);
      const std::uint64_t first = entry.first.value(), last = entry.last.value();
      const Partition key{diskId, entry.unique, first};
      const auto known = old.extract(key);
      // Only a partition that isn't known yet takes the count as its index: once the first of two
      // is deleted, the second keeps index 1.
      const Identity identity = known ? known.mapped() : Identity{nextId(), partitionsBefore};
      // Both ends belong to the partition: 2048 to 4095 are 2048 sectors. For an entry that ends
      // before it begins, the difference would wrap around: it gets size 0, and access to it is
      // refused.
      auto location = std::make_unique<GptLocation>(diskId, first, first <= last ? last - first + 1 : 0, identity.index,
                                                    entry.unique, entry.type, table->disk());
      PSPortion portion(id(), std::move(location), isFree,
                        first <= last ? SimpleDiskRestricted::passThrough : SimpleDiskRestricted::refused);
      portion.setId(identity.portionId);
      addPortion(portions_, portion);
      if (!isFree) identities_[key] = identity;
      partitionsBefore += !isFree;
    }
  }
}

Common::Error PSGptDriver::CheckUnchanged(std::uint32_t diskId) {
  return tables_.contains(diskId) ? tables_.at(diskId)->checkUnchanged() : Common::Error();
}

// Whole disks.

/// GRUB keeps its image where a GPT has its first copy.
static void requireNoBootLoader(SimpleDisk& disk) {
  std::uint64_t end = 0;
  throwIfFailed(Format::findEndOfLoaderImage(disk, end));
  if (end != 0) throw Gpt::Error(ErrorCode::gptOverBootLoader);
}

static Parameters protectiveEntryOf(std::uint32_t diskId, const Disk& disk) {
  Parameters entry;
  entry.set(Keys::diskId, diskId);
  entry.set(Keys::start, GptPartitions::headerSector);
  // From the header in sector 1 to the end there are as many sectors as the last one's number
  // says: 999 on a disk of 1000. Counts in an MBR have 32 bits, hence the limit for large disks.
  entry.set(Keys::size, std::min(disk.properties.get(Keys::advancedLocus).lastSector, GptPartitions::toDiskEnd));
  entry.set(Keys::primaryFlag, true);
  entry.set(Keys::type, Format::MbrEntry::protectiveType);
  entry.set(Keys::beginAligned, false);
  entry.set(Keys::endAligned, false);
  return entry;
}

Common::Error PSGptDriver::InitDisks(PSDriverFactory*, const PortionMap&, const PortionMap&, const Parameters&) {
  return {};
}

Common::Error PSGptDriver::ConvertDisks(PSDriverFactory* factory, const DiskMap& disks, const PortionMap& portions,
                                        const Parameters& parameters) {
  return resultOf([&] {
    auto protective = std::make_unique<PSMbrDriver>();
    throwIfFailed(protective->ConvertDisks(factory, disks, portions, parameters));
    // The driver's own state changes only when all disks went through. If one fails or has a boot
    // loader, the tables made so far go with this map.
    Tables made;
    for (const auto& [diskId, disk] : disks) {
      requireNoBootLoader(disk->simpleDisk());
      made[diskId] =
          std::make_unique<GptPartitions>(disk->simpleDisk(), GptPartitions::headerSector, GptPartitions::toDiskEnd);
      throwIfFailed(made[diskId]->createEmpty());
      throwIfFailed(protective->CreatePortion(protectiveEntryOf(diskId, *disk)).error);
    }
    for (auto& [diskId, table] : made) {
      tables_[diskId] = std::move(table);
      removed_.erase(diskId);
      hybrids_.erase(diskId);
      // Stays set after Commit(), until ProcessDisks() takes in the layers anew. It also keeps
      // edit() from making a hybrid MBR for the disk.
      converted_.insert(diskId);
    }
    protectiveDrivers_.push_back(std::move(protective));
    rebuildLayer();
  });
}

/// Also where none could be loaded: a header alone makes tools take the disk for a GPT disk.
void PSGptDriver::markForRemoval(std::uint32_t diskId, SimpleDisk& disk) {
  const GptPartitions unread(disk, GptPartitions::headerSector, GptPartitions::toDiskEnd);
  auto remover = std::make_unique<Gpt::GptPartitionsRemover>(tables_.contains(diskId) ? *tables_.at(diskId) : unread);
  tables_[diskId] = std::move(remover);
  hybrids_.erase(diskId);
  removed_.insert(diskId);
}

Common::Error PSGptDriver::ClearDisks(PSDriverFactory*, const PortionMap&, const PortionMap& portions,
                                      const Parameters&) {
  // One partition is enough to mark its whole disk. A raw portion marks its disk even if no table
  // was loaded. The layer isn't rebuilt here.
  for (const auto& [portionId, portion] : portions) {
    if (const auto* whole = portion.locationAs<RawLocation>()) markForRemoval(whole->diskId, *whole->disk());
    const auto* part = portion.locationAs<GptLocation>();
    if (part && tables_.contains(part->diskId)) markForRemoval(part->diskId, tableOf(part->diskId).disk());
  }
  return {};
}

Common::Error PSGptDriver::RemoveDisks(PSDriverFactory* factory, const DiskMap& disks, const PortionMap& portions,
                                       const Parameters& parameters) {
  auto blanking = std::make_unique<PSMbrDriver>();
  if (Common::Error error = blanking->RemoveDisks(factory, disks, portions, parameters); error.failed()) return error;
  for (const auto& [diskId, disk] : disks) markForRemoval(diskId, disk->simpleDisk());
  blankingDrivers_.push_back(std::move(blanking));
  return {};
}

// The order matters. Blanking goes first, so that it can't wipe what a later conversion of the
// same disk writes. Protective MBRs go last: before that, they would lead to a GPT that isn't
// there yet. The lists are emptied only behind their loops, so that after an exception their work
// is still pending.
Common::Error PSGptDriver::Commit() {
  for (const auto& driver : blankingDrivers_) throwIfFailed(driver->Commit());
  blankingDrivers_.clear();
  for (auto& [diskId, hybrid] : hybrids_) {
    if (hybrid.goesFirst()) hybrid.commit();
  }
  for (const auto& [diskId, table] : tables_) table->commit();
  for (auto& [diskId, hybrid] : hybrids_) hybrid.commit();
  hybrids_.clear();
  // Not before the loop over tables_, in which the removers do their work.
  for (const std::uint32_t diskId : std::exchange(removed_, {})) tables_.erase(diskId);
  for (const auto& driver : protectiveDrivers_) throwIfFailed(driver->Commit());
  protectiveDrivers_.clear();
  return {};
}

// Partitions.

GptPartitions& PSGptDriver::tableOf(std::uint32_t diskId) const {
  if (!tables_.contains(diskId)) throw Gpt::Error(ErrorCode::noDisk);
  return *tables_.at(diskId);
}

GetGptIdVisitor PSGptDriver::findPortionByParameter(const Parameters& parameters) const {
  const auto portion = portions_.find(parameters.getRequired(Keys::portionId));
  if (portion == portions_.end()) throw Gpt::Error(ErrorCode::noPortion);
  GetGptIdVisitor partition;
  portion->second.location().accept(partition);
  // portions_ also has what was handed through from the layer below, which is no partition of a
  // GPT.
  if (!partition.found) throw Gpt::Error(ErrorCode::noDisk);
  if (portion->second.freeSpace) throw Gpt::Error(ErrorCode::noPortion);
  return partition;
}

/// The places are those of the partition that it is about.
void PSGptDriver::edit(std::uint32_t diskId, Place before, Place after,
                       const std::function<void(GptPartitions&)>& change) {
  // An empty place before stands for a new partition, an empty one after for a deleted one. The
  // table and the hybrid MBR are changed as copies and the swap comes last, so that an exception
  // on the way leaves the table as it was.
  GptPartitions copy = tableOf(diskId);
  const std::size_t misplaced = copy.countMisplaced();
  change(copy);
  // A table with misplaced entries takes only changes that mend it.
  if (misplaced != 0 && copy.countMisplaced() >= misplaced) throw Gpt::Error(ErrorCode::entriesMisplaced);
  if (!converted_.contains(diskId) && before != after) {
    Gpt::HybridMbr hybrid = hybrids_.contains(diskId) ? hybrids_.at(diskId) : Gpt::HybridMbr(copy.disk());
    hybrid.follow(before, after);
    hybrids_.insert_or_assign(diskId, hybrid);
  }
  tableOf(diskId).swap(copy);
}

Created PSGptDriver::CreatePortion(const Parameters& parameters) try {
  const std::uint32_t diskId = parameters.getRequired(Keys::diskId);
  // Asking tables_ alone wouldn't do: a disk marked for removal still has its remover there.
  if (removed_.contains(diskId) || !tables_.contains(diskId)) throw Gpt::Error(ErrorCode::noDisk);
  const std::uint64_t start = parameters.getRequired(Keys::start);
  const std::uint64_t size = parameters.getRequired(Keys::size);
  const Identity identity{nextId(), parameters.getOr(Keys::index, 0)};
  const Common::Guid type = parameters.getRequired(Keys::partitionType);
  const Common::WString name = parameters.getOr(Keys::friendlyName, u"Basic data partition");
  Common::Guid unique;
  edit(diskId, {}, {start, size}, [&](GptPartitions& table) { unique = table.addEntry(start, size, type, name); });
  // Has to come before the rebuild, which would otherwise give the partition another id than the
  // one returned.
  identities_[{diskId, unique, start}] = identity;
  rebuildLayer();
  return {{}, identity.portionId};
} catch (const Common::Error& error) {
  return {error};
}

Common::Error PSGptDriver::DeletePortion(const Parameters& parameters) {
  return resultOf([&] {
    const GetGptIdVisitor old = findPortionByParameter(parameters);
    edit(old.diskId, {old.start, old.size}, {}, [&](GptPartitions& table) { table.removeEntry(old.guid); });
    rebuildLayer();
  });
}

Common::Error PSGptDriver::ChangePortion(const Parameters& parameters) {
  return resultOf([&] {
    const GetGptIdVisitor old = findPortionByParameter(parameters);
    const std::uint64_t start = parameters.getOr(Keys::start, old.start), size = parameters.getOr(Keys::size, old.size);
    edit(old.diskId, {old.start, old.size}, {start, size}, [&](GptPartitions& table) {
      if (start != old.start || size != old.size) table.moveEntry(old.guid, start, size);
      if (parameters.contains(Keys::partitionType)) table.setTypeGuid(old.guid, parameters.get(Keys::partitionType));
      if (parameters.contains(Keys::friendlyName)) table.setName(old.guid, parameters.get(Keys::friendlyName));
      if (parameters.contains(Keys::flagPartitionAsHardwarePart)) {
        table.setRequiredFlag(old.guid, parameters.get(Keys::flagPartitionAsHardwarePart));
      }
    });
    // The first sector is part of the key: after a move from 2048 to 4096, the rebuild wouldn't
    // know the partition and would give it a new id. The old key falls away there, as no entry
    // asks for it.
    identities_[{old.diskId, old.guid, start}] = identities_[{old.diskId, old.guid, old.start}];
    rebuildLayer();
  });
}

}  // namespace Fdisk
