// What the disk library does with a drive as a whole: a new table, and whether the system shows it.

#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "platform/linux/disks/library.h"
#include "platform/linux/voltrax.h"
#include "texts/drive_errors.h"

using Common::Error;
using Fdisk::Format::Gpt;
using Fdisk::Format::MbrEntry;
using Fdisk::Format::MbrSector;

static Error checkUnused(VxDrive& drive) {
  // The range is a start and a count, so the last sector's number plus one covers the whole disk.
  const int error = drive.checkUnused(0, drive.lastSector() + 1);
  return error ? drive.failure(error) : Error();
}

static Error writeEmptyMbr(VxDrive& drive, const VxCreateDiskParams& params) {
  return Fdisk::Format::changeMbr(drive, [&](MbrSector& sector) {
    for (unsigned slot = 0; slot < sector.entries.size(); ++slot) {
      std::ignore = sector.setType(slot, {});
      sector.entries[slot] = {};
    }
    sector.diskSignature = params.signature;
    sector.bootSignature = MbrSector::goodSignature;
    if (params.isGpt) {
      constexpr std::uint64_t longestEntry = 0xFFFFFFFF;
      // The entry begins after sector 0, so a disk of 1000 sectors gets 999. Longer disks are cut
      // to what the entry's 32 bits hold.
      sector.entries[0].place(1, std::min(drive.lastSector(), longestEntry), 0, drive.geometry());
      sector.entries[0].type = MbrEntry::protectiveType;
    }
    return Error();
  });
}

static Error writeEmptyGpt(VxDrive& drive, const Common::Guid& diskGuid) {
  std::optional<Gpt> gpt = Gpt::create(drive, diskGuid);
  // No table comes back when one can't be laid out on this disk, which is reported as a lack of
  // space.
  return gpt ? gpt->write(drive) : drive.failure(ENOSPC);
}

Error vxInitializeDrive(VxDrive& drive, const VxCreateDiskParams& params) {
  Error error = checkUnused(drive);
  // Sector 0 never names a GPT that isn't there.
  if (error.ok() && params.isGpt) error = writeEmptyGpt(drive, params.diskGuid);
  if (error.ok()) error = writeEmptyMbr(drive, params);
  // The old GPT headers go only after sector 0 has stopped naming them. Each step runs only if
  // those before it succeeded, and the first error is returned.
  if (error.ok() && !params.isGpt) error = Gpt::eraseHeaders(drive);
  return error.ok() ? vxInvalidateDrive(drive) : error;
}

Error vxMakeDriveOffline(VxDrive& drive) {
  if (Error error = checkUnused(drive); error.failed()) return error;
  // Must be set before the call below, which reads it to ask the kernel for no partitions.
  drive.isOffline = true;
  Error error = vxInvalidateDrive(drive);
  // Somebody was faster, and has one of its partitions.
  if (error.failed()) std::ignore = vxMakeDriveOnline(drive);
  return error;
}

Error vxMakeDriveOnline(VxDrive& drive) {
  drive.isOffline = false;
  return vxInvalidateDrive(drive);
}

Error vxMakeDriveInvisible(VxDrive& drive) {
  int error = drive.flush();
  // A partition in use is reported ahead of a failed flush, and the disk is removed only when both
  // went well.
  if (Error used = checkUnused(drive); used.failed()) return used;
  if (error == 0) error = drive.source->remove();
  if (error == ENOTSUP) return vx::failure(drive.source->path(), VxStatus::notSupported, Text::driveNotRemovable);
  return error ? drive.failure(error) : Error();
}

Error vxSetVolumeLetterEx(VxDrive& drive, std::uint64_t, std::uint64_t, std::uint8_t letter) {
  // Letter 0 succeeds without touching the disk, as there is none to take away.
  return letter ? vx::failure(drive.source->path(), VxStatus::notSupported, Text::systemHasNoLetters) : Error();
}
