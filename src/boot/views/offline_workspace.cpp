/*
 * Copies the computers, disks and partitions that another workspace shows into a tree of records,
 * and serves that tree through the same view interfaces. The copy runs from computer to disk to
 * partition and reads values at once, except the signature of a disk whose computer isn't local. A
 * view is made on request and reads its record on each call. Its pointer aims at one record but
 * owns the whole tree, so parent records stay valid while a view lives. Former values set later
 * change the records in place, so views handed out earlier show them too.
 */
#include "boot/views/offline_workspace.h"

#include <array>
#include <list>

#include "boot/views/disk_slice_iterator.h"
#include "boot/views/finders.h"

namespace kel {

// The records. They point to their parents, so they lie in lists, where nothing moves.

struct offline_disk_holder;
struct offline_computer_holder;

// copyPartition fills this with designated initializers, which must follow the order of
// declaration, so moving a field here means moving it there too.
struct offline_partition_holder {
  const offline_disk_holder* disk;
  std::uint64_t start, count;
  // The index is the numbering scheme; copyPartition asks the source for schemes 0, 1 and 2.
  std::array<std::uint32_t, numberingSchemes> numbers;
  PartitionId identifier;
  Common::Guid guid, secondGuid, typeGuid;
  std::string serial;
  Common::WString label, linuxName, secondName;
  std::uint32_t bytesPerSector;
  bool flag334;
  std::uint64_t slot;
};

struct offline_disk_holder {
  const offline_computer_holder* computer;
  std::uint64_t sectorCount;
  std::uint32_t number, biosNumber, sectorSize;
  Common::Guid guid;
  std::uint32_t scheme;
  DiskId identifier;
  PitId pit;
  std::string text240;
  std::uint8_t value271, value270;
  bool isBuiltIn;
  // Counts only while signatureSource is empty. copyDisk leaves 0 here when it keeps a source
  // instead.
  std::uint32_t signature = 0;
  DiskPtr signatureSource;  // on other computers than the local one, the signature is asked for when it is wanted
  std::list<offline_partition_holder> partitions;
};

// Two of the flags also steer the copying: isLocal decides whether signatures are read at once,
// isArchive whether the list of pits applies.
struct offline_computer_holder {
  bool isLocal, isArchive, isEmulated;
  ComputerId identifier;
  std::uint32_t value209;
  std::list<offline_disk_holder> disks;
};

// The root of the tree. Records below it are owned by the lists, and the pointers back up own
// nothing, so there is no cycle to keep the copy alive.
struct offline_workspace_holder {
  std::list<offline_computer_holder> computers;
};

namespace {

/// A record, which shares the ownership of the whole copy.
template <class Holder>
using Held = std::shared_ptr<const Holder>;

// Makes one view for each record. Held's two-argument constructor shares the owner's reference
// count but points to the record, so no record needs a count of its own. The views are gathered
// before iteration starts: a partition added later is missing from an iterator that already
// exists, and appears in the next one.
template <class View, class Interface, class Owner, class Holder>
IteratorPtr<Interface> iterateRecords(const Owner& owner, const std::list<Holder>& records) {
  std::vector<std::shared_ptr<Interface>> views;
  for (const Holder& record : records) views.push_back(std::make_shared<View>(Held<Holder>(owner, &record)));
  return iterate(std::move(views));
}

class offline_partition_info final : public partition_info_base {
 public:
  explicit offline_partition_info(Held<offline_partition_holder> holder) : holder_(std::move(holder)) {}

  std::uint64_t getStartSector() const override { return holder_->start; }
  std::uint64_t getSectorCount() const override { return holder_->count; }
  std::uint32_t getNumber(std::uint32_t scheme) const override {
    // A scheme beyond the array answers 0, as the base class does, instead of reading past its
    // end.
    return scheme < numberingSchemes ? holder_->numbers[scheme] : 0;
  }
  DiskPtr getDisk() const override;
  PartitionId getIdentifier() const override { return holder_->identifier; }
  Common::Guid getPartitionGuid() const override { return holder_->guid; }
  Common::Guid getSecondGuid() const override { return holder_->secondGuid; }
  Common::Guid getTypeGuid() const override { return holder_->typeGuid; }
  std::string getSerialNumber() const override { return holder_->serial; }
  Common::WString getLabel() const override { return holder_->label; }
  Common::WString getLinuxDeviceName() const override { return holder_->linuxName; }
  Common::WString getSecondName() const override { return holder_->secondName; }
  bool getEngineFlag334() const override { return holder_->flag334; }
  std::uint64_t getEngineValue102() const override { return holder_->slot; }
  std::uint32_t getBytesPerSector() const override { return holder_->bytesPerSector; }

 private:
  Held<offline_partition_holder> holder_;
};

class offline_disk_info final : public disk_info_base {
 public:
  explicit offline_disk_info(Held<offline_disk_holder> holder) : holder_(std::move(holder)) {}

