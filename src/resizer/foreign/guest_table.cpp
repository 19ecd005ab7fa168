#include "resizer/foreign/guest_table.h"

#include "fdisk/format/gpt.h"

namespace resizer {

namespace {

using namespace Fdisk::Format;

/// The rest of a disk, from the start of an image on.
class Image : public Fdisk::SimpleDisk {
 public:
  Image(SimpleDisk& disk, std::uint64_t first) : disk_(disk), first_(first) {
    sectorSize_ = disk.sectorSize();
    lastSector_ = disk.lastSector() - first;
  }
  Common::Error io(IoOp, std::uint64_t first, void* buffer, std::uint64_t count) override {
    return disk_.io(IoOp::Read, first_ + first, buffer, count);
  }

 private:
  SimpleDisk& disk_;
  const std::uint64_t first_;
};

}  // namespace

std::map<std::uint64_t, std::uint64_t> readGuestTable(Fdisk::SimpleDisk& disk, std::uint64_t first,
                                                      const MbrSector& mbr) {
  Image image(disk, first);
  std::map<std::uint64_t, std::uint64_t> partitions;
  const auto addEntries = [&](const MbrSector& table, std::uint64_t sector) {
    for (const MbrEntry& entry : table.entries) {
      if (entry.type == 0 || entry.isLink() || entry.start.value() == 0) continue;
      partitions[first + sector + entry.start.value()] = entry.count.value();
    }
  };
  addEntries(mbr, 0);
  for (const MbrEntry& entry : mbr.entries) {
    if (entry.isLink()) {
      for (const ExtendedTable& read : readExtendedTables(image, entry.start.value(), entry.count.value())) {
        addEntries(read.table, read.sector);
      }
    }
    const std::optional<Gpt> gpt = entry.type == MbrEntry::protectiveType ? Gpt::read(image) : std::nullopt;
    for (std::uint32_t slot = 0; gpt && slot < gpt->slots(); ++slot) {
      const GptEntry used = gpt->entry(slot);
      if (!used.isFree()) partitions[first + used.first.value()] = used.last.value() + 1 - used.first.value();
    }
  }
  return partitions;
}

}  // namespace resizer
