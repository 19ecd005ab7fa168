/*
 * Presents the disks of an emulation source as a computer of the engine's model, with drive
 * letters that are kept only in the model. Opening a drive fetches its description once and caches
 * it by number; rebuilding the disk list checks the cached keys with the source and drops disks
 * that are gone. Partitions without a volume get a handler that passes transfers on to the disk.
 * Live letters of the partitions are the basis for the masks of free letters, which are counted
 * anew after rescans and changes of letters. The source reports changes through a refresh handler.
 */
#include "engine/emulated/emulated_computer.h"

#include "common/error_codes.h"
#include "common/trace.h"
#include "engine/bridge/core_computer.h"
#include "engine/emulated/cbt_snapshot_volume.h"
#include "engine/local/local_failure.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "texts/system_errors.h"

using Common::Error;

static constexpr LocalFailure diskGone{0x1000BD, Text::emulatedDiskGone};

// Disks.

emulated_disk::emulated_disk(lu_computer& computer, std::uint32_t number, EmulatedDiskDescription description,
                             std::shared_ptr<EmulationSource> source, Error& error)
    : plain_disk(&computer), source_(std::move(source)), number_(number), description_(std::move(description)) {
  const Fdisk::SimpleDisk* sectors = description_.sectors;
  error = sectors ? setDiskSectorSize(*this, sectors->sectorSize()) : fail(diskGone);
  if (error.failed()) return;
  lastSector_ = sectors->lastSector();
  geometry_ = Fdisk::AdvancedLocus(63, 254, lastSector_);
  readOnly = description_.isReadOnly;
  constexpr std::uint8_t firstHardDisk = 0x80;
  // The geometry is put back after the check, so nothing that the check does to it remains.
  const Geometry whole = geometry_;
  if (description_.isBootDisk && checkBiosGeometry(*this)) detectedBios = {firstHardDisk, true};
  geometry_ = whole;
  // Comes last, so a disk whose construction failed doesn't get this far.
  open = true;
}

bool emulated_disk::isSameDisk(const Fdisk::SimpleDisk& other) const {
  const auto* disk = dynamic_cast<const emulated_disk*>(&other);
  // The key alone isn't enough: it is the source's own, and another source may use the same one.
  return disk && disk->source_ == source_ && disk->description_.key == description_.key;
}

Error emulated_disk::transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  // Invalidate succeeds without reaching the source; the other operations go to its sectors
  // unchanged.
  return operation == IoOp::Invalidate ? Error() : description_.sectors->io(operation, first, buffer, count);
}

Error emulated_disk::assignToDiskGroup(std::uint32_t, const Common::Guid& group) {
  return Fdisk::convertToDynamic(*this, group);
}

// Volumes.

Error EmulatedVolHandler::transfer(IoOp operation, std::uint64_t firstSector, void* buffer, std::uint64_t count) {
  // Looked up at each transfer instead of being kept as a pointer. Without a volume the number is
  // 0, and the base class answers.
  stddisk* disk = findDiskByNumber(volumeDisk_);
  return disk ? disk->transfer(operation, first + firstSector, buffer, count)
              : vol_handler::transfer(operation, firstSector, buffer, count);
}

Error EmulatedVolHandler::setDriveLetter(std::uint8_t letter, bool& restart) {
  restart = false;
  lu_computer* computer = findComputerByNumber(computer_);
  // Takes the letter out of the mask at once, so the next search for a free one sees it as used. A
  // letter given up returns only when countFreeLetters runs.
  if (computer && isDriveLetter(letter)) computer->workingFreeLetters &= ~letterBit(letter);
  return {};
}

Error EmulatedVolHandler::deleteVolume() {
  volumeDisk_ = 0;
  return {};
}

Error EmulatedVolHandler::createVolumeOnExtent(stddisk& disk, std::uint64_t firstSector, std::uint64_t,
                                               std::uint8_t letter) {
  bool restart = false;
  // Both fields must be set for transfer: first turns volume sectors into disk sectors, and
  // volumeDisk_ selects the disk.
  first = firstSector;
  volumeDisk_ = disk.getNumber();
  return setDriveLetter(letter, restart);
}

bool EmulatedVolHandler::canSnapshot() const { return findDiskByNumber(volumeDisk_); }

