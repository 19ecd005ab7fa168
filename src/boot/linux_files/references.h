// Finds out which partitions the names in one file mean.
//
// That a number exists says nothing: logical partitions close ranks when one is deleted, and part again when it comes
// back. So a file is asked by the number that it gives its own root whether it knows the disk as it is now, as it was
// before the commit, or as it was at some earlier time.
#pragma once

#include <functional>
#include <map>

#include "boot/linux_files/partition_name.h"

namespace RestoreAnywhere {

using Partitions = std::vector<kel::PartitionPtr>;

bool contains(const Partitions& partitions, const kel::PartitionPtr& partition);
Partitions filter(Partitions partitions, const std::function<bool(const kel::PartitionPtr&)>& isKept);
bool isOnDisk(const kel::PartitionPtr& partition, const kel::DiskPtr& disk);
/// Whether the partition has that name now, on whatever disk.
bool carries(const kel::partition_info& partition, const PartitionName& name);

/// What a commit does to the partitions of a computer, be it done or only queued.
struct CommitView {
  Partitions all;
  /// Put back, copied, moved, or known by other values than it has.
  std::function<bool(const kel::PartitionPtr&)> isTouched = [](const kel::PartitionPtr&) { return false; };
  /// What it was before; empty for one that was put back.
  std::function<kel::PartitionPtr(const kel::PartitionPtr&)> formerOf = [](const kel::PartitionPtr&) {
    return nullptr;
  };
  /// Those that were there before and are nowhere now, as they were.
  Partitions removed = {};
  /// Whether a lost volume was found there that isn't back. Swap areas don't count.
  std::function<bool(const kel::DiskPtr&)> missesVolumes = [](const kel::DiskPtr&) { return false; };

  /// The disk by which the systems know it: one that was moved is still known on the disk that it came from.
  kel::DiskPtr knownDiskOf(const kel::PartitionPtr& partition) const;
  bool hasChanged(const kel::PartitionPtr& partition) const;
  bool isWritten(const kel::DiskPtr& disk) const;
};

struct Reference {
  PartitionName name;
  Partitions candidates;  // by their contents, these are what it means
  Partitions plausible;   // nothing speaks against these; the candidates are among them
  bool areCandidatesSure = false;
  /// Whether it names the file's own partition. Of a menu's entries, several may claim that.
  enum { notOwn, perhapsOwn, own } ownership = notOwn;
  /// It means another one even if it has the same name: that is an old number then.
  bool meansOther = false;
  /// They are only of the right type, as any swap area is, and don't tell which disk the name means.
  bool areCandidatesGuessed = false;
  /// These are plausible only because we can't look into them, and less so than the file's own partition.
  Partitions unread = {};
};

struct Verdict {
  kel::PartitionPtr partition;  // empty: unknown
  bool mayChange = false;       // the name is to lead there, if it doesn't
  bool hasLeftDisk = false;     // it lies on another disk now than the name says
  bool isDead = false;          // it leads nowhere, and this commit may be why
  bool isGuess = false;         // another partition, which may be lost, has had that name and may be meant as well
  bool isInherited = false;     // what it meant was removed, and another partition has got its number
  bool wasRemoved = false;      // what it meant was removed, and the name leads nowhere
  kel::DiskPtr namedDisk;       // of a name that leads nowhere, where that is known
  kel::PartitionPtr onlyOneLeft = nullptr;  // of a dead name: no other that came back may be it, and no name means this
};

class References {
 public:
  /// `home`: the root of a fstab's system, or the partition of a menu.
  References(const CommitView& commit, kel::PartitionPtr home, std::vector<Reference> references);

  const Reference& operator[](std::size_t index) const { return references_[index]; }
  /// By contents alone. Empty unless exactly one partition fits.
  kel::PartitionPtr identify(std::size_t index) const;
  /// One for each.
  std::vector<Verdict> judge() const;

 private:
  enum class Numbering { either, present, former, neither };
  struct NamedDisk {
    kel::DiskPtr disk;
    bool isCertain = false;
    Numbering numbering = Numbering::either;
  };

  struct Missed {
    kel::PartitionPtr partition;
    std::uint32_t number;  // in the file; 0: none
  };

  kel::DiskPtr homeDisk() const { return home_->getDisk(); }
  bool isOwn(const Reference& reference) const { return own_ && !reference.meansOther && reference.name == *own_; }
  kel::PartitionPtr leadsTo(const PartitionName& name, const kel::DiskPtr& disk) const;
  std::vector<Missed> findMissed() const;
  bool fitsFormerNumbers() const;
  bool wasRenumbered(const kel::PartitionPtr& partition, const PartitionName& name) const;
  kel::PartitionPtr ledTo(const PartitionName& name, const kel::DiskPtr& disk) const;
  /// To a partition that is nowhere now.
  bool ledToRemoved(const PartitionName& name, const kel::DiskPtr& disk) const;
  kel::PartitionPtr findCarrier(const Reference& reference) const;
  kel::PartitionPtr identifyOn(const Reference& reference, const kel::DiskPtr& disk) const;
  kel::PartitionPtr onlyOne(const Partitions& partitions) const;

  void chooseOwn();
  bool hasHomeKeptSignature() const;
  NamedDisk findNamedDisk(const Reference& reference) const;
  Numbering findNumbering(const kel::DiskPtr& disk) const;
  Numbering vote(const kel::DiskPtr& disk, Partitions Reference::*fitting) const;
  bool hasRival(const Reference& reference) const;
  bool isInherited(const Reference& reference) const;
  bool wasRemoved(const Reference& reference) const;
  bool isOnlyNowAnothers(const kel::PartitionPtr& partition, const Reference& reference) const;
  bool hasOtherName(const kel::PartitionPtr& partition, const Reference& reference) const;
  const NamedDisk& diskOf(const Reference& reference) const { return disks_.at(reference.name.disk); }

  kel::PartitionPtr chooseByNumber(const Reference& reference, bool& isGuess) const;
  Verdict judgeNumber(const Reference& reference) const;
  Verdict judgeGptValue(const Reference& reference) const;
  bool isDead(const Reference& reference, const Partitions& unnamed) const;

  const CommitView& commit_;
  kel::PartitionPtr home_;
  std::vector<Reference> references_;
  std::vector<Missed> missed_;
  std::optional<PartitionName> own_;
  std::map<std::string, NamedDisk> disks_;  // by the file's name for it
};

}  // namespace RestoreAnywhere
