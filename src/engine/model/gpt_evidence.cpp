#include "engine/model/gpt_evidence.h"

#include <algorithm>
#include <span>

#include "engine/model/gpt_copies.h"
#include "engine/model/holders.h"
#include "engine/model/layout.h"
#include "engine/model/logical_partitions.h"
#include "engine/model/table_io.h"
#include "fdisk/gpt_types.h"

namespace {

bool overlap(const LostVolume& a, const LostVolume& b) { return rangesOverlap(a.first, a.count, b.first, b.count); }

bool isWhole(const LostVolume& volume) {
  return volume.standing == LostVolume::certain || volume.standing == LostVolume::foreign;
}

/// An extended table leads to it, so it was a partition of an MBR, whatever else lies there.
bool wasLogical(const LostVolume& volume) { return volume.standing == LostVolume::doubted && volume.oldTable != 0; }

/// The user hasn't said yet whether it or what a lost GPT names in its place comes back.
bool isUndecided(const LostVolume& volume) { return volume.isContested && !volume.isChosen; }

/// Whether something lies there that only the entry could bring back: nothing was found, but it isn't empty.
bool holdsUnknown(stddisk& disk, const GptSlot& entry) {
  const auto liesThere = [&](const LostVolume& volume) {
    return volume.first <= entry.last && volume.end() > entry.first;
  };
  return entry.inUse && entry.first <= disk.lastSector() && std::ranges::none_of(disk.lostVolumes, liesThere) &&
         !isBlank(disk, entry.first);
}

/// An MBR with a signature of its own has taken the place of the GPT's, which has none. Whatever is made for a
/// partition fills that, give or take a last group that would hold little but its own tables: a shorter one was that
/// MBR's. But it comes back under either, and what nobody knows only under the GPT.
bool mayBeOfLaterMbr(const stddisk& disk, const LostVolume& volume, const GptSlot& entry) {
  const DiskLayout& asRead = disk.getLayout(layoutAsRead);
  const std::uint64_t roundedOff = (8 << 20) / disk.sectorSize();
  return asRead.state.isStrayGpt && !asRead.state.namesGpt && asRead.state.signature != 0 &&
         volume.standing == LostVolume::certain && volume.end() + roundedOff <= entry.last &&
         std::ranges::none_of(asRead.gpt()->table->slots,
                              [&](const GptSlot& slot) { return holdsUnknown(*asRead.mbrTable->disk, slot); });
}

/// Most disks have had a partition at the same start: it proves nothing if another one begins in the rest of the entry.
bool bearsOut(const stddisk& disk, const LostVolume& volume, const GptSlot& entry) {
  if (!entry.inUse || volume.first != entry.first) return false;
  if (volume.standing == LostVolume::foreignWithoutEnd) return true;
  if (mayBeOfLaterMbr(disk, volume, entry)) return false;
  const std::uint64_t rest = isWhole(volume) || volume.isChosen ? volume.end() : volume.first + 1;
  return volume.end() <= entry.last + 1 && std::ranges::none_of(disk.lostVolumes, [&](const LostVolume& other) {
           return (isWhole(other) || wasLogical(other)) && other.first >= rest && other.first <= entry.last;
         });
}

/// One inside another volume, or without its folders, may be as old as the GPT.
bool isCredible(const stddisk& disk, const LostVolume& volume) {
  if (volume.isChosen) return true;
  if (!isWhole(volume) && volume.standing != LostVolume::foreignWithoutEnd) return false;
  return std::ranges::none_of(disk.lostVolumes, [&](const LostVolume& other) {
    if (other.first >= volume.first || !other.holds(volume.first)) return false;
    // Sector 0 knows of no GPT, so a partition of an MBR outweighs a foreign volume that it overlaps only in part.
    const bool isOutweighed = volume.standing == LostVolume::foreign && wasLogical(other) && other.end() < volume.end();
    return isOutweighed || (isWhole(other) && !isUndecided(other));
  });
}

/// The volumes that were met, heard on a GPT that may be older than they.
class Hearing {
 public:
  Hearing(const stddisk& disk, const DiskLayout& layout);
  bool isGptBorneOut() const;
  bool isAnyAgainstGpt() const;

