/*
 * Interprets partition tables in sectors of another size than the disk's, through a view of the
 * disk that converts each read. The same table readers thus serve an image that begins somewhere
 * on the disk and a whole disk whose table was made for other sectors. What an image's table names
 * is converted back into sectors of the disk. The two checks of the whole disk say yes only if the
 * same search finds nothing in the disk's own sectors.
 */
#include "resizer/foreign/guest_table.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/remains.h"
#include "fdisk/gpt_types.h"
#include "resizer/foreign/signatures.h"

namespace resizer {

namespace {

using namespace Fdisk::Format;

/// The rest of a disk, from the start of an image on. The image may count in other sectors than the disk.
class Image : public Fdisk::SimpleDisk {
 public:
  Image(SimpleDisk& disk, std::uint64_t first, std::uint32_t sectorSize) : disk_(disk), first_(first) {
    sectorSize_ = sectorSize;
    lastSector_ = (disk.lastSector() - first) * disk.sectorSize() / sectorSize;
  }
  // Ignores the operation and only reads. It fetches the whole disk sectors around the request and
  // copies the wanted part: with 512 on a disk of 4096, sector 9 is byte 4608, so disk sector
  // first_ + 1 is read and copied from byte 512 on. After an error the buffer stays as it was.
  Common::Error io(IoOp, std::uint64_t first, void* buffer, std::uint64_t count) override {
    const std::uint64_t unit = disk_.sectorSize(), place = first * sectorSize_, size = count * sectorSize_;
    const std::uint64_t sectors = Common::divideUp(place % unit + size, unit);
    Fdisk::AlignedBuffer bytes(sectors * unit);
    const Common::Error error = disk_.io(IoOp::Read, first_ + place / unit, bytes.data(), sectors);
    if (error.ok()) std::memcpy(buffer, bytes.data() + place % unit, size);
    return error;
  }

 private:
  SimpleDisk& disk_;
  const std::uint64_t first_;
};

/// In the image's sectors, from its start.
std::map<std::uint64_t, std::uint64_t> readPartitions(Image& image, const MbrSector& mbr) {
  std::map<std::uint64_t, std::uint64_t> partitions;
  const auto addEntries = [&](const MbrSector& table, std::uint64_t sector) {
    for (const MbrEntry& entry : table.entries) {
      // A link is no partition itself; its chain is followed below.
      if (entry.type == 0 || entry.isLink() || entry.start.value() == 0) continue;
      partitions[sector + entry.start.value()] = entry.count.value();
    }
  };
  addEntries(mbr, 0);
  for (const MbrEntry& entry : mbr.entries) {
    if (entry.isLink()) {
      for (const ExtendedTable& read : readExtendedTables(image, entry.start.value(), entry.count.value())) {
        // Starts in an extended table count from the sector of that table, not from the image's
        // start.
        addEntries(read.table, read.sector);
      }
    }
    const std::optional<Gpt> gpt = entry.type == MbrEntry::protectiveType ? Gpt::read(image) : std::nullopt;
    for (std::uint32_t slot = 0; gpt && slot < gpt->slots(); ++slot) {
      const GptEntry used = gpt->entry(slot);
      // The last sector belongs to the partition: 2048 to 4095 makes 2048. This replaces what an
      // MBR entry said of the same start.
      if (!used.isFree()) partitions[used.first.value()] = used.last.value() + 1 - used.first.value();
    }
  }
  return partitions;
}

}  // namespace

std::map<std::uint64_t, std::uint64_t> readGuestTable(Fdisk::SimpleDisk& disk, std::uint64_t first,
                                                      const MbrSector& mbr) {
  std::map<std::uint64_t, std::uint64_t> partitions;
  // A virtual machine has small sectors whatever its host has.
  for (const std::uint32_t sectorSize : std::set<std::uint32_t>{512, disk.sectorSize()}) {
    Image image(disk, first, sectorSize);
    const std::uint64_t perSector = disk.sectorSize() / sectorSize;
    for (const auto& [start, count] : readPartitions(image, mbr)) {
      // With 8 image sectors to one of the disk, start 2048 becomes first + 256, while 63 is
      // dropped, as it falls inside a disk sector. Where both sizes give the same start, the 512
      // reading, which comes first, stays.
      if (start % perSector == 0) partitions.emplace(first + start / perSector, count / perSector);
    }
  }
  return partitions;
}

bool hasGptOnlyFor(std::uint32_t sectorSize, Fdisk::SimpleDisk& disk) {
  if (sectorSize == disk.sectorSize()) return false;
  Image image(disk, 0, sectorSize);
  const std::optional<Gpt> gpt = Gpt::read(image);
  if (!gpt || !gpt->isPrimaryGood() || Gpt::read(disk)) return false;
  // An empty one is what is left of an offer to initialise the disk.
  for (std::uint32_t slot = 0; slot < gpt->slots(); ++slot) {
    const Common::Guid type = gpt->entry(slot).type;
    if (!type.isZero() && type != Fdisk::GptType::microsoftReserved) return true;
  }
  return false;
}

bool hasMbrOnlyFor(std::uint32_t sectorSize, Fdisk::SimpleDisk& disk) {
  MbrSector mbr;
  if (sectorSize == disk.sectorSize() || readTable(disk, 0, mbr).failed() || !looksLikeTable(mbr)) return false;
  constexpr std::uint64_t mebibyte = 1 << 20;
  const auto leadsToTable = [&](const MbrEntry& link, std::uint32_t unit) {
    Image image(disk, 0, unit);
    MbrSector extended;
    const std::uint32_t place = link.start.value();
    // Sector 0 would lead back to the MBR itself, which looks like a table.
    return place != 0 && place <= image.lastSector() && readTable(image, place, extended).ok() &&
           looksLikeTable(extended);
  };
  const auto leadsSomewhere = [&](std::uint32_t unit) {
    return std::ranges::any_of(mbr.entries, [&](const MbrEntry& entry) {
      if (entry.isLink()) return leadsToTable(entry, unit);
      const std::uint64_t place = std::uint64_t{entry.start.value()} * unit, sector = place / disk.sectorSize();
      // In the disk's own sectors it begins where partitions do, though nothing was recognised there.
      const bool isOwn = unit > disk.sectorSize() && place / unit * disk.sectorSize() % mebibyte == 0;
      // The bound is checked before the length is computed, which would wrap around behind the
      // disk's end.
      return entry.type != 0 && place != 0 && place % disk.sectorSize() == 0 && !isOwn && sector <= disk.lastSector() &&
             !findSignatures(disk, sector, disk.lastSector() + 1 - sector, LookAt::head).empty();
    });
  };
  return !leadsSomewhere(disk.sectorSize()) && leadsSomewhere(sectorSize);
}

}  // namespace resizer
