/*
 * Builds a model computer from the items of a backup archive and answers questions about its disks
 * and partitions. archive_computer::load walks through the items in order: a pit item opens a new
 * group, and the disk and partition items after it become disks and their holders. The sectors of
 * a disk are opened at the first request, as a second, plain disk whose own table is read. The
 * computer, its disks and its partitions share the archive index, which lives as long as one of
 * them needs it. The free functions use dynamic_cast to tell archived objects from others.
 */
#include "engine/archive/archive_computer.h"

#include "common/error_codes.h"
#include "common/trace.h"
#include "engine/local/local_failure.h"
#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/not_supported.h"
#include "texts/system_errors.h"

using Common::Error;
using Common::ErrorRecord;

// Disks.

arc_pln_disk::arc_pln_disk(const archive_disk& archived, std::unique_ptr<Fdisk::SimpleDisk> sectors)
    : plain_disk(archived.getComputer()), sectors_(std::move(sectors)) {
  std::ignore = setDiskSectorSize(*this, sectors_->sectorSize());
  lastSector_ = sectors_->lastSector();
  geometry_ = archived.geometry();
  readOnly = open = true;
}

arc_pln_disk::~arc_pln_disk() = default;

Error arc_pln_disk::transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  // Reading is the one operation that reaches the archive.
  if (operation == IoOp::Read) return sectors_->io(operation, first, buffer, count);
  return notSupported();
}

archive_disk::archive_disk(lu_computer& computer, std::shared_ptr<ArchiveIndex> index, std::uint32_t itemNumber,
                           std::uint32_t pitNumber, const BackupDiskDescription* description)
    : stddisk(&computer), archive(std::move(index)), item(itemNumber), pit(pitNumber) {
  constexpr std::uint32_t usualSectorSize = 512;
  sectorSize_ = usualSectorSize;
  // A disk without a description keeps the usual sector size and has no table. For partitions
  // saved alone, load then sets the size from the first of them.
  if (!description) return;
  std::ignore = setDiskSectorSize(*this, description->sectorSize);
  // Turns a count into the number of the last sector: 1000 gives 999. The lower bound of 1 keeps a
  // count of 0 from wrapping round to a huge number.
  lastSector_ = std::max<std::uint64_t>(description->sectorCount, 1) - 1;
  geometry_ = description->geometry;
  reportedPhysical = description->physical;
  interface = description->interface;
  detectedBios = description->bios;
  modelText = description->modelText;
  deviceName_ = description->deviceName;
  diskGuid_ = description->diskGuid;
  number_ = description->systemNumber;
  DiskLayout& layout = getLayout();
  layout.state.style = description->layoutStyle;
  layout.state.signature = description->signature;
  if (!description->hasPartitionTable) return;
  // The layout owns the table holder; the list is given a plain pointer to it.
  layout.mbrTable = std::make_unique<MbrTableHolder>(this, 0, 0, nullptr);
  holderListAppend(holders, layout.mbrTable.get());
}

bool archive_disk::getDeviceName(Common::WString& name) const {
  name = deviceName_;
  return !name.empty();
}

Error archive_disk::transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  stddisk* plain = getPlainDisk();
  return plain ? plain->transfer(operation, first, buffer, count) : stddisk::transfer(operation, first, buffer, count);
}

stddisk* archive_disk::getPlainDisk() {
  // The flag is set before the work, so an opening that failed isn't tried again: later calls get
  // null at once.
  if (std::exchange(isOpened_, true)) return plainDisk_.get();
  if (archive->getItemKind(item) == itemIsPartition) return nullptr;  // it was saved alone
  std::unique_ptr<Fdisk::SimpleDisk> sectors = archive->openDisk(item);
  if (!sectors) return nullptr;
  // Lives to the end of the function and so covers both the reading of the layout and the rescan.
  const StableHolderIds ids;
  plainDisk_ = std::make_unique<arc_pln_disk>(*this, std::move(sectors));
  // An error here is just logged, and the plain disk is handed out all the same, with whatever
  // could be read.
  traceText(3, readDiskLayout(*plainDisk_, true));
  rescanDisk(*plainDisk_);
  // Fills in a signature that the description lacked. ArchPitIndexDiskFilterForNtSign opens the
  // disk for this effect.
  if (getSignature() == 0) setSignature(plainDisk_->getSignature());
  return plainDisk_.get();
}

// Partitions.

archive_partition_holder::archive_partition_holder(archive_disk& onDisk, std::uint32_t itemNumber,
                                                   const BackupPartitionDescription& description,
                                                   const PartitionParameters& saved)
    : BasePartitionHolder(&onDisk, saved.start, saved.size, description.entrySlot, nullptr),
      archive(onDisk.archive),
      item(itemNumber),
      firmwareBootEntries(description.firmwareBootEntries),
      description_(description),
      parameters_(saved) {
  initDiskExtent(parameters_, &onDisk, saved.start, saved.size);
  // The sets below liveLetterSet go in as they are. The entry at liveLetterSet is the live letter,
  // where 0 in the archive stands for none and becomes noLetter.
  for (unsigned set = 0; set < liveLetterSet; ++set) setLetter(set, description.letters[set], 0);
  const std::uint8_t letter = description.letters[liveLetterSet];
  setLiveLetter(letter ? letter : noLetter);
  for (unsigned scheme = 0; scheme < description.numbers.size(); ++scheme) {
    setNumber(scheme, description.numbers[scheme]);
  }
}

