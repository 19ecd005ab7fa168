// What the systems on a computer's disks tell of the partitions that are about to be put back.
#pragma once

#include <optional>

#include "boot/views/views.h"
#include "engine/model/former_table.h"

namespace kel {

/// The values by which a file names a partition and its disk.
struct KnownAs {
  std::optional<Common::Guid> guid, diskGuid;
  std::optional<std::uint32_t> signature;
  std::optional<std::uint32_t> number;  // as in its device name
  std::string gptName;
  bool isInGpt = false;  // a file says so without a GUID
  bool isInMbr = false;  // the same without a signature. Whatever tells of a GPT outweighs it

  bool isGptForm() const { return guid || diskGuid || isInGpt; }
  bool operator==(const KnownAs&) const = default;
};

/// Names its partition by the place, which outlasts a commit.
struct Claim {
  DiskPtr disk;
  std::uint64_t start = 0;
  KnownAs values;
};

/// A file that a system needs to start, and that can't be read.
struct Damage {
  Common::WString system;
  Common::Error reason;
};

/// One that only a BIOS starts, though its disk has a GPT without a loader for that, or is to get one.
struct StoppedSystem {
  DiskPtr disk;
  Common::WString name;
};

/// Collects claims. The first for a value is the one that a find gets back, so the surer sources go first.
class Evidence {
 public:
  Evidence(ComputerPtr computer, std::vector<PartitionPtr> finds);

  const ComputerPtr& computer() const { return computer_; }
  /// The partitions that are queued to be put back.
  const std::vector<PartitionPtr>& finds() const { return finds_; }
  bool isFind(const PartitionPtr& partition) const { return indexOf(partition) < finds_.size(); }
  /// Whether the disk has finds.
  bool isWritten(const DiskPtr& disk) const;

  /// Whether the values can be those of a partition of this disk. Not when the disk is known by others.
  bool mayLieOn(const DiskPtr& disk, const KnownAs& values) const;
  /// For a partition of a written disk that was identified by its contents. Values that can't lie there are dropped.
  void claim(const PartitionPtr& partition, const KnownAs& values);
  /// What was claimed first for it; nothing for an unknown one.
  std::optional<KnownAs> knownAs(const PartitionPtr& partition) const;
  const std::vector<Claim>& claims() const { return claims_; }

  /// For what else a find's contents tell of its entry: its type, or a slot that no file names as such.
  FormerEntry& entryOf(const PartitionPtr& find);
  /// Unless its disk has an active partition, or is to get one.
  void makeActive(const PartitionPtr& find);

  /// A system that starts from one of the finds, unless it is known to be stopped.
  void addSystem(const Common::WString& name);
  const std::vector<Common::WString>& systems() const { return systems_; }
  /// A Linux whose loader is gone, so that it isn't said to start. The user reads why after the commit.
  void addWithoutLoader(const Common::WString& name) { withoutLoader_.push_back(name); }
  const std::vector<Common::WString>& withoutLoader() const { return withoutLoader_; }
  /// While its disk is planned so: what the claims say of the table comes later.
  void addStoppedByGpt(StoppedSystem system) { stoppedByGpt_.push_back(std::move(system)); }
  const std::vector<StoppedSystem>& stoppedByGpt() const { return stoppedByGpt_; }
  /// Of such a system, where no repair would come across it. The user reads it after the commit.
  void addDamage(Damage damage) { damages_.push_back(std::move(damage)); }
  const std::vector<Damage>& damages() const { return damages_; }

  /// What a written disk gets back: no GUID and no signature that anything else has or is to get.
  FormerTable settle(const DiskPtr& disk) const;

 private:
  std::size_t indexOf(const PartitionPtr& partition) const;
  FormerEntry settle(const PartitionPtr& find) const;
  bool isFreeToTake(const Common::Guid& guid, const PartitionPtr& find) const;
  bool isFreeToTake(const std::string& gptName, const PartitionPtr& find) const;
  bool isFreeToTake(const KnownAs& values, const DiskPtr& disk) const;

  ComputerPtr computer_;
  std::vector<PartitionPtr> finds_;
  std::vector<FormerEntry> entries_;  // of each find
  std::vector<Claim> claims_;
  std::vector<Common::WString> systems_, withoutLoader_;
  std::vector<StoppedSystem> stoppedByGpt_;
  std::vector<Damage> damages_;
};

/// The signature and the GUID that were claimed first for the disk, but for those that it has now.
KnownAs findDiskValues(const std::vector<Claim>& claims, const DiskPtr& disk);

}  // namespace kel
