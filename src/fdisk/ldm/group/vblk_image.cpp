/*
 * Turns records into blocks of 128 bytes and lays these over a copy of a disk's VBLK area.
 * packRecords comes first: it refreshes the child counts, packs what changed and sees that each
 * block's header names its slot. drawVblkArea goes by these headers alone, so it needs the records
 * as packRecords left them, with the same slotCount. The other two functions draw figures for the
 * database from the records.
 */
#include "fdisk/ldm/group/vblk_image.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <set>

#include "common/byte_view.h"

namespace Fdisk::Ldm {

namespace {

constexpr std::string_view vblkSignature = "VBLK";

// The header is read without a check, so block has to stay below blocks.size() / vblkSize.
VblkHeader headerOf(const Vblk& record, std::size_t block) {
  return *Common::ByteView(record.blocks).at<VblkHeader>(block * vblkSize);
}

void countChildren(Records& records) {
  // The counts take a pass of their own, as a child may come before its parent. A parent without
  // children gets 0.
  std::map<std::uint64_t, std::uint64_t> counts;
  for (const Vblk& record : records) {
    if (const auto* plex = record.as<PlexFields>()) ++counts[plex->Parent];
    if (const auto* subdisk = record.as<SubdiskFields>()) ++counts[subdisk->PlexRID];
  }
  for (Vblk& record : records) {
    if (auto* volume = record.as<VolumeFields>()) volume->NumChild = counts[record.rid];
    if (auto* plex = record.as<PlexFields>()) plex->NumChild = counts[record.rid];
  }
}

/// Others may encode the same values in another way, and then the blocks stay theirs.
bool isUnchanged(const Vblk& record) {
  // Unpacks the blocks into a fresh record and compares that with the values in memory. A record
  // without blocks is new and counts as changed.
  Vblk packed{.blocks = record.blocks};
  return !record.blocks.empty() && unpackVblk(packed) && packed.rid == record.rid && packed.name == record.name &&
         packed.fields == record.fields;
}

bool liesBelow(const Vblk& record, std::uint32_t slotCount) {
  for (std::size_t block = 0; block < record.blocks.size() / vblkSize; ++block) {
    if (headerOf(record, block).slot.value() >= slotCount) return false;
  }
  return true;
}

/// The slots and group numbers that are free, in their order.
class Places {
 public:
  explicit Places(std::uint32_t slotCount) : slotCount_(slotCount) {}

  void take(const Vblk& record) {
    for (std::size_t block = 0; block < record.blocks.size() / vblkSize; ++block) {
      const VblkHeader header = headerOf(record, block);
      slots_.insert(header.slot.value());
      // New group numbers start above the highest one kept, so they can't match it.
      lastGroup_ = std::max(lastGroup_, header.groupNumber.value());
    }
  }
  // Goes upwards only, so every take() has to come before the first call. With slots 4, 5 and 7
  // taken it gives 6, then 8.
  std::optional<std::uint32_t> takeSlot() {
    while (next_ < slotCount_ && slots_.contains(next_)) ++next_;
    return next_ < slotCount_ ? std::optional(next_++) : std::nullopt;
  }
  std::uint32_t takeGroupNumber() { return ++lastGroup_; }