  std::uint64_t getSectorCount() const override { return holder_->sectorCount; }
  std::uint32_t getNumber() const override { return holder_->number; }
  std::uint32_t getBiosNumber() const override { return holder_->biosNumber; }
  Common::Guid getDiskGuid() const override { return holder_->guid; }
  std::uint32_t getEngineValue261() const override {
    // A kept source is asked again on every call and its answer isn't stored, so this value can
    // follow the source while the rest of the record stands still.
    return holder_->signatureSource ? holder_->signatureSource->getEngineValue261() : holder_->signature;
  }
  ComputerPtr getComputer() const override;
  IteratorPtr<partition_info> getPartitions() const override {
    return iterateRecords<offline_partition_info, partition_info>(holder_, holder_->partitions);
  }
  std::uint32_t getSectorSize() const override { return holder_->sectorSize; }
  DiskId getIdentifier() const override { return holder_->identifier; }
  PitId getPitIdentifier() const override { return holder_->pit; }
  std::uint8_t getEngineValue271() const override { return holder_->value271; }
  std::uint8_t getEngineValue270() const override { return holder_->value270; }
  std::uint32_t getEngineValue266() const override { return holder_->scheme; }
  bool isBuiltIn() const override { return holder_->isBuiltIn; }
  std::string getEngineText240() const override { return holder_->text240; }

 private:
  Held<offline_disk_holder> holder_;
};

class offline_computer_info final : public computer_info_base {
 public:
  explicit offline_computer_info(Held<offline_computer_holder> holder) : holder_(std::move(holder)) {}

  // Views are made for all the copied disks first, and the filter is left to DiskSliceIterator.
  // Disks that copyComputer passed over can't come back through any filter.
  IteratorPtr<disk_info> getDisksFiltered(const PitId& filter) const override {
    return std::make_shared<DiskSliceIterator>(iterateRecords<offline_disk_info, disk_info>(holder_, holder_->disks),
                                               filter);
  }
  bool isLocal() const override { return holder_->isLocal; }
  bool isArchive() const override { return holder_->isArchive; }
  bool getEngineFlag7() const override { return holder_->isEmulated; }
  bool isOffline() const override { return true; }
  std::uint32_t getEngineValue209() const override { return holder_->value209; }
  ComputerId getIdentifier() const override { return holder_->identifier; }

