/*
 * Follows the pointers between the stages of GRUB legacy and changes them. LegacyGrubProbe
 * resolves stage 1's pointer to a disk and a partition, LegacyGrubMbr alters that pointer in
 * working_, and retargetStageImage alters the drive, partition and menu path in a loaded stage.
 * The changes stay in memory; for a stage, StageImage::save() takes them to the disk.
 */
#include "boot/grub/legacy/stage_locations.h"

#include "boot/grub/device_names.h"
#include "boot/grub/grub_messages.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "texts/grub.h"

namespace kel {
namespace {

void setLocationAt(std::string& image, std::size_t place, TextId pattern, std::uint8_t drive, std::uint8_t partition) {
  auto word = fieldAt<LocationWord>(image, place);
  setLocationWord(pattern, word, drive, partition);
  storeAt(image, place, word);
}

/// The first disk stays the first: it is that which GRUB starts from.
std::string chooseDevice(const std::string& old, std::uint8_t drive, bool isOwnDrive, std::uint8_t partition) {
  // Just the disk of the old device counts, its partition is replaced in any case. For drive 0x81
  // and partition 2, an old "(hd0,0)" becomes "(hd0,2)", and an old "(hd3,0)" becomes "(hd1,2)".
  // The subtraction needs a drive of at least firstBiosDisk, which retargetStageImage has checked.
  const std::string onFirst = formatGrubDevice(0, partition), onOwn = formatGrubDevice(grubOwnDisk, partition);
  if (sameGrubDisk(old, onFirst)) return onFirst;
  if (isOwnDrive && sameGrubDisk(old, onOwn)) return onOwn;
  return formatGrubDevice(drive - firstBiosDisk, partition);
}

}  // namespace

void LegacyGrubMbr::setBootDrive(const DiskPtr& disk) {
  auto pointer = pointerIn<StagePointer>(working_);
  const std::uint8_t target = driveNumberOf(disk, layout_->disk());
  // A number that already fits is kept, and is not replaced by startingDrive even where the stage
  // lies on the MBR's own disk.
  if (pointer.drive == target) return;
  changeDrive(pointer.drive, samePartitionLocation(disk, layout_->disk()) ? startingDrive : target);
  storeAt(working_, StagePointer::offset, pointer);
}

void LegacyGrubMbr::pointToImage(const StageImage& image) {
  const LegacyBlockListEntry& first = image.blockList().at(0);
  auto pointer = pointerIn<StagePointer>(working_);
  // These three change together: a stage 1.5 and a stage 2 are loaded at different segments, and
  // the load address has to suit the new one.
  pointer.sector = first.start;
  pointer.segment = first.segment;
  pointer.loadAddress = loadAddressOf(first.segment.value(), pointer.loadAddress);
  storeAt(working_, StagePointer::offset, pointer);
}

// Looked up at the first call and kept. It throws rather than return null, so callers may
// dereference the result.
const DiskPtr& LegacyGrubProbe::disk() {
  if (!disk_) disk_ = layout_.diskByBiosNumber(pointer_.drive);
  if (!disk_) throw grubError(Text::stageDriveMissing, {pointer_.drive});
  return disk_;
}

const PartitionPtr& LegacyGrubProbe::partition() {
  // disk() comes first, so a missing drive is reported as such and not as a missing partition.
  if (!partition_) partition_ = layout_.partitionAtSector(disk(), pointer_.sector.value());
  if (!partition_) throw grubError(Text::stageInNoPartition);
  return partition_;
}

void setLocationWord(TextId pattern, LocationWord& word, std::uint8_t drive, std::uint8_t partition) {
  // Equal values leave no trace message. The word's other two bytes are kept in either case.
  if (word.drive == drive && word.partition == partition) return;
  traceText(pattern, {word.drive, word.partition, drive, partition});
  word.drive = drive;
  word.partition = partition;
}

void retargetStageImage(StageImage& image, std::uint8_t drive, std::uint8_t ownDrive, std::uint8_t partition,
                        bool keepDevicelessPath) {
  if (drive < firstBiosDisk) throw grubError(Text::stageDriveIsNoDisk);
  std::string& bytes = image.load();
  // A stage on the same drive as its target gets startingDrive, so it doesn't depend on the number
  // that the drive has.
  const std::uint8_t stored = drive == ownDrive ? startingDrive : drive;
  const StageKind kind = kindOfStage(bytes);
  if (kind == StageKind::neither) throw grubError(Text::stageImageDamaged);

  if (kind == StageKind::stage1_5) {
    // The place is checked before anything is stored, so a stage 1.5 without room for the word is
    // left as it was.
    const auto place = findStage2Location(bytes);
    if (!place) throw grubError(Text::stageImageDamaged);
    storeAt(bytes, installPartitionAt, le32(0xFFFFFFFF));
    return setLocationAt(bytes, *place, Text::stage15LocationChanged, stored, partition);
  }

  setLocationAt(bytes, installPartitionAt, Text::stage2LocationChanged, stored, partition);
  const std::string old = configPathOf(bytes), rest = grubPathOf(old);
  if (rest == old && keepDevicelessPath) return;
  // The old path is split into device and rest, and only the device is chosen anew:
  // "(hd0,0)/grub/menu.lst" for partition 2 of the first disk becomes "(hd0,2)/grub/menu.lst". The
  // word is already changed in memory when this fails, so the caller must not save the image after
  // a throw.
  if (setPathOfStage(bytes, chooseDevice(grubDeviceOf(old), drive, drive == ownDrive, partition) + rest)) return;
  trace("Not enough space to place grub config path");
  // Without a device the word above leads to the menu. An old device leads elsewhere.
  if (rest != old) throw grubError(Text::grubPrefixHasNoRoom, {rest});
}

}  // namespace kel
