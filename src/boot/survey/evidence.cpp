/*
 * Gathers what files and loaders say of the partitions that are to be put back, and turns it into
 * the table that each written disk gets. Claims are appended in the order they arrive and are tied
 * to a disk and a start sector; knownAs merges those of one partition and findDiskValues those of
 * a disk. Order counts twice: an accepted claim can keep a later one out, and an earlier value
 * beats a later one. Settling a disk belongs at the end, since it compares each GUID, name and
 * signature with all that was claimed.
 */
#include "boot/survey/evidence.h"

#include <algorithm>

#include "boot/survey/evidence_sources.h"
#include "boot/views/finders.h"

namespace kel {
namespace {

template <class T>
void keepFirst(std::optional<T>& first, const std::optional<T>& other) {
  if (!first) first = other;
}

template <class T>
bool contradicts(const std::optional<T>& a, const std::optional<T>& b) {
  // Silence is no contradiction: a file that gives only a signature doesn't clash here with one
  // that gives only a GUID.
  return a && b && a != b;
}

bool isAbout(const Claim& claim, const PartitionPtr& partition) {
  return claim.start == partition->getStartSector() && samePartitionLocation(claim.disk, partition->getDisk());
}

/// Zeros stand where a file names nothing.
KnownAs withoutZeros(KnownAs values) {
  // A number counts from 1 and settle subtracts 1 from it, so a 0 that was kept here would wrap to
  // 4294967295.
  if (values.guid == Common::Guid()) values.guid.reset();
  if (values.diskGuid == Common::Guid()) values.diskGuid.reset();
  if (values.signature == 0u) values.signature.reset();
  if (values.number == 0u) values.number.reset();
  return values;
}

}  // namespace

KnownAs findDiskValues(const std::vector<Claim>& claims, const DiskPtr& disk) {
  KnownAs values;
  // A kept value gives way only while it equals the one that the disk has now. With 0xA on the
  // disk and claims of 0xA, 0xB and 0xC in this order, 0xA is replaced by 0xB, and 0xB then stays.
  // If nothing but 0xA is claimed, that is the result.
  const auto keepOlder = [](auto& kept, const auto& other, const auto& present) {
    if (!kept || (other && *kept == present)) kept = other;
  };
  for (const Claim& claim : claims) {
    if (!samePartitionLocation(claim.disk, disk)) continue;
    keepOlder(values.diskGuid, claim.values.diskGuid, disk->getDiskGuid());
    keepOlder(values.signature, claim.values.signature, disk->getEngineValue261());
  }
  return values;
}

// The parameter has been moved from when entries_ is sized, so the size is taken from the member.
// That relies on finds_ being declared before entries_.
Evidence::Evidence(ComputerPtr computer, std::vector<PartitionPtr> finds)
    : computer_(std::move(computer)), finds_(std::move(finds)), entries_(finds_.size()) {}

// For a partition that is no find this is finds_.size(). isFind tests for just that, and the at()
// in entryOf and settle throws on it.
std::size_t Evidence::indexOf(const PartitionPtr& partition) const {
  const auto isIt = [&](const PartitionPtr& find) { return samePartition(find, partition); };
  return std::ranges::find_if(finds_, isIt) - finds_.begin();
}

bool Evidence::isWritten(const DiskPtr& disk) const {
  return std::ranges::any_of(finds_,
                             [&](const PartitionPtr& find) { return samePartitionLocation(find->getDisk(), disk); });
}

bool Evidence::mayLieOn(const DiskPtr& disk, const KnownAs& values) const {
  // The files of what came back before know the disk as it is now, and those of a find as it was before that.
  const bool hadPartitions =
      findFirst(disk->getPartitions(), [&](const PartitionPtr& each) { return !isFind(each); }) != nullptr;
  const bool isFindKnown = std::ranges::any_of(
      claims_, [&](const Claim& claim) { return claim.values.guid && claim.values.guid == values.guid; });
  // One earlier claim on the disk is enough to refuse the values. A mix of GPT and signature is
  // refused without exception. Another disk GUID is let through if the earlier claim merely
  // repeats the disk's present one, the disk has partitions besides its finds, and the partition's
  // GUID was claimed before; another signature needs only the first two.
  return std::ranges::none_of(claims_, [&](const Claim& claim) {
    const KnownAs& known = claim.values;
    const bool isOtherForm = (known.isGptForm() && values.signature) || (known.signature && values.isGptForm());
    const bool hasOldGuid = hadPartitions && isFindKnown && known.diskGuid == disk->getDiskGuid();
    const bool hasOldSignature = hadPartitions && known.signature == disk->getEngineValue261();
    return samePartitionLocation(claim.disk, disk) &&
           (isOtherForm || (contradicts(known.diskGuid, values.diskGuid) && !hasOldGuid) ||
            (contradicts(known.signature, values.signature) && !hasOldSignature));
  });
}

void Evidence::claim(const PartitionPtr& partition, const KnownAs& given) {
  const KnownAs values = withoutZeros(given);
  const DiskPtr disk = partition->getDisk();
  const auto isSame = [&](const Claim& each) { return isAbout(each, partition) && each.values == values; };
  // Callers needn't check first: values that turn out empty, such as two flags that are both
  // false, are dropped without a word, as are exact repeats for the same place.
  if (values == KnownAs() || !isWritten(disk) || !mayLieOn(disk, values) || std::ranges::any_of(claims_, isSame))
    return;
  claims_.push_back({disk, partition->getStartSector(), values});
}

std::optional<KnownAs> Evidence::knownAs(const PartitionPtr& partition) const {
  std::optional<KnownAs> known;
  for (const Claim& claim : claims_) {
    if (!isAbout(claim, partition)) continue;
    if (!known) known.emplace();
    keepFirst(known->guid, claim.values.guid);
    keepFirst(known->diskGuid, claim.values.diskGuid);
    keepFirst(known->signature, claim.values.signature);
    keepFirst(known->number, claim.values.number);
    // Unlike the values, the flags add up, so both can be set in the end; settling the disk then
    // decides for the GPT.
    known->isInGpt |= claim.values.isInGpt;
    known->isInMbr |= claim.values.isInMbr;
    if (known->gptName.empty()) known->gptName = claim.values.gptName;
  }
  return known;
}

// The vector keeps its size after construction, so the reference stays good as long as the
// Evidence does.
FormerEntry& Evidence::entryOf(const PartitionPtr& find) { return entries_.at(indexOf(find)); }

void Evidence::makeActive(const PartitionPtr& find) {
  const auto isActive = [&](const PartitionPtr& each) {
    return each->getEngineFlag2() || (isFind(each) && entryOf(each).isActive);
  };
  // Looks at the flags on the disk and at those planned so far. The first call for a disk
  // therefore wins, and callers have to begin with their best candidate.
  if (!findFirst(find->getDisk()->getPartitions(), isActive)) entryOf(find).isActive = true;
}

void Evidence::addSystem(const Common::WString& name) {
  // Only a stop that was recorded earlier keeps a name out, so addStoppedByGpt has to come before
  // this.
  if (std::ranges::count(systems_, name) == 0 && std::ranges::count(stoppedByGpt_, name, &StoppedSystem::name) == 0)
    systems_.push_back(name);
}

// Where two finds were both claimed to have the same GUID, each is in the way of the other and
// neither gets it.
bool Evidence::isFreeToTake(const Common::Guid& guid, const PartitionPtr& find) const {
  const auto carries = [&](const PartitionPtr& each) { return each->getPartitionGuid() == guid; };
  const auto wants = [&](const Claim& claim) { return claim.values.guid == guid && !isAbout(claim, find); };
  return std::ranges::none_of(partitionsOf(*computer_), carries) && std::ranges::none_of(claims_, wants);
}

bool Evidence::isFreeToTake(const std::string& gptName, const PartitionPtr& find) const {
  const Common::WString name = Common::fromUtf8(gptName);
  const auto carries = [&](const PartitionPtr& each) { return each->getPartitionName() == name; };
  const auto wants = [&](const Claim& claim) { return claim.values.gptName == gptName && !isAbout(claim, find); };
  return std::ranges::none_of(partitionsOf(*computer_), carries) && std::ranges::none_of(claims_, wants);
}

bool Evidence::isFreeToTake(const KnownAs& values, const DiskPtr& disk) const {
  return !findFirst(computer_->getDisks(), [&](const DiskPtr& other) {
    if (samePartitionLocation(other, disk)) return false;
    const KnownAs wanted = findDiskValues(claims_, other);
    if (values.diskGuid) return values.diskGuid == other->getDiskGuid() || values.diskGuid == wanted.diskGuid;
    return values.signature == other->getEngineValue261() || values.signature == wanted.signature;
  });
}

FormerEntry Evidence::settle(const PartitionPtr& find) const {
  FormerEntry entry = entries_.at(indexOf(find));
  const KnownAs known = knownAs(find).value_or(KnownAs());
  if (known.guid && isFreeToTake(*known.guid, find)) entry.guid = known.guid;
  // A name that was read from the contents beats a claimed one. Only the claimed one has to be
  // free.
  if (entry.gptName.empty() && isFreeToTake(known.gptName, find)) entry.gptName = Common::fromUtf8(known.gptName);
  // Slots count from 0: number 3 is slot 2.
  if (known.number) entry.slot = *known.number - 1;
  return entry;
}

FormerTable Evidence::settle(const DiskPtr& disk) const {
  FormerTable table;
  bool hadPartitions = false;
  const std::vector<PartitionPtr> partitions = all(disk->getPartitions());
  for (const PartitionPtr& partition : partitions) {
    if (!isFind(partition)) {
      hadPartitions = true;
      continue;
    }
    const KnownAs known = knownAs(partition).value_or(KnownAs());
    table.wasGpt |= known.isGptForm();
    table.wasMbr |= known.isInMbr;
    // Only finds of which something is known get an entry in the table, under their start sector.
    if (const FormerEntry entry = settle(partition); entry != FormerEntry()) {
      table.entries[partition->getStartSector()] = entry;
    }
  }
  if (table.wasGpt || partitions.size() > primarySlots) table.wasMbr = false;  // an MBR may have no room for more
  // Whatever uses a partition that is there knows the disk by its present values.
  const KnownAs known = findDiskValues(claims_, disk);
  // The test for empty values has to stand before isFreeToTake: without a GUID and a signature,
  // that would take any other disk without a signature claim for a rival.
  if (hadPartitions || known == KnownAs() || !isFreeToTake(known, disk)) return table;
  table.signature = known.signature;
  table.guid = known.diskGuid;
  return table;
}

}  // namespace kel
