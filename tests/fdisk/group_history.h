// A group of dynamic disks that things happen to, and a model of its own of what its volumes should hold.
#pragma once

#include <map>
#include <optional>
#include <set>

#include "fdisk/core/locations.h"
#include "fdisk/ldm/records.h"
#include "support/paged_disk.h"
#include "volume_marks.h"

namespace Histories {

using Fdisk::LdmLocation;
using Fdisk::LdmVolType;
using Marks::Place;

struct Version {
  std::uint64_t length = 0;  // in sectors
  std::uint64_t stamp = 0;   // only disks with this one, or a newer, may know that it was written
};

struct Volume {
  LdmLocation::DatabaseGuid guid{};
  std::vector<Version> versions;  // the first is 1
  std::set<unsigned> newest;      // several where its disks were used apart, and none once it is deleted
  std::set<Place> places;
  std::set<Place> givenUp;     // which disks that were away may still take for the volume
  std::uint64_t deletion = 0;  // the last store that gave it up
  std::set<Place> alone;       // where it had no redundancy when it was last seen, so that nothing notes who writes it

  Version& version(unsigned number) { return versions[number - 1]; }
};

struct Slot {
  PagedDisk disk;
  bool hasTwin = false;                  // it was copied once, or put back to an old state
  unsigned identity = 0;                 // a copy has that of its original; 0 for a blank one
  std::uint64_t stamp = 0;               // of the last store that it took part in
  std::set<std::uint64_t> past;          // and of all before, as far as this disk can know of them
  std::set<std::uint64_t> line;          // those that its database comes from
  std::optional<std::ptrdiff_t> writes;  // of an image: how many there were by then after that last store
};

enum class Act {
  take,
  putBack,
  swap,  // those that are away come in place of those that are there
  create,
  remove,
  grow,
  shrink,
  mirror,
  unmirror,
  replace,  // a RAID-5 column
  reactivate,
  clear,
  makeBasic,
  add,      // a blank disk becomes a member of the group
  write,    // by another system
  copy,     // sector by sector; with a size, the copy is used in place of the disk
  keep,     // an image
  restore,  // from that image
  settle    // whatever can be asked of a group that is whole
};
constexpr std::uint64_t never = ~std::uint64_t{0};

struct Step {
  Act act{};
  unsigned volume = 0;
  std::vector<unsigned> disks;  // 0 is any that is missing
  std::uint64_t size = 0;       // or a column
  LdmVolType type{};
  std::uint64_t writes = never;  // until the power goes
  bool isElsewhere = false;      // another system makes the change, which doesn't note who was there
};

std::string tell(const Step& step);

struct Failure {
  std::string kind, what;
};

constexpr unsigned slotCount = 7;   // for disks
constexpr std::uint64_t unit = 96;  // of all sizes, in sectors: whole stripes for 2, 3 and 4 columns
constexpr std::uint64_t stripe = 8;
using Slots = std::set<unsigned>;
const Slots everySlot = {1, 2, 3, 4, 5, 6, 7};

class History {
 public:
  /// Of so many disks in one group.
  static const History& of(unsigned disks, bool isOfWindows = false);

  /// Does nothing where the step has become senseless. Throws a Failure.
  void run(const Step& step);

  std::string story;
  Slots present, members;  // members are all that aren't blank
  std::map<unsigned, Volume> volumes;
  std::map<unsigned, LdmLocation> shown;  // volumes by their numbers, as they are listed now
  std::map<unsigned, Slot> kept;
  std::set<unsigned> picked;  // volumes whose newest half the user has given up
  bool isApart = false;       // disks were used without those that knew better, or aren't the ones they seem to be

  std::uint64_t stampOf(const Slots& disks) const {
    std::uint64_t newest = 0;
    for (const unsigned disk : disks) newest = std::max(newest, slots_[disk].stamp);
    return newest;
  }
  /// Those that are there and have a part of it.
  std::vector<unsigned> disksOf(unsigned volume) const {
    Slots disks;
    const auto places = listed_.find(volume);
    if (places != listed_.end()) {
      for (const Place& place : places->second) disks.insert(place.disk);
    }
    return {disks.begin(), disks.end()};
  }

 private:
  struct Bench;

  bool makesSense(const Step& step) const;
  void handleDisks(const Step& step);
  void changeGroup(const Step& step);
  void change(const Step& step);
  std::set<Place> placesAway(unsigned volume);
  void forgetMembers(const std::array<Slot, slotCount + 1>& before, const Step& step);
  void create(Bench& bench, const Step& step);
  void readStamps();
  void numberDisksAsWindows();
  const Slot& newestOf(const Slots& disks) const;
  /// Whether those that are there don't know of its last store.
  bool wasUsedApart(unsigned disk) const;
  /// After this store, and before the next one.
  std::ptrdiff_t countWrites(std::uint64_t stamp) const;
  /// Of the disks that are there.
  struct Knowledge {
    std::uint64_t store = 0, newestStore = 0;  // their last one, and that of all disks
    Slots volumes;                             // whose newest data they know of
  };
  Knowledge look();
  void noteStore(const Knowledge& before);
  void forgetLost();
  void write(const Step& step);
  void fill(unsigned number);
  void settle();
  void settleApart();

  bool holds(const Place& place, unsigned volume, unsigned version) const;
  bool isAvailable(unsigned volume, unsigned version, const Slots& disks) const {
    return isAvailable(volume, version, disks, volumes.at(volume).places);
  }
  bool isAvailable(unsigned volume, unsigned version, const Slots& disks, const std::set<Place>& places) const;
  Slots availableVersions(unsigned volume, const Slots& disks);
  /// Whether a disk that is there can know of it.
  bool isKnown(unsigned volume, unsigned version);
  void list();
  void check();
  void checkVolume(unsigned number, const Fdisk::PSPortion& portion, const Bench& bench);
  void checkBrought(const Fdisk::PSPortion& portion);
  void checkHalves(unsigned number, unsigned version) const;

  std::array<Slot, slotCount + 1> slots_;
  unsigned nextIdentity_ = 1, nextExtra_ = 900;
  std::map<unsigned, unsigned> shownVersion_;
  std::map<unsigned, Slots> brought_;              // versions in volumes that disks have brought which were used apart
  std::set<LdmLocation::DatabaseGuid> unfilled_;   // may be of volumes whose creation was cut
  std::map<unsigned, std::set<Place>> listed_;     // the pieces that are there
  std::map<unsigned, std::vector<Place>> usable_;  // those that count as current
  std::set<std::uint64_t> unnoted_;                // stores of other systems
  std::uint32_t lastError_ = 0;
  bool wasCut_ = false;  // other systems refuse the group until this program has changed it
};

}  // namespace Histories
