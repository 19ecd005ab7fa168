/*
 * Reads from an installed GRUB the partition number that it relies on, and works out which
 * partition it should lead to. The readers tell GRUB Legacy's stages, GRUB 2's core image and its
 * UEFI image apart, and fill a GrubReference with number, path and callbacks that compare a
 * partition's own copy of the loader with the installed one. findMeant and identify use these
 * callbacks to choose among the partitions that hold the path. A Common::Error from such a
 * comparison doesn't end the search.
 */
#include "boot/grub/grub_reference.h"

#include "boot/grub/boot_sector.h"
#include "boot/grub/device_names.h"
#include "boot/grub/grub2/core_image.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/legacy/stage_image.h"
#include "boot/grub/partition_root.h"
#include "boot/grub/uefi/grub2_uefi_image.h"
#include "boot/views/finders.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Origin = GrubReference::Origin;
using Partitions = std::vector<PartitionPtr>;

Origin sameIf(bool isSame) { return isSame ? Origin::same : Origin::other; }

// An error from originOf counts as Origin::unknown: such a partition stays only when the unknown
// ones are asked for.
Partitions withOrigin(Partitions partitions, const GrubReference& reference, Origin origin) {
  std::erase_if(partitions, [&](const PartitionPtr& each) {
    try {
      return reference.originOf(each) != origin;
    } catch (const Common::Error&) {
      return origin != Origin::unknown;
    }
  });
  return partitions;
}

/// The number as it stands.
std::optional<std::uint32_t> numberOnOwnDisk(const std::string& device) {
  std::uint64_t disk = 0, number = 0;
  // Disk 0 and grubOwnDisk both mean the loader's own disk, so "(hd1,2)" is refused. Whether the
  // number counts from 0 or from 1 is left to the caller.
  if (!parseGrubDevice(device, disk, number) || (disk != 0 && disk != grubOwnDisk) || number >= grubNoNumber) return {};
  return static_cast<std::uint32_t>(number);
}

// "(hd0,gpt2)/boot/grub" gives number 2 with Scheme::gpt, "(hd0,msdos2)/boot/grub" the same number
// with Scheme::mbr, and "(hd0,2)/boot/grub" scheme 0, which fits either table. originOf is still
// empty: the caller has to set it before a search.
std::optional<GrubReference> referenceOfPrefix(const DiskPtr& disk, const std::string& prefix) {
  const std::string device = grubDeviceOf(prefix);
  const auto number = numberOnOwnDisk(device);
  if (!number) return std::nullopt;
  const std::string_view table = grubTableWordOf(device);
  return GrubReference{disk, *number,
                       table.empty()    ? 0
                       : table == "gpt" ? Scheme::gpt
                                        : Scheme::mbr,
                       grubCfgPathOf(prefix)};
}

/// What the image unpacks, but for its prefix.
std::string takeProgram(Grub2::BootInformation& information) {
  // The prefix is overwritten with 63 blanks, so that two images that differ only there compare
  // equal. This changes the information, so its prefix must be read before.
  constexpr std::size_t commonLength = 63;
  return information.setPrefix(std::string(commonLength, ' ')) ? information.uncompressedPart() : "";
}

std::optional<GrubReference> readCoreReference(std::string_view bootSector, const DiskPtr& disk) {
  const auto pointer = pointerIn<CorePointer>(bootSector);
  if (!isOwnDrive(pointer.drive)) return std::nullopt;
  const auto information = readBootInformation(EmbeddedCoreImage::readFromDisk(bootSector, disk));
  const std::string prefix = information->prefix();
  const auto index = static_cast<std::int32_t>(information->installPartition());
  // Of the older generations there may be releases whose packed part we don't find.
  if (information->deviceInPrefix() && information->uncompressedPart().empty()) throw grubError(Text::coreImageDamaged);
  if (prefix.empty()) return std::nullopt;
  auto reference = referenceOfPrefix(disk, prefix);
  // Without a device in the prefix, the number comes from the image's install partition, which
  // counts from 0: index 1 gives number 2. A negative index names none.
  if (grubDeviceOf(prefix).empty() && index >= 0) reference = GrubReference{disk, index + 1u, 0, grubCfgPathOf(prefix)};
  if (!reference) return std::nullopt;

  // One that its installer left among a system's files never had any.
  reference->wasChanged = information->lacksRedundancy() && !disk->findPartitionContaining(pointer.sector.value());
  // Compares whole prefixes, device included. A copy that is missing, or whose prefix has no
  // device, tells nothing about where the loader came from, so it is unknown and not other.
  reference->originOf = [prefix](const PartitionPtr& partition) {
    const auto file = findCoreImageFile(partition, prefix);
    const std::string own = file ? unpackCoreImage(readContents(*file), biosSectorSize).information->prefix() : "";
    return grubDeviceOf(own).empty() ? Origin::unknown : sameIf(own == prefix);
  };
  reference->hasProgram = [prefix, program = takeProgram(*information)](const PartitionPtr& partition) {
    const auto file = findCoreImageFile(partition, prefix);
    return file && takeProgram(*unpackCoreImage(readContents(*file), biosSectorSize).information) == program;
  };
  return reference;
}

