/*
 * Turns claims, which say by what values systems know a partition or disk, into records in the
 * snapshot and pairs that lead to them. The claims are taken disk by disk: the disk's former
 * values are worked out and stored first, then its partitions are compared with the claims that
 * begin at the same sector. The pairs are appended to the caller's list, through which the lookups
 * of the repairs find the records.
 */
#include "boot/repair/former_records.h"

#include <algorithm>

#include "boot/views/finders.h"

namespace kel {
namespace {

// One claim in GPT form decides the scheme; without it a known signature means MBR, and without
// either the disk keeps its present scheme. So a disk that is GPT now, with a known signature and
// no GPT claim, is recorded as MBR with that signature and its present GUID.
FormerDisk formerValuesOf(const DiskPtr& disk, const std::vector<Claim>& claims) {
  const KnownAs known = findDiskValues(claims, disk);
  const bool wasGpt = std::ranges::any_of(claims, [](const Claim& claim) { return claim.values.isGptForm(); });
  return {.scheme = wasGpt            ? Scheme::gpt
                    : known.signature ? Scheme::mbr
                                      : disk->getEngineValue266(),
          .signature = known.signature.value_or(disk->getEngineValue261()),
          .guid = known.diskGuid.value_or(disk->getDiskGuid())};
}

bool isKnownAsItIs(const DiskPtr& disk, const FormerDisk& former) {
  return former.scheme == disk->getEngineValue266() && former.signature == disk->getEngineValue261() &&
         former.guid == disk->getDiskGuid();
}

/// Its files may not agree with each other: each GUID and number gets a record.
std::vector<FormerPartition> findOtherValues(const partition_info& partition, const std::vector<Claim>& claims) {
  std::vector<FormerPartition> others;
  for (const Claim& claim : claims) {
    const KnownAs& known = claim.values;
    // A value that the claim lacks is no difference. A claim of number 3 without a GUID, for a
    // partition that now has number 2, gives a record with the number alone.
    const bool differs = (known.guid && known.guid != partition.getPartitionGuid()) ||
                         (known.number && known.number != partition.getNumber(0));
    // Of a partition and its copy on the same disk, nothing tells which is meant.
    const auto isRival = [&](const Claim& other) {
      return other.start != claim.start && known.guid && other.values.guid == known.guid;
    };
    if (claim.start == partition.getStartSector() && differs && std::ranges::none_of(claims, isRival))
      others.push_back({known.guid, known.number});
  }
  return others;
}

void addRecordsOfDisk(const DiskPtr& disk, const std::vector<Claim>& claims, const SnapshotPtr& snapshot,
                      std::vector<PartitionPair>& pairs) {
  const FormerDisk former = formerValuesOf(disk, claims);
  snapshot->setFormerDisk(disk->getIdentifier(), former);

  for (const PartitionPtr& partition : all(disk->getPartitions())) {
    const PartitionId id = partition->getIdentifier();
    std::vector<FormerPartition> records = findOtherValues(*partition, claims);
    if (!isKnownAsItIs(disk, former) && findPartitionsInWorkspace(snapshot, id)) {
      // Paired with itself, so that isChangedPartition includes it although its identifier is the
      // same as before. Records from the claims are still added below.
      pairs.push_back({id, id});
    } else if (!isKnownAsItIs(disk, former) && records.empty()) {
      // An empty record, so that the loop below makes a pair for this partition too.
      records.emplace_back();
    }
    for (const FormerPartition& record : records)
      pairs.push_back({id, snapshot->addFormerPartition(partition, record)});
  }
}

}  // namespace

void addFormerRecords(const std::vector<Claim>& claims, const SnapshotPtr& snapshot,
                      std::vector<PartitionPair>& pairs) {
  for (std::vector<Claim> left = claims; !left.empty();) {
    // A copy of the pointer, because the partitioning below moves the claims about.
    const DiskPtr disk = left.front().disk;
    const auto isOfOther = [&](const Claim& claim) { return !samePartitionLocation(claim.disk, disk); };
    // The claims of this disk go to the end, in their old order, and are cut off after use. Claims
    // of disks A, B, A are handled as both of A, then the one of B.
    const auto ofDisk = std::stable_partition(left.begin(), left.end(), isOfOther);
    addRecordsOfDisk(disk, {ofDisk, left.end()}, snapshot, pairs);
    left.erase(ofDisk, left.end());
  }
}

}  // namespace kel