std::unique_ptr<Fdisk::SnapshotVolume> EmulatedVolHandler::createSnapshotVolume() {
  stddisk* disk = findDiskByNumber(volumeDisk_);
  const lu_computer* computer = findComputerByNumber(computer_);
  EmulationSource* source = computer ? getEmulationSource(*computer) : nullptr;
  return disk && source ? createCBTSnapshotVolume(*source, *disk, first, lastSector()) : nullptr;
}

// The computer.

namespace {

class RefreshHandlerImpl : public RefreshHandler {
 public:
  explicit RefreshHandlerImpl(lu_computer& computer) : computer_(computer) {}
  void refresh() override {
    {
      // The guard covers only the walk through the disk list; the block ends before the two
      // notifications below, which run without it.
      DiskModelGuard guard;
      for (const stddisk* disk = computer_.firstDisk; disk; disk = disk->next) {
        if (!disk->isDynamicVolumeDisk()) computer_.onDiskChanged(disk->getSystemNumber());
      }
    }
    computer_.onDiskSetChanged();
    notifyModelChanged();
  }

 private:
  lu_computer& computer_;
};

}  // namespace

emulated_computer::emulated_computer(std::shared_ptr<EmulationSource> source)
    : source_(std::move(source)), refreshHandler_(std::make_unique<RefreshHandlerImpl>(*this)) {
  // Registered only in the body, when both members exist, because the source may call the handler
  // from any thread.
  source_->registerRefreshHandler(*refreshHandler_);
}

// Must happen before the members go: the handler refers to this computer, and the source promises
// not to run it afterwards.
emulated_computer::~emulated_computer() { source_->unregisterRefreshHandler(*refreshHandler_); }

Error emulated_computer::startImpl(std::uint32_t) {
  constexpr std::uint32_t lettersOfWindows = 7, namedByLetters = 1;
  bool isUefi = false;
  // Asked before anything is set, so a failure leaves capability, letterSet and kind as they were.
  if (Error error = source_->getStartFlag(isUefi); error.failed()) return error;
  capability &= ~std::uint32_t{bootsFromFirmware};
  if (isUefi) capability |= bootsFromFirmware;
  capability |= managesLetters | showsLiveLetters;
  letterSet = lettersOfWindows;
  kind = namedByLetters;
  return {};
}

Error emulated_computer::getDriveCount(std::uint32_t& count) {
  count = source_->getDiskCount();
  return {};
}

Error emulated_computer::openDrive(std::uint32_t drive, std::unique_ptr<stddisk>& disk) {
  disk.reset();
  // A cached description is used again without asking the source, so the key stays the same until
  // rebuildDiskList erases the entry.
  if (!disks_.contains(drive)) {
    EmulatedDiskDescription description;
    if (const Error reason = source_->describeDisk(drive, description); reason.failed()) {
      setError(fail(diskGone).setCause(reason));
      return getError();
    }
    disks_[drive] = std::move(description);
  }
  Error reason;
  // The disk gets its own copy of the description, so erasing the cached one later doesn't affect
  // a disk that is still in the list.
  disk = std::make_unique<emulated_disk>(*this, drive, disks_[drive], source_, reason);
  if (reason.ok()) return {};
  disk.reset();
  return fail({0x1000BF, Text::emulatedDiskUnusable}).setCause(reason);
}

// Marks lost disks before the base class rebuilds the list, so that isUnavailable already tells
// the truth by then. Erasing the entry makes a later openDrive with that number ask the source
// afresh. A lost disk is noted as the computer's error but doesn't stop the rebuild.
Error emulated_computer::rebuildDiskList(std::uint32_t flags) {
  for (stddisk* disk = firstDisk; disk; disk = disk->next) {
    auto* emulated = dynamic_cast<emulated_disk*>(disk);
    if (!emulated || !emulated->open) continue;
    const Error reason = source_->checkDiskKey(getDiskKey(emulated->getSystemNumber()));
    if (reason.ok()) continue;
    emulated->isGone = true;
    disks_.erase(emulated->getSystemNumber());
    setError(fail(diskGone).setCause(reason));
  }
  return plain_computer::rebuildDiskList(flags);
}

std::uint64_t emulated_computer::getDiskKey(std::uint32_t disk) const {
  const auto found = disks_.find(disk);
  return found == disks_.end() ? ~std::uint64_t{0} : found->second.key;
}