 private:
  bool isBorneOut(const GptSlot& entry) const;
  bool isLongerThanEntry(const LostVolume& volume) const;
  bool isInTheWay(const LostVolume& volume) const;
  bool contradictsEntry(const LostVolume& volume) const;

  const stddisk& disk_;
  const std::vector<GptSlot>& entries_;
  std::vector<LostVolume> witnesses_;  // each lies where an entry has it
  std::vector<LostVolume> others_;
  bool lostItsEntries_ = false;
  bool leavesEnd_ = false;     // its second copy lies in front, and nothing else is newer than it
  bool wouldTakeEnd_ = false;  // where its second copy never was
};

Hearing::Hearing(const stddisk& disk, const DiskLayout& layout) : disk_(disk), entries_(layout.gpt()->table->slots) {
  for (const LostVolume& volume : disk.lostVolumes) {
    // No entry names the volumes of a dynamic disk.
    const bool isDynamic = volume.standing != LostVolume::certain && endOfLostDynamicRoom(layout, volume.first) != 0;
    if (isUndecided(volume) || isDynamic) continue;
    const auto isNamed = [&](const GptSlot& entry) { return bearsOut(disk, volume, entry); };
    const bool isWitness = isCredible(disk, volume) && std::ranges::any_of(entries_, isNamed);
    (isWitness ? witnesses_ : others_).push_back(volume);
  }
  // What lies wholly in a foreign volume may be a file there, also when the user wants it back.
  std::erase_if(witnesses_, [&](const LostVolume& witness) {
    return std::ranges::any_of(others_, [&](const LostVolume& rival) {
      const bool mayBeFile = witness.isForeign() && rival.first >= witness.first && rival.end() <= witness.end();
      return rival.isChosen && !mayBeFile && overlap(witness, rival);
    });
  });
  const GptTableHolder* asRead = disk.getLayout(layoutAsRead).gpt();
  lostItsEntries_ = asRead && std::ranges::none_of(asRead->table->slots, &GptSlot::inUse);
  // The GPT of a smaller disk was never at the end of this one, so it doesn't show what reaches there to be older. One
  // whose own partition ends there has its second copy in front.
  const std::uint64_t inFront = placeInFront(disk);
  wouldTakeEnd_ = layout.state.isOfSmallerDisk && !hasPartitionOverGptCopy(disk) && inFront == 0;
  const auto isNewer = [&](const LostVolume& volume) { return volume.holds(inFront) || contradictsEntry(volume); };
  leavesEnd_ = inFront != 0 && isGptBorneOut() && std::ranges::none_of(others_, isNewer);
}

bool Hearing::isBorneOut(const GptSlot& entry) const {
  return std::ranges::any_of(witnesses_, [&](const LostVolume& one) { return bearsOut(disk_, one, entry); });
}

/// Under any table the first partition begins behind the first MiB: without an end, it speaks for its own entry alone.
bool Hearing::isGptBorneOut() const {
  const std::uint64_t firstMebibyte = (1 << 20) / disk_.sectorSize();
  return std::ranges::any_of(witnesses_, [&](const LostVolume& witness) {
    return witness.standing != LostVolume::foreignWithoutEnd || witness.first != firstMebibyte;
  });
}

bool Hearing::isAnyAgainstGpt() const {
  const auto wouldLoseItsEnd = [&](const LostVolume& volume) {
    return isUndecided(volume) && reachesGptCopy(disk_, volume);
  };
  if (wouldTakeEnd_ && std::ranges::any_of(disk_.lostVolumes, wouldLoseItsEnd)) return true;
  const bool mayContradict = !isGptBorneOut();
  return std::ranges::any_of(others_, [&](const LostVolume& volume) {
    return isLongerThanEntry(volume) || isInTheWay(volume) || (mayContradict && contradictsEntry(volume));
  });
}

/// Whatever makes a partition's volume writes over the start of an older one: the longer one is newer than its entry.
/// But nothing is ever written to a reserved one.
bool Hearing::isLongerThanEntry(const LostVolume& volume) const {
  return isWhole(volume) && std::ranges::any_of(entries_, [&](const GptSlot& entry) {
           const bool isReserved = entry.type == Fdisk::GptType::microsoftReserved && !volume.isChosen;
           return entry.inUse && !isReserved && entry.first == volume.first && entry.last + 1 < volume.end();
         });
}

/// Whether the GPT's copies would lie in it, and it may be the newer one.
bool Hearing::isInTheWay(const LostVolume& volume) const {
  // Entries that are lost were written over, by what lies there now.
  const bool counts = volume.standing != LostVolume::doubted || volume.isChosen || lostItsEntries_ ||
                      (wouldTakeEnd_ && reachesGptCopy(disk_, volume));
  const auto isMet = [&](const LostVolume& witness) { return witness.isChosen && overlap(volume, witness); };
  const bool liesThere = leavesEnd_ ? volume.first <= gptSectors(disk_) : liesWhereGptDoes(disk_, volume);
  return counts && liesThere && std::ranges::none_of(witnesses_, isMet);
}

bool Hearing::contradictsEntry(const LostVolume& volume) const {
  return (isWhole(volume) || volume.isChosen) && std::ranges::any_of(entries_, [&](const GptSlot& entry) {
           return entry.inUse && entry.first < volume.end() && entry.last >= volume.first && !isBorneOut(entry);
         });
}

}  // namespace