 private:
  std::uint32_t slotCount_, next_ = firstVblkIndex, lastGroup_ = 0;
  std::set<std::uint32_t> slots_;
};

}  // namespace

Common::Error packRecords(Records& records, std::uint32_t slotCount) {
  // Has to come before the comparison below, so that a parent with a new count is packed again.
  countChildren(records);
  Places places(slotCount);
  std::vector<Vblk*> homeless;
  for (Vblk& record : records) {
    const bool isOld = isUnchanged(record);
    // A changed record may stay if it still fills as many blocks. One that had 256 bytes and now
    // needs three blocks, or 384, has to move.
    const bool hasOldLength = isOld || record.blocks.size() == std::size_t{vblkBlockCount(record)} * vblkSize;
    if (hasOldLength && liesBelow(record, slotCount)) {
      places.take(record);
    } else {
      homeless.push_back(&record);
    }
    // A record that keeps its slots gets no new header below, so its old one has to outlast
    // packVblk.
    if (!isOld) packVblk(record);
  }
  // Only now are all kept slots known. Handing out free ones earlier could hit a slot that a later
  // record keeps.
  for (Vblk* record : homeless) {
    const std::uint32_t groupNumber = places.takeGroupNumber();
    const std::size_t count = record->blocks.size() / vblkSize;
    for (std::size_t block = 0; block < count; ++block) {
      const std::optional<std::uint32_t> slot = places.takeSlot();
      if (!slot) return ldmError(ErrorCode::ldmNotEnoughSpace, "PackAndStoreDB: the database is full");
      VblkHeader header{};
      std::ranges::copy(vblkSignature, header.signature.begin());
      header.slot = *slot;
      header.groupNumber = groupNumber;
      header.recordNumber = static_cast<std::uint16_t>(block);
      header.blockCount = static_cast<std::uint16_t>(count);
      std::memcpy(&record->blocks[block * vblkSize], &header, sizeof header);
    }
  }
  return {};
}

std::vector<std::byte> drawVblkArea(const Records& records, std::span<const std::byte> onDisk,
                                    std::uint32_t slotCount) {
  std::vector<std::byte> area(onDisk.begin(), onDisk.end());
  ldmTrace("PackAndStoreDB: Zero Unused DB Area");
  // Starts behind the VMDB, whose slots 0 to 3 stay as they are on disk. The area must reach up to
  // slotCount.
  for (std::uint32_t slot = firstVblkIndex; slot < slotCount; ++slot) {
    const std::size_t place = std::size_t{slot} * vblkSize;
    const VblkHeader old = *Common::ByteView(area).at<VblkHeader>(place);
    if (old.signature.text() == vblkSignature && old.blockCount.value() == 0) continue;
    VblkHeader empty{};
    std::ranges::copy(vblkSignature, empty.signature.begin());
    empty.slot = slot;
    // Slots in use are cleared as well, so that nothing remains of deleted or moved records. Those
    // still needed are filled again below.
    std::fill_n(area.begin() + static_cast<std::ptrdiff_t>(place), vblkSize, std::byte{});
    std::memcpy(&area[place], &empty, sizeof empty);
  }
  for (const Vblk& record : records) {
    for (std::size_t block = 0; block < record.blocks.size() / vblkSize; ++block) {
      std::memcpy(&area[std::size_t{headerOf(record, block).slot.value()} * vblkSize], &record.blocks[block * vblkSize],
                  vblkSize);
    }
  }
  return area;
}

void countRecords(const Records& records, Vmdb& vmdb) {
  for (Vmdb::Counts* counts : {&vmdb.committed, &vmdb.pending}) {
    counts->volumes = records.count(VblkKind::Volume);
    counts->plexes = records.count(VblkKind::Plex);
    counts->subdisks = records.count(VblkKind::Subdisk);
  }
  // Only the committed counts get the disks; the pending number stays as it was.
  vmdb.committed.disks = records.count(VblkKind::Disk);
}

std::uint64_t largestCommitId(const Records& records) {
  std::uint64_t largest = 0;
  for (const Vblk& record : records) {
    std::uint64_t id = 0;
    if (const auto* volume = record.as<VolumeFields>()) id = volume->LogComId;
    if (const auto* plex = record.as<PlexFields>()) id = plex->LogComId;
    if (const auto* subdisk = record.as<SubdiskFields>()) id = subdisk->LogComId;
    if (const auto* disk = record.as<DiskFields>()) id = disk->LogId;
    if (const auto* group = record.as<DgFields>()) id = group->LogId;
    largest = std::max(largest, id);
  }
  return largest;
}

}  // namespace Fdisk::Ldm
