#include "engine/state/adv_boot_ext.h"

#include "engine/model/computer.h"
#include "engine/model/holder.h"
#include "engine/model/locks.h"
#include "engine/model/table_io.h"
#include "engine/state/engine_failure.h"
#include "fdisk/buffer.h"
#include "fdisk/format/mbr.h"

using Common::Error;
using Fdisk::Format::MbrSector;

static constexpr std::uint8_t firstHardDisk = 0x80;
static constexpr std::uint8_t loaderIsGone = 2;

static stddisk* findBootDisk(const stddisk& disk) {
  stddisk* other = disk.getComputer() ? disk.getComputer()->firstDisk : nullptr;
  while (other && !(other->bios().isBiosDisk && other->bios().number == firstHardDisk)) other = other->next;
  return other;
}

void adv_boot_ext::init(bool isLoaderGone) { record_ = {.mode = isLoaderGone ? loaderIsGone : std::uint8_t{0}}; }

void adv_boot_ext::pointTo(stddisk& noteDisk, std::uint8_t biosDrive, std::uint32_t loaderSector) {
  noteDisk_ = &noteDisk;
  record_ = {.loaderSector = loaderSector, .drive = biosDrive};
}

void adv_boot_ext::locateForHolder(const holder& partition, bool skipBootDisk) {
  noteDisk_ = nullptr;
  init(false);
  if (partition.getDisk()) locate(*partition.getDisk(), partition.first, partition.count, skipBootDisk);
}

void adv_boot_ext::locate(stddisk& disk, std::uint64_t firstSector, std::uint64_t sectorCount, bool skipBootDisk) {
  noteDisk_ = nullptr;
  record_ = {};
  const bool isOwn = place_ == BootNoteOn::ownDisk;
  stddisk* asked = isOwn ? &disk : findBootDisk(disk);
  const bool isAskedAsBootDisk = isOwn && skipBootDisk && disk.bios().number == firstHardDisk;
  if (!asked || isAskedAsBootDisk || !asked->hasAdvancedBootRecord()) return;

  const AdvancedBootRecord& record = asked->getAdvancedBootRecord();
  const bool leadsToDisk = record.drive == (isOwn ? firstHardDisk : disk.bios().number);
  const bool leadsIntoRange = record.loaderSector >= firstSector && record.loaderSector - firstSector < sectorCount;
  if (!leadsToDisk || !leadsIntoRange || record.loaderSector == 0) return;
  noteDisk_ = asked;
  record_ = record;
}

/// The types that a boot manager has noted there stay.
static void putInto(Fdisk::Format::HiddenTypeRecord& note, const AdvancedBootRecord& record) {
  if (!note.isValid()) note = {};
  note.loaderSector = record.loaderSector;
  note.drive = record.drive;
  note.modes = {record.mode, record.secondMode};
  note.seal();
}

static Error changeSector0(stddisk& disk, const Fdisk::Format::TableChange& change) {
  if (!lockDiskVolume(&disk, volumeLockOrdinary)) return engineFailure(EngineError::volumeNotLocked, {}, &disk);
  Medium medium(disk);
  const Error error = Fdisk::Format::changeMbr(medium, change);
  const Error lost = unlockDiskVolume(&disk, volumeLockOrdinary);
  return error.failed() ? error : lost;
}

static Error buildSector0(stddisk& disk, const AdvancedBootRecord& record, void* buffer) {
  Fdisk::AlignedBuffer present(disk.sectorSize());
  if (Error error = Medium(disk).io(IoOp::Read, 0, present.data(), 1); error.failed()) return error;
  MbrSector sector;
  std::memcpy(&sector, present.data(), sizeof sector);
  putInto(sector.hiddenTypes, record);
  std::memcpy(buffer, &sector, sizeof sector);
  return {};
}

static void storeInModel(stddisk& disk, AdvancedBootRecord record) {
  record.changed = true;
  record.storedTypes = disk.getAdvancedBootRecord().storedTypes;
  disk.getAdvancedBootRecord() = record;
  disk.setHasAdvancedBootRecord(record.drive >= firstHardDisk);
}

Error adv_boot_ext::write(bool noWrite, void* buffer) {
  if (!noteDisk_) return {};
  if (buffer && !noWrite) return buildSector0(*noteDisk_, record_, buffer);
  const auto putNote = [&](MbrSector& sector) {
    const bool isBootCode = !sector.hiddenTypes.isValid() && !sector.hiddenTypes.isBlank();
    if (isBootCode) return engineFailure(EngineError::notSupported, {}, noteDisk_);
    putInto(sector.hiddenTypes, record_);
    return Error();
  };
  const Error error = noWrite ? Error() : changeSector0(*noteDisk_, putNote);
  if (error.ok()) storeInModel(*noteDisk_, record_);
  return error;
}

Error adv_boot_ext::disable(bool noWrite, bool isLoaderGone) {
  if (!noteDisk_) return {};
  init(isLoaderGone);
  const auto clearNote = [&](MbrSector& sector) {
    if (sector.hiddenTypes.isValid()) putInto(sector.hiddenTypes, record_);
    return Error();
  };
  const Error error = noWrite ? Error() : changeSector0(*noteDisk_, clearNote);
  if (error.failed()) return error;
  storeInModel(*std::exchange(noteDisk_, nullptr), record_);
  return {};
}

bool holderHoldsLoader(const holder& partition) {
  adv_boot_ext note(BootNoteOn::bootDisk);
  note.locateForHolder(partition);
  return note.isFound();
}
