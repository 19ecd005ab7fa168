// Foreign volumes that something newer was written over. They cast no doubt on that, but on what is as old as they.
#pragma once

#include <cstdint>
#include <vector>

#include "app/recovery/doubts/surroundings.h"

/// Whether the RAID was used a day or more after the last write to the find. That the files of a FAT are old proves
/// nothing, unless its label is, too: that has the time at which it was formatted, or got another name.
bool isOlderThan(const FoundPartition& find, const resizer::RaidUse& raid);
/// Whether it was made when a foreign volume was no longer in use. Both may have been on one day, as when somebody
/// installs another system: then a later write to the find tells. That of an older one may only have been a mount.
bool wasMadeAfter(const FoundPartition& find, std::uint64_t lastUse);

class OverwrittenVolumes {
 public:
  explicit OverwrittenVolumes(const Surroundings& around) : around_(around) {}

  /// Whether something has taken the place of a RAID since it was last used. Then only what is as old as that is in
  /// doubt.
  bool addIfGone(const ForeignNote& note, std::uint64_t length);
  /// The first sector that newer finds leave of a volume, and the one behind its last. What they took is added.
  SectorRange restOf(const ForeignNote& note, std::uint64_t length);

  /// What lies where a newer find has taken the place of a foreign volume is as old as that, or was a file in it.
  const ForeignNote* volumeOver(const FoundPartition& find) const;
  const ForeignNote* goneRaidUnder(const FoundPartition& find) const;
  /// Then whatever is in doubt neither for that volume nor for the newer find has come after it.
  bool wasOverwrittenWithItsHost(const FoundPartition& find) const;

 private:
  struct Overwritten {
    ForeignNote volume;
    const FoundPartition* by;
  };
  /// One whose place has been taken.
  struct GoneRaid {
    bool hasSuccessor(const FoundPartition& find) const;

    ForeignNote note;
    std::uint64_t end;
    std::vector<SectorRange> successors;
  };

  void addNeighbours(GoneRaid& raid) const;

  const Surroundings& around_;
  std::vector<Overwritten> overwritten_;
  std::vector<GoneRaid> goneRaids_;
};
