// The drive letters that old systems would give, each family of them by its own rules.
#include <algorithm>

#include "engine/model/align.h"
#include "engine/model/computer.h"
#include "engine/model/letters.h"
#include "engine/model/partition_holder.h"
#include "engine/model/partition_types.h"

namespace {

/// Bits of the value beside a letter.
enum LetterValue : std::uint32_t { withBiosLimits = 1, outOfReach = 2 };

// With three fitting primaries A, B and C, of which B is active, `all` gives letters to A, B, C in
// this order, activeElseFirst to B alone, `first` to A alone, and activeThenOthers to B, A, C.
enum class Primaries { all, activeElseFirst, first, activeThenOthers };

struct Rule {
  unsigned set;
  std::initializer_list<std::uint8_t> types;
  Primaries primaries;
  bool followsLbaExtended;
  bool wholeTables;  // of the extended partition; else one drive of each
  bool leftOversLast;
  // Also turns the BIOS limits on, as assignEmulatedLetterSets hands it to LetterSet as `limits`.
  bool biosDisksOnly;
};

// A Rule holds only a view of its list. These live as long as the rules do; a list that ended
// earlier would leave its rule dangling.
constexpr std::initializer_list<std::uint8_t> fat16{0x01, 0x04, 0x06};
constexpr std::initializer_list<std::uint8_t> allFat{0x01, 0x04, 0x06, 0x0B, 0x0C, 0x0E};
constexpr std::initializer_list<std::uint8_t> fat16AndNtfs{0x01, 0x04, 0x06, 0x07};
constexpr std::initializer_list<std::uint8_t> allFatAndNtfs{0x01, 0x04, 0x06, 0x07, 0x0B, 0x0C, 0x0E};

constexpr Rule rules[] = {
    {1, fat16, Primaries::all, false, true, false, true},
    {2, fat16, Primaries::activeElseFirst, false, false, true, true},
    {3, allFat, Primaries::activeElseFirst, true, false, true, true},
    {4, fat16AndNtfs, Primaries::first, false, false, false, true},
    {6, fat16AndNtfs, Primaries::activeThenOthers, false, true, true, false},
    {7, allFatAndNtfs, Primaries::activeThenOthers, true, true, true, false},
};

/// Gives letters by one rule to the partitions of a list of disks.
class LetterSet {
 public:
  // The cursor is the caller's, so several sets can go on from one another. The flags are the
  // set's own: once outOfReach is in them, it marks every later letter of this set.
  LetterSet(const Rule& rule, std::uint8_t& cursor, bool limits)
      : rule_(rule), cursor_(cursor), limits_(limits), flags_(limits ? withBiosLimits : LetterValue{}) {}

  void assign(const DiskRefList& disks) {
    // All primaries go before any logical drive. Two disks with one fitting primary and one
    // fitting logical drive each get C and D for the primaries, then E and F.
    for (stddisk* disk : disks) assignPrimaries(*disk);
    // Each chain overwrites it, so it tells of the last link looked at; a disk without an extended
    // partition leaves it as it was.
    bool lastChainIsBeyond = false;
    for (stddisk* disk : disks) {
      if (disk->getCoveringType() == 0) assignLogical(*disk, lastChainIsBeyond);
    }
    if (!rule_.leftOversLast) return;
    if (lastChainIsBeyond && limits_) flags_ |= outOfReach;
    for (stddisk* disk : disks) {
      if (MbrTableHolder* table = disk->getMbrTableHolder()) giveToEach(*table, false, false, false);
    }
  }

 private:
  // A partition that already has a letter in this set doesn't count, which lets later passes pick
  // up just the rest.
  bool counts(const MbrTableHolder::Entry& entry) const {
    return entry.partition && entry.state == 0 && std::ranges::find(rule_.types, entry.raw.type) != rule_.types.end() &&
           !isDriveLetter(entry.partition->getLetter(rule_.set));
  }

  void give(MbrTableHolder& table, MbrTableHolder::Entry& entry, bool hasReach) {
    // Taken before the flags change: a logical partition of an LBA type marks those after it, not
    // itself. One of another type that ends beyond the limit marks only itself.
    std::uint32_t value = flags_;
    auto& partition = static_cast<BasePartitionHolder&>(*entry.partition);
    if (limits_ && isLbaPartitionType(entry.raw.type)) {
      if (!table.isRootTable()) flags_ |= outOfReach;
    } else if (limits_ && !hasReach && isBeyond(*table.getDisk(), partition.first + partition.count - 1)) {
      value |= outOfReach;
    }
    partition.assignNextLetter(rule_.set, cursor_, value);
  }