/// The installer notes the partition in the file "stage2".
Origin originByStage2(const PartitionPtr& partition, std::uint8_t index) {
  constexpr std::uint8_t asShipped = 0xFF;
  PartitionRoot root(partition);
  std::string path;
  const auto file = findGrubFile(root, stage2FileName(), path);
  const std::uint8_t own = file ? fieldAt<LocationWord>(readContents(*file), installPartitionAt).partition : asShipped;
  return own == asShipped ? Origin::unknown : sameIf(own == index);
}

std::optional<GrubReference> readStageReference(std::string_view stage1, const DiskPtr& disk) {
  const auto pointer = pointerIn<StagePointer>(stage1);
  if (!isOwnDrive(pointer.drive)) return std::nullopt;
  StageImage image = StageImage::readFromDisk(stage1, disk);
  const std::string& bytes = image.load();
  const StageKind kind = kindOfStage(bytes);
  if (kind == StageKind::neither) throw grubError(Text::stageImageDamaged);

  const std::string path = pathOfStage(bytes), device = grubDeviceOf(path);
  // Both kinds note a partition, but in different places: stage 2 the one it was installed for,
  // stage 1.5 the one of the stage 2 that it loads.
  const auto word =
      kind == StageKind::stage2 ? fieldAt<LocationWord>(bytes, installPartitionAt) : stage2LocationOf(bytes);
  // Stage 2 takes the drive that it was loaded from.
  if (kind == StageKind::stage1_5 && !isOwnDrive(word.drive)) return std::nullopt;
  const auto index = device.empty() ? std::optional<std::uint32_t>(word.partition) : numberOnOwnDisk(device);
  if (!index) return std::nullopt;

  // GRUB Legacy counts from 0: "(hd0,1)/boot/grub/stage2" becomes number 2 with the path
  // "boot/grub/stage2". Scheme 0, as the kind of table isn't named.
  GrubReference reference{disk, *index + 1, 0, stripLeadingSlash(grubPathOf(path))};
  reference.standsInFile = true;
  const PartitionPtr host = disk->findPartitionContaining(pointer.sector.value());
  // An image inside a partition shows its origin by its place. One outside them, as in track 0,
  // needs the note in the stage 2 file.
  reference.originOf = [host, index](const PartitionPtr& partition) {
    return host ? sameIf(samePartition(host, partition)) : originByStage2(partition, static_cast<std::uint8_t>(*index));
  };
  return reference;
}

}  // namespace

bool GrubReference::names(const PartitionPtr& partition) const {
  return partition && samePartitionLocation(partition->getDisk(), disk) && partition->getNumber(0) == number &&
         (scheme == 0 || scheme == disk->getEngineValue266());
}

Partitions GrubReference::findHolders() const {
  Partitions holders = all(disk->getPartitions());
  std::erase_if(holders, [&](const PartitionPtr& each) { return !holdsPath(each, path); });
  return holders;
}

/// Those whose modules surely fit the loader; all where none is known to.
Partitions GrubReference::findFitting(const Partitions& holders) const {
  Partitions fitting = holders;
  std::erase_if(fitting, [&](const PartitionPtr& each) {
    try {
      // hasProgram may be empty, so it is tested before the call. Everything is erased then, and
      // the holders come back unchanged.
      return !hasProgram || !hasProgram(each);
    } catch (const Common::Error&) {
      return true;
    }
  });
  return fitting.empty() ? holders : fitting;
}

// Copies that say same outrank unknown ones, and those that say other are never taken. Of two
// holders, one other and one unknown, the unknown one is the answer; two unknown ones give
// nothing.
PartitionPtr GrubReference::identify() const {
  const Partitions holders = findHolders();
  Partitions fitting = withOrigin(holders, *this, Origin::same);
  if (fitting.empty()) fitting = withOrigin(holders, *this, Origin::unknown);
  return fitting.size() == 1 ? fitting.front() : nullptr;
}

