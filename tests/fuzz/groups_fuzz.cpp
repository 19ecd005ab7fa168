// Feeds groups of dynamic disks with changes, lost disks, cut stores and damaged databases.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>

#include "fdisk/format/mbr.h"
#include "fdisk/ldm/group/store.h"
#include "support/disk_group.h"
#include "support/memory_disk.h"

using namespace Fdisk::Ldm;
using Fdisk::LdmVolType;

namespace {

// Plays input bytes as a story told on four disks in memory and aborts when a rule breaks. Each
// step edits the group held in memory, stores it to the disks and reads it back, and the reading
// checks the state and contents of the volumes. Flags for damage, a missing disk and a cut store
// loosen those checks, as less can then be promised. The write budget is global and shared by the
// disks, so a store has to lift it again before it returns.
constexpr std::uint64_t sectors = 3200;
constexpr std::uint32_t diskCount = 4;

[[noreturn]] void complain(const char* rule) {
  std::fprintf(stderr, "%s\n", rule);
  std::abort();
}

/// All disks together still write so often, or one of them does so.
constexpr std::uint64_t noLimit = ~std::uint64_t{0};
// Counts calls, not sectors: with 2 left, two writes pass whatever their length and the third is
// refused. The value noLimit is a marker and isn't counted down.
std::uint64_t writesLeft = noLimit;
bool wasRefused = false;

class CutDisk final : public MemoryDisk {
 public:
  using MemoryDisk::MemoryDisk;
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // Reads, and writes to a disk that isn't limited, pass without using up the budget.
    if (operation != IoOp::Write || !isLimited || writesLeft == noLimit) {
      return MemoryDisk::io(operation, first, buffer, count);
    }
    wasRefused |= writesLeft == 0;
    if (writesLeft == 0) return Common::ErrorRecord::createSystemStatus(29);
    --writesLeft;
    return MemoryDisk::io(operation, first, buffer, count);
  }
  bool isLimited = true;
};

CutDisk makeDisk() {
  CutDisk disk(sectors);
  Fdisk::Format::MbrSector table{};
  table.bootSignature = Fdisk::Format::MbrSector::goodSignature;
  table.entries[0].type = 0x42;
  table.entries[0].start = 63;
  table.entries[0].count = sectors - 63;
  std::memcpy(disk.sector(0).data(), &table, sizeof table);
  return disk;
}

/// With an empty group, made once.
const std::vector<CutDisk>& emptyGroup() {
  static const std::vector<CutDisk> made = [] {
    std::vector<CutDisk> disks(diskCount, makeDisk());
    Fdisk::DM::SectorDisks byId;
    LdmDiskGroup group = LdmComputer().makeDefaultGroup();
    for (std::uint32_t id = 1; id <= diskCount; ++id) {
      byId[id] = &disks[id - 1];
      // The two regions meet without a gap: the private one starts at 3200 - 2048 = 1152, and the
      // public one covers 1089 sectors from 63, which also ends at 1152.
      addNewDisk(group, {.id = id, .privStart = sectors - 2048, .publicRegion = {63, sectors - 2048 - 63}});
    }
    for (LdmDisk& disk : group.disks) {  // a small database is read faster
      constexpr std::uint64_t areaSize = 32;
      disk.heads.vblkAreaSize = areaSize;
      disk.heads.toc.regions[0].size = areaSize;
      // Derived from the same areaSize as the two sizes above, so change them together.
      disk.heads.vmdb.lastVblkIndex = areaSize * sectorSize / vblkSize;
    }
    if (storeDatabase(group, byId).failed()) complain("a new group can't be stored");
    return disks;
  }();
  return made;
}

/// The same memory for each story: new memory for them takes longer than the rest of it.
std::vector<CutDisk>& emptyDisks() {
  static std::vector<CutDisk> disks;
  // Assigning over the old disks undoes what the last story wrote, damaged or limited. The vector
  // is shared, so only one story can be told at a time.
  disks = emptyGroup();
  return disks;
}

