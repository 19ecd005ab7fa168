/*
 * Chooses and converts the type bytes and GUIDs that tell what a partition holds. A type comes
 * from the entry that exists, from the pair of its GPT type, or from the file system that was
 * recognised, in an order that differs between partitions that are there and entries that are new.
 * Small tests then sort type bytes by family, letter and addressing. FAT types start out in their
 * plain form, and updateLbaPartitionTypes changes them later, once the place of each partition is
 * known.
 */
#include "engine/model/partition_types.h"

#include <algorithm>

#include "engine/model/align.h"
#include "engine/model/computer.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/layout.h"
#include "fdisk/gpt_types.h"

namespace FSType = resizer::FSType;

// Doubles as a marker in chooseHolderPartitionType: there it means that no parameters were given,
// so even a vague GPT type is the better answer.
static constexpr std::uint8_t unknownFileSystem = 0xBB;

// FAT12 and FAT16 share a kind; their processor notes which it is.
static std::uint32_t fatFlags(const PartitionParameters& parameters) {
  // The value is a FAT flag for this kind alone, so other kinds yield 0 and can't be mistaken for
  // FAT12.
  return parameters.type == FSType::fat16 ? parameters.typeValue2 : 0;
}

std::uint8_t fileSystemKindToMbrType(std::int32_t kind, bool lba, std::uint64_t count, std::uint32_t flags) {
  constexpr std::uint32_t isFat12 = 1;
  constexpr std::uint8_t fat12 = 0x01, smallFat16 = 0x04, fat16Lba = 0x0E, fat32Lba = 0x0C;
  const auto type = static_cast<std::uint32_t>(kind);
  // The order counts: with lba set, neither the FAT12 flag nor the size matters. Without it FAT12
  // goes before the size, or a small FAT12 would become 0x04. For a FAT16, 65535 sectors give
  // 0x04, while 65536 go on to the usual type.
  if (type == FSType::fat32 && lba) return fat32Lba;
  if (type == FSType::fat16 && lba) return fat16Lba;
  if (type == FSType::fat16 && (flags & isFat12)) return fat12;
  if (type == FSType::fat16 && count < 65536) return smallFat16;
  return resizer::usualMbrType(type);
}

std::uint8_t chooseHolderPartitionType(const holder* item, const PartitionParameters* parameters) {
  if (!item) return 0;
  const std::uint8_t type = item->getTypeByte();
  // A partition whose type is 0 or that of an extended one says nothing about its contents, so
  // only then is a type derived. Links and other items keep their byte.
  if (!item->isPartition() || (type != 0 && type != 0x05 && type != 0x0F)) return type;
  const std::uint8_t derived = parameters ? fileSystemKindToMbrType(static_cast<std::int32_t>(parameters->type), false,
                                                                    item->count, fatFlags(*parameters))
                                          : unknownFileSystem;
  const Common::Guid* gptType = item->getGptTypeGuid();
  const std::uint8_t paired = gptType ? gptTypeGuidToMbrType(*gptType) : 0;
  // Basic data covers several file systems, so its pair counts only where no parameters were
  // given. A more specific GPT type wins over the file system.
  const bool saysMore = paired && (*gptType != Fdisk::GptType::basicData || derived == unknownFileSystem);
  return saysMore ? paired : derived;
}

std::uint8_t chooseMbrPartitionType(const Common::Guid* gptType, std::uint8_t proposed,
                                    const PartitionParameters& parameters, std::uint64_t count) {
  // From the most to the least certain: what the caller proposes, a specific GPT type, the file
  // system, and at last 0x83.
  if (proposed) return proposed;
  const std::uint8_t paired = gptType ? gptTypeGuidToMbrType(*gptType) : 0;
  if (paired && *gptType != Fdisk::GptType::basicData) return paired;
  const std::uint8_t derived =
      fileSystemKindToMbrType(static_cast<std::int32_t>(parameters.type), false, count, fatFlags(parameters));
  return derived ? derived : 0x83;
}

const Common::Guid& mbrTypeToGptTypeGuid(std::uint8_t type) { return Fdisk::GptType::fromMbrType(type); }
std::uint8_t gptTypeGuidToMbrType(const Common::Guid& type) { return Fdisk::GptType::toMbrType(type); }