bool isGptRefuted(const stddisk& disk, unsigned index) {
  const DiskLayout& layout = disk.getLayout(index);
  if (!layout.gpt() || !layout.state.isStrayGpt || layout.state.origin != TableOrigin::planned) return false;
  // What is put into it now says nothing of its age.
  const DiskLayout& asRead = disk.getLayout(layoutAsRead);
  const Hearing hearing(disk, asRead.gpt() ? asRead : layout);
  return (!layout.state.mayBeGpt && !hearing.isGptBorneOut()) || hearing.isAnyAgainstGpt();
}

std::uint32_t getStyleToBe(const stddisk& disk, unsigned layout) {
  const bool staysGpt = disk.lastSector() > mbrLimit || disk.getLayout(layout).state.namesGpt;
  return isGptRefuted(disk, layout) && !staysGpt ? std::uint32_t{layoutMbr} : disk.getLayoutStyle(layout);
}

std::vector<SectorRange> partitionsBesideGpt(const stddisk& disk) {
  using Fdisk::Format::MbrEntry;
  const DiskLayout& asRead = disk.getLayout(layoutAsRead);
  const bool isLost = asRead.state.origin == TableOrigin::planned;
  std::vector<SectorRange> partitions;
  if (!asRead.gpt() || (isLost && !asRead.state.namesGpt)) return partitions;
  const auto add = [&](const MbrEntry& raw, std::uint64_t tableSector) {
    const std::uint64_t first = tableSector + raw.start.value(), count = raw.count.value();
    // Windows goes by the MBR alone: it may have made a partition longer there, or put one over others of the GPT. One
    // that is still empty has overwritten nothing of what begins in it.
    const auto isThere = [&](const GptSlot& slot) {
      if (!slot.inUse || slot.first > first || slot.last < first) return false;
      return slot.last + 1 >= first + count || (slot.first != first && !isBlank(*asRead.mbrTable->disk, slot.first));
    };
    const bool isPartition = raw.type != 0 && raw.type != MbrEntry::protectiveType && !raw.isLink();
    if (!isPartition || first == tableSector || first > disk.lastSector() || count == 0) return;
    if (isLost || std::ranges::none_of(asRead.gpt()->table->slots, isThere))
      partitions.emplace_back(first, first + count);
  };
  for (const MbrTableHolder::Entry& entry : asRead.mbrTable->getEntries()) {
    add(entry.raw, 0);
    if (!entry.raw.isLink()) continue;
    Medium medium(*asRead.mbrTable->disk);
    for (const Fdisk::Format::ExtendedTable& logical :
         Fdisk::Format::readExtendedTables(medium, entry.raw.start.value(), entry.raw.count.value())) {
      // Old systems left garbage in the last two slots.
      for (const MbrEntry& raw : std::span(logical.table.entries).first(2)) add(raw, logical.sector);
    }
  }
  return partitions;
}