class GroupStory {
 public:
  explicit GroupStory(std::span<const std::uint8_t> bytes) : bytes_(bytes), disks_(emptyDisks()) {
    for (std::uint32_t id = 1; id <= diskCount; ++id) byId_[id] = &disks_[id - 1];
  }

  void tell() {
    const bool mayDamage = next() % 2;
    read();
    for (unsigned step = 0; step < 40 && !bytes_.empty(); ++step) {
      // Damage goes to the disks alone. The change that follows still works on the group as it was
      // last read, and the damage is met at the next read().
      if (mayDamage && next() % 3 == 0) damage();
      change();
    }
  }

 private:
  unsigned next() {
    // Used up input gives zeros, so a step that has begun can still finish.
    const unsigned byte = bytes_.empty() ? 0 : bytes_.front();
    if (!bytes_.empty()) bytes_ = bytes_.subspan(1);
    return byte;
  }

  // When damage leaves no group to be found, group_ stays as it was and the story goes on with
  // that.
  void read() {
    LdmComputer computer = startLdm(byId_);
    if (!computer.groups.empty()) {
      group_ = computer.groups.front();
    } else if (!isDamaged_) {
      complain("the group is gone");
    }
    for (const LdmVolume& volume : group_.volumes()) {
      const Vblk& record = *group_.records.findRecordByRid(volume.rid);
      const bool isReadable =
          volume.state == LdmVolumeState::Healthy || volume.state == LdmVolumeState::FailedRedundancy;
      // After a cut store, a volume that has lost only its redundancy will do; otherwise it must
      // be healthy. With damage or a disk away nothing is asked. isDiskAway_ stays set once a disk
      // has left, as it returns with old contents.
      if (!isDamaged_ && !isDiskAway_ && (wasCut_ ? !isReadable : volume.state != LdmVolumeState::Healthy)) {
        complain("a volume isn't healthy");
      }
      // A damaged record can claim any size. More than 3200 * 4 = 12800 sectors can't lie on these
      // disks, so it isn't read.
      if (!isReadable || volume.size > sectors * diskCount) continue;
      compare(volume.rid, VolumeOfGroup(group_, record, byId_).read(0, volume.size));
    }
  }

  /// What a change has added holds anything, and must stay from then on.
  void compare(std::uint64_t rid, const std::vector<std::byte>& data) {
    if (isDamaged_) return;
    if (data.empty()) complain("a volume can't be read");
    std::vector<std::byte>& known = contents_[rid];
    // Only the part that both have is compared, so growing and shrinking are allowed: with 6
    // sectors known and 9 read, the first 6 must match and all 9 are known from then on. A new
    // volume has nothing known and passes.
    const std::size_t common = std::min(known.size(), data.size());
    if (!std::equal(known.begin(), known.begin() + static_cast<std::ptrdiff_t>(common), data.begin())) {
      complain("a volume has other contents");
    }
    known = data;
  }

  std::uint64_t anyVolume() {
    const std::vector<LdmVolume> volumes = group_.volumes();
    return volumes.empty() ? 0 : volumes[next() % volumes.size()].rid;
  }
  SpaceRequests someDisks(std::uint64_t size) {
    SpaceRequests space;
    const unsigned chosen = next();
    for (const LdmDisk& disk : group_.disks) {
      // One bit for each disk: 6 is binary 110 and picks the disks with ids 1 and 2.
      if (chosen >> (disk.id % 8) & 1)
        space.push_back({.diskRid = disk.diskRid, .size = size, .plexNumber = 1 + next() % 2});
    }
    return space;
  }

  Common::Error makeVolume() {
    VolumeRequest request{
        .type = static_cast<LdmVolType>(next() % 9), .size = next() * 3, .stripeSize = 1 + next() % 16};
    request.space = someDisks(request.size);
    return CreateVolume(group_, request, made_);
  }