// Tries the signs one after another, so the order of the returns matters. Say the loader names 2,
// its former partition is now 3, and another Linux stands at 2. If only the copy on 3 says same, 3
// is returned. If both copies are unknown and nothing is known of their programs, it is 2.
PartitionPtr GrubReference::findMeant(const PartitionPtr& former) const {
  const Partitions holders = findHolders();
  const PartitionPtr present = findFirst(iterate(holders), [&](const PartitionPtr& each) { return names(each); });
  if (samePartition(present, former)) return present;
  const Partitions fitting = findFitting(holders), own = withOrigin(fitting, *this, Origin::same);
  const auto isAmong = [](const Partitions& partitions, const PartitionPtr& partition) {
    return std::ranges::any_of(partitions, [&](const PartitionPtr& each) { return samePartition(each, partition); });
  };
  // Once it was made to follow its system, it no longer has the number of that one's copy, but maybe a neighbour's.
  if (wasChanged && !own.empty() && isAmong(fitting, former)) return former;
  if (own.size() == 1) return own.front();
  // Both may have been installed under that number: the one that it has led to until now was the later one. Or it was
  // made to follow that one, whose copy still has the old number.
  if (isAmong(own, former) || (isAmong(fitting, former) && !isAmong(fitting, present))) return former;
  if (present) return present;
  if (holdsPath(former, path)) return former;

  // The files may lie on a volume that we can't read, such as a btrfs.
  const PartitionPtr named = findFirst(disk->getPartitions(), [&](const PartitionPtr& each) { return names(each); });
  // No holder has the number here, so the partition that has it either lacks the file or can't be
  // read. Only the latter is taken.
  if (mayHoldUnreadFiles(named)) return named;
  // Also true when there are no holders at all, as 0 equals 0: then no readable partition competes
  // with the former one.
  const bool areOthers = withOrigin(holders, *this, Origin::other).size() == holders.size();
  return areOthers && mayHoldUnreadFiles(former) ? former : identify();
}

bool GrubReference::isEvident(const PartitionPtr& meant, const PartitionPtr& former) const {
  return holdsPath(meant, path) && (samePartition(meant, former) || !withOrigin({meant}, *this, Origin::same).empty());
}

std::optional<GrubReference> readBiosGrubReference(const GrubLayout& layout) {
  if (!layout.simpleDisk() || layout.simpleDisk()->sectorSize() != biosSectorSize) return std::nullopt;
  // Tools that wipe a table erase only this mark, and the new table brings it back.
  const std::string sector = readBootSector(*layout.simpleDisk()).replace(biosSectorSize - 2, 2, "\x55\xAA");
  if (isGrubLegacyStage1(sector)) return readStageReference(sector, layout.disk());
  return isGrub2BootImage(sector) ? readCoreReference(sector, layout.disk()) : std::nullopt;
}

std::optional<GrubReference> readUefiGrubReference(const PartitionPtr& esp, const UefiLoaderFile& file) {
  if (file.kind != UefiLoaderFile::grub2) return std::nullopt;
  const std::string prefix = Grub2::Grub2UefiImage::create(esp, file.loaderPath()).getPrefix();
  auto reference = referenceOfPrefix(esp->getDisk(), prefix);
  if (!reference) return std::nullopt;
  reference->standsInFile = true;
  // Answers only same or other; an error while reading the image becomes unknown in withOrigin.
  // hasProgram stays empty, so findFitting lets all holders through.
  reference->originOf = [prefix](const PartitionPtr& partition) {
    const Common::WString copy = Common::fromUtf8(grubPathOf(prefix)) + u"/x86_64-efi/core.efi";
    return sameIf(Grub2::Grub2UefiImage::create(partition, copy).getPrefix() == prefix);
  };
  return reference;
}

bool holdsBiosGrub(const DiskPtr& disk, const SectorsPtr& sectors) {
  try {
    const std::string sector = sectors ? readBootSector(*sectors) : "";
    if (!isGrubLegacyStage1(sector) && !isGrub2BootImage(sector)) return false;
    // Called only because it throws when the image is damaged or gone. An empty reference still
    // counts as GRUB, such as a loader that leads to another disk.
    readBiosGrubReference(*GrubLayout::createRegular(disk, sectors));
    return true;
  } catch (const Common::Error&) {
    return false;
  }
}

}  // namespace kel