  /// Answers whether any entry got a letter.
  bool giveToEach(MbrTableHolder& table, bool activeOnly, bool firstOnly, bool hasReach) {
    bool given = false;
    for (MbrTableHolder::Entry& entry : table.getEntries()) {
      if (!counts(entry) || (activeOnly && entry.raw.status < 0x80)) continue;
      give(table, entry, hasReach);
      given = true;
      if (firstOnly) break;
    }
    return given;
  }

  // A limit of 0 means none. The limit itself is still within reach.
  static bool isBeyond(const stddisk& disk, std::uint64_t sector) { return disk.biosLimit && sector > disk.biosLimit; }

  void assignPrimaries(stddisk& disk) {
    MbrTableHolder* table = disk.getMbrTableHolder();
    if (!table) return;
    switch (rule_.primaries) {
      case Primaries::activeElseFirst:
        if (!giveToEach(*table, true, true, false)) giveToEach(*table, false, true, false);
        break;
      case Primaries::first:
        giveToEach(*table, false, true, false);
        break;
      case Primaries::activeThenOthers:
        giveToEach(*table, true, false, false);
        [[fallthrough]];
      case Primaries::all:
        giveToEach(*table, false, false, false);
        break;
    }
    disk.getRootHolder()->assignSetLetters(rule_.set, cursor_);
  }

  /// The way to the next table of the chain, past those that the system doesn't know.
  const MbrTableHolder::Entry* findExtended(MbrTableHolder& table) const {
    const auto& entries = table.getEntries();
    const auto found = std::ranges::find_if(entries, [&](const MbrTableHolder::Entry& entry) {
      const bool isKnown = entry.raw.type == 0x05 || (entry.raw.type == 0x0F && rule_.followsLbaExtended);
      return entry.table && entry.state == 0 && isKnown;
    });
    return found == entries.end() ? nullptr : &*found;
  }

  void assignLogical(stddisk& disk, bool& isBeyondReach) {
    bool hasReach = false;
    for (MbrTableHolder* table = disk.getMbrTableHolder(); table;) {
      const MbrTableHolder::Entry* extended = findExtended(*table);
      if (!extended) return;
      if (extended->raw.type == 0x0F) {
        if (table->isRootTable()) {
          // Type 0x0F in the MBR lifts the sector and cylinder checks for the rest of this disk's
          // chain.
          hasReach = true;
        } else if (limits_) {
          flags_ |= outOfReach;
        }
      }
      std::uint64_t start = extended->table->first;
      isBeyondReach = limits_ && !hasReach && isBeyond(disk, start);
      // The chain ends here: this table and those behind it get no letters in this pass.
      if (isBeyondReach) return;
      // Before the letters are given, so a table that doesn't start on a cylinder marks its own
      // partitions, too.
      if (limits_ && !hasReach && !alignSectorByGeometry(isCylinderStart, start, disk.geometry())) flags_ |= outOfReach;
      table = extended->table.get();
      giveToEach(*table, false, !rule_.wholeTables, hasReach);
    }
  }

  const Rule& rule_;
  std::uint8_t& cursor_;
  const bool limits_;
  std::uint32_t flags_;
};

}  // namespace

void assignEmulatedLetterSets(lu_computer& computer, const DiskRefList& biosDisks) {
  DiskRefList inOrder, byInterface;
  listDisksBiosThenOthers(inOrder, computer, biosDisks);
  listDisksBiosFirst(byInterface, computer, biosDisks);
  for (const Rule& rule : rules) {
    const bool alsoWithoutLimits = rule.primaries == Primaries::activeElseFirst;
    std::uint8_t cursor = 'C';
    LetterSet(rule, cursor, rule.biosDisksOnly).assign(rule.biosDisksOnly ? biosDisks : inOrder);
    if (alsoWithoutLimits) {
      // Goes on at the same cursor, one disk at a time, for what the limits or the list of BIOS
      // disks left without a letter.
      for (stddisk* disk : byInterface) LetterSet(rule, cursor, false).assign({disk});
    }
    for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
      if (!disk->isLetterlessDisk()) continue;
      // Such a disk is taken by itself: what it got above is dropped, and its letters begin at C
      // again.
      for (holder* item = disk->holders.head; item; item = item->link.next) item->setLetter(rule.set, noLetter, 0);
      cursor = 'C';
      LetterSet(rule, cursor, rule.biosDisksOnly).assign({disk});
      if (alsoWithoutLimits) LetterSet(rule, cursor, false).assign({disk});
    }
  }
}