const char* getPartitionTypeName(std::uint8_t type) {
  struct Row {
    std::uint8_t type;
    const char* name;
  };
  static constexpr Row names[] = {
      {0x01, "FAT12"},
      {0x04, "FAT16 up to 32 MB"},
      {0x05, "Extended"},
      {0x06, "FAT16"},
      {0x07, "NTFS, exFAT or HPFS"},
      {0x0B, "FAT32"},
      {0x0C, "FAT32 (LBA)"},
      {0x0E, "FAT16 (LBA)"},
      {0x0F, "Extended (LBA)"},
      {0x11, "Hidden FAT12"},
      {0x14, "Hidden FAT16 up to 32 MB"},
      {0x16, "Hidden FAT16"},
      {0x17, "Hidden NTFS, exFAT or HPFS"},
      {0x1B, "Hidden FAT32"},
      {0x1C, "Hidden FAT32 (LBA)"},
      {0x1E, "Hidden FAT16 (LBA)"},
      {0x27, "Windows recovery"},
      {0x42, "Dynamic disk"},
      {0x82, "Linux swap"},
      {0x83, "Linux"},
      {0x84, "Hibernation"},
      {0x85, "Linux extended"},
      {0x8E, "Linux LVM"},
      {0xA5, "FreeBSD"},
      {0xA6, "OpenBSD"},
      {0xA8, "Apple UFS"},
      {0xA9, "NetBSD"},
      {0xAB, "Apple boot"},
      {0xAF, "Apple HFS or HFS+"},
      {0xBE, "Solaris boot"},
      {0xBF, "Solaris"},
      {0xDA, "Data without a file system"},
      {0xEE, "GPT"},
      {0xEF, "EFI system"},
      {0xFB, "VMware VMFS"},
      {0xFD, "Linux RAID"},
  };
  // The binary search needs the rows in ascending order; a new one in the wrong place may hide
  // others. For 0x43 it stops at the row of 0x82, which differs, so the result is null.
  const auto found = std::ranges::lower_bound(names, type, {}, &Row::type);
  return found != std::end(names) && found->type == type ? found->name : nullptr;
}

bool isUsableGptTypeGuid(const Common::Guid& type) {
  using namespace Fdisk::GptType;
  // A zero GUID marks a free GPT entry, so a partition that got it would drop out of its table.
  return !type.isZero() && !isRoomForDynamicVolumes(type) && type != microsoftReserved;
}

bool isDataPartitionType(std::uint8_t type, bool strict) {
  switch (type) {
    case 0x00:
    case 0x05:
    case 0x0F:
      return false;
    case 0x42:
    case 0x44:
    case 0x54:
    case 0x55:
    case 0xEE:
      return !strict;
    default:
      return true;
  }
}

bool isLbaPartitionType(std::uint8_t type) { return type == 0x0C || type == 0x0E || type == 0x0F; }

static bool isFat16Type(std::uint8_t type) { return type == 0x01 || type == 0x04 || type == 0x06 || type == 0x0E; }
static bool isFat32Type(std::uint8_t type) { return type == 0x0B || type == 0x0C; }

bool isSameFatFamily(std::uint8_t a, std::uint8_t b) {
  // Equal types match whatever they are, even outside FAT. 0x06 and 0x0E match, but 0x0B and 0x0E
  // don't, and a hidden type matches only itself.
  return a == b || (isFat16Type(a) && isFat16Type(b)) || (isFat32Type(a) && isFat32Type(b));
}

// Shared by the whole program: a change counts for later calls of partitionTypeGetsDriveLetter,
// while letters already given stay.
static bool fat32GetsLetter = true;
static bool ntfsGetsLetter = true;

void setLetterTypes(bool fat32, bool ntfs) {
  fat32GetsLetter = fat32;
  ntfsGetsLetter = ntfs;
}

bool partitionTypeGetsDriveLetter(std::uint8_t type) {
  return isFat16Type(type) || (isFat32Type(type) && fat32GetsLetter) || (type == 0x07 && ntfsGetsLetter);
}

static std::uint8_t lbaForm(std::uint8_t type) {
  // Types without another form come back unchanged, FAT12 among them. The caller takes an
  // unchanged type as nothing to do.
  if (type == 0x04 || type == 0x06) return 0x0E;
  return type == 0x0B ? 0x0C : type;
}

Common::Error updateLbaPartitionTypes(lu_computer& computer, stddisk* only, bool direct) {
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    if ((only && disk != only) || disk->getLayoutStyle() != layoutMbr) continue;
    const Geometry& geometry = disk->geometry();
    // The last sector that cylinder, head and sector can address, which depends on each disk's
    // geometry. With 63 sectors and a last head of 254 it is 1024 * 255 * 63 - 1 = 16450559. A
    // partition that ends right there keeps its type; one sector more makes it change.
    const std::uint64_t reach = chsToLba({geometry.sectorsPerTrack, geometry.lastHead, 1023}, geometry);
    HolderEnumerator walk(*disk, walkOnly);
    while (walk.next()) {
      holder& item = *walk.current();
      const std::uint8_t type = lbaForm(item.getTypeByte());
      const bool isPast = item.first + item.count - 1 > reach;
      if (!item.isPartition() || !isPast || type == item.getTypeByte() || isInSavedLayout(item)) continue;
      // After a write that failed the disk was read again, and none of its holders is left.
      if (Common::Error error = item.setPartitionType({}, type, direct); error.failed()) return error;
    }
  }
  return {};
}