// The computer.

/// Disks of a pit lie in the order of their numbers.
static void insertDisk(std::vector<std::unique_ptr<archive_disk>>& disks, std::unique_ptr<archive_disk> disk) {
  // Walks back from the end past disks of the same pit with higher numbers. With 0 and 2 in the
  // list, 1 goes between them; equal numbers keep the order of arrival, and the disks of an
  // earlier pit aren't passed.
  auto place = disks.end();
  while (place != disks.begin() && (*std::prev(place))->pit == disk->pit &&
         (*std::prev(place))->getSystemNumber() > disk->getSystemNumber()) {
    --place;
  }
  disks.insert(place, std::move(disk));
}

static void addPartition(archive_disk& disk, std::unique_ptr<archive_partition_holder> partition) {
  // Keeps the list sorted by first sector. The search starts at the tail, which is quick when
  // partitions arrive in order; position ends as null when the new one comes before all others.
  holder* position = disk.holders.tail;
  while (position && position->first > partition->first) position = position->link.previous;
  holderListInsertAfter(disk.holders, position, std::move(partition));
}

// Tells whether a partition could lie on the same disk as those already there. Different sector
// sizes or an overlap mean that it came from another disk.
static bool hasRoomFor(const archive_disk& disk, const PartitionParameters& partition) {
  if (disk.sectorSize() != partition.sectorSize) return false;
  const holder* item = disk.holders.head;
  while (item && !rangesOverlap(item->first, item->count, partition.start, partition.size)) item = item->link.next;
  return !item;
}

void archive_computer::load(const ArchiveIndex::CancelFlag& cancelFlag) {
  const StableHolderIds ids;
  std::vector<std::unique_ptr<archive_disk>> disks;
  std::unique_ptr<archive_disk> pending;  // for partitions that were saved without their disk
  archive_disk* current = nullptr;
  std::uint32_t pit = 0, lastNumber = 0;
  // A disk for lone partitions gets its number late, since described disks of the same pit may
  // still follow. If one with number 1 comes after the lone partition, the pending disk becomes 2.
  const auto finishPending = [&] {
    if (!pending) return;
    pending->setNumber(++lastNumber);
    disks.push_back(std::move(pending));
  };
  const auto makeDisk = [&](std::uint32_t item, const BackupDiskDescription* description) {
    auto disk = std::make_unique<archive_disk>(*this, archive_, item, pit, description);
    // A plain pointer to a disk that pending or the list owns. Moving the owner doesn't move the
    // disk, so the pointer stays good.
    current = disk.get();
    return disk;
  };

  const std::uint32_t count = archive_->getItemCount(cancelFlag);
  // Cancelling ends the walk, but what has been read by then is still added to the computer below.
  for (std::uint32_t item = 0; item < count && !cancelFlag; ++item) {
    switch (archive_->getItemKind(item)) {
      case itemIsPit:
        // Must come before lastNumber is reset, because the pending disk belongs to the pit that
        // ends here and is numbered after its disks.
        finishPending();
        pit = item;
        // Keeps partitions of the new pit off the last disk of the old one.
        current = nullptr;
        lastNumber = 0;
        break;
      case itemIsDisk: {
        BackupDiskDescription description;
        // After an error the disk is made all the same, so that the partitions that follow it have
        // a place.
        traceText(3, archive_->describeDisk(item, description));
        insertDisk(disks, makeDisk(item, &description));
        lastNumber = std::max(lastNumber, description.systemNumber);
        break;
      }
      case itemIsDiskWithoutDescription:
        disks.push_back(makeDisk(item, nullptr));
        // One above the highest number so far in the pit, so the end of the list is the right
        // place for it.
        current->setNumber(++lastNumber);
        break;
      case itemIsPartition: {
        BackupPartitionDescription description;
        PartitionParameters parameters;
        if (const Error error = archive_->describePartition(item, description, parameters); error.failed()) {
          traceText(3, error);
          break;
        }
        // Those of several disks may have been saved one after the other.
        if (!current || (current == pending.get() && !hasRoomFor(*current, parameters))) {
          finishPending();
          // The disk takes the item number of its first partition. From the kind of that item
          // getPlainDisk knows that there are no sectors of a whole disk to open.
          pending = makeDisk(item, nullptr);
          std::ignore = setDiskSectorSize(*current, parameters.sectorSize);
        }
        addPartition(*current, std::make_unique<archive_partition_holder>(*current, item, description, parameters));
        break;
      }
      default:
        break;
    }
  }
  finishPending();
  // The disks are handed over after the walk, because insertDisk may change their order until
  // then.
  for (std::unique_ptr<archive_disk>& disk : disks) addDisk(std::move(disk));
  lastPit = pit;
  capability |= showsLiveLetters;
}

