/*
 * Matches dynamic volumes with the partitions at the same place, and works out whether and where a
 * database fits. The volume lookups share one search, which compares a volume's first piece with
 * the portions; findVolumeOfPartition runs it the other way round, volume by volume. Nothing here
 * changes the portions or the group. The pointers returned lead into the containers passed in, so
 * they last no longer than the entries there.
 */
#include "fdisk/ldm/driver/partition_matching.h"

#include <algorithm>

#include "fdisk/core/chs.h"
#include "fdisk/core/keys.h"
#include "fdisk/ldm/errors.h"

namespace Fdisk::Ldm {

bool isOemType(std::uint32_t type) {
  return type == 0x12 || type == 0x84 || type == 0xA0 || type == 0xDE || type == 0xFE;
}

const PSPortion* findPartitionOfVolume(const LdmDiskGroup& group, const Vblk& volume, const PortionMap& portions,
                                       bool inMbr, bool inGpt) {
  const std::vector<LdmExtentEntry> pieces = group.GetVolumeLayout(volume);
  if (pieces.empty()) return nullptr;
  // Only the first piece counts, and its disk, start and size must match exactly. An MBR entry
  // also needs the dynamic type, while a GPT entry may have any.
  const LdmExtentEntry& wanted = pieces.front();
  const auto isThere = [&](const PortionMap::value_type& entry) {
    const PSPortion& portion = entry.second;
    if (portion.freeSpace) return false;
    if (const auto* mbr = portion.locationAs<MbrLocation>()) {
      return inMbr && mbr->type == dynamicType && mbr->diskId == wanted.diskId && mbr->start == wanted.start &&
             mbr->count == wanted.size;
    }
    const auto* gpt = portion.locationAs<GptLocation>();
    return gpt && inGpt && gpt->diskId == wanted.diskId && gpt->start == wanted.start && gpt->size == wanted.size;
  };
  const auto found = std::ranges::find_if(portions, isThere);
  return found == portions.end() ? nullptr : &found->second;
}

const PSPortion* findPartitionOfSimpleVolume(const LdmDiskGroup& group, const Vblk& volume,
                                             const PortionMap& portions) {
  return findPartitionOfVolume(group, volume, portions, true, true);
}

const Vblk* findVolumeOfPartition(const LdmDiskGroup& group, const PSPortion& partition, const PortionMap& portions) {
  const auto* location = partition.locationAs<MbrLocation>();
  if (!location || location->type != dynamicType) return nullptr;
  const auto isIts = [&](const Vblk& record) {
    if (record.kind() != VblkKind::Volume) return false;
    // What is found is compared by id, so the partition must come from these same portions. GPT is
    // left out, as only an MBR partition gets this far.
    const PSPortion* found = findPartitionOfVolume(group, record, portions, true, false);
    return found && found->id() == partition.id();
  };
  const auto found = std::ranges::find_if(group.records, isIts);
  return found == group.records.end() ? nullptr : &*found;
}

Common::Error checkMbrToLdmConversion(std::uint32_t diskId, std::uint64_t limit, const PortionMap& portions) {
  for (const auto& [id, portion] : portions) {
    const auto* partition = portion.freeSpace ? nullptr : portion.locationAs<MbrLocation>();
    if (!partition || partition->diskId != diskId) continue;
    // A partition may end right before the limit: with 10000, one from 8000 on may have 2000
    // sectors, but not 2001. The start is tested first, so that the subtraction can't wrap.
    if (partition->start > limit || partition->count > limit - partition->start) {
      return ldmError(ErrorCode::ldmNoRoomForDatabase);
    }
  }
  ldmTrace("Convertation MBR -> LDM possible");
  return {};
}

std::uint64_t databaseStartForConversion(const Disk& disk) {
  const std::uint64_t last = Chs::alignToTrackEnd(disk.properties.get(Keys::advancedLocus));
  if (last < databaseSectors) throw Error(ErrorCode::ldmNoRoomForDatabase);
  // The last sector belongs to the database, hence the 1: with 1032191 it begins at 1030144 and
  // takes 2048 sectors. The test above also refuses a last sector of 2047, which would give a
  // start of 0.
  return last - (databaseSectors - 1);
}

const PSPortion* findGptPortion(std::uint32_t diskId, const PortionMap& portions, const GptCriteria& criteria) {
  const auto passes = [&](const PortionMap::value_type& entry) {
    const auto* location = entry.second.locationAs<GptLocation>();
    const auto asks = [&](GptCriteria::Test test) { return criteria.tests & test; };
    if (!location || location->diskId != diskId) return false;
    if (asks(GptCriteria::isFree) && !entry.second.freeSpace) return false;
    if (asks(GptCriteria::isPartition) && entry.second.freeSpace) return false;
    if (asks(GptCriteria::hasType) && location->getTypeGuid() != criteria.type) return false;
    // Both bounds are strict and share this one sector: startsBehind with 2048 wants a start of at
    // least 2049, and asking for startsBefore as well lets nothing pass.
    if (criteria.sector != 0) {
      if (asks(GptCriteria::startsBefore) && location->start >= criteria.sector) return false;
      if (asks(GptCriteria::startsBehind) && location->start <= criteria.sector) return false;
    }
    if (criteria.size != 0) {
      if (asks(GptCriteria::hasSize) && location->size != criteria.size) return false;
      if (asks(GptCriteria::isSmaller) && location->size >= criteria.size) return false;
      if (asks(GptCriteria::isLarger) && location->size <= criteria.size) return false;
    }
    return true;
  };
  const auto found = std::ranges::find_if(portions, passes);
  return found == portions.end() ? nullptr : &found->second;
}

}  // namespace Fdisk::Ldm