// Letters.

Error emulated_computer::getFreeLetters(std::uint32_t& mask) {
  mask = workingFreeLetters;
  return {};
}

template <class Function>
static void forEachPartition(const lu_computer& computer, unsigned layout, Function function) {
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    for (HolderEnumerator walk(*disk, walkOnly, &disk->getLayout(layout)); walk.next();) {
      if (walk.current()->isPartition()) function(*walk.current());
    }
  }
}

// Starts with all bits set and clears one for each live letter, so a letter that two partitions
// share does no harm. Layout 0 gives the working mask, layout 1 the saved one.
void emulated_computer::countFreeLetters() {
  const auto count = [&](unsigned layout) {
    std::uint32_t mask = ~std::uint32_t{0};
    forEachPartition(*this, layout, [&](const holder& partition) {
      if (isDriveLetter(partition.getLiveLetter())) mask &= ~letterBit(partition.getLiveLetter());
    });
    return mask;
  };
  workingFreeLetters = count(0);
  savedFreeLetters = count(1);
}

Error emulated_computer::rescan(std::uint32_t& flags) {
  Error error = plain_computer::rescan(flags);
  // Runs even if the rescan failed, so the masks match whatever partitions the model has now.
  countFreeLetters();
  return error;
}

// Gives a handler to each partition of the working layout that has none, and returns whether there
// was one. The count at the start matters, because the letters are chosen from what is free.
bool emulated_computer::refreshVolumes() {
  bool hasChanged = false;
  countFreeLetters();
  forEachPartition(*this, 0, [&](holder& partition) {
    if (partition.volume) return;
    hasChanged = true;
    const VolHandlerPtr volume = createVolumeHandler();
    const std::uint8_t wanted = partition.getLetter(letterSet);
    const std::uint8_t letter = findFreeLetter(*this, wanted, isDriveLetter(wanted));
    placeVolumeHandler(*volume, partition.getDisk(), partition.first, partition.count);
    // Also takes the letter out of the free ones before the next partition is handled. An error is
    // only traced, and the partition keeps the handler, so it isn't treated as new next time.
    traceText(3, volume->createVolumeOnExtent(*partition.getDisk(), partition.first, partition.count, letter));
    partition.setVolumeHandler(volume.get());
    partition.setLiveLetter(letter);
  });
  return hasChanged;
}

void emulated_computer::takeLettersOfSystem() {
  SingleOsLetterSetter* setter = getSingleOsLetterSetter();
  if (!setter) return;
  // On failure the letters stay as they are, since none has been touched yet.
  if (const Error error = setter->Init(*this); error.failed()) return traceText(1, error);
  for (const unsigned layout : {currentLayout, savedLayout}) {
    forEachPartition(*this, layout, [&](holder& partition) {
      std::uint8_t letter = noLetter;
      // A partition that the system has no letter for loses the one it had.
      if (setter->getLetterForHolder(partition, letter).failed()) letter = noLetter;
      partition.setLiveLetter(letter);
    });
  }
  // Every live letter may have changed, in both layouts, so both masks are counted again.
  countFreeLetters();
}

// Making one.

lu_computer* createEmulatedComputer(std::unique_ptr<EmulationSource> source, std::uint32_t startFlags) {
  if (!source) return nullptr;
  // The computer joins the model before it starts and stays there if starting or listing fails, so
  // a returned pointer doesn't mean success. The disks are listed only after a successful start.
  lu_computer& computer = addComputer(std::make_unique<emulated_computer>(std::move(source)));
  Error error = computer.start(startFlags);
  if (error.ok()) error = computer.rebuildDiskList(startFlags);
  if (error.failed()) computer.setError(error);
  return &computer;
}

bool isEmulatedComputer(const lu_computer& computer) { return computer.isEmulated(); }

EmulationSource* getEmulationSource(const lu_computer& computer) {
  const auto* emulated = dynamic_cast<const emulated_computer*>(&computer);
  return emulated ? &emulated->source() : nullptr;
}

std::uint64_t getEmulatedDiskKey(const lu_computer& computer, std::uint32_t disk) {
  const auto* emulated = dynamic_cast<const emulated_computer*>(&computer);
  // All ones means either another kind of computer or a disk without a cached description.
  return emulated ? emulated->getDiskKey(disk) : ~std::uint64_t{0};
}
