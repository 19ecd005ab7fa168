/*
 * Reads the first sector of a partition and looks in its boot code for the file name of a known
 * loader. probeBootSector does the reading and hands the bytes to classifyBootCode, which picks
 * the range and the list of names by file system; findName then does the search. A sector that
 * can't be read gives the same kind as the maker's own loader, so callers can't tell these two
 * apart.
 */
#include "boot/detection/boot_sector_probe.h"

#include "boot/files/texts.h"
#include "boot/views/trace.h"
#include "resizer/fs_type.h"

namespace kel {
namespace {

using namespace std::string_view_literals;
using Kind = BootSectorKind;

struct LoaderName {
  std::string_view bytes;
  Kind kind;
};

// Tried on FAT and on unknown file systems. The NTFS list can do without it, since a miss there
// gives the same kind.
constexpr LoaderName ownLoader{"TRELLICKSYS", Kind::ownOrUnknown};
/// As directory entries spell them. The first of this list that is found decides.
constexpr LoaderName namesOnFat[] = {{"IO      SYSMSDOS   SYS", Kind::msDos},
                                     {"PTSBIO  SYS", Kind::ptsBio},
                                     {"KERNEL  SYS", Kind::kernelSys},
                                     {"PTSDOS  SYS", Kind::ptsDos},
                                     {"$LDR$      ", Kind::ntSetup},
                                     {"NTLDR      ", Kind::ntldr},
                                     {"BOOTMGR    ", Kind::bootmgr},
                                     {"IBMBIO  COM", Kind::pcDos},
                                     {"OS2BOOT", Kind::os2},
                                     {"F11     SYS", Kind::f11},
                                     ownLoader};
/// The bare names stand in the messages about a missing loader.
constexpr LoaderName namesOnNtfs[] = {{"$\0L\0D\0R\0$\0"sv, Kind::ntSetup},
                                      {"NTLDR", Kind::ntldr},
                                      {"BOOTMGR", Kind::bootmgr},
                                      {"LOADMGR", Kind::bootmgr}};

// The last two bytes of the 512 hold the boot signature, so code ends before offset 510.
constexpr std::size_t bootSectorSize = 512, endOfCode = 510;
// Offsets behind each file system's header fields. Starting there keeps a volume label from
// passing for a loader's name.
constexpr std::size_t codeOfFat16 = 62, codeOfFat32 = 90, codeOfNtfs = 80;

// The order of the list decides, not the position in the code: NTFS code with both BOOTMGR and
// NTLDR in it counts as ntldr.
Kind findName(std::string_view code, std::span<const LoaderName> names, Kind otherwise) {
  for (const LoaderName& name : names) {
    if (bufferContainsString(code, name.bytes)) return name.kind;
  }
  return otherwise;
}

}  // namespace

Kind probeBootSector(partition_info& partition) {
  if (partition.getBytesPerSector() == 0) {
    trace("sectorSize is zero!");
    return Kind::ownOrUnknown;
  }
  // What is transferred is a sector of the disk, whatever the file system takes one to be.
  const DiskPtr disk = partition.getDisk();
  // One transferred sector must fit: a disk with sectors of 4096 bytes needs 4096, not 512.
  // Without a disk the size is 512, and the next condition returns before any transfer.
  std::string sector(std::max<std::size_t>(disk ? disk->getSectorSize() : 0, bootSectorSize), '\0');
  if (!disk || partition.transferSectors(IoOp::Read, 0, sector.data(), 1).failed()) {
    trace("Bootsector read error!");
    return Kind::ownOrUnknown;
  }
  return classifyBootCode(partition, sector);
}

Kind classifyBootCode(const partition_info& partition, std::string_view sector) {
  const auto codeFrom = [&](std::size_t start) {
    // The start is clamped because substr throws when it lies past the end. A sector of 40 bytes
    // with start 62 gives an empty view, and so the fallback kind.
    return sector.substr(std::min(start, sector.size()), endOfCode - start);
  };
  switch (partition.getFileSystemType()) {
    case resizer::FSType::fat16:
      return findName(codeFrom(codeOfFat16), namesOnFat, Kind::otherFat);
    case resizer::FSType::fat32:
      return findName(codeFrom(codeOfFat32), namesOnFat, Kind::otherFat);
    case resizer::FSType::ntfs:
      return findName(codeFrom(codeOfNtfs), namesOnNtfs, Kind::ownOrUnknown);
    default:
      return findName(sector.substr(0, bootSectorSize), {&ownLoader, 1}, Kind::otherFileSystem);
  }
}

}  // namespace kel
