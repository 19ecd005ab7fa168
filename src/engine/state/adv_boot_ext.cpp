#include "engine/state/adv_boot_ext.h"

#include "engine/model/computer.h"
#include "engine/model/holder.h"
#include "engine/model/locks.h"
#include "engine/model/table_io.h"
#include "engine/state/engine_failure.h"
#include "fdisk/format/mbr.h"

using Common::Error;

static constexpr std::uint8_t firstHardDisk = 0x80;

static stddisk* findBootDisk(const stddisk& disk) {
  stddisk* other = disk.getComputer() ? disk.getComputer()->firstDisk : nullptr;
  while (other && !(other->bios().isBiosDisk && other->bios().number == firstHardDisk)) other = other->next;
  return other;
}

void adv_boot_ext::locate(stddisk& disk, std::uint64_t firstSector, std::uint64_t sectorCount) {
  noteDisk_ = nullptr;
  record_ = {};
  const bool isOwn = place_ == BootNoteOn::ownDisk;
  stddisk* asked = isOwn ? &disk : findBootDisk(disk);
  const bool isAskedAsBootDisk = isOwn && disk.bios().number == firstHardDisk;
  if (!asked || isAskedAsBootDisk || !asked->hasAdvancedBootRecord()) return;

  const AdvancedBootRecord& record = asked->getAdvancedBootRecord();
  const bool leadsToDisk = record.drive == (isOwn ? firstHardDisk : disk.bios().number);
  const bool leadsIntoRange = record.loaderSector >= firstSector && record.loaderSector - firstSector < sectorCount;
  if (!leadsToDisk || !leadsIntoRange || record.loaderSector == 0) return;
  noteDisk_ = asked;
  record_ = record;
}

Error adv_boot_ext::disable() {
  if (!noteDisk_) return {};
  stddisk& disk = *noteDisk_;
  if (!lockDiskVolume(&disk, volumeLockOrdinary)) return engineFailure(EngineError::volumeNotLocked, {}, &disk);
  // On the boot disk the component is told that the loader is gone for good.
  const std::uint8_t mode = place_ == BootNoteOn::bootDisk ? 2 : 0;
  Medium medium(disk);
  Error error = Fdisk::Format::changeMbr(medium, [&](Fdisk::Format::MbrSector& sector) {
    Fdisk::Format::HiddenTypeRecord& note = sector.hiddenTypes;
    if (!note.isValid()) return Error();
    note.loaderSector = 0;
    note.drive = 0;
    note.modes = {mode, 0};
    note.seal();
    return Error();
  });
  const Error lost = unlockDiskVolume(&disk, volumeLockOrdinary);
  if (error.ok()) error = lost;
  if (error.failed()) return error;
  disk.getAdvancedBootRecord() = {0, 0, mode, 0, true, record_.storedTypes};
  disk.setHasAdvancedBootRecord(false);
  noteDisk_ = nullptr;
  return {};
}

bool holderHoldsLoader(const holder& partition) {
  if (!partition.getDisk()) return false;
  adv_boot_ext note(BootNoteOn::bootDisk);
  note.locate(*partition.getDisk(), partition.first, partition.count);
  return note.isFound();
}