 private:
  Held<offline_computer_holder> holder_;
};

// Goes up the tree with the same shared ownership: the new pointer takes its count from the
// partition's and its target from the record's parent. It is defined here because make_shared
// needs offline_disk_info to be complete. Each call gives a new view object, so compare disks by
// identifier, not by pointer.
DiskPtr offline_partition_info::getDisk() const {
  return std::make_shared<offline_disk_info>(Held<offline_disk_holder>(holder_, holder_->disk));
}

ComputerPtr offline_disk_info::getComputer() const {
  return std::make_shared<offline_computer_info>(Held<offline_computer_holder>(holder_, holder_->computer));
}

/// Names a record that no other workspace has.
class former_partition_identifier final : public partition_identifier_base {
 public:
  // Equality is identity of the object. equals() in the base asks the other side's sameAs, so a
  // record added by addFormerPartition is never taken for the live partition it was copied from,
  // and only copies of the same shared pointer match.
  bool sameAs(const partition_identifier& other) const override { return &other == this; }
};

// The disk must already lie in its computer's list, because its address is stored in the new
// record. The reference returned stays good when more partitions are added.
offline_partition_holder& copyPartition(const partition_info& source, offline_disk_holder& disk) {
  disk.partitions.push_back({.disk = &disk,
                             .start = source.getStartSector(),
                             .count = source.getSectorCount(),
                             .numbers = {source.getNumber(0), source.getNumber(1), source.getNumber(2)},
                             .identifier = source.getIdentifier(),
                             .guid = source.getPartitionGuid(),
                             .secondGuid = source.getSecondGuid(),
                             .typeGuid = source.getTypeGuid(),
                             .serial = source.getSerialNumber(),
                             .label = source.getLabel(),
                             .linuxName = source.getLinuxDeviceName(),
                             .secondName = source.getSecondName(),
                             .bytesPerSector = source.getBytesPerSector(),
                             .flag334 = source.getEngineFlag334(),
                             .slot = source.getEngineValue102()});
  return disk.partitions.back();
}

// The disk goes into the list before its partitions are read, since they must point to the
// record's final place and not to a temporary. A local disk's signature is read now; for another
// computer 0 is stored together with the source view, which the record then keeps alive.
void copyDisk(const DiskPtr& source, offline_computer_holder& computer) {
  computer.disks.push_back({.computer = &computer,
                            .sectorCount = source->getSectorCount(),
                            .number = source->getNumber(),
                            .biosNumber = source->getBiosNumber(),
                            .sectorSize = source->getSectorSize(),
                            .guid = source->getDiskGuid(),
                            .scheme = source->getEngineValue266(),
                            .identifier = source->getIdentifier(),
                            .pit = source->getPitIdentifier(),
                            .text240 = source->getEngineText240(),
                            .value271 = source->getEngineValue271(),
                            .value270 = source->getEngineValue270(),
                            .isBuiltIn = source->isBuiltIn(),
                            .signature = computer.isLocal ? source->getEngineValue261() : 0,
                            .signatureSource = computer.isLocal ? nullptr : source});
  for (const PartitionPtr& partition : all(source->getPartitions())) copyPartition(*partition, computer.disks.back());
}

void copyComputer(const computer_info& source, const std::vector<PitId>& pits, offline_workspace_holder& workspace) {
  workspace.computers.push_back({.isLocal = source.isLocal(),
                                 .isArchive = source.isArchive(),
                                 .isEmulated = source.getEngineFlag7(),
                                 .identifier = source.getIdentifier(),
                                 .value209 = source.getEngineValue209()});
  // Taken from the list after the insertion, because copyDisk stores this address in the disks.
  offline_computer_holder& computer = workspace.computers.back();
  for (const DiskPtr& disk : all(source.getDisks())) {
    // Pits matter for an archive only. With pits 1 and 2 given, an archive's disk of pit 3 is left
    // out, and so is one without a pit; with no pits given they are all copied. A computer that is
    // no archive keeps its disks whatever the list says.
    if (!computer.isArchive || pits.empty() || diskInPitList(pits, disk)) copyDisk(disk, computer);
  }
}

// Answers the first record that matches, or null. An empty identifier finds nothing, because
// sameIdentifier is false for it.
offline_disk_holder* findRecord(offline_workspace_holder& workspace, const DiskId& identifier) {
  for (offline_computer_holder& computer : workspace.computers) {
    for (offline_disk_holder& disk : computer.disks) {
      if (sameIdentifier(disk.identifier, identifier)) return &disk;
    }
  }
  return nullptr;
}

}  // namespace

IteratorPtr<computer_info> offline_computers_workspace::getComputers() const {
  return iterateRecords<offline_computer_info, computer_info>(holder_, holder_->computers);
}

void offline_computers_workspace::setFormerDisk(const DiskId& disk, const FormerDisk& former) {
  offline_disk_holder* record = findRecord(*holder_, disk);
  // A disk that wasn't copied is passed over without an error.
  if (!record) return;
  record->scheme = former.scheme.value_or(record->scheme);
  record->guid = former.guid.value_or(record->guid);
  // Without a former signature the stored one, or the source, stays in charge.
  if (!former.signature) return;
  record->signature = *former.signature;
  // The source must go, or getEngineValue261 would keep asking it and never reach the signature
  // just set.
  record->signatureSource = nullptr;
}

// Starts from a full copy of the live partition, then replaces what may have differed before. Both
// the live partition and its disk must exist, as they are used unchecked. What isn't replaced,
// such as start, size and label, stays as the live partition has it.
PartitionId offline_computers_workspace::addFormerPartition(const PartitionPtr& live, const FormerPartition& former) {
  offline_disk_holder* disk = findRecord(*holder_, live->getDisk()->getIdentifier());
  if (!disk) return nullptr;
  offline_partition_holder& record = copyPartition(*live, *disk);
  record.identifier = std::make_shared<former_partition_identifier>();
  record.guid = former.guid.value_or(record.guid);
  // Only scheme 0 can have a known former number; the live numbers copied for the other schemes
  // are dropped.
  record.numbers = {former.number.value_or(noPartitionNumber), noPartitionNumber, noPartitionNumber};
  // Slots count from zero, so former number 3 gives slot 2. Without a former number the live slot
  // stays.
  if (former.number) record.slot = *former.number - 1;
  // An empty optional differs from every number, so the names are also cleared when the former
  // number is unknown. With live number 2, a former 2 keeps both names, while a former 3 or none
  // clears them.
  if (former.number != live->getNumber(0)) record.linuxName = record.secondName = {};
  return record.identifier;
}

std::shared_ptr<offline_computers_workspace> makeOfflineComputersWorkspace(const WorkspacePtr& source,
                                                                           const std::vector<ComputerId>& computers,
                                                                           const std::vector<PitId>& pits) {
  const auto holder = std::make_shared<offline_workspace_holder>();
  // A missing source is passed on as a null iterator instead of being dereferenced.
  for (const ComputerPtr& computer : all(source ? source->getComputers() : nullptr)) {
    if (computerInIdentifierList(computer, computers)) copyComputer(*computer, pits, *holder);
  }
  return std::make_shared<offline_computers_workspace>(holder);
}

}  // namespace kel
