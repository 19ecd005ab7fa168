#include "boot/linux_files/references.h"

#include <algorithm>

#include "boot/views/finders.h"

namespace RestoreAnywhere {

using kel::areOnSameDisk, kel::DiskPtr, kel::PartitionPtr, kel::samePartition, kel::samePartitionLocation;

bool contains(const Partitions& partitions, const PartitionPtr& partition) {
  return std::ranges::any_of(partitions, [&](const PartitionPtr& each) { return samePartition(each, partition); });
}

Partitions filter(Partitions partitions, const std::function<bool(const PartitionPtr&)>& isKept) {
  std::erase_if(partitions, [&](const PartitionPtr& each) { return !isKept(each); });
  return partitions;
}

bool isOnDisk(const PartitionPtr& partition, const DiskPtr& disk) {
  return partition && samePartitionLocation(partition->getDisk(), disk);
}

static Partitions onDisk(const Partitions& partitions, const DiskPtr& disk) {
  return filter(partitions, [&](const PartitionPtr& each) { return isOnDisk(each, disk); });
}

static PartitionPtr firstOf(const Partitions& partitions) { return partitions.empty() ? nullptr : partitions.front(); }

DiskPtr CommitView::knownDiskOf(const PartitionPtr& partition) const {
  const PartitionPtr former = formerOf(partition);
  const bool wasMoved = samePartition(former, partition) && !isOnDisk(former, partition->getDisk());
  return wasMoved ? former->getDisk() : partition->getDisk();
}

bool CommitView::hasChanged(const PartitionPtr& partition) const {
  if (isTouched(partition)) return true;
  const PartitionPtr former = formerOf(partition);
  return former && former->getNumber(0) != partition->getNumber(0);
}

bool CommitView::isWritten(const DiskPtr& disk) const {
  return std::ranges::any_of(all, [&](const PartitionPtr& each) { return isOnDisk(each, disk) && hasChanged(each); });
}

References::References(const CommitView& commit, PartitionPtr home, std::vector<Reference> references)
    : commit_(commit), home_(std::move(home)), references_(std::move(references)) {
  missed_ = findMissed();
  chooseOwn();
  if (own_ && own_->number) disks_[own_->disk] = {commit_.knownDiskOf(home_), true};
  for (const Reference& reference : references_) {
    if (reference.name.number && !disks_[reference.name.disk].disk)
      disks_[reference.name.disk] = findNamedDisk(reference);
  }
  // A name that nothing tells about may be that of the system's own disk, unless that has one of this form already.
  for (const Reference& reference : references_) {
    const bool mayBeHome = reference.name.suggestsFirstDisk() && !(own_ && own_->form == reference.name.form);
    if (reference.name.number && mayBeHome && !diskOf(reference).disk)
      disks_[reference.name.disk].disk = commit_.knownDiskOf(home_);
  }
  std::vector<DiskPtr> done;
  for (const PartitionPtr& partition : commit_.all) {
    const DiskPtr disk = partition->getDisk();
    if (std::ranges::any_of(done, [&](const DiskPtr& each) { return samePartitionLocation(each, disk); })) continue;
    done.push_back(disk);
    const Numbering numbering = findNumbering(disk);
    for (auto& named : disks_) {
      if (samePartitionLocation(named.second.disk, disk)) named.second.numbering = numbering;
    }
  }
}

// Where a name leads

bool carries(const kel::partition_info& partition, const PartitionName& name) {
  if (name.form == PartitionName::gptGuid) return name.guid == partition.getPartitionGuid();
  if (name.form == PartitionName::gptName) return name.disk == Common::toUtf8(partition.getPartitionName());
  return name.number != 0 && name.number == partition.getNumber(0);
}

PartitionPtr References::leadsTo(const PartitionName& name, const DiskPtr& disk) const {
  return firstOf(filter(commit_.all, [&](const auto& each) { return carries(*each, name) && isOnDisk(each, disk); }));
}

/// The file's own partition and those that it names by a number, as far as they are logical and were missing before the
/// commit. A UUID may be left from a partition that was deleted long before the numbers were written.
std::vector<References::Missed> References::findMissed() const {
  constexpr std::uint32_t primarySlots = 4;
  std::vector<Missed> missed;
  const auto add = [&](const PartitionPtr& partition, std::uint32_t number) {
    const bool isLogical =
        partition->getNumber(0) > primarySlots && partition->getDisk()->getEngineValue266() == kel::Scheme::mbr;
    if (isLogical && commit_.isTouched(partition) && !commit_.formerOf(partition))
      missed.push_back({partition, number});
  };
  bool isHomeNumbered = false;
  for (const Reference& each : references_) {
    if (!each.name.number || each.candidates.size() != 1 || each.areCandidatesGuessed) continue;
    add(each.candidates.front(), each.name.number);
    isHomeNumbered |= samePartition(each.candidates.front(), home_);
  }
  if (!isHomeNumbered && !fitsFormerNumbers()) add(home_, 0);
  return missed;
}

/// Whether each number in the file is one that a fitting partition had before the commit. Then the file's own was
/// counted behind them, as one is that was made later, wherever it lies.
bool References::fitsFormerNumbers() const {
  return std::ranges::all_of(references_, [&](const Reference& reference) {
    return !reference.name.number || std::ranges::any_of(reference.plausible, [&](const PartitionPtr& each) {
      const PartitionPtr former = commit_.formerOf(each);
      return former && carries(*former, reference.name);
    });
  });
}

/// Without one in front of it that the file knows, it had another number than when the file was written.
bool References::wasRenumbered(const PartitionPtr& partition, const PartitionName& name) const {
  return std::ranges::any_of(missed_, [&](const Missed& each) {
    return each.number <= name.number && each.partition->getNumber(0) < partition->getNumber(0) &&
           areOnSameDisk(each.partition, partition);
  });
}

PartitionPtr References::ledTo(const PartitionName& name, const DiskPtr& disk) const {
  const Partitions carriers = filter(commit_.all, [&](const PartitionPtr& each) {
    const PartitionPtr former = commit_.formerOf(each);
    return former && carries(*former, name) && (isOnDisk(each, disk) || isOnDisk(former, disk)) &&
           !(name.number && wasRenumbered(each, name));
  });
  // A system that came from another disk, or from a backup of one, knows the partitions that lay beside it there.
  const PartitionPtr formerHome = commit_.formerOf(home_);
  const auto layBesideHome = [&](const PartitionPtr& each) {
    return isOnDisk(commit_.formerOf(each), formerHome->getDisk());
  };
  if (formerHome && isOnDisk(home_, disk) && !isOnDisk(formerHome, disk)) {
    if (const PartitionPtr companion = firstOf(filter(carriers, layBesideHome))) return companion;
  }
  const PartitionPtr stillThere = firstOf(onDisk(carriers, disk));
  return stillThere ? stillThere : firstOf(carriers);
}

bool References::ledToRemoved(const PartitionName& name, const DiskPtr& disk) const {
  const auto wasIt = [&](const PartitionPtr& each) { return carries(*each, name) && isOnDisk(each, disk); };
  return std::ranges::any_of(commit_.removed, wasIt) && !ledTo(name, disk);
}

/// Of a name that holds for all disks. A clone has the names that the system's own disk has lost, and isn't meant.
PartitionPtr References::findCarrier(const Reference& reference) const {
  const Partitions carriers = filter(commit_.all, [&](const PartitionPtr& each) {
    const auto& signature = reference.name.signature;
    return carries(*each, reference.name) && (!signature || signature == each->getDisk()->getEngineValue261());
  });
  const Partitions atHome = onDisk(commit_.all, homeDisk());
  if (const PartitionPtr own = firstOf(onDisk(carriers, homeDisk()))) return own;
  return firstOf(filter(carriers, [&](const PartitionPtr& carrier) {
    const std::string serial = carrier->getSerialNumber();
    return serial.empty() || std::ranges::count(atHome, serial, &kel::partition_info::getSerialNumber) == 0;
  }));
}

// What it means by contents

PartitionPtr References::onlyOne(const Partitions& partitions) const {
  const Partitions left = partitions.size() > 1 ? filter(partitions, commit_.isTouched) : partitions;
  return left.size() == 1 ? left.front() : nullptr;
}

PartitionPtr References::identifyOn(const Reference& reference, const DiskPtr& disk) const {
  if (isOwn(reference)) return home_;
  const Partitions candidates = filter(reference.candidates, [&](const PartitionPtr& each) {
    const bool hasOtherName = own_ && own_->form == reference.name.form && samePartition(each, home_);
    return samePartitionLocation(commit_.knownDiskOf(each), disk) && !hasOtherName;
  });
  for (const PartitionPtr& named : {leadsTo(reference.name, disk), ledTo(reference.name, disk)}) {
    if (contains(candidates, named)) return named;
  }
  return onlyOne(candidates);
}

PartitionPtr References::identify(std::size_t index) const {
  const Reference& reference = references_[index];
  if (reference.name.number) return identifyOn(reference, diskOf(reference).disk);
  const PartitionPtr partition = judgeGptValue(reference).partition;
  return isOwn(reference) || contains(reference.candidates, partition) ? partition : nullptr;
}

// How the file sees the disks

/// A name that leads to something plausible may be a twin's: a copy of the system, or another with the same kernel
/// path.
void References::chooseOwn() {
  enum Rank { certain, onlyFormer, present, former, leadsNowhere, leadsToUnread, noOwn } best = noOwn;
  for (const Reference& reference : references_) {
    if (reference.ownership == Reference::notOwn || reference.name.form == PartitionName::none) continue;
    const PartitionPtr now = leadsTo(reference.name, homeDisk()), before = ledTo(reference.name, homeDisk());
    const bool works = contains(reference.plausible, now);
    const bool isOthers = works || contains(reference.plausible, before) ||
                          (!reference.name.number && contains(reference.plausible, findCarrier(reference)));
    const auto mayBeOwn = [&](const PartitionPtr& each) {
      return !contains(reference.plausible, each) || (contains(reference.unread, each) && commit_.hasChanged(each));
    };
    const Rank rank = reference.ownership == Reference::own ? certain
                      : samePartition(now, home_)           ? present
                      : samePartition(before, home_)        ? (works ? former : onlyFormer)
                      : isOthers ? (mayBeOwn(now) && mayBeOwn(before) ? leadsToUnread : noOwn)
                                 : leadsNowhere;
    if (rank < best) own_ = reference.name;
    best = std::min(rank, best);
  }
}

/// Then another signature is another disk's, such as one that isn't plugged in.
bool References::hasHomeKeptSignature() const {
  const std::uint32_t signature = homeDisk()->getEngineValue261();
  const PartitionPtr former = commit_.formerOf(home_);
  return (former && former->getDisk()->getEngineValue261() == signature) ||
         std::ranges::any_of(references_, [&](const Reference& each) { return each.name.signature == signature; });
}

References::NamedDisk References::findNamedDisk(const Reference& reference) const {
  const PartitionName& name = reference.name;
  if (name.signature) {
    if (const PartitionPtr carrier = findCarrier(reference)) return {carrier->getDisk(), true};
    const auto hasSignature = [&](const PartitionPtr& each) {
      return name.signature == each->getDisk()->getEngineValue261();
    };
    if (hasSignature(home_)) return {homeDisk(), true};
  }
  if (reference.areCandidatesGuessed && (!name.signature || hasHomeKeptSignature())) return {};
  const bool isHomeNamed = own_ && own_->form == name.form;
  const DiskPtr knownHomeDisk = commit_.knownDiskOf(home_);
  const Partitions candidates = filter(reference.candidates, [&](const PartitionPtr& each) {
    return !isHomeNamed || !samePartitionLocation(commit_.knownDiskOf(each), knownHomeDisk);
  });
  const Partitions named = filter(candidates, [&](const PartitionPtr& each) { return carries(*each, name); });
  const Partitions atHome = onDisk(candidates, homeDisk());
  const PartitionPtr sample = !name.signature && !named.empty() ? named.front()
                              : !atHome.empty()                 ? atHome.front()
                                                                : onlyOne(candidates);
  return {sample ? commit_.knownDiskOf(sample) : nullptr};
}

References::Numbering References::findNumbering(const DiskPtr& disk) const {
  if (own_ && own_->number && samePartitionLocation(commit_.knownDiskOf(home_), disk)) {
    const bool isNow = samePartition(leadsTo(*own_, disk), home_), wasBefore = samePartition(ledTo(*own_, disk), home_);
    // While something was lost, only some of the names may have followed. Then another one may have the root's, and
    // that no longer tells by which numbers the others were written.
    const auto isMixedUp = [&](const Reference& each) { return each.meansOther && each.name == *own_; };
    const bool tellsOthers = isNow || !std::ranges::any_of(references_, isMixedUp);
    if ((!isNow || !wasBefore) && tellsOthers)
      return isNow ? Numbering::present : wasBefore ? Numbering::former : Numbering::neither;
  }
  // The root has kept its number, or isn't named by it. Other partitions may tell, best those that are identified.
  const Numbering byContents = vote(disk, &Reference::candidates);
  return byContents != Numbering::either ? byContents : vote(disk, &Reference::plausible);
}

/// Only where all names that fit just one numbering fit the same.
References::Numbering References::vote(const DiskPtr& disk, Partitions Reference::*fitting) const {
  bool isPresent = false, isFormer = false;
  for (const Reference& reference : references_) {
    if (!reference.name.number || isOwn(reference) || !samePartitionLocation(diskOf(reference).disk, disk)) continue;
    if (fitting == &Reference::plausible && (hasRival(reference) || ledToRemoved(reference.name, disk))) continue;
    const bool isNow = contains(reference.*fitting, leadsTo(reference.name, disk));
    const bool wasBefore = contains(reference.*fitting, ledTo(reference.name, disk));
    isPresent |= isNow && !wasBefore;
    isFormer |= wasBefore && !isNow;
  }
  return isPresent == isFormer ? Numbering::either : isPresent ? Numbering::present : Numbering::former;
}

/// Where it is a guess which disk the file means, the name may well work on another.
bool References::hasRival(const Reference& reference) const {
  const NamedDisk& named = diskOf(reference);
  const auto isRival = [&](const PartitionPtr& each) {
    return !isOnDisk(each, named.disk) && carries(*each, reference.name);
  };
  return !named.isCertain && !reference.name.signature && std::ranges::any_of(reference.plausible, isRival);
}

/// Logical partitions close ranks when one is deleted. One that was made in its place is meant to have its name.
bool References::isInherited(const Reference& reference) const {
  const NamedDisk& named = diskOf(reference);
  const PartitionPtr heir = leadsTo(reference.name, named.disk), former = heir ? commit_.formerOf(heir) : nullptr;
  const bool hadIt = former && carries(*former, reference.name) && isOnDisk(former, named.disk);
  return named.numbering != Numbering::present && samePartition(former, heir) && !hadIt &&
         ledToRemoved(reference.name, named.disk);
}

bool References::wasRemoved(const Reference& reference) const {
  const PartitionName& name = reference.name;
  if (!name.number) return std::ranges::any_of(commit_.removed, [&](const auto& each) { return carries(*each, name); });
  const NamedDisk& named = diskOf(reference);
  return named.disk && named.numbering != Numbering::present && !leadsTo(name, named.disk) &&
         ledToRemoved(name, named.disk);
}

/// Whether another name of the file leads to that partition and means it.
bool References::hasOtherName(const PartitionPtr& partition, const Reference& reference) const {
  return std::ranges::any_of(references_, [&](const Reference& each) {
    return each.name.disk == reference.name.disk && each.name.form == reference.name.form &&
           each.name != reference.name && contains(each.candidates, partition) &&
           samePartition(leadsTo(each.name, diskOf(reference).disk), partition);
  });
}

/// After a recovery that left something out, a file may have numbers from before and after it. Whether another name
/// leads to that partition now, and led nowhere before: then it is that one's.
bool References::isOnlyNowAnothers(const PartitionPtr& partition, const Reference& reference) const {
  const DiskPtr disk = diskOf(reference).disk;
  return std::ranges::any_of(references_, [&](const Reference& each) {
    const bool isOfDisk = each.name.disk == reference.name.disk && each.name.form == reference.name.form;
    return isOfDisk && each.name != reference.name && carries(*partition, each.name) && isOnDisk(partition, disk) &&
           contains(each.plausible, partition) && !contains(each.plausible, ledTo(each.name, disk));
  });
}

// The verdicts

PartitionPtr References::chooseByNumber(const Reference& reference, bool& isGuess) const {
  if (isOwn(reference)) return home_;
  const NamedDisk& named = diskOf(reference);
  const auto ifPlausible = [&](const PartitionPtr& each) {
    return contains(reference.plausible, each) ? each : nullptr;
  };
  const PartitionPtr now = ifPlausible(leadsTo(reference.name, named.disk));
  PartitionPtr before = ifPlausible(ledTo(reference.name, named.disk));
  if (now && before && !contains(reference.candidates, before) && isOnlyNowAnothers(before, reference)) before = now;
  const PartitionPtr identified = identifyOn(reference, named.disk);
  const bool isNews = identified && commit_.hasChanged(identified);
  const PartitionPtr sure = isNews && reference.areCandidatesSure ? identified : nullptr;
  // A name that missed before, and whose partition hasn't changed, is none of this commit's. Nor do two names mean one.
  const bool mayBeFound = (isNews || named.numbering == Numbering::neither) && !hasOtherName(identified, reference);
  const PartitionPtr found = mayBeFound ? identified : nullptr;
  // One that was moved away was there until now, so the name was its own.
  const bool wasMovedAway =
      before && !isOnDisk(before, named.disk) && samePartitionLocation(commit_.knownDiskOf(before), named.disk);
  isGuess =
      named.numbering == Numbering::either && !wasMovedAway && !sure && now && before && !samePartition(now, before);
  // By numbers that are neither the present ones nor those before, it leads to something alike only by chance.
  isGuess |= named.numbering == Numbering::neither && commit_.isWritten(named.disk) && !found && now &&
             !contains(reference.candidates, now);

  const auto firstKnown = [](const Partitions& choices) {
    return firstOf(filter(choices, [](const PartitionPtr& each) { return each != nullptr; }));
  };
  switch (named.numbering) {
    case Numbering::present:
      return firstKnown({sure, now, found});
    case Numbering::former:
      return firstKnown({sure, before, found, now});
    case Numbering::neither:
      return firstKnown({found, contains(reference.unread, now) && commit_.hasChanged(now) ? nullptr : now});
    default:
      return wasMovedAway ? firstKnown({sure, before}) : firstKnown({sure, now, before, found});
  }
}

Verdict References::judgeNumber(const Reference& reference) const {
  const NamedDisk& named = diskOf(reference);
  Verdict verdict;
  if (named.disk) verdict.partition = chooseByNumber(reference, verdict.isGuess);
  const PartitionPtr& partition = verdict.partition;
  const bool isIdentified = partition && !reference.areCandidatesGuessed && contains(reference.candidates, partition);
  if (named.disk && !isOwn(reference) && !isIdentified && isInherited(reference)) return {.isInherited = true};
  if (!partition) return {};
  verdict.hasLeftDisk = !isOnDisk(partition, named.disk);
  if (named.isCertain) {
    verdict.mayChange = commit_.isWritten(partition->getDisk());
    return verdict;
  }
  const bool isEvident =
      !reference.areCandidatesGuessed && isOnDisk(partition, homeDisk()) && contains(reference.candidates, partition);
  verdict.mayChange = commit_.hasChanged(partition) && (isEvident || !hasRival(reference));
  return verdict;
}

Verdict References::judgeGptValue(const Reference& reference) const {
  if (reference.name.form == PartitionName::none) return {};
  if (isOwn(reference)) return {home_, commit_.isTouched(home_)};
  if (const PartitionPtr carrier = findCarrier(reference)) return {carrier};
  if (const PartitionPtr before = ledTo(reference.name, homeDisk())) return {before, true};
  // A partition that was never lost has kept these values. One that came back before the system itself may have others,
  // but that it has the right type doesn't tell it from one on a disk that isn't plugged in.
  const auto isNamed = [&](const PartitionPtr& each) {
    return std::ranges::any_of(references_, [&](const Reference& other) { return carries(*each, other.name); });
  };
  const auto isNamedByGuid = [&](const PartitionPtr& each) {
    return std::ranges::any_of(references_,
                               [&](const Reference& other) { return other.name.guid && carries(*each, other.name); });
  };
  const auto mayHaveOthers = [&](const PartitionPtr& each) {
    if (isNamedByGuid(each)) return false;  // another line means it, and this one a disk that isn't plugged in
    const bool mayHaveComeBefore = commit_.isTouched(home_) && !reference.areCandidatesGuessed;
    return commit_.isTouched(each) || (mayHaveComeBefore && isOnDisk(each, homeDisk()) && !isNamed(each));
  };
  const Partitions lost = filter(reference.candidates, mayHaveOthers), atHome = onDisk(lost, homeDisk());
  const PartitionPtr found = onlyOne(atHome.empty() ? lost : atHome);
  return {found, found != nullptr};
}

/// What was dead before, on a disk that is unplugged or in a partition that stays lost, is no news of this commit.
bool References::isDead(const Reference& reference, const Partitions& unnamed) const {
  const auto mayBeIt = [&](const PartitionPtr& each) { return contains(reference.plausible, each); };
  if (!reference.name.number)
    return reference.name.form != PartitionName::none && std::ranges::any_of(unnamed, mayBeIt);
  const NamedDisk& named = diskOf(reference);
  if (!named.isCertain && reference.name.signature) return std::ranges::any_of(unnamed, mayBeIt);
  const bool mayBeHere = named.disk && std::ranges::any_of(onDisk(unnamed, named.disk), mayBeIt);
  if (!named.isCertain) return mayBeHere && !hasRival(reference);
  return commit_.isWritten(named.disk) && (named.numbering == Numbering::neither || mayBeHere);
}

std::vector<Verdict> References::judge() const {
  std::vector<Verdict> verdicts;
  Partitions unnamed = filter(commit_.all, commit_.isTouched);
  for (const Reference& reference : references_) {
    verdicts.push_back(reference.name.number ? judgeNumber(reference) : judgeGptValue(reference));
    std::erase_if(unnamed, [&](const PartitionPtr& each) { return samePartition(each, verdicts.back().partition); });
  }
  for (std::size_t i = 0; i < verdicts.size(); ++i) {
    if (verdicts[i].partition) continue;
    const PartitionName& name = references_[i].name;
    if (name.form != PartitionName::none)
      verdicts[i].namedDisk = name.number ? diskOf(references_[i]).disk : homeDisk();
    verdicts[i].isDead = isDead(references_[i], unnamed);
    const Partitions left =
        filter(unnamed, [&](const PartitionPtr& each) { return contains(references_[i].plausible, each); });
    if (verdicts[i].isDead && left.size() == 1) verdicts[i].onlyOneLeft = left.front();
    verdicts[i].wasRemoved = wasRemoved(references_[i]);
  }
  return verdicts;
}

}  // namespace RestoreAnywhere