  void change() {
    const LdmDiskGroup before = group_;
    const std::uint64_t rid = anyVolume(), size = next() * 3;
    const Vblk* volume = group_.records.findRecordByRid(rid);
    made_ = 0;
    Common::Error error;
    switch (next() % 10) {
      case 0:
        error = DeleteVolume(group_, rid);
        break;
      case 1:
        error = ShrinkVolume(group_, rid, size);
        break;
      case 2:
        error =
            GrowVolume(group_, rid, size, someDisks(size), {.addsSubdisks = next() % 2 == 0, .mayChangeType = true});
        break;
      case 3:
        error = AddMirror(group_, rid, someDisks(size));
        break;
      case 4:
        // Without such a plex nothing is removed and no error is set, so the unchanged group is
        // stored.
        if (const Vblk* plex = volume ? group_.findPlexByNumber(*volume, 1 + next() % 2) : nullptr) {
          error = RemoveMirror(group_, rid, plex->rid);
        }
        break;
      case 5:
        error = ReplaceRAID5Column(group_, rid, next() % 4, 1 + next() % 12);
        break;
      case 6:
        error = ReactivateVolume(group_, rid);
        break;
      case 7:
        switchDisk();
        return read();
      default:
        error = makeVolume();
    }
    if (error.ok()) error = store();
    if (error.failed()) {
      // Whatever the failed change left half done in memory is dropped. read() then takes what the
      // disks hold, so this copy lasts only if no group is found there.
      group_ = before;
      return read();
    }
    read();
  }

  /// The power goes now and then, or one disk for a while.
  Common::Error store() {
    // 0 gives all disks one common budget, 1 limits a single disk, and 2 to 7 leave the store
    // undisturbed.
    const unsigned kind = next() % 8;
    if (kind < 2) {
      writesLeft = next();
      for (CutDisk& disk : disks_) disk.isLimited = kind == 0;
      if (kind == 1) disks_[next() % diskCount].isLimited = true;
    }
    wasRefused = false;
    const Common::Error error = storeDatabase(group_, byId_);
    // Even one refused write on one disk must make the whole store fail.
    if (wasRefused && error.ok()) complain("a failed write is hidden");
    wasCut_ = error.failed();
    // The budget is global, so without this it would also refuse writes of later steps and later
    // inputs.
    writesLeft = noLimit;
    return error;
  }

  /// One disk at a time is away, and comes back as it was.
  void switchDisk() {
    if (byId_.size() < diskCount) {
      for (std::uint32_t id = 1; id <= diskCount; ++id) byId_[id] = &disks_[id - 1];
    } else {
      byId_.erase(1 + next() % diskCount);
    }
    isDiskAway_ = true;
  }

  void damage() {
    constexpr std::uint64_t database = sectors - 2048;
    const std::uint64_t places[] = {
        0, 6, database + 1, database + 17, database + 18, database + 19, database + 20, sectors - 1};
    const std::uint64_t place = places[next() % std::size(places)];
    const unsigned offset = next() * 2 + next() % 2;
    const auto value = static_cast<std::byte>(next());
    // The low four bits choose the disks, which all get the same byte at the same place, so
    // several copies of the database can be damaged alike.
    const unsigned which = next();
    for (std::uint32_t i = 0; i < diskCount; ++i) {
      if (which >> i & 1) disks_[i].sector(place)[offset] = value;
    }
    isDamaged_ = true;
  }

  std::span<const std::uint8_t> bytes_;
  std::vector<CutDisk>& disks_;
  Fdisk::DM::SectorDisks byId_;
  LdmDiskGroup group_;
  std::map<std::uint64_t, std::vector<std::byte>> contents_;
  std::uint64_t made_ = 0;
  bool isDamaged_ = false, isDiskAway_ = false, wasCut_ = false;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  GroupStory({data, size}).tell();
  return 0;
}