static constexpr LocalFailure notInArchive{0x101C01, Text::partitionNotInArchive};

Error archive_computer::getFirmwareBootEntries(holder& partition, std::vector<FirmwareBootEntryRecord>& entries) {
  const auto* archived = dynamic_cast<const archive_partition_holder*>(&partition);
  if (!archived) return fail(notInArchive);
  entries = archived->firmwareBootEntries;
  return {};
}

Error archive_computer::restoreFirmwareBootEntries(holder& partition,
                                                   const std::vector<FirmwareBootEntryRecord>& entries) {
  auto* archived = dynamic_cast<archive_partition_holder*>(&partition);
  if (!archived) return fail(notInArchive);
  // Changes the list in memory; the archive itself isn't touched.
  archived->firmwareBootEntries = entries;
  return {};
}

lu_computer* createArchiveComputer(std::unique_ptr<ArchiveIndex> archive, const ArchiveIndex::CancelFlag& cancelFlag) {
  if (!archive) return nullptr;
  // The computer is in the model before it is loaded, and it stays there when loading is
  // cancelled.
  auto& computer = static_cast<archive_computer&>(addComputer(std::make_unique<archive_computer>(std::move(archive))));
  computer.load(cancelFlag);
  return &computer;
}

// What others ask.

static const archive_disk* archivedDisk(const stddisk* disk) { return dynamic_cast<const archive_disk*>(disk); }
static const archive_partition_holder* archivedPartition(const holder& partition) {
  return dynamic_cast<const archive_partition_holder*>(&partition);
}

bool isArchiveComputer(const lu_computer* computer) { return dynamic_cast<const archive_computer*>(computer); }

ArchiveIndex* getArchiveIndexOfComputer(const lu_computer* computer) {
  const auto* archived = dynamic_cast<const archive_computer*>(computer);
  return archived ? &archived->archive() : nullptr;
}

std::uint32_t getArchivePitIndexOfComputer(const lu_computer* computer) {
  const auto* archived = dynamic_cast<const archive_computer*>(computer);
  return archived ? archived->lastPit : noArchivePit;
}

bool isArchiveDisk(const stddisk* disk) { return archivedDisk(disk); }
// 0 is also the number of an archive's first item, so callers that must tell the two apart need
// isArchiveDisk.
std::uint32_t getArchiveDiskIndex(const stddisk& disk) { return isArchiveDisk(&disk) ? archivedDisk(&disk)->item : 0; }
std::uint32_t getArchPitIndex(const stddisk& disk) { return isArchiveDisk(&disk) ? archivedDisk(&disk)->pit : 0; }
std::uint32_t getArchiveValue(const stddisk& disk) { return isArchiveDisk(&disk) ? archivedDisk(&disk)->value : 0; }

stddisk* getArchivePlainDisk(stddisk& disk) {
  auto* archived = dynamic_cast<archive_disk*>(&disk);
  return archived ? archived->getPlainDisk() : nullptr;
}

bool ArchPitIndexDiskFilterForNtSign::accept(const stddisk& disk) const {
  if (!ArchPitIndexDiskFilter::accept(disk)) return false;
  // Called for its side effect of filling in a missing signature, hence the cast and the unused
  // result. The pit is tested first, so that disks of other pits aren't opened for nothing.
  getArchivePlainDisk(const_cast<stddisk&>(disk));
  return true;
}

ArchiveIndex* getArchivePartitionArchive(const holder& partition) {
  const auto* archived = archivedPartition(partition);
  return archived ? archived->archive.get() : nullptr;
}

std::uint32_t getArchivePartitionIndex(const holder& partition) {
  const auto* archived = archivedPartition(partition);
  return archived ? archived->item : 0;
}

Error readArchivePartitionData(const holder& partition, PartitionParameters& target,
                               const resizer::DestinationOptions& options, Fdisk::ChangeBlockTracker* tracker) {
  // The partition must be an archived one: the result of the cast is used without a test.
  // getArchivePartitionArchive tells beforehand.
  return archivedPartition(partition)->archive->readPartitionData(getArchivePartitionIndex(partition), target, options,
                                                                  tracker);
}

stddisk* getSourceView(stddisk* disk) {
  // Null also comes back for an archived disk whose sectors the archive doesn't have.
  return disk && isArchiveDisk(disk) ? static_cast<archive_disk*>(disk)->getPlainDisk() : disk;
}

std::uint64_t getArchiveStartLength(const stddisk& disk) {
  const archive_disk* archived = archivedDisk(&disk);
  BackupDiskDescription description;
  // The description is read from the archive at each call, as the disk doesn't keep this length. A
  // failed read counts as 0.
  return archived && archived->archive->describeDisk(archived->item, description).ok() ? description.startAreaLength
                                                                                       : 0;
}
