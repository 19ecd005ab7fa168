// Groups of dynamic disks with a past: damaged databases, and disks that were away or were used apart.
#include <gmock/gmock.h>

#include <chrono>
#include <cstring>
#include <thread>

#include "core_support.h"
#include "fdisk/ldm/driver/op_request.h"
#include "fdisk/ldm/group/allocation.h"
#include "fdisk/ldm/group/store.h"
#include "fdisk/ldm/group/vblk_image.h"
#include "fdisk/ldm/store_log.h"
#include "support/disk_group.h"
#include "texts/ldm_errors.h"

namespace {

using namespace Fdisk::Ldm;
using Fdisk::LdmVolType;

// Names a volume by its number in the database and its size in sectors. The expected content
// follows from these two alone, so a test can compare it long after the volume was made. A byte
// depends on the number and its offset, not on the size: after a shrink from 300 to 200 sectors,
// setting size to 200 yields just the start of the same content.
struct Volume {
  std::uint64_t rid, size;

  /// What a test writes there.
  std::vector<std::byte> data() const {
    // Size counts sectors, so 300 sectors of 512 bytes make 153600 bytes here.
    std::vector<std::byte> bytes(size * sectorSize);
    // The sum is cut to its low eight bits. The sector index is added so that sectors differ
    // although i itself repeats after 256 bytes: for rid 5, sector 0 begins with 155, and sector 1
    // with 155 + 1 + 512, which is 156. Data that is read from the wrong sector or from another
    // volume is noticed this way.
    for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<std::byte>(rid * 31 + i / sectorSize + i);
    return bytes;
  }
};

// Goes through the portions that the bench shows and keeps those whose LDM location carries the
// GUID. One volume can appear several times, for instance when two halves of a mirror are shown
// apart. The pointers lead into the bench's own list, so the tests ask again after they have
// changed something through the bench.
std::vector<const Fdisk::PSPortion*> portionsOf(const CoreBench& core, const RecordGuid& volume) {
  std::vector<const Fdisk::PSPortion*> found;
  for (const auto& [id, portion] : core.head()) {
    // A free portion belongs to no volume, so its location isn't asked for. A location of another
    // kind gives a null pointer and is passed over as well.
    const auto* location = portion.freeSpace ? nullptr : portion.locationAs<Fdisk::LdmLocation>();
    if (location && location->volumeGuid == volume) found.push_back(&portion);
  }
  return found;
}

// The helpers share one set of disk images, of which some can be away. Each change reads the group
// anew from the disks that are there, alters it in memory and stores it back to those same disks.
// A past is therefore built by switching disks with take, putBack or keepOnly between changes.
// Disk ids start at 1 and go on with copies that are added later. A fatal assertion in a helper
// ends only the helper, not the test.
class GroupWithAPast : public testing::Test {
 protected:
  void makeGroup(int count) {
    // Drops the images of an earlier round, copies included, so a test can call this in a loop and
    // find ids 1 to count again.
    disks = {};
    for (int i = 0; i < count; ++i) disks.add();
    disks.makeGroup();
  }

  /// On these disks, in the room that is free first.
  Volume make(LdmVolType type, std::uint64_t size, const std::vector<std::uint32_t>& ids, bool reactivates = false) {
    // The group comes from the disks that are there now. Disks that are away don't hear of the new
    // volume, and that is how most tests let a disk miss a change.
    LdmDiskGroup group = disks.read();
    VolumeRequest request{.type = type, .size = size, .reactivatesDisks = reactivates};
    // Only a spanned volume gets its shares spelled out: 400 sectors on two disks make 200 for
    // each. The division drops a remainder, so the size should be a multiple of the number of
    // disks. Other types pass 0 and leave the share to CreateVolume.
    const std::uint64_t share = type == LdmVolType::Spanned ? size / ids.size() : 0;
    // The disk is dereferenced without a check, so the group has to know the ids, though a disk
    // may be one that stays out.
    for (const std::uint32_t id : ids) request.space.push_back({group.findDiskById(id)->diskRid, share});
    Volume volume{0, size};
    // An EXPECT rather than an ASSERT, because a fatal assertion can't be used in a function that
    // returns a value. Tests without expectations of their own rely on this line and the next to
    // notice a refused change.
    EXPECT_EQ(CreateVolume(group, request, volume.rid).code(), 0u);
    EXPECT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
    // The content goes through the layout of the changed group, so it lands on the pieces that
    // were just stored. From here on isThere can tell whether the volume survived.
    VolumeOfGroup(group, *group.records.findRecordByRid(volume.rid), disks.sectors()).write(0, volume.data());
    return volume;
  }
  bool isThere(const Volume& volume) const {
    // Reads the group from the disks each time, so the answer depends on which of them are there
    // at the moment.
    const LdmDiskGroup group = disks.read();
    const Vblk* record = group.records.findRecordByRid(volume.rid);
    // An unknown volume gives false. One that can't be read gives an empty result, which differs
    // from the expected content and so gives false, too.
    return record && VolumeOfGroup(group, *record, disks.sectors()).read(0, volume.size) == volume.data();
  }

  void remove(std::uint64_t volumeRid) {
    LdmDiskGroup group = disks.read();
    ASSERT_EQ(DeleteVolume(group, volumeRid, true).code(), 0u);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  }
  std::vector<Fdisk::LdmExtentEntry> piecesOf(const Volume& volume) const {
    // The group must know the volume. The entries are returned by value, so a test can keep them
    // and look at the same sectors after the volume is gone from the database.
    const LdmDiskGroup group = disks.read();
    return group.GetVolumeLayout(*group.records.findRecordByRid(volume.rid));
  }
  /// Whether the disks hold what they had of a spanned volume, whatever their group says of it.
  bool holdsPieces(const Volume& volume, const std::vector<Fdisk::LdmExtentEntry>& pieces) const {
    const std::vector<std::byte> data = volume.data();
    // Looks at the last sector of each piece, directly in the image of its disk. For a spanned
    // volume of 400 sectors on two disks, the second piece has offset 200 and size 200, so its
    // last sector is compared with sector 399 of the content. This relies on pieces that hold
    // consecutive sectors, as those of a spanned volume do.
    return std::ranges::all_of(pieces, [&](const Fdisk::LdmExtentEntry& piece) {
      const std::vector<std::byte> last = disks.image(piece.diskId).sector(piece.start + piece.size - 1);
      return std::ranges::equal(
          last, std::span(data).subspan((piece.volumeOffset + piece.size - 1) * sectorSize, sectorSize));
    });
  }

  /// Of the disk with this piece, from before the volume was last written.
  void addOlderCopy(const Fdisk::LdmExtentEntry& piece) {
    const DiskImage& disk = disks.image(piece.diskId);
    // The second argument is a number of sectors, so the last sector plus one gives a copy of the
    // same size.
    const std::uint32_t copy = disks.addCopy(disk.path(), disk.lastSector() + 1);
    // Blanks the first sector of the piece on the copy only. The copy's database still looks like
    // that of the disk, so just the content shows from which of the two something was read.
    disks.image(copy).setSector(piece.start, std::vector<std::byte>(sectorSize));
  }

  /// All others are away from here on.
  void keepOnly(const std::vector<std::uint32_t>& ids) {
    // Takes away copies as well, since they count among the images. Afterwards exactly the listed
    // disks are there, whatever was there before.
    for (std::uint32_t id = 1; id <= disks.images().size(); ++id) disks.take(id);
    for (const std::uint32_t id : ids) disks.putBack(id);
  }
  /// The disk leaves the group, and may be missing.
  std::uint32_t release(const std::string& diskGuid, bool clears = false) {
    // The bench gets only the disks that are there; the group can still list the one to release as
    // missing.
    std::vector<Fdisk::SimpleDisk*> there;
    for (const auto& [id, sectors] : disks.sectors()) there.push_back(sectors);
    CoreBench core(there);
    const LdmDiskGroup group = disks.read();
    // The id is looked up by GUID in the group as it is now, because a missing disk has no image
    // among those passed to the bench. The group must list it, for the result is dereferenced
    // unchecked.
    const std::uint32_t id = std::ranges::find(group.disks, diskGuid, &LdmDisk::diskGuid)->id;
    // Two ways out of the group: clearing the disk, or making it basic. Either way the result is a
    // code, and 0 means that the disk has left.
    return clears ? core.clear(id) : CoreBench::reasonOf([&] { Fdisk::Operation::makeDiskBasic(core.computer, id); });
  }
  /// Whatever changes, the group is stored.
  void store(std::uint32_t id) { make(LdmVolType::Simple, 100, {id}, true); }
  /// A mirror that the disk should get a half of, but the store doesn't reach it any more.
  void storeWhileUnplugging(std::uint32_t id) {
    // Notes how many writes the image has had, lets the whole store run, and then takes back what
    // came after that mark. Disk 1 keeps the new state with the mirror, while the given disk is as
    // it was before. Disk 1 must therefore be there.
    const std::size_t before = disks.image(id).writes().size();
    make(LdmVolType::Mirrored, 100, {1, id}, true);
    disks.image(id).cutAfter(before);
  }
  void reactivate(const Volume& volume) {
    // After this the halves or columns should agree again. The content is copied while the group
    // is stored, so a cut in between can leave a half that is only partly new.
    LdmDiskGroup group = disks.read();
    ASSERT_EQ(ReactivateVolume(group, volume.rid).code(), 0u);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  }
  /// Writes the first sector of the half on this disk, as other systems do while the other is missing.
  std::vector<std::byte> writeHalf(const Volume& mirror, std::uint32_t id) {
    // Goes past the group straight to the image, so no database learns that this half is newer.
    // The sector is returned for comparison with firstSectorOf. A disk without a piece of the
    // mirror is left as it is.
    std::vector<std::byte> newer(sectorSize, std::byte{7});
    for (const Fdisk::LdmExtentEntry& half : piecesOf(mirror)) {
      if (half.diskId == id) disks.image(id).setSector(half.start, newer);
    }
    return newer;
  }
  /// Nothing where the volume can't be read.
  std::vector<std::byte> firstSectorOf(const RecordGuid& volume) const {
    const LdmDiskGroup group = disks.read();
    const Vblk* record = group.findVolumeByGuid(volume);
    // Asks by GUID, because a volume that comes back with its disk may get another number. The
    // result is empty both for an unknown volume and for one that can't be read.
    return record ? VolumeOfGroup(group, *record, disks.sectors()).read(0, 1) : std::vector<std::byte>();
  }
  // Must be asked while the group that is there knows the number. The GUID then stays usable when
  // the volume gets another number.
  RecordGuid guidOf(const Volume& volume) const { return disks.read().findLdmVolumeByRid(volume.rid)->guid; }

  /// 0 where the group doesn't know the volume.
  std::uint32_t firstDiskOf(const RecordGuid& volume) const {
    const LdmDiskGroup group = disks.read();
    const Vblk* record = group.findVolumeByGuid(volume);
    // The first entry of the layout decides, so for a volume with a single piece this is the disk
    // that holds it.
    return record ? group.GetVolumeLayout(*record).front().diskId : 0;
  }
  // Uses only the number, which is why some tests pass a volume without a size. The group must
  // know it, for the result is dereferenced unchecked.
  LdmVolumeState stateOf(const Volume& volume) const { return disks.read().findLdmVolumeByRid(volume.rid)->state; }

  void addHalf(const Volume& mirror, std::uint32_t id) {
    // The new half takes the whole size of the volume on one disk. The group is stored at once,
    // and the tests expect the content there afterwards.
    LdmDiskGroup group = disks.read();
    ASSERT_EQ(AddMirror(group, mirror.rid, {{group.findDiskById(id)->diskRid, mirror.size}}).code(), 0u);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  }
  /// In a group of three disks: one half lies on the first two, the other on the third.
  Volume makeUnevenMirror() {
    // Makes the group itself, so it also begins a new round in a loop. Disks 1 and 2 hold 200
    // sectors each and disk 3 all 400. Losing disk 1 or 2 therefore spoils one half, while disk 3
    // alone is enough to read the volume.
    makeGroup(3);
    const Volume mirror = make(LdmVolType::Spanned, 400, {1, 2});
    addHalf(mirror, 3);
    return mirror;
  }
  /// Takes from a mirror its half on that disk; 0: on the missing one.
  void giveUpHalf(const Volume& mirror, std::uint32_t id = 0) {
    LdmDiskGroup group = disks.read();
    const Vblk& record = *group.records.findRecordByRid(mirror.rid);
    // With 0 the last disk of the group's list is taken, which counts on a missing one standing
    // there. Where several are missing, it has to be the one with a part of the half that should
    // go.
    const LdmDisk& disk = id ? *group.findDiskById(id) : group.disks.back();
    const std::uint32_t half = group.plexNumberOnDisk(record, disk.diskRid);
    // The number of the half on that disk is turned into the record's own number first, as
    // RemoveMirror asks for that one. All disks that are there learn of the removal, and the one
    // that held the half doesn't if it is away.
    ASSERT_EQ(RemoveMirror(group, mirror.rid, group.findPlexByNumber(record, half)->rid).code(), 0u);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  }

  Fdisk::Parameters requestFor(CoreBench& core, const Volume& volume) {
    // The volume is named the way the program shows it, by an id that belongs to this bench. The
    // request is good for this bench only, and the volume must be shown at least once.
    const std::uint64_t portion = portionsOf(core, guidOf(volume)).front()->id();
    Fdisk::Parameters parameters = core.request();
    parameters.set(Fdisk::Keys::volumeId, Fdisk::volumeOfPortion(core.computer, portion).id());
    return parameters;
  }

  /// As a user does, with the first two disks there. Returns why it is refused.
  std::uint32_t askForSize(const Volume& volume, std::uint64_t size, std::deque<Fdisk::LdmOpRequest> space = {}) {
    // Works through the user's commands instead of the group functions, with just the images 1 and
    // 2, even where more are there.
    CoreBench core({&disks.image(1), &disks.image(2)});
    Fdisk::Parameters parameters = requestFor(core, volume);
    parameters.set(Fdisk::Keys::volumeSize, size);
    // With space the request also allows another volume type and names the disks to use. Without
    // it only the size changes, as for a shrink.
    if (!space.empty()) {
      parameters.set(Fdisk::Keys::modifyVolumeType, true);
      parameters.set(Fdisk::Keys::opRequest, std::move(space));
    }
    parameters.set(Fdisk::Keys::realOperation, true);
    // The failed change is turned into an exception and back into its code, so a refusal gives
    // that code and success gives 0.
    return CoreBench::reasonOf([&] { Fdisk::throwIfFailed(core.stage.Change(parameters)); });
  }

  /// Lets the power go at each write of a change to the first two disks, and looks at them.
  template <class Change, class Check>
  void cutEverywhere(Change&& change, Check&& check) {
    // Allows 0 writes, then 1, then 2 and so on, until a store gets through. That last, complete
    // store is checked, too. If a store needs 20 writes on both disks together, 21 rounds run, the
    // last with 20 writes allowed and no failure.
    for (int writes = 0, failures = 1; failures != 0; ++writes) {
      // Sets the mark to which the cut at the end of the round goes back, so each round starts
      // from the same content.
      for (const auto& image : disks.images()) image->forgetWrites();
      int left = writes;
      // Both disks use up the same counter, so the power goes for both at one moment and not after
      // so many writes on each.
      FailingDisk first(disks.image(1), left), second(disks.image(2), left);
      LdmDiskGroup group = disks.read();
      ASSERT_EQ(change(group).code(), 0u);
      Fdisk::DM::SectorDisks failing = disks.sectors();
      // Puts the failing disks in place of the first two. Any other disk gets its writes as usual
      // and may finish the store that these two haven't. Both must be there when this runs.
      failing[1] = &first;
      failing[2] = &second;
      failures = storeDatabase(group, failing).failed();
      SCOPED_TRACE(writes);
      // The check sees what the cut left on the images. It may take disks away and change the
      // group, but it must put the disks back, because the cut below restores only contents and
      // not which disks are there.
      check();
      for (const auto& image : disks.images()) image->cutAfter(0);
    }
  }

  // The state on which the helpers work: the images with their logs of writes, and which of them
  // are there.
  DynamicDisks disks;
};

std::vector<std::byte> damage(std::vector<std::byte> sector, std::size_t from) {
  // Flips bits by a pattern that depends on the position, so the damage is neither blank nor
  // constant. The first byte changes for the offsets used here: 0 gives 1, 16 gives 113, 0x2E
  // gives 67 and 0x11B gives 190, each cut to eight bits. What lies before the offset stays, so a
  // structure can keep its signature and still be wrong.
  for (std::size_t i = from; i < sector.size(); ++i) sector[i] ^= static_cast<std::byte>(i * 7 + 1);
  return sector;
}

TEST_F(GroupWithAPast, LosesNothingWithOneDamagedSector) {
  // One MBR and one GPT disk, since their headers and databases lie in different places.
  for (const bool isGpt : {false, true}) disks.add(isGpt);
  disks.makeGroup();
  const Volume volumes[] = {make(LdmVolType::Simple, 500, {1}), make(LdmVolType::Simple, 500, {2}),
                            make(LdmVolType::Mirrored, 300, {1, 2}), make(LdmVolType::Spanned, 400, {1, 2})};
  for (const LdmDisk& disk : disks.read().disks) {
    // Collects the sectors with copies of the header, the TOC blocks and the start of the record
    // area. The TOC sectors count from the start of the private region, the others from the start
    // of the disk, hence the sum in just one line.
    std::vector<std::uint64_t> places = disk.privHeadSectors();
    for (const std::uint64_t toc : tocBlockSectors) places.push_back(disk.privStart() + toc);
    // Index 0 is the VMDB itself, and the records follow in the sectors behind it.
    for (std::uint64_t i = 0; i < 5; ++i) places.push_back(disk.heads.vblkAreaStart + i);
    for (const std::uint64_t place : places) {
      const std::vector<std::byte> sound = disks.image(disk.id).sector(place);
      // Offset 0 spoils the whole sector. The others keep more and more of its beginning, so a
      // reader that looks at a signature alone is caught out.
      for (const std::size_t from : {0, 16, 0x2E, 0x11B}) {
        SCOPED_TRACE(testing::Message() << "disk " << disk.id << ", sector " << place << " from byte " << from);
        for (const auto& image : disks.images()) image->forgetWrites();
        disks.image(disk.id).setSector(place, damage(sound, from));
        for (const Volume& volume : volumes) EXPECT_TRUE(isThere(volume)) << volume.rid;
        // A change must not spread the damage, nor make it look sound.
        const Volume added = make(LdmVolType::Simple, 100, {3 - disk.id});
        for (const Volume& volume : volumes) EXPECT_TRUE(isThere(volume)) << volume.rid << " after a change";
        EXPECT_TRUE(isThere(added));
        // First the writes of the change are taken back, then the damaged sector gets its sound
        // content again. The next offset starts from a group with one damage at most.
        for (const auto& image : disks.images()) image->cutAfter(0);
        disks.image(disk.id).setSector(place, sound);
      }
    }
  }
}

// Stands before an image and fails each read that touches one sector, while writes go through even
// there. The failure concerns the whole request: when a larger block is read, nothing of it
// arrives.
struct DiskWithABadSector : Fdisk::SimpleDisk {
  DiskWithABadSector(DiskImage& disk, std::uint64_t sector) : image(disk), bad(sector) {
    // Takes over the dimensions of the image, so whoever reads the disk finds its structures in
    // the same places.
    sectorSize_ = image.sectorSize();
    lastSector_ = image.lastSector();
    geometry_ = image.geometry();
  }
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // The range is half open. A read of 4 sectors from sector 10 covers 10 to 13, so it fails for
    // a bad sector 13 but not for 14.
    const bool isHit = operation == IoOp::Read && first <= bad && bad < first + count;
    return isHit ? Common::ErrorRecord::createSystemStatus(5) : image.io(operation, first, buffer, count);
  }
  DiskImage& image;
  std::uint64_t bad;
};

// Disk 2 has missed five stores and gets all of them at once when a volume is put on it. That
// rewrites its database, and a cut at any write in between must leave one from which its old
// volume can be read, without help from disk 1.
TEST_F(GroupWithAPast, LosesNothingWithADiskThatIsUnpluggedAgainWhileItLearnsWhatItMissed) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Simple, 300, {2});
  disks.take(2);
  for (int i = 0; i < 5; ++i) make(LdmVolType::Simple, 100, {1});
  disks.putBack(2);
  disks.image(2).forgetWrites();
  LdmDiskGroup group = disks.read();
  std::uint64_t rid = 0;
  // The volume goes to disk 2, so the store has to bring this disk up to date.
  ASSERT_EQ(CreateVolume(group, {.size = 100, .space = {{group.findDiskById(2)->diskRid}}}, rid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.take(1);
  // Goes backwards, from all writes but one down to none, because a cut can only shorten what is
  // left of the log. With 12 writes the rounds keep 11, 10 and so on down to 0.
  for (std::size_t writes = disks.image(2).writes().size(); writes-- != 0;) {
    disks.image(2).cutAfter(writes);
    EXPECT_TRUE(isThere(volume)) << "after " << writes << " writes";
  }
}

// A single sector can't be read, among the headers, the TOC blocks or the first two sectors of the
// log. The other copies must be enough to read the group, to delete a volume and to store the
// result.
TEST_F(GroupWithAPast, CanBeChangedWhereOneCopyOfASectorCantBeRead) {
  disks.add();
  const LdmDisk disk = disks.makeGroup().disks.front();
  const Volume volume = make(LdmVolType::Simple, 300, {1});
  std::vector<std::uint64_t> places = disk.privHeadSectors();
  for (const std::uint64_t toc : tocBlockSectors) places.push_back(disk.privStart() + toc);
  for (const std::uint64_t i : {0, 1}) places.push_back(disk.heads.klogStart + i);
  for (const std::uint64_t place : places) {
    SCOPED_TRACE(place);
    for (const auto& image : disks.images()) image->forgetWrites();
    DiskWithABadSector dying(disks.image(1), place);
    // Reads through the failing disk and not through the fixture, so the bad sector is met while
    // reading as well as while storing.
    LdmDiskGroup group = startLdm({{1, &dying}}).groups.at(0);
    ASSERT_EQ(DeleteVolume(group, volume.rid).code(), 0u);
    EXPECT_EQ(storeDatabase(group, {{1, &dying}}).code(), 0u);
    // Read from the plain image again, which has no bad sector. So this also shows that the
    // failing read left nothing old behind.
    EXPECT_TRUE(disks.read().volumes().empty());
    for (const auto& image : disks.images()) image->cutAfter(0);
  }
}

// Combines two misfortunes: a store that was cut anywhere, and a lost sector with records on one
// disk. The records then have to come from the other disk, though the two databases may stem from
// before and after the store.
TEST_F(GroupWithAPast, LosesNothingWithADamagedRecordAfterACut) {
  makeGroup(2);
  const Volume volumes[] = {make(LdmVolType::Simple, 300, {1}), make(LdmVolType::Simple, 300, {2})};
  const Volume deleted = make(LdmVolType::Simple, 100, {2});
  const auto check = [&] {
    for (const LdmDisk& disk : disks.read().disks) {
      // The sector right behind the VMDB. It is blanked on one disk at a time and put back, so the
      // other disk has its whole area.
      const std::uint64_t place = disk.heads.vblkAreaStart + 1;
      const std::vector<std::byte> sound = disks.image(disk.id).sector(place);
      disks.image(disk.id).setSector(place, std::vector<std::byte>(sectorSize));
      for (const Volume& volume : volumes) EXPECT_TRUE(isThere(volume)) << "disk " << disk.id;
      disks.image(disk.id).setSector(place, sound);
    }
  };
  cutEverywhere([&](LdmDiskGroup& group) { return DeleteVolume(group, deleted.rid); }, check);
}

// Disk 2 is used alone, then with disk 1, then alone again. Disk 1 thus has a database that is
// newer than its half but older than that of disk 2. Whichever of its records is lost, the mirror
// must still be read with the help of disk 2.
TEST_F(GroupWithAPast, ReadsAMirrorWhoseOldHalfIsOnADiskThatLacksARecord) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  // Only the first element names its type. The braced ones after it take it from there, since a
  // braced list alone gives the compiler no type to deduce.
  for (const std::vector<std::uint32_t>& there : {std::vector<std::uint32_t>{2}, {1, 2}, {2}}) {
    keepOnly(there);
    store(2);
  }
  disks.putBack(1);
  const std::uint64_t first = disks.read().findDiskById(1)->heads.vblkAreaStart + 1;
  for (std::uint64_t place = first; place < first + 3; ++place) {
    const std::vector<std::byte> sound = disks.image(1).sector(place);
    // Blanks one record slot at a time, so the rest of the sector stays sound and the loss looks
    // like a single missing record.
    for (std::size_t slot = 0; slot < sectorSize; slot += vblkSize) {
      std::vector<std::byte> sector = sound;
      std::fill_n(sector.begin() + static_cast<std::ptrdiff_t>(slot), vblkSize, std::byte{});
      disks.image(1).setSector(place, sector);
      EXPECT_TRUE(isThere(mirror));
    }
    disks.image(1).setSector(place, sound);
  }
}

// Two of three databases agree, and on disk 1 a single byte differs. The two must win, wherever
// the byte lies.
TEST_F(GroupWithAPast, FollowsMostDisksWhereAByteOfARecordDiffers) {
  makeGroup(3);
  const Volume volumes[] = {make(LdmVolType::Simple, 300, {1}), make(LdmVolType::Spanned, 300, {1, 2, 3})};
  const std::uint64_t area = disks.read().findDiskById(1)->heads.vblkAreaStart;
  for (std::uint64_t place = area + 1; place < area + 5; ++place) {
    const std::vector<std::byte> sound = disks.image(1).sector(place);
    // Tries each fifth byte, which hits the different fields of the records without a round for
    // each single byte.
    for (std::size_t byte = 0; byte < sectorSize; byte += 5) {
      std::vector<std::byte> sector = sound;
      sector[byte] ^= std::byte{0x55};
      disks.image(1).setSector(place, sector);
      for (const Volume& volume : volumes) EXPECT_TRUE(isThere(volume)) << place << ", byte " << byte;
    }
    disks.image(1).setSector(place, sound);
  }
}

TEST_F(GroupWithAPast, ReadsALoneDiskWithADamagedVmdb) {
  disks.add();
  const std::uint64_t place = disks.makeGroup().disks.front().heads.vblkAreaStart;
  const Volume volume = make(LdmVolType::Simple, 500, {1});
  // The damage starts with the GUID of the group, so the beginning of the VMDB is still
  // recognised. There is no second disk from which the rest could come. The sector is read at this
  // point, after the volume was stored, so the damage hits the current state.
  disks.image(1).setSector(place, damage(disks.image(1).sector(place), offsetof(Vmdb, dgGuid)));
  EXPECT_TRUE(isThere(volume));
}

// The copy has no end, and with it no complete database. It takes the place of disk 1 as image 3,
// and the volumes with a part on it must be read with what disk 2 knows, also after another store.
TEST_F(GroupWithAPast, ReadsADiskThatWasCopiedToASmallerOne) {
  makeGroup(2);
  const Volume simple = make(LdmVolType::Simple, 500, {1}), spanned = make(LdmVolType::Spanned, 400, {1, 2});
  disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() - 1000);  // in the middle of the database
  disks.take(1);
  EXPECT_TRUE(isThere(simple));
  EXPECT_TRUE(isThere(spanned));
  make(LdmVolType::Simple, 100, {2});
  EXPECT_TRUE(isThere(simple));
}

// A disk whose half was given up while it was away has nothing that the others lack. It must not
// be kept out, neither at once nor after the volume has shrunk meanwhile.
TEST_F(GroupWithAPast, TakesADiskBackWhoseHalfOfAMirrorWasGivenUp) {
  makeGroup(3);
  Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(1);
  giveUpHalf(mirror);
  disks.putBack(1);
  LdmDiskGroup group = disks.read();
  EXPECT_FALSE(group.findDiskById(1)->past.hasOwnData());
  disks.take(1);
  group = disks.read();
  // The expected content shrinks with the volume. A byte doesn't depend on the size, so the first
  // 200 sectors stay valid.
  mirror.size = 200;
  ASSERT_EQ(ShrinkVolume(group, mirror.rid, mirror.size).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.putBack(1);
  group = disks.read();
  EXPECT_FALSE(group.findDiskById(1)->past.hasOwnData()) << "after a shrink";
  const SpaceRequests back = {{group.findDiskById(1)->diskRid, mirror.size}};
  ASSERT_EQ(AddMirror(group, mirror.rid, back).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  // Without disk 2 the content can only come from the half that was just added on disk 1.
  disks.take(2);
  EXPECT_TRUE(isThere(mirror));
}

/// Of three disks, with a mirror on the first two. The second was away while the group and the mirror changed.
class HalfOutdatedMirror : public GroupWithAPast, public testing::WithParamInterface<bool> {
 protected:
  void SetUp() override {
    // The store without disk 2 makes its half old, as the mirror may have been written since. Both
    // variants end with disks 1, 2 and 3 there. They differ in whether disk 2 has already been
    // told.
    makeGroup(3);
    mirror = make(LdmVolType::Mirrored, 300, {1, 2});
    disks.take(2);
    make(LdmVolType::Simple, 100, {1});
    disks.putBack(2);
    // With a new volume the disk is up to date, and its half of the mirror waits for a copy.
    if (GetParam()) make(LdmVolType::Simple, 100, {2});
  }

  // Its good half is on disk 1, and the outdated one on disk 2.
  Volume mirror;
};

// Disk 1 has the only good half, so it can't leave, and a refused removal must leave the group as
// it was. Disk 2 can go, as nothing is lost with its half.
TEST_P(HalfOutdatedMirror, KeepsTheDiskWithItsData) {
  LdmDiskGroup group = disks.read();
  EXPECT_EQ(removeDisk(group, group.findDiskById(1)->diskRid).code(), Fdisk::ErrorCode::ldmVolumeFailed);
  EXPECT_NE(group.findDiskById(1), nullptr);
  ASSERT_EQ(removeDisk(group, group.findDiskById(2)->diskRid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.take(2);
  EXPECT_TRUE(isThere(mirror));
}

// The copy of disk 1 has its content but no database. It must not count as a place where the
// volume is still safe, so taking disk 1 out of its volumes is refused.
TEST_P(HalfOutdatedMirror, KeepsTheDiskWithItsDataBesideACopyWithADamagedDatabase) {
  const std::uint64_t database = disks.read().findDiskById(1)->heads.vblkAreaStart;
  const std::uint32_t copy = disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  for (std::uint64_t i = 0; i < 5; ++i) disks.image(copy).setSector(database + i, std::vector<std::byte>(sectorSize));
  LdmDiskGroup group = disks.read();
  EXPECT_EQ(removeDiskFromNewerVolumes(group, 1).code(), Fdisk::ErrorCode::ldmVolumeFailed);
}

// With disk 1 gone the mirror has failed, for the half on disk 2 may be outdated and isn't read
// unasked. Once the user gives up the missing half, the old content is better than none and is
// shown.
TEST_P(HalfOutdatedMirror, StillHasItsOldDataWhenTheNewIsLost) {
  disks.take(1);
  LdmDiskGroup group = disks.read();
  EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(mirror.rid)), LdmVolumeState::Failed);
  giveUpHalf(mirror);
  EXPECT_TRUE(isThere(mirror));

  // The old half counts as good from here on, so it can be copied to disk 3. The last check reads
  // without disk 2, which proves that the copy was made.
  reactivate(mirror);
  addHalf(mirror, 3);
  disks.take(2);
  EXPECT_TRUE(isThere(mirror));
}

// The copy to disk 2 is cut after its first write. The half then holds a mix of old and new, and
// must not be read when disk 2 is alone.
TEST_P(HalfOutdatedMirror, DoesntTrustAHalfWhoseCopyWasCut) {
  LdmDiskGroup group = disks.read();
  const std::vector<Fdisk::LdmExtentEntry> halves = group.GetVolumeLayout(*group.records.findRecordByRid(mirror.rid));
  ASSERT_EQ(halves.back().diskId, 2u);
  // Makes the halves differ, so copying has something to change.
  disks.image(1).setSector(halves.front().start, std::vector<std::byte>(sectorSize, std::byte{0x77}));
  disks.image(2).forgetWrites();
  ASSERT_EQ(ReactivateVolume(group, mirror.rid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  const std::vector<DiskImage::Write>& writes = disks.image(2).writes();
  // Finds the first write that starts where the half starts, which is the start of the copying.
  // The log is that of disk 2 since forgetWrites.
  const auto copied = std::ranges::find(writes, halves.back().start, &DiskImage::Write::sector);
  ASSERT_NE(copied, writes.end());
  // The number of writes to keep, not an index: if the copy began with the write at index 7, 8
  // writes stay, and the last of them is that one.
  disks.image(2).cutAfter(static_cast<std::size_t>(copied - writes.begin()) + 1);
  for (const std::uint32_t id : {1, 3}) disks.take(id);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Failed);
}

// The database of disk 1 is blank, so it can't say itself that its half is the newer one. What the
// other disks know must be enough not to read the half on disk 2 in its place.
TEST_P(HalfOutdatedMirror, DoesntTakeTheOldHalfForNewWhereTheOtherDiskHasADamagedDatabase) {
  LdmDiskGroup group = disks.read();
  for (std::uint64_t i = 0; i < 5; ++i) {
    disks.image(1).setSector(group.findDiskById(1)->heads.vblkAreaStart + i, std::vector<std::byte>(sectorSize));
  }
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Failed);
}

// Runs each of these tests twice: with disk 2 not told of what it missed, and with disk 2 up to
// date while its half waits.
INSTANTIATE_TEST_SUITE_P(Halves, HalfOutdatedMirror, testing::Bool());

// Disks 2, 3 and 4 miss a store together. A volume with enough of its members among them can't
// have been written without them, so their pieces still fit together and count.
TEST_F(GroupWithAPast, KeepsVolumesWhoseDisksWereAwayTogether) {
  makeGroup(4);
  const Volume volumes[] = {make(LdmVolType::Mirrored, 300, {3, 4}), make(LdmVolType::Raid5, 512, {2, 3, 4}),
                            make(LdmVolType::Raid5, 512, {1, 3, 4})};
  const auto expectAll = [&](LdmVolumeState state) {
    for (const Volume& volume : volumes) {
      EXPECT_TRUE(isThere(volume)) << volume.rid;
      EXPECT_EQ(stateOf(volume), state) << volume.rid;
    }
  };
  for (const std::uint32_t id : {2, 3, 4}) disks.take(id);
  make(LdmVolType::Simple, 100, {1});
  for (const std::uint32_t id : {2, 3, 4}) disks.putBack(id);
  for (const Volume& volume : volumes) {
    EXPECT_TRUE(isThere(volume)) << volume.rid;
    // Compares addresses, which works because the loop variable refers to the element itself. Only
    // the third volume has a column on disk 1, the one disk that was stored apart.
    const bool isOnFirst = &volume == &volumes[2];  // whose last store the others haven't heard of
    EXPECT_EQ(stateOf(volume), isOnFirst ? LdmVolumeState::FailedRedundancy : LdmVolumeState::Healthy) << volume.rid;
  }

  make(LdmVolType::Simple, 100, {1});  // wherever it is, the others learn that they are members again
  expectAll(LdmVolumeState::Healthy);
  // Each of the three volumes has a piece on disk 3, so all lose their redundancy but can still be
  // read.
  disks.take(3);
  expectAll(LdmVolumeState::FailedRedundancy);
}

// The mirror is written on disk 2 while disk 1 is away, and later disk 2 is away, too. When both
// are back, the half that was written must win over the one that has missed it.
TEST_F(GroupWithAPast, KeepsTheNewerHalfOfAMirrorThatIsUsedWhileTheOtherIsMissing) {
  makeGroup(3);
  make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(1);
  make(LdmVolType::Simple, 100, {2});
  const std::vector<std::byte> newer(sectorSize, std::byte{7});
  // The mirror is the first volume on an empty disk, so it lies at the start of the public area.
  // Its layout needn't be looked up for that.
  disks.image(2).setSector(disks.read().findDiskById(2)->pubStart(), newer);
  disks.take(2);
  make(LdmVolType::Simple, 100, {3});

  disks.putBack(2);
  make(LdmVolType::Simple, 100, {2});
  disks.putBack(1);
  const LdmDiskGroup group = disks.read();
  // The mirror was made first, and the first entry of the list is taken for it.
  const Vblk& mirror = *group.records.findRecordByRid(group.volumes().front().rid);
  EXPECT_EQ(VolumeOfGroup(group, mirror, disks.sectors()).read(0, 1), newer);
}

// Disk 2 with the other half is missing, but its half is good. So disk 1 may leave the group, and
// the content is found as soon as disk 2 is back.
TEST_F(GroupWithAPast, LetsADiskGoWhoseMirrorHasItsOtherHalfOnAMissingOne) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(2);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(removeDisk(group, group.findDiskById(1)->diskRid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.take(1);
  disks.putBack(2);
  EXPECT_TRUE(isThere(mirror));
}

// Disk 2 still has the record of a volume that the others have deleted. Without use of its own
// that is no reason to bring the volume back: only one is left, and the room can be used again
// without harm to its neighbour.
TEST_F(GroupWithAPast, TakesADiskBackWhoseVolumeWasDeletedWhileItWasAway) {
  makeGroup(2);
  const Volume deleted = make(LdmVolType::Simple, 300, {2}), kept = make(LdmVolType::Simple, 300, {2});
  disks.take(2);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(DeleteVolume(group, deleted.rid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.putBack(2);
  EXPECT_EQ(disks.read().volumes().size(), 1u);
  make(LdmVolType::Simple, 5000, {2});
  EXPECT_TRUE(isThere(kept));
}

// Of three halves, the one on disk 2 is outdated, and those on disks 1 and 3 are equal. The half
// on disk 3 can be given up without loss since disk 1 still has the same, so disk 3 returns with
// nothing of its own.
TEST_F(GroupWithAPast, TakesADiskBackWhoseHalfWasGivenUpForAnEqualOne) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2, 3});
  disks.take(2);
  make(LdmVolType::Simple, 100, {1});
  disks.putBack(2);
  disks.take(3);
  giveUpHalf(mirror);
  disks.putBack(3);
  EXPECT_FALSE(disks.read().findDiskById(3)->past.hasOwnData());
}

// The half on disk 2 is old and the one on disk 3 was written. Disk 2 comes back first and gets a
// volume, which makes its database the newest. That must not make its half look newer when disk 3
// returns.
TEST_F(GroupWithAPast, TakesADiskBackWithAnOldHalfWhileTheNewerOneIsMissing) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {2, 3});
  const RecordGuid guid = guidOf(mirror);
  disks.take(2);
  store(1);
  const std::vector<std::byte> newer = writeHalf(mirror, 3);
  keepOnly({1, 2});
  store(2);
  disks.putBack(3);
  EXPECT_EQ(firstSectorOf(guid), newer);
}

// A user adds a mirror on a disk that doesn't know the volume yet. The command has to tell it of
// the volume as well as copy the content, for in the end disk 2 is read alone.
TEST_F(GroupWithAPast, MirrorsAVolumeOnADiskThatWasAway) {
  makeGroup(2);
  disks.take(2);
  const Volume volume = make(LdmVolType::Simple, 300, {1});
  disks.putBack(2);
  CoreBench core({&disks.image(1), &disks.image(2)});
  // Only one volume exists, so the first portion that isn't free belongs to it.
  const auto shown = std::ranges::find_if(core.head(), [](const auto& entry) { return !entry.second.freeSpace; });
  Fdisk::Parameters parameters = core.request();
  parameters.set(Fdisk::Keys::volumeId, Fdisk::volumeOfPortion(core.computer, shown->first).id());
  parameters.set(Fdisk::Keys::addMirror, true);
  // The entry names the disk with its id in the bench, and the number of sectors to use there.
  parameters.set(Fdisk::Keys::opRequest, std::deque<Fdisk::LdmOpRequest>{{2, volume.size}});
  parameters.set(Fdisk::Keys::realOperation, true);
  EXPECT_EQ(core.stage.Change(parameters).code(), 0u);
  disks.take(1);
  EXPECT_TRUE(isThere(volume));
}

// The half on disk 1 may have been written while disk 2 was away, and then it was given up for the
// older one on disk 2. When disk 1 returns, its half is content that exists nowhere else, so the
// disk must be known to have data of its own.
TEST_F(GroupWithAPast, KeepsTheBetterHalfOfAMirrorThatWasGivenUpWhileItWasAway) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(2);
  make(LdmVolType::Simple, 100, {3});  // from here on the half on disk 1 may be newer
  disks.putBack(2);
  disks.take(1);
  giveUpHalf(mirror);
  make(LdmVolType::Simple, 100, {3});  // with the numbers of the half that was given up
  disks.putBack(1);
  EXPECT_TRUE(disks.read().findDiskById(1)->past.hasOwnData());
}

// Writes a database that a test has altered by hand, without the checks of a regular store. It
// covers the VMDB and the records; headers and the log are left alone, so callers that need those
// write them themselves.
void putDatabase(DiskImage& image, Database& database) {
  // The number of slots that the VMDB allows limits how the records are packed, so a test can also
  // alter that room first.
  const std::uint32_t slots = database.vmdb.lastVblkIndex.value();
  ASSERT_EQ(packRecords(database.records, slots).code(), 0u);
  // Puts the counts into the VMDB. This has to come before the VMDB is copied into the area below.
  countRecords(database.records, database.vmdb);
  std::vector<std::byte> area = drawVblkArea(database.records, database.vblkArea, slots);
  // The VMDB lies at the start of the area, so it is laid over the drawn records just before
  // everything is written in one go.
  std::memcpy(area.data(), &database.vmdb, sizeof database.vmdb);
  ASSERT_EQ(writeSectors(image, database.vblkAreaStart, area).code(), 0u);
}

/// Another system stores the group of the disks that are there, and numbers no stores. It notes that all others are
/// old, or leaves that for later. It may have changed the group.
void storeElsewhere(DynamicDisks& disks, bool marksOthers = true, const LdmDiskGroup* changed = nullptr) {
  // Works on a copy, either of the altered group or of what the disks say now. Only the databases
  // are written; a new half in an altered group gets no content by this.
  const LdmDiskGroup group = changed ? *changed : disks.read();
  const std::uint64_t now = ldmNow();
  for (const LdmDisk& disk : group.disks) {
    // Missing disks can't be written. They are the ones whose pieces may be marked below.
    if (!disk.isUsable()) continue;
    Database database;
    // Each disk keeps its own database as the base, so what its records say of themselves
    // survives. The header is looked for where MBR disks have it, so the helper is only for those.
    ASSERT_EQ(readDatabase(disks.image(disk.id), mbrPrivHeadSector, database).code(), 0u);
    if (changed) {
      database.records = changed->records;
      // An altered group goes on from its next number, and 2 are added to it below like for any
      // other store.
      database.vmdb.committedLogId = changed->nextLogCommitId;
    }
    // Two parts of a group that were separated at the same number get the same number again: from
    // 40 both come to 42. Several tests depend on this, since the numbers then don't tell which
    // part is newer.
    const std::uint64_t store = database.vmdb.committedLogId.value() + 2;
    for (const Vblk& record : group.records) {
      const auto* piece = record.as<SubdiskFields>();
      // Only pieces on disks that aren't usable are marked as old, and only where the caller wants
      // this.
      if (!piece || !marksOthers || group.findDiskByRid(piece->DiskRID)->isUsable()) continue;
      const auto& plex = *group.records.fieldsOf<PlexFields>(piece->PlexRID);
      // In a RAID5 a single column can be outdated, so its own record gets the mark. In any other
      // layout the mark goes to the whole half, even if just one of its disks is away.
      if (plex.Layout == PlexFields::raid) {
        auto& column = *database.records.fieldsOf<SubdiskFields>(record.rid);
        // A column that already waits keeps its older number, which tells since when it has been
        // outdated.
        if (column.Flags & SubdiskFields::waitsForRebuild) continue;
        column.Flags |= SubdiskFields::waitsForRebuild;
        column.LogComId = store;
      } else {
        auto& half = *database.records.fieldsOf<PlexFields>(piece->PlexRID);
        half.PlxFlags |= PlexFields::waitsForCopy;
        half.LogComId = store;
      }
    }
    // Committed and pending are equal, so the store looks finished and not cut.
    database.vmdb.committedLogId = database.vmdb.pendingLogId = store;
    database.vmdb.timestamp = now;
    putDatabase(disks.image(disk.id), database);
    // The log gets the same number as the database, or the two would contradict each other.
    ASSERT_EQ(writeKlog(disk, disks.image(disk.id), store).code(), 0u);
  }
}

// A mirror is deleted on disks 1 and 3 while disk 2 is away, and disk 2 is then used alone by
// another system. Its half may hold new content, so it must return with its disk instead of being
// overwritten, even when the disk is asked for 5000 sectors.
TEST_F(GroupWithAPast, KeepsTheHalfOfADeletedMirrorThatAnotherSystemHasUsedSince) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(2);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(DeleteVolume(group, mirror.rid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  for (const std::uint32_t id : {1, 3}) disks.take(id);
  disks.putBack(2);
  storeElsewhere(disks);
  disks.take(2);
  for (const std::uint32_t id : {1, 3}) disks.putBack(id);
  make(LdmVolType::Simple, 100, {1});
  disks.putBack(2);
  make(LdmVolType::Simple, 5000, {2}, true);
  group = disks.read();
  const std::vector<LdmVolume> volumes = group.volumes();
  // Looked up by size, as the volume may come back under another number. The other volumes here
  // have 100 and 5000 sectors, so 300 is unmistakable.
  const auto found = std::ranges::find(volumes, mirror.size, &LdmVolume::size);
  ASSERT_NE(found, volumes.end()) << "it comes back with its disk";
  VolumeOfGroup half(group, *group.records.findRecordByRid(found->rid), disks.sectors());
  EXPECT_EQ(half.read(0, mirror.size), mirror.data());
}

// Disks 1 and 2 are stored twice after the deletion, and disk 3 only once. By number, disk 3 looks
// older than the deletion, although its half was used afterwards. It must be known as a disk with
// data of its own, before and after disk 1 is stored again.
TEST_F(GroupWithAPast, KeepsTheHalfOfADeletedMirrorWhereOnlyAnotherReturningDiskTellsThatItWasUsed) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {2, 3});
  keepOnly({1, 2});
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(DeleteVolume(group, mirror.rid, true).code(), 0u);
  storeElsewhere(disks, false, &group);
  storeElsewhere(disks, false);
  for (const std::uint32_t id : {3, 2}) {
    keepOnly({id});
    storeElsewhere(disks, false);  // disk 3 has a lower number than disk 1, and is newer
  }
  keepOnly({1, 2, 3});
  EXPECT_TRUE(disks.read().findDiskById(3)->past.hasOwnData());
  store(1);  // knows no better any more
  EXPECT_TRUE(disks.read().findDiskById(3)->past.hasOwnData());
}

// The half on disk 1 is old for disk 3, and a new one was made on disk 2 while disk 3 was away.
// When disk 3 returns, with or without disk 4, only the piece on disk 2 may count as current.
TEST_F(GroupWithAPast, ReadsAHalfThatAnotherSystemHasMadeSinceADiskWasThere) {
  makeGroup(4);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 4});
  keepOnly({3, 4});
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);  // disk 3 learns that the half on disk 1 is old
  keepOnly({1, 2});
  storeElsewhere(disks, false);
  keepOnly({1, 2, 4});
  group = disks.read();
  // The new half exists in the records only, as storeElsewhere copies no content. That is why the
  // test asks for the current pieces further down instead of reading the volume.
  ASSERT_EQ(AddMirror(group, mirror.rid, {{group.findDiskById(2)->diskRid, mirror.size}}).code(), 0u);
  storeElsewhere(disks, false, &group);
  keepOnly({1, 2});
  storeElsewhere(disks, false);  // the half on disk 2 may be written from here on
  for (const std::vector<std::uint32_t>& there : {std::vector<std::uint32_t>{1, 2, 3}, {1, 2, 3, 4}}) {
    keepOnly(there);
    group = disks.read();
    std::vector<std::uint32_t> current;
    for (const std::uint64_t rid : group.currentPieces(*group.records.findRecordByRid(mirror.rid))) {
      // From the piece to its disk record, and from there to the id of the image.
      current.push_back(group.findDiskByRid(group.records.fieldsOf<SubdiskFields>(rid)->DiskRID)->id);
    }
    EXPECT_THAT(current, testing::ElementsAre(2));
  }
}

// The halves on disks 2 and 3 are good, and the one on disk 1 is known as old. With only disk 1
// there, the two good ones are given up. When disk 2 returns, its half is better than what is
// left, so it counts as its own data.
TEST_F(GroupWithAPast, KeepsTheBetterHalvesOfAMirrorThatWereGivenUpForAnOldOne) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2, 3});
  disks.take(1);
  make(LdmVolType::Simple, 100, {2});
  disks.putBack(1);
  make(LdmVolType::Simple, 100, {2});  // all know now that the half on disk 1 is old
  for (const std::uint32_t id : {2, 3}) disks.take(id);
  LdmDiskGroup group = disks.read();
  for (int i = 0; i < 2; ++i) {
    const Vblk& record = *group.records.findRecordByRid(mirror.rid);
    // The halves stand in the order of their disks, so the last one goes first: that of disk 3,
    // then that of disk 2. The record is looked up again in each round, since removing a half
    // changes the records.
    ASSERT_EQ(RemoveMirror(group, mirror.rid, group.records.childrenOf(record).back()->rid).code(), 0u);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  }
  disks.putBack(2);
  EXPECT_TRUE(disks.read().findDiskById(2)->past.hasOwnData());
}

// Disk 1 is put back to the state before a store, so the half on disks 1 and 2 is doubtful. If the
// half on disk 3 is given up for it, disk 3 must still be able to bring back a whole, healthy
// volume of 400 sectors.
TEST_F(GroupWithAPast, KeepsTheBetterHalfOfAMirrorThatWasGivenUpForOneWithADiskOfAnOldState) {
  const Volume mirror = makeUnevenMirror();
  disks.image(1).forgetWrites();
  store(3);
  disks.image(1).cutAfter(0);
  disks.take(3);
  giveUpHalf(mirror);
  keepOnly({2, 3});  // without the old disk, too
  store(3);
  const std::vector<LdmVolume> volumes = disks.read().volumes();
  EXPECT_TRUE(std::ranges::any_of(volumes, [&](const LdmVolume& volume) {
    return volume.size == mirror.size && volume.state == LdmVolumeState::Healthy;
  }));
}

// The half on disks 1 and 3 was given up, and disk 3 returns with its share of 150 sectors. The
// other 150 lie on disk 1, where they were given up as well. A share alone can't be put together
// again, so it doesn't keep the disk out.
TEST_F(GroupWithAPast, TakesADiskBackWhoseShareOfAMirrorIsOfNoUse) {
  makeGroup(3);
  const Volume volume = make(LdmVolType::Spanned, 300, {1, 3});
  addHalf(volume, 2);
  disks.take(2);
  make(LdmVolType::Simple, 100, {1});  // the half on disk 2 is old from here on
  disks.putBack(2);
  disks.take(3);
  giveUpHalf(volume);
  disks.putBack(3);
  EXPECT_EQ(disks.read().findDiskById(3)->diskType, LdmDiskType::Dynamic);
}

// Disk 2 loses one store by being put back, and then makes one alone. At that point it counts as
// many stores as disk 1, but not the same ones. The volume that it got alone must still be noticed
// once disk 1 has gone on.
TEST_F(GroupWithAPast, KnowsThatADiskWasUsedApartAfterItWasPutBackToAnOldState) {
  makeGroup(2);
  disks.image(2).forgetWrites();
  make(LdmVolType::Simple, 100, {1});
  disks.image(2).cutAfter(0);
  disks.take(1);
  make(LdmVolType::Simple, 300, {2});
  disks.putBack(1);
  disks.take(2);
  make(LdmVolType::Simple, 100, {1});
  disks.putBack(2);
  EXPECT_TRUE(disks.read().findDiskById(2)->past.hasOwnData());
}

TEST_F(GroupWithAPast, TellsADiskThatWasAwayWhatItGets) {
  makeGroup(2);
  // Lets disk 1 miss one store of disk 2 and come back, so the next change finds it outdated.
  const auto missAChange = [&] {
    disks.take(1);
    make(LdmVolType::Simple, 100, {2});
    disks.putBack(1);
  };
  missAChange();
  const Volume added = make(LdmVolType::Simple, 300, {1});
  // Without disk 2 only the database of disk 1 is left, so the volume must have been recorded
  // there, too.
  disks.take(2);
  EXPECT_TRUE(isThere(added));
  disks.putBack(2);

  missAChange();
  addHalf(added, 2);
  // Either disk alone must be enough: disk 1 with the volume itself, and disk 2 with the half that
  // was copied to it.
  for (const std::uint32_t lost : {1, 2}) {
    disks.take(lost);
    EXPECT_TRUE(isThere(added)) << "without disk " << lost;
    disks.putBack(lost);
  }
}

// Each round lets disk 2 and then disk 3 miss something, with a volume on all three in between.
// Disk 3 was never used alone, so it must not seem to have data of its own.
TEST_F(GroupWithAPast, KnowsADiskThatWasOnlyAwaySinceAnotherOneCameBackForANewVolume) {
  makeGroup(3);
  // The group isn't made anew, so the numbers of the stores grow from round to round.
  for (int i = 0; i < 8; ++i) {  // however many stores there were
    SCOPED_TRACE(i);
    const Volume deleted = make(LdmVolType::Simple, 100, {3});
    disks.take(2);
    make(LdmVolType::Simple, 100, {1});
    disks.putBack(2);
    make(LdmVolType::Raid5, 512, {1, 2, 3});
    disks.take(3);
    LdmDiskGroup group = disks.read();
    ASSERT_EQ(DeleteVolume(group, deleted.rid).code(), 0u);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
    disks.putBack(3);
    ASSERT_FALSE(disks.read().findDiskById(3)->past.hasOwnData());
  }
}

// Disk 2 is back but hasn't been told what it missed when its volume is deleted. The deletion has
// to reach its database, and the room can then be used for a larger volume.
TEST_F(GroupWithAPast, TellsADiskThatWasAwayWhatWasDeletedThere) {
  makeGroup(2);
  const Volume deleted = make(LdmVolType::Simple, 300, {2});
  disks.take(2);
  make(LdmVolType::Simple, 100, {1});
  disks.putBack(2);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(DeleteVolume(group, deleted.rid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  EXPECT_TRUE(isThere(make(LdmVolType::Simple, 5000, {2})));
}

// Disk 4 doesn't know the volume that the others made without it, and its own later stores make it
// the newest. The three disks then come back, first two and then the third, and have to bring the
// volume along whole.
TEST_F(GroupWithAPast, BringsBackAVolumeOfSeveralDisksThatOnlyTheyKnow) {
  makeGroup(4);
  for (const LdmVolType type : {LdmVolType::Striped, LdmVolType::Raid5}) {
    SCOPED_TRACE(static_cast<int>(type));
    for (const auto& image : disks.images()) image->forgetWrites();
    disks.take(4);
    // 768 sectors divide evenly for both types: 256 on each of three stripes, or 384 on each of
    // the two columns that hold data in a RAID5.
    const Volume unknown = make(type, 768, {1, 2, 3});
    for (const std::uint32_t id : {1, 2, 3}) disks.take(id);
    disks.putBack(4);
    for (int i = 0; i < 3; ++i) make(LdmVolType::Simple, 100, {4});
    for (const std::uint32_t id : {1, 2}) disks.putBack(id);
    LdmDiskGroup group = disks.read();
    // Only the group in memory changes here, and nothing is stored. The next read finds disks 1
    // and 2 as they were.
    ASSERT_EQ(reactivateStalledDisk(group, group.findDiskById(1)->diskRid).code(), 0u) << "the third may be dead";
    EXPECT_EQ(group.volumes().back().state,
              type == LdmVolType::Raid5 ? LdmVolumeState::FailedRedundancy : LdmVolumeState::Failed);
    disks.putBack(3);
    make(LdmVolType::Simple, 100, {1}, true);
    group = disks.read();
    const std::vector<LdmVolume> volumes = group.volumes();
    // Looked up by type, since the volume may come back with another number. No other volume here
    // has it.
    const auto found = std::ranges::find(volumes, type, &LdmVolume::volType);
    ASSERT_NE(found, volumes.end());
    EXPECT_EQ(found->state, LdmVolumeState::Healthy);
    VolumeOfGroup volume(group, *group.records.findRecordByRid(found->rid), disks.sectors());
    EXPECT_EQ(volume.read(0, unknown.size), unknown.data());
    for (const auto& image : disks.images()) image->cutAfter(0);
  }
}

// The mirror is known to disks 1 and 2 only, and the half on disk 2 was written last. The disks
// are brought back one after the other, the older first, and the volume with the old GUID must
// show the newer content in the end.
TEST_F(GroupWithAPast, GoesOnWithTheNewerHalfOfAMirrorThatOnlyItsDisksKnow) {
  makeGroup(3);
  disks.take(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(1);
  make(LdmVolType::Simple, 100, {2});  // from here on the half on disk 1 is old
  LdmDiskGroup group = disks.read();
  // A copy and not a reference, because the group is read anew below and the GUID is still needed
  // then.
  const Vblk record = *group.records.findRecordByRid(mirror.rid);
  const std::vector<std::byte> newer(sectorSize, std::byte{7});
  for (const Fdisk::LdmExtentEntry& half : group.GetVolumeLayout(record)) {
    if (half.diskId == 2) disks.image(2).setSector(half.start, newer);
  }
  disks.take(2);
  disks.putBack(3);
  for (int i = 0; i < 3; ++i) make(LdmVolType::Simple, 100, {3});
  for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  // Each volume lets its disk return, so the older half is back before the newer one.
  for (const std::uint32_t id : {1, 2}) make(LdmVolType::Simple, 100, {id}, true);
  group = disks.read();
  const Vblk* known = group.findVolumeByGuid(record.as<VolumeFields>()->GUID);
  ASSERT_TRUE(known);
  EXPECT_EQ(VolumeOfGroup(group, *known, disks.sectors()).read(0, 1), newer);
}

// Here disk 1 itself knows that its half is old, and it comes back first. The GUID must end up
// with the half on disk 2, so that whoever refers to the volume gets the newer content.
TEST_F(GroupWithAPast, KeepsTheIdentityOfAMirrorForItsNewerHalfWhenTheOlderComesBackFirst) {
  makeGroup(3);
  disks.take(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const RecordGuid guid = guidOf(mirror);
  disks.take(1);
  make(LdmVolType::Simple, 100, {2});
  disks.putBack(1);
  make(LdmVolType::Simple, 100, {1});  // from here on disk 1 knows that its half is old
  for (const std::uint32_t id : {1, 2}) disks.take(id);
  disks.putBack(3);
  for (int i = 0; i < 4; ++i) make(LdmVolType::Simple, 100, {3});
  for (const std::uint32_t id : {1, 2}) {
    disks.putBack(id);
    make(LdmVolType::Simple, 100, {id}, true);
  }
  // Expects the first piece under the old GUID on disk 2.
  EXPECT_EQ(firstDiskOf(guid), 2u);
}

// Neither disk 1 nor disk 3 knows which half is the old one, only disk 4 does. Disk 4 is there
// when disk 1 comes back, so its knowledge has to be used before disk 2 is there.
TEST_F(GroupWithAPast, KeepsTheIdentityOfAMirrorForItsNewerHalfWhereAThirdDiskKnowsIt) {
  makeGroup(4);
  disks.take(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const RecordGuid guid = guidOf(mirror);
  disks.take(1);
  make(LdmVolType::Simple, 100, {4});  // from here on the half on disk 1 is old
  for (const std::uint32_t id : {2, 4}) disks.take(id);
  disks.putBack(3);
  for (int i = 0; i < 4; ++i) make(LdmVolType::Simple, 100, {3});
  for (const std::uint32_t id : {1, 4}) disks.putBack(id);
  make(LdmVolType::Simple, 100, {1}, true);
  disks.putBack(2);
  make(LdmVolType::Simple, 100, {2}, true);
  EXPECT_EQ(firstDiskOf(guid), 2u);
}

// Disk 2 was brought back once beside disk 3, while disk 1 and its half were never used again.
// Disk 4 has heard of none of this and has made more stores than the others. The half on disk 2
// still has to get the GUID.
TEST_F(GroupWithAPast, KeepsTheIdentityOfAMirrorForTheHalfThatHasBeenUsedSince) {
  makeGroup(4);
  for (const std::uint32_t id : {3, 4}) disks.take(id);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const RecordGuid guid = guidOf(mirror);
  for (const std::uint32_t id : {1, 2}) disks.take(id);
  disks.putBack(3);
  for (int i = 0; i < 3; ++i) make(LdmVolType::Simple, 100, {3});
  disks.putBack(2);
  make(LdmVolType::Simple, 100, {2}, true);
  for (const std::uint32_t id : {2, 3}) disks.take(id);
  disks.putBack(4);
  for (int i = 0; i < 6; ++i) make(LdmVolType::Simple, 100, {4});
  for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  for (const std::uint32_t id : {1, 2}) make(LdmVolType::Simple, 100, {id}, true);
  EXPECT_EQ(firstDiskOf(guid), 2u);
}

// Disk 2 stays out because it was used apart with a volume of its own. A change to another volume
// on it, by a user's command, brings it back together with its own volume.
TEST_F(GroupWithAPast, TakesADiskBackThatWasUsedApartWithTheChangeOfAVolumeThere) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Simple, 300, {2});
  disks.take(1);
  const Volume own = make(LdmVolType::Simple, 500, {2});
  disks.take(2);
  disks.putBack(1);
  for (int i = 0; i < 3; ++i) make(LdmVolType::Simple, 100, {1});
  disks.putBack(2);
  // Size 0 stands for deleting the volume, and 200 for shrinking it from 300.
  for (const std::uint64_t size : {0, 200}) {
    SCOPED_TRACE(size);
    for (const auto& image : disks.images()) image->forgetWrites();
    CoreBench core({&disks.image(1), &disks.image(2)});
    Fdisk::Parameters parameters = requestFor(core, volume);
    parameters.set(Fdisk::Keys::volumeSize, size);
    parameters.set(Fdisk::Keys::realOperation, true);
    ASSERT_EQ((size == 0 ? core.stage.Delete(parameters) : core.stage.Change(parameters)).code(), 0u);
    const LdmDiskGroup group = disks.read();
    EXPECT_EQ(group.findDiskById(2)->diskType, LdmDiskType::Dynamic);
    // A multiset, because three volumes have the same size of 100. The expected list adds the 500
    // sectors of the disk's own volume, and 200 where the volume was only shrunk.
    std::multiset<std::uint64_t> sizes;
    for (const LdmVolume& each : group.volumes()) sizes.insert(each.size);
    std::multiset<std::uint64_t> expected = {100, 100, 100, own.size};
    if (size != 0) expected.insert(size);
    EXPECT_EQ(sizes, expected);
    for (const auto& image : disks.images()) image->cutAfter(0);
  }
}

// Disks 1, 2 and 3 were used together without disk 4, and disk 4 alone. Volumes whose members
// stayed together are whole once disk 1 is brought back; only the one with a column on disk 4
// lacks redundancy.
TEST_F(GroupWithAPast, ReadsVolumesWhoseDisksWereUsedTogetherApartFromTheOthers) {
  makeGroup(4);
  const Volume volumes[] = {make(LdmVolType::Mirrored, 300, {1, 2}), make(LdmVolType::Raid5, 768, {1, 2, 3}),
                            make(LdmVolType::Striped, 768, {1, 2, 3}), make(LdmVolType::Raid5, 768, {2, 3, 4})};
  const auto check = [&](LdmVolumeState last) {
    const LdmDiskGroup group = disks.read();
    for (const Volume& volume : volumes) {
      SCOPED_TRACE(volume.rid);
      EXPECT_TRUE(isThere(volume));
      EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(volume.rid)),
                volume.rid == volumes[3].rid ? last : LdmVolumeState::Healthy);
    }
  };
  disks.take(4);
  const Volume own = make(LdmVolType::Simple, 100, {1});
  for (const std::uint32_t id : {1, 2, 3}) disks.take(id);
  disks.putBack(4);
  for (int i = 0; i < 3; ++i) make(LdmVolType::Simple, 100, {4});
  for (const std::uint32_t id : {1, 2, 3}) disks.putBack(id);
  make(LdmVolType::Simple, 100, {1}, true);
  check(LdmVolumeState::FailedRedundancy);
  // Five volumes of 100 sectors: the one made without disk 4, three on disk 4, and the one that
  // brought disk 1 back.
  EXPECT_EQ(std::ranges::count(disks.read().volumes(), own.size, &LdmVolume::size), 5);
}

// Disks 2 and 3 know the column on disk 1 as old, but the group that goes on with disks 1 and 4
// doesn't. The stale column is blanked so that it can't pass for good, and the volume must be
// computed from disks 2 and 3.
TEST_F(GroupWithAPast, ReadsNothingOfAMemberThatDisksWhichWereUsedApartKnowAsOld) {
  makeGroup(4);
  const Volume volume = make(LdmVolType::Raid5, 512, {1, 2, 3});
  for (const std::uint32_t id : {1, 4}) disks.take(id);
  make(LdmVolType::Spanned, 200, {2, 3});  // keeps both apart
  for (const std::uint32_t id : {2, 3}) disks.take(id);
  for (const std::uint32_t id : {1, 4}) disks.putBack(id);
  make(LdmVolType::Simple, 100, {4});
  const LdmDiskGroup group = disks.read();
  for (const Fdisk::LdmExtentEntry& piece : group.GetVolumeLayout(*group.records.findRecordByRid(volume.rid))) {
    if (piece.diskId == 1) disks.image(1).setSector(piece.start, std::vector<std::byte>(sectorSize));
  }
  for (const std::uint32_t id : {2, 3}) disks.putBack(id);
  EXPECT_TRUE(isThere(volume));
}

// Disk 1 with the old half gave up the good one on disk 2. Disk 2 alone still shows its content.
// With disk 3, which has seen the half given up, nothing may be read any more, since the two sides
// contradict each other.
TEST_F(GroupWithAPast, ReadsNoHalfOfAMirrorThatWasGivenUpElsewhereForAnOldOne) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(1);
  make(LdmVolType::Simple, 100, {3});  // the first half counts as old from here on
  disks.take(2);
  disks.putBack(1);
  giveUpHalf(mirror);
  for (const std::uint32_t id : {1, 3}) disks.take(id);
  disks.putBack(2);
  make(LdmVolType::Simple, 100, {2});
  EXPECT_TRUE(isThere(mirror));
  disks.putBack(3);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Failed);
}

// Disk 2 gave up the half on disk 3 and grew the volume from 300 to 600 sectors. Disk 1, which
// makes the last store, knows neither, but holds the half on disk 2 for old. So neither half is
// clearly the right one, and nothing is read.
TEST_F(GroupWithAPast, ReadsNoHalfOfAMirrorWhoseOtherOneHasGrownElsewhere) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {2, 3});
  const RecordGuid guid = guidOf(mirror);
  keepOnly({1, 3});
  store(1);
  keepOnly({2});
  giveUpHalf(mirror);
  LdmDiskGroup group = disks.read();
  // No size is given for the space, so GrowVolume decides how much it takes from disk 2.
  ASSERT_EQ(GrowVolume(group, mirror.rid, 600, {{group.findDiskById(2)->diskRid}}).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  keepOnly({1});
  store(1);
  keepOnly({1, 2, 3});
  EXPECT_TRUE(firstSectorOf(guid).empty());
}

// The disk with the older half hasn't heard that the other one was used. A third disk knows the
// newer half as old from before, and only a fourth knows better. The old content must not be read
// in any of these combinations, and the newer one returns once the older half is given up.
TEST_F(GroupWithAPast, ReadsNoHalfThatHasHeardNothingOfTheNewerOne) {
  const struct {
    std::uint32_t older, newer, knowing, other;  // the halves' disks, the one that knows a half as old, and one more
    bool isReactivated;                          // so that each half counts as old somewhere
  } cases[] = {{1, 3, 4, 2, true}, {3, 4, 2, 1, false}};
  // In the first case disk 1 holds the older and disk 3 the newer half, disk 4 knows a half as
  // old, and disk 2 saw the last use. The second case swaps these roles and leaves out the copying
  // in between.
  for (const auto& [older, newer, knowing, other, isReactivated] : cases) {
    SCOPED_TRACE(isReactivated);
    makeGroup(4);
    const Volume mirror = make(LdmVolType::Mirrored, 300, {older, newer});
    const RecordGuid guid = guidOf(mirror);
    keepOnly({older, knowing});
    store(knowing);
    if (isReactivated) {
      keepOnly({older, newer});
      reactivate(mirror);
    }
    keepOnly({other, newer});
    if (isReactivated) {
      store(newer);
    } else {
      // A store without any change here, so that the disk with the newer half gets no further
      // volume.
      LdmDiskGroup group = disks.read();
      ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
    }
    const std::vector<std::byte> written = writeHalf(mirror, newer);
    keepOnly({knowing});
    store(knowing);
    for (const auto& image : disks.images()) image->forgetWrites();
    // Either the older half is there when the knowing disk makes its store, or it comes only
    // afterwards. Both orders start from the same images.
    for (const bool comesLater : {false, true}) {
      keepOnly({knowing, other});
      if (!comesLater) disks.putBack(older);
      EXPECT_TRUE(firstSectorOf(guid).empty());
      store(knowing);
      disks.putBack(older);
      EXPECT_TRUE(firstSectorOf(guid).empty()) << comesLater;
      disks.putBack(newer);
      // Giving up the older half is how the user decides. Only then may the newer one be shown.
      giveUpHalf(mirror, older);
      EXPECT_EQ(firstSectorOf(guid), written);
      for (const auto& image : disks.images()) image->cutAfter(0);
    }
  }
}

// Disk 1 knows that the half on disk 3 is old, and disk 2 the opposite about disk 4. After they
// have met and made a store, disk 2 must keep what disk 1 knew, though neither disk with a half
// was there. So disk 3 alone gives nothing.
TEST_F(GroupWithAPast, RemembersWhatAReturningDiskKnewOfAMissingOne) {
  for (int i = 0; i < 4; ++i) disks.add();
  disks.makeGroup();
  const Volume mirror = make(LdmVolType::Mirrored, 300, {3, 4});
  const RecordGuid guid = guidOf(mirror);
  keepOnly({2, 3});
  store(2);
  keepOnly({1, 4});
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  const std::vector<std::byte> newer = writeHalf(mirror, 4);
  keepOnly({2});
  store(2);
  keepOnly({1, 2});
  store(2);
  disks.putBack(3);
  EXPECT_TRUE(firstSectorOf(guid).empty());
  disks.putBack(4);
  giveUpHalf(mirror, 3);
  EXPECT_EQ(firstSectorOf(guid), newer);
}

// After much use by turns the mirror is reactivated with all disks there. What the disks knew of
// old halves must be settled by that, for the half on disk 1 is then read without disk 2.
TEST_F(GroupWithAPast, CountsAHalfThatWasMadeAnewAfterItsDisksWereUsedByTurns) {
  for (int i = 0; i < 4; ++i) disks.add();
  disks.makeGroup();
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  keepOnly({2, 3});
  // Another mirror on disks 2 and 3, so the two share a use in which disk 1 had no part.
  make(LdmVolType::Mirrored, 200, {2, 3});
  keepOnly({3});
  store(3);
  keepOnly({4});
  store(4);
  keepOnly({1, 2, 3, 4});
  reactivate(mirror);
  EXPECT_TRUE(isThere(mirror));
  disks.take(2);
  EXPECT_TRUE(isThere(mirror));
}

// Disk 3 knows the half on disk 1 as old, but it was copied anew later, and disk 3 wasn't there.
// Its outdated knowledge must not shut out the half on disk 1, which was even written since then.
TEST_F(GroupWithAPast, ReadsTheHalfThatWasMadeAnewSinceAReturningDiskKnewItAsOld) {
  makeGroup(4);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const RecordGuid guid = guidOf(mirror);
  keepOnly({2, 3});
  store(2);
  keepOnly({1, 2});
  reactivate(mirror);
  keepOnly({1});
  store(1);
  const std::vector<std::byte> newer = writeHalf(mirror, 1);
  keepOnly({4});
  store(4);
  // First without the disk that holds the wrong knowledge, then with it, and then with the other
  // half, too.
  for (const std::vector<std::uint32_t>& ids : {std::vector{1u, 4u}, {1, 3, 4}, {1, 2, 3, 4}}) {
    keepOnly(ids);
    EXPECT_EQ(firstSectorOf(guid), newer) << ids.size();
  }
  keepOnly({3, 4});
  store(4);
  disks.putBack(2);
  EXPECT_TRUE(firstSectorOf(guid).empty()) << "the other half is older";
}

// The copy of disk 1 is older than the content that was written on disk 1, and the half on disk 2
// is old as well. With a sector of its records missing, the copy can't prove what it is, and
// nothing may be read.
TEST_F(GroupWithAPast, ReadsNoHalfOfAnOlderCopyThatLacksASectorOfItsDatabase) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  // The first sector of records, right behind the VMDB. Three sectors from here on are blanked by
  // turns.
  const std::uint64_t records = disks.read().findDiskById(1)->heads.vblkAreaStart + 1;
  const std::uint32_t copy = disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  keepOnly({1, 3});
  store(3);
  writeHalf(mirror, 1);
  keepOnly({2, 3, copy});
  for (std::uint64_t i = 0; i < 3; ++i) {
    const std::vector<std::byte> sound = disks.image(copy).sector(records + i);
    disks.image(copy).setSector(records + i, std::vector<std::byte>(sectorSize));
    EXPECT_EQ(stateOf(mirror), LdmVolumeState::Failed) << i;
    disks.image(copy).setSector(records + i, sound);
  }
}

// Once disk 1 was only away, and once it was used alone in between. With a sector of its records
// lost, the two cases must still be told apart: the half on disk 2 can be read in the first, but
// not in the second.
TEST_F(GroupWithAPast, ReadsNoHalfBesideADiskThatWasUsedApartAndLacksASectorOfItsDatabase) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const std::uint64_t records = disks.read().findDiskById(1)->heads.vblkAreaStart + 1;
  for (const bool isUsed : {false, true}) {
    keepOnly({1});
    if (isUsed) store(1);
    if (isUsed) writeHalf(mirror, 1);
    keepOnly({2, 3});
    store(3);
    disks.putBack(1);
    for (std::uint64_t i = 0; i < 3; ++i) {
      const std::vector<std::byte> sound = disks.image(1).sector(records + i);
      disks.image(1).setSector(records + i, std::vector<std::byte>(sectorSize));
      // When disk 1 was used apart, its half may be newer, so the mirror has failed. Otherwise it
      // has just lost its redundancy.
      EXPECT_EQ(stateOf(mirror), isUsed ? LdmVolumeState::Failed : LdmVolumeState::FailedRedundancy) << i;
      disks.image(1).setSector(records + i, sound);
    }
  }
}

// Four pasts in which disk 1 never went its own way. A lost sector of its database must not raise
// the doubt that it did, so the mirror stays readable, at once and after three more stores.
TEST_F(GroupWithAPast, ReadsTheHalfBesideADiskThatWasOnlyAwayAndLacksASectorOfItsDatabase) {
  const std::function<void()> pasts[] = {[&] {  // another system leaves no numbers with the disks
                                           storeElsewhere(disks, false);
                                           keepOnly({2, 3});
                                           storeElsewhere(disks, false);
                                         },
                                         [&] { storeElsewhere(disks, false); },
                                         [&] {  // the newest database is from before the last store of the mirror
                                           keepOnly({1, 2});
                                           store(1);
                                           keepOnly({3});
                                           store(3);
                                         },
                                         [&] {
                                           keepOnly({2, 3});
                                           store(3);
                                         }};
  // The pasts work on the disks of the fixture and count on a fresh group with a mirror, so they
  // are called after these are made.
  for (const auto& past : pasts) {
    for (std::uint64_t i = 0; i < 4; ++i) {
      SCOPED_TRACE(testing::Message() << "past " << &past - pasts << ", sector " << i);
      makeGroup(3);
      const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
      const std::uint64_t first = disks.read().findDiskById(1)->heads.vblkAreaStart;
      past();
      keepOnly({1, 2, 3});
      // Here index 0 is the VMDB, and 1 to 3 are sectors of records.
      disks.image(1).setSector(first + i, std::vector<std::byte>(sectorSize));
      EXPECT_TRUE(isThere(mirror));
      for (int stores = 0; stores < 3; ++stores) store(3);
      EXPECT_TRUE(isThere(mirror));
    }
  }
}

// The newer half is on disk 2, and one record of its database is missing. Showing nothing is
// allowed then, but never the old content of disk 1.
TEST_F(GroupWithAPast, ReadsNoOldHalfWhereTheDiskOfTheNewerOneLacksARecord) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const RecordGuid guid = guidOf(mirror);
  keepOnly({2});
  store(2);
  const std::vector<std::byte> newer = writeHalf(mirror, 2);
  disks.putBack(1);
  const std::uint64_t records = disks.read().findDiskById(2)->heads.vblkAreaStart + 1;
  for (std::uint64_t place = records; place < records + 3; ++place) {
    const std::vector<std::byte> sound = disks.image(2).sector(place);
    // Only one slot is blanked at a time, so each of the records in these three sectors is the
    // missing one in some round.
    for (std::size_t slot = 0; slot < sectorSize; slot += vblkSize) {
      std::vector<std::byte> sector = sound;
      std::fill_n(sector.begin() + static_cast<std::ptrdiff_t>(slot), vblkSize, std::byte{});
      disks.image(2).setSector(place, sector);
      // The old first sector would differ from both allowed results.
      EXPECT_THAT(firstSectorOf(guid), testing::AnyOf(newer, testing::IsEmpty())) << place << ", " << slot;
    }
    disks.image(2).setSector(place, sound);
  }
}

// Another system used disk 1 alone and marked the half on disk 2 as old, and that mark may lie in
// the lost sector. Since disk 1 was used apart, the mirror has failed instead of showing the half
// on disk 2.
TEST_F(GroupWithAPast, ReadsNoOldHalfWhereADiskThatAnotherSystemUsedApartLacksTheRecordsOfTheOthers) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const std::uint64_t records = disks.read().findDiskById(1)->heads.vblkAreaStart + 1;
  keepOnly({1});
  storeElsewhere(disks);
  keepOnly({2, 3});
  store(3);
  disks.putBack(1);
  disks.image(1).setSector(records, std::vector<std::byte>(sectorSize));
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Failed);
}

// Here disk 1 has stored that its own half is old, because it met disk 2 afterwards. Even with a
// sector of its records lost, the half on disk 2 is the good one and can be read.
TEST_F(GroupWithAPast, ReadsTheGoodHalfBesideADiskThatCallsItsOwnHalfOldAndLacksTheRecordsOfTheOthers) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const std::uint64_t records = disks.read().findDiskById(1)->heads.vblkAreaStart + 1;
  keepOnly({2});
  storeElsewhere(disks);
  disks.putBack(1);
  const LdmDiskGroup group = disks.read();
  // The group as both disks see it together is written to both of them, which gives disk 1 the
  // mark against itself.
  storeElsewhere(disks, false, &group);
  keepOnly({3});
  store(3);
  disks.putBack(1);
  disks.putBack(2);
  disks.image(1).setSector(records, std::vector<std::byte>(sectorSize));
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::FailedRedundancy);
}

// Disks that were used apart hand out numbers independently, so one number can mean a piece on one
// disk and another kind of record on the other. Here a piece and a disk record collide. The group
// must still be read, and the mirror must not pass for whole.
TEST_F(GroupWithAPast, IsReadWhereDisksThatWereUsedApartGaveTheNumberOfAPieceToAnotherRecord) {
  makeGroup(4);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  for (const std::uint32_t id : {1, 2}) {
    keepOnly({id});
    store(id);
  }
  Database database;
  ASSERT_EQ(readDatabase(disks.image(2), mbrPrivHeadSector, database).code(), 0u);
  Records& records = database.records;
  // Makes the two versions of the volume differ in size as well, 300 sectors on disk 1 and 200 on
  // disk 2.
  records.fieldsOf<VolumeFields>(mirror.rid)->VolSize -= 100;
  std::vector<std::uint64_t> pieces, unused;
  for (const Vblk* piece : records.piecesOf(*records.findRecordByRid(mirror.rid))) pieces.push_back(piece->rid);
  for (const Vblk& record : records) {
    // Disk records without pieces. Disks 3 and 4 have none here, which makes as many as the mirror
    // has pieces.
    if (record.kind() == VblkKind::Disk && records.childrenOf(record).empty()) unused.push_back(record.rid);
  }
  ASSERT_EQ(unused.size(), pieces.size());
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    // The piece has to leave its number first, or two records would have the same one for a
    // moment.
    records.renumber(pieces[i], records.maxRid() + 1);
    records.renumber(unused[i], pieces[i]);
  }
  putDatabase(disks.image(2), database);
  keepOnly({1, 2});
  EXPECT_NE(stateOf(mirror), LdmVolumeState::Healthy);
}

// The newer half is on disk 2, whose database is damaged to different degrees, from the VMDB alone
// up to the whole start of the area and the log. The mirror then has failed, and the user decides
// which half to keep.
TEST_F(GroupWithAPast, ReadsNoOldHalfWhereTheVmdbOfTheNewerOneIsDamaged) {
  using Damage = std::tuple<unsigned, unsigned, unsigned>;
  // The disk whose half is kept, the number of blanked sectors from the VMDB on, and the number of
  // blanked sectors of the log.
  for (const auto& [kept, damagedSectors, damagedLogs] : {Damage(1, 1, 0), {2, 1, 0}, {2, 8, 0}, {2, 8, 2}}) {
    makeGroup(2);
    const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
    keepOnly({2});
    store(2);
    const std::vector<std::byte> newer = writeHalf(mirror, 2);
    disks.putBack(1);
    const DatabaseHeads heads = disks.read().findDiskById(2)->heads;
    const std::vector<std::byte> nothing(sectorSize);
    for (unsigned i = 0; i < damagedSectors; ++i) disks.image(2).setSector(heads.vblkAreaStart + i, nothing);
    for (unsigned i = 0; i < damagedLogs; ++i) disks.image(2).setSector(heads.klogStart + i, nothing);
    EXPECT_EQ(stateOf(mirror), LdmVolumeState::Failed);
    // Gives up the other half: with 2 kept it is 3 - 2, the one on disk 1. The newer content then
    // has to show up exactly when disk 2 was kept.
    giveUpHalf(mirror, 3 - kept);
    EXPECT_EQ(firstSectorOf(guidOf(mirror)) == newer, kept == 2);
  }
}

// Disk 1 fails after a few writes of a store and has a blank database afterwards, while disk 2
// gets the whole store. The mirror must still be read from disk 2. The three numbers let disk 1
// fail before, early in and later in its part.
TEST_F(GroupWithAPast, ReadsAMirrorWhoseOtherDiskFailsWhileItsDatabaseIsWritten) {
  for (const int writes : {0, 4, 11}) {
    makeGroup(2);
    const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
    int writesLeft = writes;
    FailingDisk failing(disks.image(1), writesLeft);
    LdmDiskGroup group = disks.read();
    ASSERT_EQ(ShrinkVolume(group, mirror.rid, 200).code(), 0u);
    EXPECT_TRUE(storeDatabase(group, {{1, &failing}, {2, &disks.image(2)}}).failed());
    const std::uint64_t vmdb = group.findDiskById(1)->heads.vblkAreaStart;
    for (unsigned i = 0; i < 8; ++i) disks.image(1).setSector(vmdb + i, std::vector<std::byte>(sectorSize));
    EXPECT_EQ(stateOf(mirror), LdmVolumeState::FailedRedundancy) << writes;
  }
}

// Both disks are left in the middle of one store, and then disk 1 gets the log of another that
// never finished. The state is built by hand, from the database as it is read after the first cut.
TEST_F(GroupWithAPast, IsReadWhereThePowerWentTwiceWithAnOlderVersionOfTheProgram) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  int writesLeft = 16;  // both disks have begun the store, and none has finished it
  FailingDisk first(disks.image(1), writesLeft), second(disks.image(2), writesLeft);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(ShrinkVolume(group, mirror.rid, 200).code(), 0u);
  ASSERT_TRUE(storeDatabase(group, {{1, &first}, {2, &second}}).failed());
  DiskImage& image = disks.image(1);  // the only one that the second store has reached
  Database database;
  // Read while interrupted, so it holds what is on the disk together with what the cut store had
  // meant to write.
  ASSERT_EQ(readDatabase(image, group.findDiskById(1)->heads.privHeadSector, database).code(), 0u);
  ASSERT_TRUE(database.isInterrupted);
  std::vector<std::byte> onDisk(database.vblkArea.size());
  ASSERT_EQ(readSectors(image, database.vblkAreaStart, onDisk).code(), 0u);
  // A pending number far beyond the committed one makes this a different store from the one on
  // disk 2.
  database.vmdb.pendingLogId = database.vmdb.committedLogId.value() + 1000;  // of the first
  std::memcpy(database.vblkArea.data(), &database.vmdb, sizeof database.vmdb);
  StoreLog log;
  // Draws the log from what is on the disk now and what should replace it, with the time stamp
  // that is already there. Then only the log is written and not the area itself, as if the power
  // had gone right after it.
  ASSERT_EQ(drawStoreLog(database, database.stampOnDisk, database.vblkArea, onDisk, log).code(), 0u);
  ASSERT_EQ(writeSectors(image, log.place, log.sectors).code(), 0u);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
}

// Disk 3 still knows the volumes as they were, while on disk 1 one was deleted and replaced, and
// another shrunk with a new one behind it. With the database of disk 1 damaged, the records of
// disk 3 point at sectors that belong to others now.
TEST_F(GroupWithAPast, ReadsNoVolumeThatWasReplacedOnADiskWithADamagedDatabase) {
  for (const bool onlyVmdb : {true, false}) {
    makeGroup(3);
    const Volume deleted = make(LdmVolType::Simple, 300, {1}), kept = make(LdmVolType::Simple, 200, {1});
    const Volume shrunk = make(LdmVolType::Simple, 400, {1});
    keepOnly({1, 2});
    // Shrinks the volume from 400 to 100 sectors, so the next one can take the room behind it.
    ASSERT_EQ(askForSize(shrunk, 100), 0u);
    make(LdmVolType::Simple, 500, {1});  // behind it
    remove(deleted.rid);
    make(LdmVolType::Simple, 300, {1});
    keepOnly({3});
    store(3);
    disks.putBack(1);
    const std::uint64_t vmdb = disks.read().findDiskById(1)->heads.vblkAreaStart;
    // Either the VMDB alone is lost and the records are still there, or the records are gone as
    // well and disk 2 has to supply them.
    for (std::uint64_t i = 0; i < (onlyVmdb ? 1 : 8); ++i)
      disks.image(1).setSector(vmdb + i, std::vector<std::byte>(sectorSize));
    if (!onlyVmdb) disks.putBack(2);  // disk 2 knows what lies on disk 1
    // The room of the deleted volume holds another one, so its old record must not be read there.
    EXPECT_EQ(stateOf(deleted), LdmVolumeState::Failed) << onlyVmdb;
    EXPECT_EQ(stateOf(shrunk), LdmVolumeState::FailedRedundancy) << "it can be read, but not written";
    EXPECT_TRUE(isThere(kept)) << onlyVmdb;
    for (const Volume& volume : {deleted, kept}) remove(volume.rid);  // though nothing can be stored on the disk
  }
}

// A copy stood in for disk 2 and was used apart. What was noted of the copy must not count against
// disk 2 itself, whose half was in use with disk 4.
TEST_F(GroupWithAPast, ReadsTheHalfOfADiskWhoseCopyWasThereInItsPlace) {
  makeGroup(4);
  const std::uint32_t copy = disks.addCopy(disks.image(2).path(), disks.image(2).lastSector() + 1);
  disks.take(copy);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  keepOnly({1, 3});
  store(3);
  keepOnly({copy});
  // The copy was taken before the mirror existed, so it has free room where disk 2 holds its half.
  make(LdmVolType::Simple, 1000, {copy});
  keepOnly({2, 4});
  store(4);
  keepOnly({3, 4, copy});
  store(3);
  keepOnly({2, 3, 4});
  giveUpHalf(mirror);  // each has called the other's half old
  EXPECT_TRUE(isThere(mirror));
}

// The copy of disk 2 was used with disk 1, and disk 2 itself later with disk 3. When disk 3 then
// finds only the copy, it can't take the copy's half for that of the disk it last saw.
TEST_F(GroupWithAPast, ReadsNoHalfOfACopyThatWasUsedApartWhereTheDiskItselfWasThereLater) {
  makeGroup(3);
  const Volume deleted = make(LdmVolType::Simple, 100, {1}), mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const RecordGuid guid = guidOf(mirror);
  const std::uint32_t copy = disks.addCopy(disks.image(2).path(), disks.image(2).lastSector() + 1);
  keepOnly({1, copy});
  remove(deleted.rid);
  keepOnly({2, 3});
  store(3);
  disks.putBack(copy);
  store(3);
  keepOnly({3, copy});
  EXPECT_TRUE(firstSectorOf(guid).empty());
}

// The volume is written while a copy stands in for disk 3, whose own column stays old. Disk 3
// looks like the copy, but its column must never be combined with the new ones.
TEST_F(GroupWithAPast, MixesNoColumnWithThoseThatWereWrittenWithACopyOfItsDisk) {
  for (int i = 0; i < 8; ++i) {  // however many stores there were
    makeGroup(4);
    const Volume raid = make(LdmVolType::Raid5, 512, {1, 2, 3});
    const RecordGuid guid = guidOf(raid);
    const std::uint32_t copy = disks.addCopy(disks.image(3).path(), disks.image(3).lastSector() + 1);
    keepOnly({1, 2, copy});
    store(1);
    const std::vector<std::byte> newer(raid.size * sectorSize, std::byte{7});
    LdmDiskGroup group = disks.read();
    // Fills the whole volume with other content through the copy, so any old sector would show.
    VolumeOfGroup(group, *group.findVolumeByGuid(guid), disks.sectors()).write(0, newer);
    const auto read = [&](const std::vector<std::uint32_t>& ids) {
      keepOnly(ids);
      group = disks.read();
      return VolumeOfGroup(group, *group.findVolumeByGuid(guid), disks.sectors()).read(0, raid.size);
    };
    const auto expectNewer = [&] {
      EXPECT_EQ(read({1, 2, 3}), newer);
      // Disks 1 and 3 would be enough for a RAID5 of three columns if both were current. As the
      // column on disk 3 is old, nothing may be read.
      EXPECT_TRUE(read({1, 3}).empty());
    };
    keepOnly({3, 4});
    store(3);
    expectNewer();
    // Another use with the copy, after disk 3 itself was used with disk 4. The answers must stay
    // the same.
    keepOnly({1, 2, copy});
    store(1);
    expectNewer();
  }
}

// The copy of disk 2 was there when the volume may have been written, while the column on disk 3
// was not. Disk 4 has no column and tells which is old. Neither disk 2 itself nor disk 3 is then
// current, and one column of three isn't enough.
TEST_F(GroupWithAPast, MixesNoColumnWithThoseOfItsCopyWhereADiskWithoutOneHasToldWhatIsOld) {
  makeGroup(4);
  const Volume raid = make(LdmVolType::Raid5, 512, {1, 2, 3});
  const std::uint32_t copy = disks.addCopy(disks.image(2).path(), disks.image(2).lastSector() + 1);
  keepOnly({1, copy, 4});
  store(1);  // the volume may be written from here on
  keepOnly({3});
  store(3);
  disks.putBack(4);
  store(4);
  for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  EXPECT_EQ(stateOf(raid), LdmVolumeState::Failed);
}

// The copy of disk 3 made many stores alone, so its number is higher than that of the disks that
// may have written the volume. A higher number must not make its column current: it lacks what was
// written with disks 1 and 3.
TEST_F(GroupWithAPast, MixesNoColumnWithACopyOfItsDiskThatWasUsedAlone) {
  makeGroup(3);
  const RecordGuid raid = guidOf(make(LdmVolType::Raid5, 512, {1, 2, 3}));
  const std::uint32_t copy = disks.addCopy(disks.image(3).path(), disks.image(3).lastSector() + 1);
  keepOnly({1, 3});
  store(1);  // the volume may be written from here on
  keepOnly({copy});
  for (int i = 0; i < 8; ++i) store(copy);  // gets a higher number
  keepOnly({1, 2, copy});
  const LdmDiskGroup group = disks.read();
  EXPECT_EQ(group.GetVolumeState(*group.findVolumeByGuid(raid)), LdmVolumeState::Failed);
}

// The copy of disk 2 was written alone, and disk 2 is missing. Its half and the one on disk 3 have
// both gone on, so nothing is read until one side is given up or the copy is unplugged.
TEST_F(GroupWithAPast, ReadsNoMirrorWithACopyOfAMissingDiskThatWasWrittenAloneBeforeOneHalfIsGone) {
  enum class WayOut { removeCopy, removeOther, unplugCopy };
  for (const WayOut way : {WayOut::removeCopy, WayOut::removeOther, WayOut::unplugCopy}) {
    makeGroup(3);
    const Volume mirror = make(LdmVolType::Mirrored, 300, {2, 3});
    const RecordGuid guid = guidOf(mirror);
    const std::vector<std::byte> older = firstSectorOf(guid);
    const std::uint32_t copy = disks.addCopy(disks.image(2).path(), disks.image(2).lastSector() + 1);
    keepOnly({copy});
    store(copy);
    const std::vector<std::byte> newer = writeHalf(mirror, copy);
    keepOnly({1, 2, 3});
    // Takes the numbers of the group past that of the copy, which would otherwise be the highest.
    for (int i = 0; i < 8; ++i) store(1);  // however many stores there were
    keepOnly({1, 3, copy});
    EXPECT_TRUE(firstSectorOf(guid).empty());
    if (way == WayOut::unplugCopy) {
      disks.take(copy);
    } else {
      giveUpHalf(mirror, way == WayOut::removeCopy ? copy : 3);
    }
    // Only when the half on disk 3 goes does the written content of the copy remain. In the other
    // two cases the content from before is shown.
    EXPECT_EQ(firstSectorOf(guid), way == WayOut::removeOther ? newer : older) << static_cast<int>(way);
  }
}

// Disk 3 knows the half on disk 1 as old, but the half was copied anew while disk 3 was away. It
// must be read even though disk 2, the source of that copy, is missing.
TEST_F(GroupWithAPast, ReadsAHalfThatWasMadeAnewWhereTheOtherDiskIsMissing) {
  makeGroup(4);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  keepOnly({2, 3});
  store(2);
  keepOnly({4});
  store(4);
  keepOnly({1, 2, 4});
  reactivate(mirror);
  keepOnly({1, 4});
  store(4);
  disks.putBack(3);  // knows the first half as old
  EXPECT_TRUE(isThere(mirror));
}

// Disks 1 and 2 were each used alone. One column of three can't be written alone, so the content
// is unchanged and the columns still fit together. The state still says that redundancy is lost.
TEST_F(GroupWithAPast, ReadsRaid5WhoseDisksWereUsedOneByOneElsewhere) {
  makeGroup(3);
  const Volume volume = make(LdmVolType::Raid5, 512, {1, 2, 3});
  for (const std::uint32_t id : {1, 2}) {
    for (const std::uint32_t other : {1, 2, 3}) disks.take(other);
    disks.putBack(id);
    make(LdmVolType::Simple, 100, {id});  // alone, none of them can write the volume
  }
  for (const std::uint32_t id : {1, 3}) disks.putBack(id);
  EXPECT_TRUE(isThere(volume));
  EXPECT_EQ(stateOf(volume), LdmVolumeState::FailedRedundancy);
}

// Disk 5 knows nothing of the volume, and the column on disk 1 is old, which disk 4 knows. Disks 1
// and 4 come back for another volume and bring that column along. With disk 2 there are two
// columns, of which one is old, so nothing is read before disk 3 is there.
TEST_F(GroupWithAPast, ReadsNoOldColumnThatCameBackBeforeThoseWhoKnowIt) {
  for (int i = 0; i < 5; ++i) disks.add();
  disks.makeGroup();
  disks.take(5);
  const Volume raid = make(LdmVolType::Raid5, 512, {1, 2, 3});
  const RecordGuid guid = guidOf(raid);
  disks.take(1);
  store(4);  // the first column counts as old from here on
  keepOnly({5});
  store(5);
  keepOnly({1, 4, 5});
  make(LdmVolType::Mirrored, 300, {1, 4}, true);  // brings the first column, too
  disks.putBack(2);
  EXPECT_TRUE(firstSectorOf(guid).empty());
  disks.putBack(3);
  EXPECT_FALSE(firstSectorOf(guid).empty());
}

// Another system used disks 1 and 3 without disk 2, with or without marking its column as old. Our
// own stores on some of the disks follow. Whatever they make of the numbers, the column on disk 2
// must not count together with one of the other two.
TEST_F(GroupWithAPast, MixesNoColumnsWhereAnotherSystemHasWrittenWithoutOne) {
  struct Case {
    bool marksOthers;
    std::vector<std::vector<std::uint32_t>> stores;  // by us, after that
    std::vector<std::uint32_t> together;
  };
  const Case cases[] = {
      {true, {{3}, {2}}, {2, 3}}, {false, {{3}}, {2, 3}}, {false, {{2}}, {1, 2, 3}}, {false, {{2}, {1}}, {1, 2, 3}}};
  for (const Case& each : cases) {
    SCOPED_TRACE(&each - cases);
    makeGroup(3);
    const RecordGuid raid = guidOf(make(LdmVolType::Raid5, 512, {1, 2, 3}));
    keepOnly({1, 3});
    storeElsewhere(disks, each.marksOthers);
    for (const auto& there : each.stores) {
      keepOnly(there);
      store(there.front());
    }
    keepOnly(each.together);
    const LdmDiskGroup group = disks.read();
    const Vblk& volume = *group.findVolumeByGuid(raid);
    const std::set<std::uint64_t> current = group.currentPieces(volume);
    // Whether any current piece of the volume lies on that disk, found through the pieces of its
    // disk record.
    const auto counts = [&](std::uint32_t id) {
      return std::ranges::any_of(
          group.records.childrenOf(*group.records.findRecordByRid(group.findDiskById(id)->diskRid)),
          [&](const Vblk* piece) { return current.contains(piece->rid); });
    };
    // It doesn't matter here which side is chosen, only that the two sides aren't mixed.
    EXPECT_FALSE(counts(2) && (counts(1) || counts(3)));
  }
}

// Disks 1 and 3 were used without disk 2, and disk 2 alone, and both sides start from the same
// number. The numbers thus say that they agree although they don't, and the volume must count as
// failed.
TEST_F(GroupWithAPast, MixesNoColumnsThatAnotherSystemHasUsedApart) {
  makeGroup(3);
  const RecordGuid raid = guidOf(make(LdmVolType::Raid5, 512, {1, 2, 3}));
  for (const std::vector<std::uint32_t>& there : {std::vector<std::uint32_t>{1, 3}, {2}}) {
    keepOnly(there);
    storeElsewhere(disks, false);  // both get the same number
  }
  keepOnly({1, 2, 3});
  const auto state = [&] {
    const LdmDiskGroup group = disks.read();
    return group.GetVolumeState(*group.findVolumeByGuid(raid));
  };
  EXPECT_EQ(state(), LdmVolumeState::Failed);
  store(2);  // the others stay out, and are still known
  EXPECT_EQ(state(), LdmVolumeState::Failed);
}

// Disk 2 is stored alone twice with nothing changed in the group. The missing change must not hide
// that disks 1 and 3 may have written the volume without it.
TEST_F(GroupWithAPast, MixesNoColumnsWithOneWhoseDiskWasStoredAloneWithoutAnotherChange) {
  makeGroup(3);
  const RecordGuid raid = guidOf(make(LdmVolType::Raid5, 512, {1, 2, 3}));
  keepOnly({1, 3});
  storeElsewhere(disks, false);
  keepOnly({2});
  for (int i = 0; i < 2; ++i) {
    LdmDiskGroup group = disks.read();
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  }
  keepOnly({1, 2, 3});
  const LdmDiskGroup group = disks.read();
  EXPECT_EQ(group.GetVolumeState(*group.findVolumeByGuid(raid)), LdmVolumeState::Failed);
}

// The three columns were stored together, and then disk 1 alone, which can't have written a RAID5
// by itself. Disk 4 holds no column, so its own store says nothing against them.
TEST_F(GroupWithAPast, ReadsColumnsThatFitTogetherThoughADiskWithoutOneWasStoredAloneSince) {
  makeGroup(4);
  const Volume raid = make(LdmVolType::Raid5, 512, {1, 2, 3});
  for (const std::vector<std::uint32_t>& there : {std::vector<std::uint32_t>{1, 2, 3}, {1}}) {
    keepOnly(there);
    storeElsewhere(disks, false);
  }
  keepOnly({4});
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  keepOnly({1, 2, 3, 4});
  EXPECT_TRUE(isThere(raid));
  store(4);
  EXPECT_EQ(stateOf(raid), LdmVolumeState::Healthy);
}

// The other system used enough disks of the volume to write it, and then disk 4, which has no part
// of it. Both get the same number, but disk 4 can't contradict the content, so the volume stays
// readable.
TEST_F(GroupWithAPast, ReadsWhatAnotherSystemHasWrittenThoughItUsedADiskWithoutAPartAlone) {
  for (const LdmVolType type : {LdmVolType::Raid5, LdmVolType::Mirrored}) {
    const bool isMirror = type == LdmVolType::Mirrored;
    makeGroup(4);
    const Volume volume =
        make(type, 512, isMirror ? std::vector<std::uint32_t>{1, 2} : std::vector<std::uint32_t>{1, 2, 3});
    storeElsewhere(disks, false);
    for (const std::vector<std::uint32_t>& there :
         {isMirror ? std::vector<std::uint32_t>{1} : std::vector<std::uint32_t>{1, 2}, {4}}) {
      keepOnly(there);
      storeElsewhere(disks, false);  // both get the same number
    }
    keepOnly({1, 2, 3, 4});
    EXPECT_TRUE(isThere(volume));
  }
}

// Each half was used alone and calls the other one old, with the same number on both sides. One of
// the disks has to stay out, and not both.
TEST_F(GroupWithAPast, KeepsAHalfOutThatAnotherSystemHasUsedApart) {
  makeGroup(2);
  make(LdmVolType::Mirrored, 512, {1, 2});
  for (const std::uint32_t id : {1, 2}) {
    keepOnly({id});
    storeElsewhere(disks, true);  // both get the same number
  }
  keepOnly({1, 2});
  const LdmDiskGroup group = disks.read();
  EXPECT_EQ(std::ranges::count(group.disks, LdmDiskType::Stalled, &LdmDisk::diskType), 1);
}

// Disk 1 has learned from disk 2 that its own half is old. Disk 3 is then stored alone without
// knowing this. Its ignorance must not bring the old half back.
TEST_F(GroupWithAPast, ReadsNoHalfThatAnotherSystemKnewAsOldBeforeADiskWithoutOneWasUsedAlone) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 512, {1, 2});
  const RecordGuid guid = guidOf(mirror);
  keepOnly({2});
  storeElsewhere(disks, true);  // the other half is old from here on
  const std::vector<std::byte> newer = writeHalf(mirror, 2);
  keepOnly({1, 2});
  const LdmDiskGroup group = disks.read();
  storeElsewhere(disks, true, &group);  // now disk 1 knows it, too
  keepOnly({3});
  for (int i = 0; i < 2; ++i) storeElsewhere(disks, false);  // the same number
  keepOnly({1, 2, 3});
  EXPECT_EQ(firstSectorOf(guid), newer);
}

// Same situation for columns made of more than one piece: the agreement between disks has to be
// judged by column, even if a disk holds several pieces of it.
TEST_F(GroupWithAPast, ReadsColumnsOfSeveralPiecesThoughADiskWithoutOneWasUsedAlone) {
  makeGroup(4);
  Volume volume = make(LdmVolType::Raid5, 512, {1, 2, 3});
  // Occupies the room right behind the columns, so growing from 512 to 1024 sectors must add
  // further pieces elsewhere.
  for (const std::uint32_t id : {1, 2, 3}) store(id);  // right behind the columns
  LdmDiskGroup group = disks.read();
  SpaceRequests space;
  for (const std::uint32_t id : {1, 2, 3}) space.push_back({group.findDiskById(id)->diskRid});
  volume.size = 1024;
  ASSERT_EQ(GrowVolume(group, volume.rid, volume.size, space, {}).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  // Writes the volume anew in its new size, since the sectors that it has gained hold nothing of
  // the expected content yet.
  VolumeOfGroup(group, *group.records.findRecordByRid(volume.rid), disks.sectors()).write(0, volume.data());
  storeElsewhere(disks, false);
  for (const std::vector<std::uint32_t>& there : {std::vector<std::uint32_t>{1, 2}, {4}}) {
    keepOnly(there);
    storeElsewhere(disks, false);
  }
  keepOnly({1, 2, 3, 4});
  EXPECT_TRUE(isThere(volume));
}

// The column on disk 4 is old, and the copy of disk 3 doesn't have what was written meanwhile
// either. Two outdated columns out of four are one too many for a RAID5.
TEST_F(GroupWithAPast, ReadsNoOldCopyOfAColumnWhereAnotherOneIsOld) {
  makeGroup(4);
  const Volume volume = make(LdmVolType::Raid5, 768, {1, 2, 3, 4});
  const std::uint32_t copy = disks.addCopy(disks.image(3).path(), disks.image(3).lastSector() + 1);
  keepOnly({1, 2, 3});
  store(1);  // the fourth column is old from here on, and the volume may be written
  keepOnly({1, 2, 4, copy});
  EXPECT_FALSE(isThere(volume));
}

// The same disks are stored in changing company by our own program, with disk 4 in between, which
// has no column. At the end all were there together, so the volume must be whole.
TEST_F(GroupWithAPast, ReadsColumnsThatAgreeThoughADiskWithoutOneWasUsedAlone) {
  makeGroup(4);
  const Volume volume = make(LdmVolType::Raid5, 512, {1, 2, 3});
  const std::vector<std::vector<std::uint32_t>> stores = {{1, 2, 3}, {4}, {1, 2, 4}, {1, 2, 3, 4}};
  for (const std::vector<std::uint32_t>& there : stores) {
    keepOnly(there);
    store(there.front());
  }
  EXPECT_TRUE(isThere(volume));
}

// Disk 3 stays out for a volume that it put in the place of another. Its column isn't needed, for
// those on disks 1 and 2 are enough to read the volume once they are back.
TEST_F(GroupWithAPast, TakesDisksBackWhoseColumnsAreEnoughWithoutOneThatStaysOut) {
  makeGroup(4);
  const Volume volume = make(LdmVolType::Raid5, 512, {1, 2, 3}), other = make(LdmVolType::Simple, 100, {3});
  keepOnly({3});
  remove(other.rid);
  store(3);  // in its place, which keeps the disk out
  keepOnly({4});
  for (int i = 0; i < 4; ++i) store(4);
  keepOnly({1, 2, 3, 4});
  for (const std::uint32_t id : {1, 2}) store(id);
  EXPECT_TRUE(isThere(volume));
}

// Disk 3 was used alone with a new volume, and the others went on without it. When it is brought
// back, its column must not be mixed with theirs, and its own volume appears once, not twice.
TEST_F(GroupWithAPast, TakesADiskBackThatWasUsedAloneWithAColumn) {
  makeGroup(3);
  const Volume volume = make(LdmVolType::Raid5, 512, {1, 2, 3});
  for (const std::uint32_t id : {1, 2}) disks.take(id);
  const Volume own = make(LdmVolType::Simple, 500, {3});
  disks.take(3);
  for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  for (int i = 0; i < 3; ++i) make(LdmVolType::Simple, 100, {1});
  disks.putBack(3);
  make(LdmVolType::Simple, 100, {3}, true);
  EXPECT_TRUE(isThere(volume));
  EXPECT_EQ(std::ranges::count(disks.read().volumes(), own.size, &LdmVolume::size), 1);
}

// Disk 1 has a volume that the group doesn't know, in room that looks free. Nothing may be put
// there unless the disk is brought back with its volume, neither on request nor when the program
// chooses the place.
TEST_F(GroupWithAPast, PutsNothingOverVolumesThatOnlyAnOldDatabaseKnows) {
  makeGroup(2);
  disks.take(2);
  const Volume unknown = make(LdmVolType::Simple, 500, {1});
  disks.putBack(2);
  disks.take(1);
  make(LdmVolType::Simple, 300, {2});
  make(LdmVolType::Simple, 300, {2});
  disks.putBack(1);
  LdmDiskGroup group = disks.read();
  std::uint64_t rid = 0;
  const VolumeRequest request{.size = 5000, .space = {{group.findDiskById(1)->diskRid}}};
  // The request doesn't allow disks to be brought back, so it is refused instead of writing over
  // the unknown volume.
  EXPECT_EQ(CreateVolume(group, request, rid).code(), Fdisk::ErrorCode::ldmDiskStalled);
  // Where the choice is free, the disk that stays out is avoided as long as another has the room.
  const SpaceRequests chosen = autoAllocateSpace(group, {.size = 5000}, 0);
  ASSERT_EQ(chosen.size(), 1u);
  EXPECT_EQ(chosen.front().diskRid, group.findDiskById(2)->diskRid);
  make(LdmVolType::Simple, 9000, {2});
  CoreBench core({&disks.image(1), &disks.image(2)});
  // An empty list of disks leaves the choice to the program, as when a user names only a size.
  const auto createAnywhere = [&](std::uint64_t size) {
    return core.create(0, 0, true, [&](Fdisk::Parameters& parameters) {
      parameters.set(Fdisk::Keys::volumeType, LdmVolType::Simple);
      parameters.set(Fdisk::Keys::volumeSize, size);
      parameters.set(Fdisk::Keys::opRequest, std::deque<Fdisk::LdmOpRequest>());
      parameters.set(Fdisk::Keys::realOperation, true);
    });
  };
  EXPECT_EQ(createAnywhere(14000), Fdisk::ErrorCode::ldmNoSuitableDisks) << "what only disk 1 knows needs its room";
  EXPECT_EQ(disks.read().findDiskById(1)->diskType, LdmDiskType::Stalled);
  EXPECT_EQ(createAnywhere(5000), 0u) << "no other disk has the room";
  group = disks.read();
  EXPECT_EQ(group.findDiskById(1)->diskType, LdmDiskType::Dynamic);
  const std::vector<LdmVolume> volumes = group.volumes();
  // Looked up by size, as the number may have changed. 500 sectors are used by no other volume
  // here.
  const auto found = std::ranges::find(volumes, unknown.size, &LdmVolume::size);
  ASSERT_NE(found, volumes.end()) << "it comes back with its disk";
  VolumeOfGroup volume(group, *group.records.findRecordByRid(found->rid), disks.sectors());
  EXPECT_EQ(volume.read(0, unknown.size), unknown.data());
}

// Disks 1 and 2 both stay out with volumes of their own, and disk 3 is the member that goes on. A
// mirror needs two disks, so one of the two must come back and the other be left alone.
TEST_F(GroupWithAPast, BringsNoMoreDisksBackThanANewMirrorNeeds) {
  makeGroup(3);
  for (const std::uint32_t id : {1, 2, 3}) {
    keepOnly({id});
    make(LdmVolType::Simple, 500, {id});
  }
  // A second store on disk 3 puts it ahead of the other two.
  make(LdmVolType::Simple, 500, {3});
  keepOnly({1, 2, 3});
  const LdmDiskGroup group = disks.read();
  for (const std::uint32_t id : {1, 2}) ASSERT_EQ(group.findDiskById(id)->diskType, LdmDiskType::Stalled);
  VolumeRequest request{.type = LdmVolType::Mirrored, .size = 5000, .mirrors = 1};
  ASSERT_TRUE(allocateSpaceRequests(group, request, 0).ok());
  ASSERT_EQ(request.space.size(), 2u);
  EXPECT_EQ(request.space.back().diskRid, group.findDiskById(3)->diskRid);
}

// With a disk and its copy both there, neither can be made basic while volumes lie on them. One of
// the two can be cleared, though, since the other still has everything. Both orders are tried, so
// it doesn't matter which is listed first.
TEST_F(GroupWithAPast, KeepsTheVolumesOfADiskAndOfItsCopy) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Spanned, 300, {1, 2});
  disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  for (const auto& [first, last] : {std::pair(1, 3), std::pair(3, 1)}) {
    SCOPED_TRACE(first);
    for (const auto& image : disks.images()) image->forgetWrites();
    // The bench counts the disks in the order given, so id 1 is the first here and id 3 the last,
    // whatever their numbers among the images are.
    CoreBench core({&disks.image(first), &disks.image(2), &disks.image(last)});
    for (const std::uint32_t id : {1, 3}) {
      EXPECT_EQ(CoreBench::reasonOf([&] { Fdisk::Operation::makeDiskBasic(core.computer, id); }),
                Fdisk::ErrorCode::ldmDiskNotEmpty);
    }
    // The first disk is cleared, and the other is there for it.
    ASSERT_EQ(core.clear(), 0u);
    disks.take(first);
    EXPECT_TRUE(isThere(volume));
    disks.putBack(first);
    for (const auto& image : disks.images()) image->cutAfter(0);
  }
}

// The copy was used apart and never had the volume that was made later with disk 1. Clearing the
// copy must not touch what disk 2 knows of that volume.
TEST_F(GroupWithAPast, KeepsAVolumeWhereACopyOfItsDiskIsClearedThatWasUsedApart) {
  makeGroup(3);
  const std::uint32_t copy = disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  keepOnly({copy, 3});
  store(copy);
  keepOnly({1, 2});
  const Volume volume = make(LdmVolType::Spanned, 300, {1, 2});
  CoreBench core({&disks.image(copy), &disks.image(2)});
  ASSERT_EQ(core.clear(), 0u);
  EXPECT_TRUE(isThere(volume));
}

// Disk 2 and the copy of disk 1 share a striped volume that disks 1 and 3 don't know. Disk 2 must
// be seen as a disk with its own data even though disk 1 and its copy have the same identity.
TEST_F(GroupWithAPast, PutsNothingOverAVolumeThatADiskHasTogetherWithTheCopyOfAnother) {
  makeGroup(3);
  const std::uint32_t copy = disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  for (const std::uint32_t id : {1, 3}) disks.take(id);
  make(LdmVolType::Striped, 512, {2, copy});
  for (const std::uint32_t id : {2u, copy}) disks.take(id);
  for (const std::uint32_t id : {1, 3}) disks.putBack(id);
  for (int i = 0; i < 3; ++i) make(LdmVolType::Simple, 100, {3});
  for (const std::uint32_t id : {2u, copy}) disks.putBack(id);
  EXPECT_TRUE(disks.read().findDiskById(2)->past.hasOwnData());
}

// Volumes get room on a copy that never had part of the spanned volume, and disk 2 returns after
// the copy is gone. The parts of the volume must not be overwritten even though no group knows it
// as a whole.
TEST_F(GroupWithAPast, PutsNothingOverAVolumeWhoseOtherDiskIsReplacedByAnOlderCopy) {
  makeGroup(2);
  const Volume old = make(LdmVolType::Simple, 300, {2});
  const std::uint32_t copy = disks.addCopy(disks.image(2).path(), disks.image(2).lastSector() + 1);
  disks.take(copy);
  const Volume volume = make(LdmVolType::Spanned, 400, {1, 2});
  // Kept from now on, because later groups can no longer say where the volume lies.
  const std::vector<Fdisk::LdmExtentEntry> pieces = piecesOf(volume);
  for (const std::uint32_t id : {1, 2}) disks.take(id);
  disks.putBack(copy);
  remove(old.rid);
  disks.putBack(1);
  make(LdmVolType::Simple, 5000, {1}, true);
  disks.take(copy);
  disks.putBack(2);
  make(LdmVolType::Simple, 5000, {2}, true);
  EXPECT_TRUE(holdsPieces(volume, pieces));
  // Nobody can put the parts together again, but they are shown, and can be given up.
  std::size_t parts = 0;
  // The list is a copy from before the loop, so remove may store a changed group while it is gone
  // through.
  for (const LdmVolume& each : disks.read().volumes()) {
    if (each.state != LdmVolumeState::Failed) continue;
    remove(each.rid);
    ++parts;
  }
  EXPECT_EQ(parts, 2);
  make(LdmVolType::Mirrored, 200, {1, 2});
  // The pieces are overwritten now, which proves that the room was given back when the parts were
  // deleted.
  EXPECT_FALSE(holdsPieces(volume, pieces));
}

// Disk 2 is put back to a state in which the first volume still exists, while on disk 1 a part of
// another volume lies in its place. Deleting the first volume again must not free that part, and
// its neighbour has to survive all of this.
TEST_F(GroupWithAPast, TakesADiskBackAfterTheOtherOneOfItsVolumeWasRestoredFromABackup) {
  makeGroup(2);
  const Volume old = make(LdmVolType::Simple, 300, {1}), kept = make(LdmVolType::Simple, 300, {1});
  disks.image(2).forgetWrites();
  remove(old.rid);
  const Volume volume = make(LdmVolType::Spanned, 400, {1, 2});  // in the place of the old one
  const std::vector<Fdisk::LdmExtentEntry> pieces = piecesOf(volume);
  disks.take(1);
  disks.image(2).cutAfter(0);
  make(LdmVolType::Simple, 300, {2});
  disks.putBack(1);
  EXPECT_TRUE(isThere(kept));
  remove(old.rid);
  // Large volumes that would cover the part on disk 1 if its room counted as free.
  for (int i = 0; i < 2; ++i) make(LdmVolType::Simple, 5000, {1}, true);
  EXPECT_TRUE(isThere(kept));
  // Only the first piece is looked at, the one on disk 1, since disk 2 no longer has its part.
  EXPECT_TRUE(holdsPieces(volume, {pieces.front()}));
}

// All disks but the second are put back to before the volume existed, so only disk 2 still knows
// its part. This must hold for each type, also when the store that should bring the disk back is
// cut, and also towards a disk that never heard of the volume.
TEST_F(GroupWithAPast, KeepsThePartOfAVolumeWhoseOtherDisksWereRestoredFromABackup) {
  makeGroup(5);
  const std::pair<LdmVolType, std::vector<std::uint32_t>> cases[] = {{LdmVolType::Spanned, {1, 2}},
                                                                     {LdmVolType::Striped, {1, 2}},
                                                                     {LdmVolType::Raid5, {1, 2, 3}},
                                                                     {LdmVolType::MirroredStripes, {1, 2, 3, 4}}};
  for (const auto& [type, ids] : cases) {
    SCOPED_TRACE(static_cast<unsigned>(type));
    for (const auto& image : disks.images()) image->forgetWrites();
    // The volume itself isn't kept, only where its pieces lay. Together with the sector read
    // below, that is enough to notice an overwrite.
    const std::vector<Fdisk::LdmExtentEntry> pieces = piecesOf(make(type, 768, ids));
    const Fdisk::LdmExtentEntry part = *std::ranges::find(pieces, 2u, &Fdisk::LdmExtentEntry::diskId);
    const std::vector<std::byte> data = disks.image(2).sector(part.start);
    for (const std::uint32_t id : {1, 3, 4, 5}) disks.image(id).cutAfter(0);
    keepOnly({1, 3, 4});
    store(1);
    disks.putBack(2);
    storeWhileUnplugging(2);
    store(2);
    EXPECT_THAT(disks.ldmtool("scan"), testing::HasSubstr(disks.read().dgGuid)) << "others refuse the group";
    keepOnly({5});
    for (int i = 0; i < 5; ++i) store(5);
    disks.putBack(2);  // to a disk that never heard of the volume
    store(2);
    const LdmDiskGroup group = disks.read();
    // Takes all the room on disk 2 that the group calls free. If the room of the part were among
    // it, the sector compared next would change.
    make(LdmVolType::Simple, totalFreeSpace(group.GetLdmFreeSpaces(*group.findDiskById(2))), {2});
    EXPECT_EQ(disks.image(2).sector(part.start), data);
    for (const auto& image : disks.images()) image->cutAfter(0);
    keepOnly({1, 2, 3, 4, 5});
  }
}

// Disk 1 is put back to before the mirror, so the half on disks 1 and 2 is incomplete. Disk 2 with
// a mere part comes back before disk 3 with the whole half. The GUID has to lead to the content
// that is complete.
TEST_F(GroupWithAPast, LeavesTheIdentityOfAMirrorToItsWholeHalfWhenAPartOfTheOtherComesBackFirst) {
  makeGroup(3);
  disks.image(1).forgetWrites();
  const Volume mirror = make(LdmVolType::Spanned, 600, {1, 2});
  addHalf(mirror, 3);
  const RecordGuid guid = guidOf(mirror);
  disks.image(1).cutAfter(0);
  keepOnly({1});
  store(1);
  for (const std::uint32_t id : {2, 3}) {
    disks.putBack(id);
    store(id);
  }
  const std::vector<std::byte> data = mirror.data();
  EXPECT_TRUE(std::ranges::equal(firstSectorOf(guid), std::span(data).first(sectorSize)));
}

// The volume grew on disk 2 and onto disk 1, and disk 1 is then put back. The new sectors on disk
// 2 belong to a volume that can no longer be put together in full, and still they must not count
// as free.
TEST_F(GroupWithAPast, PutsNothingOverWhatAVolumeGotTogetherWithADiskThatWasRestoredFromABackup) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Simple, 300, {2});
  disks.image(1).forgetWrites();
  LdmDiskGroup group = disks.read();
  for (const auto& [id, size] : {std::pair(2, 600), std::pair(1, 900)}) {
    const SpaceRequests space = {{group.findDiskById(id)->diskRid}};
    ASSERT_EQ(GrowVolume(group, volume.rid, size, space, {.mayChangeType = true}).code(), 0u);
  }
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  // The last of the 600 sectors on disk 2, counted from 0. It lies behind the original 300, so
  // only the grown volume protects it.
  const std::uint64_t grown = piecesOf(volume).front().start + 599;
  const std::vector<std::byte> data(sectorSize, std::byte{7});
  disks.image(2).setSector(grown, data);
  disks.image(1).cutAfter(0);
  keepOnly({1});
  store(1);
  disks.putBack(2);
  storeWhileUnplugging(2);
  store(2);
  group = disks.read();
  // Fills the room that is called free on disk 2, so an unprotected sector would be overwritten.
  make(LdmVolType::Simple, totalFreeSpace(group.GetLdmFreeSpaces(*group.findDiskById(2))), {2});
  EXPECT_TRUE(isThere(volume));
  EXPECT_EQ(disks.image(2).sector(grown), data);
}

// The first cut leaves one disk with a finished store and the other without. Then the unfinished
// one is used alone, with a second cut, before the first returns. The expectations inside make
// tell whether each of these stores could be done.
TEST_F(GroupWithAPast, TakesADiskBackAfterTwoPowerCutsInARow) {
  makeGroup(2);
  const auto create = [&](const std::vector<std::uint32_t>& ids) {
    // The returned function keeps its own copy of the ids, as the argument is gone by the time it
    // is called.
    return [ids](LdmDiskGroup& group) {
      std::uint64_t rid = 0;
      VolumeRequest request{.type = ids.size() > 1 ? LdmVolType::Spanned : LdmVolType::Simple, .size = 400};
      for (const std::uint32_t id : ids) request.space.push_back({group.findDiskById(id)->diskRid, 400 / ids.size()});
      return CreateVolume(group, request, rid);
    };
  };
  cutEverywhere(create({1, 2}), [&] {
    // Where one of them has finished the store, it is away when the power goes again.
    const auto isDone = [&](std::uint32_t id) {
      // Looks at one disk alone. The group has no volume before, so a volume there means that this
      // disk has the new database.
      return !startLdm({{id, &disks.image(id)}}).groups.front().volumes().empty();
    };
    // When both or none have finished, they agree, and there is no second step to try.
    if (isDone(1) == isDone(2)) return;
    const std::uint32_t away = isDone(1) ? 1 : 2, left = 3 - away;
    // The writes that each disk has had so far. The inner rounds go back to this point, not to the
    // start, so that the first cut stays in place.
    const std::size_t before[] = {disks.image(1).writes().size(), disks.image(2).writes().size()};
    for (int writes = 0, failures = 1; failures != 0; ++writes) {
      SCOPED_TRACE(testing::Message() << "then " << writes);
      disks.take(away);
      int writesLeft = writes;
      FailingDisk failing(disks.image(left), writesLeft);
      LdmDiskGroup group = disks.read();
      ASSERT_EQ(create({left})(group).code(), 0u);
      failures = storeDatabase(group, {{left, &failing}}).failed();
      make(LdmVolType::Simple, 100, {left});
      disks.putBack(away);
      make(LdmVolType::Simple, 100, {away}, true);
      for (const std::uint32_t id : {1, 2}) disks.image(id).cutAfter(before[id - 1]);
    }
  });
}

// The copy has one volume in an older size and its share of nothing else. When disk 1 is cleared,
// the copy keeps that volume in its new size, and the volumes it never had are given up. The
// mirror remains through disk 2.
TEST_F(GroupWithAPast, LeavesToAnOlderCopyOnlyWhatItHas) {
  makeGroup(2);
  Volume copied = make(LdmVolType::Simple, 300, {1});
  disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  disks.take(3);
  LdmDiskGroup group = disks.read();
  copied.size = 200;
  ASSERT_EQ(ShrinkVolume(group, copied.rid, copied.size).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  make(LdmVolType::Simple, 300, {1});
  make(LdmVolType::Spanned, 300, {1, 2});
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  CoreBench core({&disks.image(1), &disks.image(2), &disks.image(3)});
  ASSERT_EQ(core.clear(), 0u);
  disks.take(1);
  disks.putBack(3);
  // The shrunk volume and the mirror. The simple one made later and the spanned one had parts on
  // disk 1 that no other disk holds.
  EXPECT_EQ(disks.read().volumes().size(), 2u);
  for (const Volume& volume : {copied, mirror}) EXPECT_TRUE(isThere(volume)) << volume.rid;
}

// One copy is from before the volume and one from after it. When the disk is cleared, the newer
// copy has to take its place, although the older one is listed before it.
TEST_F(GroupWithAPast, LeavesToTheNewerOfTwoCopies) {
  makeGroup(2);
  const std::uint32_t older = disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  disks.take(older);
  const Volume volume = make(LdmVolType::Simple, 300, {1});
  const std::uint32_t newer = disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  CoreBench core({&disks.image(1), &disks.image(2), &disks.image(older), &disks.image(newer)});
  ASSERT_EQ(core.clear(), 0u);
  disks.take(1);
  EXPECT_TRUE(isThere(volume));
}

// The copy has all of the content but lacks a sector of records. When the disk is cleared, the
// copy must get the records from elsewhere, so that both volumes remain.
TEST_F(GroupWithAPast, LeavesAllToACopyThatLacksASectorOfItsDatabase) {
  makeGroup(2);
  const Volume volumes[] = {make(LdmVolType::Simple, 300, {1}), make(LdmVolType::Spanned, 300, {1, 2})};
  const std::uint32_t copy = disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  const std::uint64_t records = disks.read().findDiskById(2)->heads.vblkAreaStart + 2;
  disks.image(copy).setSector(records, std::vector<std::byte>(sectorSize));
  CoreBench core({&disks.image(1), &disks.image(2), &disks.image(copy)});
  ASSERT_EQ(core.clear(), 0u);
  disks.take(1);
  for (const Volume& volume : volumes) EXPECT_TRUE(isThere(volume)) << volume.rid;
}

// The damaged copy is the only other disk, so its records can come only from the disk that is to
// be cleared. Clearing has to repair the copy first, or refuse.
TEST_F(GroupWithAPast, LosesNothingWhereTheCopyOfItsOnlyDiskLacksASectorOfItsDatabase) {
  makeGroup(1);
  std::vector<Volume> volumes;
  for (const std::uint64_t size : {200, 300, 400}) volumes.push_back(make(LdmVolType::Simple, size, {1}));
  const std::uint32_t copy = disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  const std::uint64_t first = disks.read().findDiskById(1)->heads.vblkAreaStart;
  const auto clearBesideDamaged = [&](std::uint64_t lostSector, bool isCopyFirst) {
    SCOPED_TRACE(testing::Message() << lostSector - first << isCopyFirst);
    for (const auto& image : disks.images()) image->forgetWrites();
    disks.image(copy).setSector(lostSector, std::vector<std::byte>(sectorSize));
    // The copy is listed first or second. The disk to clear is always the original, with id 2 or 1
    // in the bench accordingly.
    CoreBench core({&disks.image(isCopyFirst ? copy : 1), &disks.image(isCopyFirst ? 1 : copy)});
    // Without its VMDB, the copy can't get the records.
    const bool isCleared = lostSector != first;
    EXPECT_EQ(core.clear(isCopyFirst ? 2 : 1), isCleared ? 0u : Fdisk::ErrorCode::ldmStructureDamaged);
    // After clearing, the copy has to hold everything. After a refusal it is the original, so the
    // one that doesn't matter is taken away before the check.
    disks.take(isCleared ? 1 : copy);
    for (const Volume& volume : volumes) EXPECT_TRUE(isThere(volume)) << volume.rid;
    disks.putBack(isCleared ? 1 : copy);
    for (const auto& image : disks.images()) image->cutAfter(0);
    // The damaged sector is filled again from the original, which has been put back just before.
    disks.image(copy).setSector(lostSector, disks.image(1).sector(lostSector));
  };
  for (std::uint64_t lostSector = first; lostSector < first + 4; ++lostSector) {
    for (const bool isCopyFirst : {false, true}) clearBesideDamaged(lostSector, isCopyFirst);
  }
}

// Both disks have an older copy, and the copies are cleared one after the other. They come first
// in the bench, so ids 1 and 2 are the copies there. The current content on the disks themselves
// must survive.
TEST_F(GroupWithAPast, LosesNothingNewWhereTheOlderCopiesOfAllDisksAreCleared) {
  for (const LdmVolType type : {LdmVolType::Spanned, LdmVolType::Mirrored}) {
    SCOPED_TRACE(static_cast<int>(type));
    makeGroup(2);
    const Volume volume = make(type, 300, {1, 2});
    for (const Fdisk::LdmExtentEntry& piece : piecesOf(volume)) addOlderCopy(piece);
    CoreBench core({&disks.image(3), &disks.image(4), &disks.image(1), &disks.image(2)});
    for (const std::uint32_t id : {1, 2}) EXPECT_EQ(core.clear(id), 0u);
    keepOnly({1, 2});
    EXPECT_TRUE(isThere(volume));
  }
}

// After one of three equal disks is cleared, two are left, and nothing says which is the right
// one. The volume can be read but must not be written, as only one of them would get the change.
TEST_F(GroupWithAPast, ChoosesNoneOfTheOtherCopiesWhereOneOfThreeIsCleared) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Spanned, 300, {1, 2});
  for (int i = 0; i < 2; ++i) disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  CoreBench core({&disks.image(1), &disks.image(2), &disks.image(3), &disks.image(4)});
  ASSERT_EQ(core.clear(), 0u);
  disks.take(1);
  EXPECT_EQ(stateOf(volume), LdmVolumeState::FailedRedundancy) << "it is only read";
}

// Disk 1 has lost its VMDB, and its older copy has stale content. When disk 1 is cleared, the copy
// must not become the good half: the one on disk 2 has to be read.
TEST_F(GroupWithAPast, ReadsNoOldHalfOfAMirrorOnceItsDiskWithADamagedDatabaseWasCleared) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  addOlderCopy(piecesOf(mirror).front());
  disks.image(1).setSector(disks.read().findDiskById(2)->heads.vblkAreaStart, std::vector<std::byte>(sectorSize));
  CoreBench core({&disks.image(1), &disks.image(2), &disks.image(3)});
  ASSERT_EQ(core.clear(), 0u);
  disks.take(1);
  EXPECT_TRUE(isThere(mirror));
}

/// With the disks that each lies on.
const std::pair<LdmVolType, std::vector<std::uint32_t>> redundantVolumes[] = {{LdmVolType::Mirrored, {1, 2}},
                                                                              {LdmVolType::Raid5, {1, 2, 3}}};

// A disk and its copy differ, and nothing says which is right. If the other disks have enough of
// the volume, it is read from them alone. The first sector on disk 1 is blanked, so reading it
// there would show.
TEST_F(GroupWithAPast, ReadsNothingFromADiskOrItsCopyWhereOthersHaveItAll) {
  for (const auto& [type, ids] : redundantVolumes) {
    makeGroup(3);
    const Volume volume = make(type, 256, ids);
    disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
    disks.image(1).setSector(piecesOf(volume).front().start, std::vector<std::byte>(sectorSize));
    EXPECT_TRUE(isThere(volume)) << static_cast<int>(type);
  }
}

// The only good half lies on disk 1 and also on its copy. Reactivating must still find it as the
// source for disk 2, instead of refusing or using the old half.
TEST_F(GroupWithAPast, ReactivatesAMirrorBesideACopyOfTheDiskWithItsOnlyGoodHalf) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  keepOnly({1});
  store(1);
  disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  disks.putBack(2);
  reactivate(mirror);
  EXPECT_TRUE(isThere(mirror));
}

// The copy has no VMDB, and disk 2 is missing, so disk 1 is needed to read the volume. It can't be
// cleared on account of a copy that can't take its place.
TEST_F(GroupWithAPast, KeepsADiskThatAVolumeNeedsBesideACopyWithADamagedDatabaseWhileAnotherIsMissing) {
  for (const auto& [type, ids] : redundantVolumes) {
    makeGroup(3);
    const Volume volume = make(type, 256, ids);
    const std::uint32_t copy = disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
    const std::uint64_t database = disks.read().findDiskById(3)->heads.vblkAreaStart;
    disks.image(copy).setSector(database, std::vector<std::byte>(sectorSize));
    CoreBench core({&disks.image(1), &disks.image(3), &disks.image(copy)});
    EXPECT_EQ(core.clear(), Fdisk::ErrorCode::ldmVolumeFailed);
    disks.take(2);
    EXPECT_TRUE(isThere(volume)) << static_cast<int>(type);
  }
}

// Disk 2 is away when disk 1 is cleared beside its copy. The volume goes on with the copy, and the
// content hasn't changed. So the missing half must not be marked old, and with disk 2 back the
// mirror is whole at once.
TEST_F(GroupWithAPast, CallsNothingOldOnAMissingDiskWhereAnotherIsClearedBesideItsCopy) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  CoreBench core({&disks.image(1), &disks.image(3)});
  ASSERT_EQ(core.clear(), 0u);
  disks.take(1);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
}

// The volume is on disk 1 only, and two older copies without it are there when one of them is
// cleared. Nothing that disk 2 stores then may lose the volume when disk 1 returns.
TEST_F(GroupWithAPast, KeepsWhatNeitherOfTwoOlderCopiesHas) {
  makeGroup(2);
  for (int i = 0; i < 2; ++i) disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  for (const std::uint32_t id : {3, 4}) disks.take(id);
  const Volume volume = make(LdmVolType::Simple, 300, {1});
  disks.take(1);
  for (const std::uint32_t id : {3, 4}) disks.putBack(id);
  CoreBench core({&disks.image(3), &disks.image(2), &disks.image(4)});
  ASSERT_EQ(core.clear(), 0u);
  for (const std::uint32_t id : {3, 4}) disks.take(id);
  disks.putBack(1);
  EXPECT_TRUE(isThere(volume));
}

// The copy of disk 2 is a member again, but it never had its half of the mirror. As long as that
// half has no content, the good one on the missing disk 1 can't be given up.
TEST_F(GroupWithAPast, KeepsNoHalfOfAMirrorThatAnOlderCopyOfItsDiskNeverHad) {
  makeGroup(3);
  const std::uint32_t copy = disks.addCopy(disks.image(2).path(), disks.image(2).lastSector() + 1);
  disks.take(copy);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(2);
  disks.putBack(copy);
  make(LdmVolType::Simple, 100, {3});  // the copy is a member again
  disks.take(1);
  LdmDiskGroup group = disks.read();
  const std::uint64_t half = group.records.childrenOf(*group.records.findRecordByRid(mirror.rid)).front()->rid;
  EXPECT_EQ(RemoveMirror(group, mirror.rid, half).code(), Fdisk::ErrorCode::ldmVolumeFailed);

  disks.putBack(1);
  // Now the content is copied to the copy, and from here on the half on disk 1 may go.
  reactivate(mirror);
  disks.take(1);
  giveUpHalf(mirror);
  EXPECT_TRUE(isThere(mirror));
}

// Disk 1 carries the mark of a software RAID, whose other members may have newer content. It is
// therefore avoided while another half exists, read when nothing else is left, and used again when
// both disks carry the mark.
TEST_F(GroupWithAPast, ReadsAMirrorWithoutTheDiskThatARaidMayHaveTaken) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  std::array<std::uint32_t, 128> superblock{0xA92B4EFC, 1};
  superblock[36] = 8;  // its own sector
  disks.image(1).setSector(8, std::as_bytes(std::span(superblock)));
  const LdmDiskGroup group = disks.read();
  for (const Fdisk::LdmExtentEntry& extent : group.GetVolumeLayout(*group.records.findRecordByRid(mirror.rid))) {
    // Exactly the piece on disk 2 may be shown as a regular one.
    EXPECT_EQ(extent.state == static_cast<std::uint32_t>(LdmDiskType::Dynamic), extent.diskId == 2);
  }
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::FailedRedundancy);
  disks.take(2);
  EXPECT_TRUE(isThere(mirror)) << "nothing else has it";
  disks.putBack(2);
  disks.image(2).setSector(8, std::as_bytes(std::span(superblock)));
  EXPECT_TRUE(isThere(mirror)) << "both were in the same RAID";
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::FailedRedundancy);
}

// Disk 2 is put back to before the mirror, so its half was never written there. When disk 1 has
// left the group, no content remains. The volume has to be shown as failed, and even a
// reactivation must not make it look good.
TEST_F(GroupWithAPast, ShowsNoHalfOfAMirrorAsReadableThatWasNeverWritten) {
  makeGroup(3);
  disks.image(2).forgetWrites();
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.image(2).cutAfter(0);  // it is put back to its old state
  make(LdmVolType::Simple, 100, {3});
  disks.take(2);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(removeDisk(group, group.findDiskById(1)->diskRid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.take(1);
  disks.putBack(2);
  group = disks.read();
  EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(mirror.rid)), LdmVolumeState::Failed);
  EXPECT_TRUE(ReactivateVolume(group, mirror.rid).failed());
}

// A volume is deleted and another put in its place while disk 1 is away. Disk 1 then makes the
// newest store and still knows the deleted one. Its record must not give access to the content of
// the new one.
TEST_F(GroupWithAPast, DoesntTakeAnotherVolumesDataForThoseOfADeletedOne) {
  makeGroup(3);
  const Volume kept = make(LdmVolType::Simple, 300, {2});
  for (const LdmVolType type : {LdmVolType::Simple, LdmVolType::Spanned, LdmVolType::Striped, LdmVolType::Mirrored}) {
    // Without the extra volume in between, the new one gets the numbers that the deleted one had.
    // Then even the numbers of the records don't tell the two apart.
    for (const bool getsItsNumbers : {false, true}) {
      SCOPED_TRACE(testing::Message() << "type " << static_cast<int>(type) << ", same numbers " << getsItsNumbers);
      for (const auto& image : disks.images()) image->forgetWrites();
      const std::vector<std::uint32_t> ids =
          type == LdmVolType::Simple ? std::vector<std::uint32_t>{2} : std::vector<std::uint32_t>{2, 3};
      const Volume deleted = make(type, 512, ids);
      if (!getsItsNumbers) make(LdmVolType::Simple, 100, {3});
      disks.take(1);
      LdmDiskGroup group = disks.read();
      ASSERT_EQ(DeleteVolume(group, deleted.rid).code(), 0u);
      ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
      const Volume added = make(type, 512, ids);
      EXPECT_EQ(added.rid == deleted.rid, getsItsNumbers);
      disks.putBack(1);
      for (const std::uint32_t id : {2, 3}) disks.take(id);
      make(LdmVolType::Simple, 100, {1});
      for (const std::uint32_t id : {2, 3}) disks.putBack(id);

      group = disks.read();
      EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(deleted.rid)), LdmVolumeState::Failed);
      EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(kept.rid)), LdmVolumeState::Healthy);
      EXPECT_TRUE(group.findDiskById(2)->past.hasOwnData());
      // The new volume is still whole for the disks that know it.
      disks.take(1);
      EXPECT_TRUE(isThere(added));
      disks.putBack(1);
      for (const auto& image : disks.images()) image->cutAfter(0);
    }
  }
}

// Disks 1 and 2 were used apart, and a volume on disk 1 grows onto disk 2, which comes back by
// that. Wherever the store is cut, the volume must be healthy and its first 300 sectors unchanged.
TEST_F(GroupWithAPast, ReadsAVolumeThatWasCutWhileItGrewOntoADiskThatWasUsedApart) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Simple, 300, {1});
  disks.take(1);
  for (int i = 0; i < 5; ++i) make(LdmVolType::Simple, 100, {2});
  disks.putBack(1);
  disks.take(2);
  make(LdmVolType::Simple, 100, {1});
  disks.putBack(2);
  const auto grow = [&](LdmDiskGroup& group) {
    const SpaceRequests space = {{group.findDiskById(2)->diskRid}};
    return GrowVolume(group, volume.rid, 600, space, {.reactivatesDisks = true});
  };
  cutEverywhere(grow, [&] {
    const LdmDiskGroup group = disks.read();
    EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(volume.rid)), LdmVolumeState::Healthy);
    EXPECT_TRUE(isThere(volume));
  });
}

// Disk 2 grew its volume alone, and the group then goes on with disk 1, which knows the old size.
// Either the new size is shown at once, or the volume is protected from changes that assume the
// smaller one.
TEST_F(GroupWithAPast, ReadsAllOfAVolumeThatHasGrownOnItsDiskAlone) {
  makeGroup(2);
  Volume volume = make(LdmVolType::Simple, 300, {2});
  make(LdmVolType::Simple, 100, {2});  // so that it gets another piece
  // Grows the volume to a total size and writes all of it anew, so the expected content covers the
  // added sectors, too.
  const auto grow = [&](std::uint64_t size) {
    LdmDiskGroup group = disks.read();
    ASSERT_EQ(GrowVolume(group, volume.rid, size, {{group.findDiskById(2)->diskRid}}).code(), 0u);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
    volume.size = size;
    VolumeOfGroup(group, *group.records.findRecordByRid(volume.rid), disks.sectors()).write(0, volume.data());
  };
  // Without more volumes of its own, the disk can return as it is. A further one keeps it out, and
  // then the size shown is too small until the volume is reactivated. Sizes go from 300 to 2300,
  // 2400, 4400 and 4500.
  for (const bool hasMore : {false, true}) {
    SCOPED_TRACE(hasMore);
    keepOnly({2});
    grow(volume.size + 2000);
    if (hasMore) make(LdmVolType::Simple, 300, {2});
    keepOnly({1});
    store(1);
    disks.putBack(2);
    const std::uint64_t shown = disks.read().findLdmVolumeByRid(volume.rid)->size;
    if (hasMore) {
      EXPECT_EQ(askForSize(volume, shown - 100), Fdisk::ErrorCode::ldmDiskStalled) << "it is larger than it looks";
    } else {
      EXPECT_EQ(shown, volume.size);
    }
    // Two ways to bring the disk back: through the volume itself, or through a new one on its
    // disk.
    hasMore ? reactivate(volume) : store(2);
    EXPECT_EQ(disks.read().findLdmVolumeByRid(volume.rid)->size, volume.size);
    EXPECT_TRUE(isThere(volume));
    grow(volume.size + 100);
    EXPECT_TRUE(isThere(volume));
  }
}

// The disk with the old size was used by another system, which leaves other traces than our own
// stores. The grown volume still has to be read in full.
TEST_F(GroupWithAPast, ReadsAllOfAVolumeThatHasGrownWhileAnotherSystemUsedTheOtherDisk) {
  makeGroup(2);
  Volume volume = make(LdmVolType::Simple, 300, {2});
  keepOnly({2});
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(GrowVolume(group, volume.rid, 2000, {{group.findDiskById(2)->diskRid}}).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  volume.size = 2000;
  VolumeOfGroup(group, *group.records.findRecordByRid(volume.rid), disks.sectors()).write(0, volume.data());
  keepOnly({1});
  storeElsewhere(disks);
  disks.putBack(2);
  EXPECT_TRUE(isThere(volume));
}

// Disk 2 stays out with a grown volume and one of its own. Deleting the grown one in the group
// must bring the disk back, and its own volume with it, instead of just dropping the record.
TEST_F(GroupWithAPast, DeletesAVolumeThatHasGrownOnADiskWhichStaysOut) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Simple, 300, {2});
  keepOnly({2});
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(GrowVolume(group, volume.rid, 2000, {{group.findDiskById(2)->diskRid}}).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  const Volume other = make(LdmVolType::Simple, 500, {2});
  const RecordGuid kept = guidOf(other);
  keepOnly({1});
  store(1);
  disks.putBack(2);
  ASSERT_EQ(disks.read().findDiskById(2)->diskType, LdmDiskType::Stalled);
  remove(volume.rid);
  EXPECT_EQ(disks.read().findDiskById(2)->diskType, LdmDiskType::Dynamic);
  std::vector<std::byte> data = other.data();
  // Cuts the content to the first sector, for comparison with firstSectorOf.
  data.resize(sectorSize);
  EXPECT_EQ(firstSectorOf(kept), data);
}

// The group thinks that the volume has 300 sectors, but on disk 2 it has 1300. Extending it by 400
// on disk 1 to 700 would join the new part at the wrong place, so it is refused.
TEST_F(GroupWithAPast, GrowsNoVolumeOntoAnotherDiskThatIsLargerThanItLooks) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Simple, 300, {2}), other = make(LdmVolType::Simple, 100, {2});
  keepOnly({2});
  remove(other.rid);
  store(2);  // in its place, which keeps the disk out
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(GrowVolume(group, volume.rid, 1300, {{group.findDiskById(2)->diskRid}}).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  keepOnly({1});
  for (int i = 0; i < 4; ++i) store(1);
  disks.putBack(2);
  EXPECT_EQ(askForSize(volume, 700, {{1, 400, 0}}), Fdisk::ErrorCode::ldmDiskStalled);
}

// A column was moved to another place on its disk while disk 4 was away, and then the volume may
// have been written without disk 3. When the three return, the moved column must be found in its
// new place, and the one on disk 3 not be counted.
TEST_F(GroupWithAPast, FindsAColumnThatWasMovedElsewhereAndWrittenWithoutAnother) {
  makeGroup(4);
  const Volume raid = make(LdmVolType::Raid5, 512, {1, 2, 3});
  disks.take(4);
  LdmDiskGroup group = disks.read();
  const std::uint64_t moved = group.findDiskById(2)->diskRid;
  ASSERT_EQ(ReplaceRAID5Column(group, raid.rid, piecesOf(raid)[1].column, moved).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.take(3);
  group = disks.read();
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  keepOnly({4});
  store(4);
  for (const std::uint32_t id : {1, 3, 2}) disks.putBack(id);
  store(4);
  group = disks.read();
  const Vblk& volume = *group.records.findRecordByRid(raid.rid);
  EXPECT_EQ(group.GetVolumeState(volume), LdmVolumeState::FailedRedundancy);
  const auto isMoved = [&](const Vblk* piece) {
    const auto& place = *piece->as<SubdiskFields>();
    // The column lay at the start of the disk's public area before, so any other start shows the
    // new place.
    return place.DiskRID == moved && place.Start != 0;
  };
  EXPECT_TRUE(std::ranges::any_of(group.records.piecesOf(volume), isMoved));
}

// Each half was made the whole volume while the other was away. Both may have been written since,
// so disk 1 has to count as a disk with its own data.
TEST_F(GroupWithAPast, KeepsBothHalvesOfAMirrorThatBecameVolumesApart) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  for (const std::uint32_t id : {1, 2}) {
    disks.take(3 - id);
    giveUpHalf(mirror);
    disks.putBack(3 - id);
  }
  EXPECT_TRUE(disks.read().findDiskById(1)->past.hasOwnData());
}

// Disk 3 with the old half gave up the better one on disks 1 and 2, and these come back one by
// one. After disk 1 alone the better half is incomplete, and with disk 2 no volume may be left in
// a failed state.
TEST_F(GroupWithAPast, ReadsAHalfOfAMirrorWhoseDisksComeBackOneByOne) {
  const Volume mirror = makeUnevenMirror();
  disks.take(3);
  store(1);  // the half on disk 3 is old from here on
  keepOnly({3});
  giveUpHalf(mirror);
  disks.putBack(1);
  store(1);  // the better half becomes a volume beside the old one
  disks.putBack(2);
  for (const LdmVolume& volume : disks.read().volumes()) EXPECT_NE(volume.state, LdmVolumeState::Failed);
}

// The half on disk 3 has become a volume of its own and was written, but disk 1 still knows the
// mirror. Reactivating the mirror there would copy disk 2 over it. That must be refused, and
// storing the group afterwards must do no harm either.
TEST_F(GroupWithAPast, PutsNothingOverAHalfThatBecameAVolumeWhereAnotherDiskStillKnowsTheMirror) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {2, 3});
  std::uint64_t place = 0;
  for (const Fdisk::LdmExtentEntry& half : piecesOf(mirror)) {
    if (half.diskId == 3) place = half.start;
  }
  keepOnly({3});
  store(3);
  keepOnly({2});
  giveUpHalf(mirror);
  disks.putBack(3);
  store(3);  // its half becomes a volume
  const std::vector<std::byte> newer(sectorSize, std::byte{7});
  disks.image(3).setSector(place, newer);
  keepOnly({1});
  for (int i = 0; i < 4; ++i) store(1);
  keepOnly({1, 2, 3});
  LdmDiskGroup group = disks.read();
  EXPECT_EQ(ReactivateVolume(group, mirror.rid).code(), Fdisk::ErrorCode::ldmDiskStalled);
  EXPECT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  EXPECT_EQ(disks.image(3).sector(place), newer);
}

// Disk 1 is put back to before the mirror was written, so the half on disks 1 and 2 would mix old
// and new content. A volume of this size that isn't failed must show the new content throughout.
TEST_F(GroupWithAPast, MixesNoHalfOfAMirrorWithADiskThatWasPutBackToAnOldState) {
  const Volume mirror = makeUnevenMirror();
  disks.image(1).forgetWrites();
  store(3);
  LdmDiskGroup group = disks.read();
  const std::vector<std::byte> newer(mirror.size * sectorSize, std::byte{7});
  VolumeOfGroup(group, *group.records.findRecordByRid(mirror.rid), disks.sectors()).write(0, newer);
  keepOnly({3});
  giveUpHalf(mirror);
  disks.image(1).cutAfter(0);
  for (const std::uint32_t id : {1, 3}) {
    keepOnly({id});
    store(id);
  }
  disks.putBack(1);
  store(1);  // the half becomes a volume
  disks.putBack(2);
  group = disks.read();
  for (const LdmVolume& volume : group.volumes()) {
    if (volume.size != mirror.size || volume.state == LdmVolumeState::Failed) continue;
    EXPECT_EQ(VolumeOfGroup(group, *group.records.findRecordByRid(volume.rid), disks.sectors()).read(0, mirror.size),
              newer);
  }
}

// The half on disks 1 and 2 remains alone, and disk 2 was put back by one store. Whether the two
// parts fit is unknown, so the volume is readable but not healthy, until the user reactivates it.
TEST_F(GroupWithAPast, TellsThatTheLastHalfOfAMirrorMayBeMixed) {
  const Volume mirror = makeUnevenMirror();
  disks.take(1);
  store(3);  // the half on disks 1 and 2 is old from here on
  disks.putBack(1);
  disks.image(2).forgetWrites();
  store(3);
  disks.image(2).cutAfter(0);
  disks.take(3);
  giveUpHalf(mirror);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::FailedRedundancy);
  reactivate(mirror);  // the user takes it as it is
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
}

// Another system deleted the volume with disks 2 and 3 and marks nothing that would help with it.
// Disk 1 then meets disk 3, which was stored alone last. It has no use of its own, so it must be a
// member again.
TEST_F(GroupWithAPast, TakesADiskBackWhoseVolumeAnotherSystemDeletedWithADiskThatWasAwayAfterwards) {
  makeGroup(3);
  const Volume deleted = make(LdmVolType::Spanned, 400, {1, 2});
  storeElsewhere(disks);
  disks.take(1);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(DeleteVolume(group, deleted.rid).code(), 0u);
  storeElsewhere(disks, true, &group);
  keepOnly({3});
  storeElsewhere(disks);
  keepOnly({1, 2, 3});
  EXPECT_EQ(disks.read().findDiskById(1)->diskType, LdmDiskType::Dynamic);
}

// Disk 1 is put back to before the store in which the half on disk 3 became old. The half on disks
// 1 and 2 may therefore be mixed, and the mirror has failed until the user decides.
TEST_F(GroupWithAPast, MixesNoDiskThatWasPutBackToAnOldStateWithWhatAnotherSystemHasWritten) {
  for (const bool isStored : {false, true}) {
    SCOPED_TRACE(isStored);
    const Volume mirror = makeUnevenMirror();
    disks.take(3);
    disks.image(1).forgetWrites();
    storeElsewhere(disks);  // the half on disk 3 is old, and the other may be written
    disks.image(1).cutAfter(0);
    EXPECT_EQ(stateOf(mirror), LdmVolumeState::Failed);
    if (isStored) store(2);
    EXPECT_EQ(stateOf(mirror), LdmVolumeState::Failed);
    // It would look the same if disk 1 had only dropped out after disk 3. So nothing tells which half to copy.
    disks.putBack(3);
    LdmDiskGroup group = disks.read();
    EXPECT_EQ(ReactivateVolume(group, mirror.rid).code(), Fdisk::ErrorCode::ldmVolumeFailed);
    disks.take(3);
    // With disk 3 away, the user says that the doubtful half is to be used. After that it is the
    // source when disk 3 is back.
    reactivate(mirror);
    EXPECT_EQ(stateOf(mirror), LdmVolumeState::FailedRedundancy);
    disks.putBack(3);
    reactivate(mirror);
    EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
  }
}

// Two mirrors lie on the same doubted disk. When the user accepts one of them, only this one may
// become readable; the other waits for its own decision, also after another store.
TEST_F(GroupWithAPast, TakesWhatADoubtedDiskHasOfAVolumeOnlyWhereTheUserSaysSo) {
  makeGroup(3);
  const Volume mirrors[] = {make(LdmVolType::Mirrored, 300, {1, 2}), make(LdmVolType::Mirrored, 300, {1, 2})};
  const auto expectStates = [&](LdmVolumeState first, LdmVolumeState second) {
    EXPECT_EQ(stateOf(mirrors[0]), first);
    EXPECT_EQ(stateOf(mirrors[1]), second);
  };
  disks.take(2);
  // The mark before the store of the other system. Disk 1 goes back to it, so only disk 3
  // remembers that store.
  disks.image(1).forgetWrites();
  storeElsewhere(disks);
  disks.image(1).cutAfter(0);
  expectStates(LdmVolumeState::Failed, LdmVolumeState::Failed);
  reactivate(mirrors[0]);
  expectStates(LdmVolumeState::FailedRedundancy, LdmVolumeState::Failed);
  store(3);
  expectStates(LdmVolumeState::FailedRedundancy, LdmVolumeState::Failed);
  reactivate(mirrors[1]);
  expectStates(LdmVolumeState::FailedRedundancy, LdmVolumeState::FailedRedundancy);
  disks.putBack(2);
  for (const Volume& mirror : mirrors) reactivate(mirror);
  expectStates(LdmVolumeState::Healthy, LdmVolumeState::Healthy);
}

// Two RAID5 volumes share their disks, and the columns on disks 1 and 2 may not fit together.
// Accepting one volume must not accept the other. The decision holds for the columns on disks 1
// and 2, not for the one on disk 3.
TEST_F(GroupWithAPast, TakesTheColumnsOfADiskThatWasAwayOnlyForTheRaid5OfWhichTheUserSaysSo) {
  for (const bool wasUsedApart : {false, true}) {
    SCOPED_TRACE(wasUsedApart);
    makeGroup(3);
    const Volume raids[] = {make(LdmVolType::Raid5, 512, {1, 2, 3}), make(LdmVolType::Raid5, 512, {1, 2, 3})};
    const auto expectStates = [&](LdmVolumeState first, LdmVolumeState second) {
      EXPECT_EQ(stateOf(raids[0]), first);
      EXPECT_EQ(stateOf(raids[1]), second);
    };
    keepOnly({2});
    // Once disk 2 was only away, and once it was stored alone as well. The user's choice has to
    // work the same way in both cases.
    if (wasUsedApart) store(2);
    keepOnly({1});
    store(1);
    disks.putBack(2);
    expectStates(LdmVolumeState::Failed, LdmVolumeState::Failed);
    reactivate(raids[0]);
    expectStates(LdmVolumeState::FailedRedundancy, LdmVolumeState::Failed);
    store(1);
    expectStates(LdmVolumeState::FailedRedundancy, LdmVolumeState::Failed);
    keepOnly({1, 3});  // of this one nobody has spoken
    expectStates(LdmVolumeState::Failed, LdmVolumeState::Failed);
    keepOnly({1, 2});
    reactivate(raids[1]);
    expectStates(LdmVolumeState::FailedRedundancy, LdmVolumeState::FailedRedundancy);
    disks.putBack(3);
    for (const Volume& raid : raids) reactivate(raid);
    expectStates(LdmVolumeState::Healthy, LdmVolumeState::Healthy);
  }
}

// The mirror has been split, and its half on disks 1 and 2 has gone on as a volume. Disk 1 is put
// back to before a store in which that volume may have been written. The half may be mixed then,
// so neither disk can be brought back with it.
TEST_F(GroupWithAPast, BringsNoHalfOfAMirrorBackOfWhichOneDiskWasPutBackToAnOldState) {
  const Volume mirror = makeUnevenMirror();
  keepOnly({1, 2});
  giveUpHalf(mirror);
  disks.image(1).forgetWrites();
  store(2);  // the volume may be written from here on
  disks.image(1).cutAfter(0);
  keepOnly({3});
  giveUpHalf(mirror);
  keepOnly({1, 2, 3});
  LdmDiskGroup group = disks.read();
  for (const std::uint32_t id : {1, 2}) {
    EXPECT_EQ(reactivateStalledDisk(group, group.findDiskById(id)->diskRid).code(), Fdisk::ErrorCode::ldmDiskStalled);
  }
}

// The mirror was made by another system, and disk 1 is later put back to before it. Disk 2 has the
// only half left. The disks come back through several stores, and the content on disk 2 has to
// remain reachable under its GUID.
TEST_F(GroupWithAPast, KeepsTheLastHalfOfAMirrorOnceItsOtherDiskIsBackInAStateFromBeforeIt) {
  makeGroup(3);
  disks.take(3);
  disks.image(1).forgetWrites();
  LdmDiskGroup group = disks.read();
  VolumeRequest request{.type = LdmVolType::Mirrored, .size = 300};
  for (const std::uint32_t id : {1, 2}) request.space.push_back({group.findDiskById(id)->diskRid});
  Volume mirror{0, request.size};
  // Created in memory and written by storeElsewhere instead of the regular store, so the disks
  // carry no numbers of our own. The content is written by hand after that.
  ASSERT_EQ(CreateVolume(group, request, mirror.rid).code(), 0u);
  storeElsewhere(disks, true, &group);
  VolumeOfGroup(group, *group.records.findRecordByRid(mirror.rid), disks.sectors()).write(0, mirror.data());
  const RecordGuid guid = guidOf(mirror);
  const std::vector<std::byte> data = firstSectorOf(guid);
  keepOnly({3});
  // Makes and deletes a volume, which leaves two more stores on disk 3 and no volume.
  remove(make(LdmVolType::Simple, 100, {3}).rid);
  disks.image(1).cutAfter(0);
  keepOnly({1, 2, 3});
  for (const std::uint32_t id : {1, 3, 2}) store(id);
  EXPECT_EQ(firstSectorOf(guid), data);
}

// Disk 2 stays out because of its own use, and disk 3 because its volume also needs disk 2. The
// user should be told a different reason for each, so the described text is compared and not just
// the code.
TEST_F(GroupWithAPast, SaysWhatToDoWhereADiskStaysOut) {
  makeGroup(3);
  make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(1);
  make(LdmVolType::Spanned, 600, {2, 3});  // can't be shown while disk 2 stays out for the other one
  storeElsewhere(disks);
  keepOnly({1});
  store(1);
  keepOnly({1, 2, 3});
  LdmDiskGroup group = disks.read();
  const std::pair<std::uint32_t, TextId> reasons[] = {{2, Text::ldmDiskStalled}, {3, Text::ldmDiskHasOthers}};
  for (const auto& [id, reason] : reasons) {
    const Common::Error refusal = reactivateStalledDisk(group, group.findDiskById(id)->diskRid);
    EXPECT_EQ(refusal.describe(), catalogueTexts[reason]);
  }
}

// A disk record carries an absurdly high number of a store. If the group took it over, no higher
// number might be left for its own stores. So after the disk has joined, the group must still be
// changeable.
TEST_F(GroupWithAPast, CanStillBeChangedAfterADiskHasTurnedUpWithADamagedNumberOfAStore) {
  makeGroup(3);
  keepOnly({2, 3});
  make(LdmVolType::Spanned, 600, {2, 3});
  LdmDiskGroup apart = disks.read();
  apart.records.fieldsOf<DiskFields>(apart.findDiskById(3)->diskRid)->LogId |= std::uint64_t{1} << 60;
  storeElsewhere(disks, false, &apart);
  keepOnly({1});
  store(1);
  keepOnly({1, 2});
  store(2);
  EXPECT_EQ(disks.read().findDiskById(2)->diskType, LdmDiskType::Dynamic);
  EXPECT_EQ(disks.read().checkChangeable().code(), 0u);
}

// Disk 3 is known to disk 2 only, through a spanned volume. Its record has to be written into the
// group just when that volume comes back, and it can be released only while no volume needs it.
TEST_F(GroupWithAPast, WritesNoDiskThatOnlyAnotherOneKnowsBeforeAVolumeOfThatOneNeedsIt) {
  makeGroup(3);
  const std::string third = disks.read().findDiskById(3)->diskGuid;
  keepOnly({2, 3});
  make(LdmVolType::Spanned, 600, {2, 3});
  keepOnly({1});
  // Asked while disk 1 alone is there, so the GUID of the group is at hand for the later calls of
  // ldmtool.
  const std::string show = "show diskgroup " + disks.read().dgGuid;
  const auto isWritten = [&] {
    // Three disks in the output of ldmtool mean that the third has a record in the stored
    // database, and isn't only shown by our reading.
    return testing::Matches(testing::ContainsRegex("Disk.*Disk.*Disk"))(disks.ldmtool(show));
  };
  EXPECT_EQ(release(third), 0u);
  EXPECT_FALSE(isWritten());

  keepOnly({1, 2});
  store(1);
  EXPECT_FALSE(isWritten());
  EXPECT_EQ(release(third), Fdisk::ErrorCode::ldmDiskNotEmpty);
  store(2);
  EXPECT_TRUE(isWritten());
  EXPECT_EQ(release(third), Fdisk::ErrorCode::ldmDiskNotEmpty);
  for (const LdmVolume& volume : disks.read().volumes()) {
    if (volume.volType == LdmVolType::Spanned) remove(volume.rid);
  }
  EXPECT_EQ(release(third), 0u);
  EXPECT_FALSE(isWritten());
}

// Disk 2 deleted the spanned volume and put another in its room, while the group of disk 1 still
// has the old record. Deleting that record must not harm the volume that lies there now.
TEST_F(GroupWithAPast, DeletesAVolumeInWhoseRoomAReturnedDiskHasAnother) {
  makeGroup(2);
  const Volume deleted = make(LdmVolType::Spanned, 600, {1, 2});
  keepOnly({2});
  remove(deleted.rid);
  const RecordGuid other = guidOf(make(LdmVolType::Simple, 300, {2}));
  const std::vector<std::byte> data = firstSectorOf(other);
  keepOnly({1});
  store(1);
  keepOnly({1, 2});
  EXPECT_EQ(stateOf(deleted), LdmVolumeState::Failed);
  remove(deleted.rid);
  store(2);
  EXPECT_EQ(firstSectorOf(other), data);
}

// Disk 3 was released while it was missing, so its own database still names the group. When it is
// plugged in again, it has no record there, which shows as number 0. It must then be possible to
// let it go for good, in both ways.
TEST_F(GroupWithAPast, LetsADiskGoThatWasTakenOutOfItWhileItWasMissing) {
  for (const bool clears : {false, true}) {
    SCOPED_TRACE(clears);
    makeGroup(3);
    const std::string third = disks.read().findDiskById(3)->diskGuid;
    keepOnly({1, 2});
    EXPECT_EQ(release(third), 0u);
    keepOnly({1, 2, 3});
    EXPECT_EQ(disks.read().findDiskById(3)->diskRid, 0u);
    EXPECT_EQ(release(third, clears), 0u);
    EXPECT_EQ(disks.read().findDiskById(3), nullptr);
  }
}

/// Somebody has forged the database of a disk that was away.
struct Harm {
  // Ends up in the name of the test case, so it consists of letters only.
  const char* name;
  // Alters the database in memory, which the test writes afterwards. The image is for harm that
  // has to be written directly, as to the log.
  void (*forge)(Database& own, DiskImage& image);
};

void countOneStore(Database& own) {
  // Raises the number as a store of another system would, with both fields equal so that the store
  // looks finished.
  own.vmdb.committedLogId = own.vmdb.pendingLogId = own.vmdb.committedLogId.value() + 2;
}

/// To the only volume of the disk itself, one sector in size. The caller says where.
SubdiskFields& addPiece(Database& own, std::uint64_t diskRid = 0) {
  // Takes an existing piece as a pattern and lets it hang on the same parent. From the piece the
  // way goes up to its half and on to the volume.
  Vblk piece = *own.records.childrenOf(*own.ownDisk()).front();
  Vblk& volume = *own.records.findRecordByRid(own.records.parentOf(*own.records.parentOf(piece))->rid);
  // One above the highest number in use, so it is unique.
  piece.rid = Rid(own.records.maxRid() + 1);
  piece.blocks.clear();
  auto& place = *piece.as<SubdiskFields>();
  // The piece is put at the end of the volume, which grows by its one sector: with 300 sectors the
  // piece begins at 300 and the size becomes 301. So the volume stays consistent however many
  // pieces are added.
  place.VolOff = volume.as<VolumeFields>()->VolSize++;
  place.Size = 1;
  if (diskRid != 0) place.DiskRID = Rid(diskRid);
  own.records.add(piece);
  // Looked up again, because the records hold their own copy and the local piece is gone on
  // return.
  return *own.records.fieldsOf<SubdiskFields>(piece.rid);
}

constexpr std::uint64_t largest = ~std::uint64_t{0};
const Harm harms[] = {
    {"TheNumberOfItsLastStore",
     [](Database& own, DiskImage&) { own.vmdb.committedLogId = own.vmdb.pendingLogId = largest >> 8; }},
    {"TheSequenceOfItsHeaders", [](Database& own, DiskImage&) { own.privHead.updateSequence = largest; }},
    {"TheRoomForItsRecords", [](Database& own, DiskImage&) { own.vmdb.lastVblkIndex = 20; }},
    {"TheTimeOfAStoreThatWasCut",
     [](Database& own, DiskImage& image) {
       // Just below the largest possible time, so that any later store would seem to be older.
       const std::uint64_t stamp = largest - (1 << 24);
       StoreLog log;
       // The log replaces the area with the same content, so only the time stamp does the harm.
       ASSERT_EQ(drawStoreLog(own, stamp, own.vblkArea, own.vblkArea, log).code(), 0u);
       ASSERT_EQ(writeSectors(image, log.place, log.sectors).code(), 0u);
       own.vmdb.timestamp = stamp;
       own.vmdb.state = 2;
     }},
    {"AVolumeInThousandsOfPieces",
     [](Database& own, DiskImage&) {
       // Makes 4000 pieces of one sector each. Every other sector between them stays unused, so
       // they can't be joined into one.
       for (std::uint64_t start = 4000; start < 12000; start += 2) addPiece(own).Start = start;
       countOneStore(own);
     }},
    {"AVolumeWithThousandsOfDisks",
     [](Database& own, DiskImage&) {
       for (int i = 0; i < 1500; ++i) {
         // The new piece names a disk that is only added afterwards. With 40 as the highest
         // number, the piece becomes 41 and refers to 42, and then the disk record gets 41 + 1.
         addPiece(own, own.records.maxRid() + 2);
         own.records.add({.rid = own.records.maxRid() + 1,
                          .name = "x",
                          .fields = DiskFields{.DiskGuid = {guidText(makeRandomGuid())}}});
       }
       const Vblk& piece = *own.records.childrenOf(*own.ownDisk()).front();
       const std::uint64_t volume = own.records.parentOf(*own.records.parentOf(piece))->rid;
       // A new GUID makes this a volume that the group can't know, so it looks like something the
       // disk wants to bring along.
       own.records.fieldsOf<VolumeFields>(volume)->GUID = makeRandomGuid();
       countOneStore(own);
     }},
    {"TheColumnsOfOthers",
     [](Database& own, DiskImage&) {
       countOneStore(own);
       int left = 2;
       for (Vblk& record : own.records) {
         // Claims that all disks took part in the latest store, which lends weight to the marks
         // below.
         if (auto* disk = record.as<DiskFields>()) disk->LogId = own.vmdb.committedLogId.value();
         auto* piece = record.as<SubdiskFields>();
         // The counter goes down only for pieces on other disks, as the checks before it end the
         // condition first. Two columns get marked as outdated, which is more than a RAID5 can
         // bear.
         if (!piece || piece->DiskRID == own.ownDisk()->rid || left-- <= 0) continue;
         piece->Flags |= SubdiskFields::waitsForRebuild;
         piece->LogComId = own.vmdb.committedLogId.value();
       }
     }},
};

// Takes the harm as its parameter and the helpers from the fixture.
class GroupWithAForgedDisk : public GroupWithAPast, public testing::WithParamInterface<Harm> {};

// Disk 4 misses a store and comes back with a forged database. The group must stay whole and
// changeable while it is there and after it is gone, and it must not take over masses of records.
TEST_P(GroupWithAForgedDisk, IsWholeAndCanBeChangedWithAndWithoutIt) {
  makeGroup(4);
  const Volume raid = make(LdmVolType::Raid5, 1024, {1, 2, 3});
  make(LdmVolType::Simple, 300, {4});
  keepOnly({1, 2, 3});
  store(1);

  Database own;
  ASSERT_EQ(readDatabase(disks.image(4), mbrPrivHeadSector, own).code(), 0u);
  GetParam().forge(own, disks.image(4));
  // Writes the altered records and the VMDB. The header follows separately, since it lies
  // elsewhere.
  putDatabase(disks.image(4), own);
  // The checksum is computed anew, so the forged header looks sound and isn't just dismissed as
  // damaged.
  own.privHead.checksum = checksumOf(own.privHead);
  // All places of the header get the same version, so no sound copy is left to contradict it.
  for (const std::uint64_t place : detectDiskStyle(4, disks.image(4)).privHeadSectors()) {
    disks.image(4).setSector(place, bytesOf(own.privHead));
  }

  keepOnly({1, 2, 3, 4});
  for (int i = 0; i < 3; ++i) store(1);
  keepOnly({1, 2, 3});
  store(1);
  // Two of the harms add thousands of records. A group of this size has far fewer than 100, so
  // none of those masses have been taken in.
  EXPECT_LT(disks.read().records.size(), 100u);
  // The third harm kind claims that two columns are old. The volume lies on the three other disks,
  // whose own records must win.
  EXPECT_EQ(stateOf(raid), LdmVolumeState::Healthy);
  EXPECT_TRUE(isThere(raid));
}

INSTANTIATE_TEST_SUITE_P(Harms, GroupWithAForgedDisk, testing::ValuesIn(harms),
                         [](const auto& harm) { return harm.param.name; });

// The halves of a mirror are declared as striped, although their pieces carry nothing of columns.
// Comparing the disks has to cope with it, and the state is reported as unknown.
TEST_F(GroupWithAPast, IsReadWhereAMirrorHasNoColumns) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  LdmDiskGroup forged = disks.read();
  for (Vblk& record : forged.records) {
    if (auto* half = record.as<PlexFields>()) half->Layout = PlexFields::striped;
  }
  storeElsewhere(disks, false, &forged);
  store(3);
  keepOnly({2});
  make(LdmVolType::Simple, 300, {2});
  keepOnly({3});
  store(3);
  keepOnly({1, 2, 3});
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Unknown);
}

// The databases of disks 2 and 3 are altered so that the column on disk 1 lies just behind its
// public area, where the database begins. Bringing the volume back would let its content overwrite
// that database, so it is refused.
TEST_F(GroupWithAPast, BringsNoVolumeBackWithAColumnInTheDatabaseOfAMember) {
  makeGroup(3);
  const Volume raid = make(LdmVolType::Raid5, 1024, {1, 2, 3});
  const LdmDisk first = *disks.read().findDiskById(1);
  keepOnly({1});
  remove(raid.rid);
  keepOnly({2, 3});
  store(2);
  for (const std::uint32_t id : {2, 3}) {
    Database own;
    ASSERT_EQ(readDatabase(disks.image(id), mbrPrivHeadSector, own).code(), 0u);
    for (const Vblk* piece : own.records.childrenOf(*own.records.findDiskByGuid(first.diskGuid))) {
      // The start counts from the public area, so its length is the first sector that no longer
      // belongs to it.
      own.records.fieldsOf<SubdiskFields>(piece->rid)->Start = first.pubLen();
    }
    putDatabase(disks.image(id), own);
  }
  keepOnly({1});
  store(1);
  keepOnly({1, 2, 3});
  LdmDiskGroup group = disks.read();
  EXPECT_EQ(reactivateStalledDisk(group, group.findDiskById(2)->diskRid).code(), Fdisk::ErrorCode::ldmDiskStalled);
}

// A record of a returning disk has a GUID that isn't one, or a layout that doesn't exist. If it
// were taken over, other programs would refuse the whole group. ldmtool must still show it after
// the store.
TEST_F(GroupWithAPast, BringsNoRecordBackForWhichOtherProgramsRefuseAGroup) {
  for (const bool isDisk : {false, true}) {
    SCOPED_TRACE(isDisk);
    makeGroup(3);
    const std::string third = disks.read().findDiskById(3)->diskGuid;
    keepOnly({2, 3});
    const Volume volume = make(LdmVolType::Spanned, 600, {2, 3});
    Database own;
    ASSERT_EQ(readDatabase(disks.image(2), mbrPrivHeadSector, own).code(), 0u);
    if (isDisk) {
      own.records.findRecordByRid(own.records.findDiskByGuid(third)->rid)->as<DiskFields>()->DiskGuid.text = "third";
    } else {
      const std::uint64_t plex = own.records.childrenOf(*own.records.findRecordByRid(volume.rid)).front()->rid;
      own.records.fieldsOf<PlexFields>(plex)->Layout = 7;
    }
    putDatabase(disks.image(2), own);
    keepOnly({1});
    store(1);
    keepOnly({1, 2});
    LdmDiskGroup group = disks.read();
    // The result doesn't matter: the disk may be refused or come back without the bad record. What
    // counts is the database that is stored next.
    std::ignore = reactivateStalledDisk(group, group.findDiskById(2)->diskRid);
    ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
    EXPECT_THAT(disks.ldmtool("show diskgroup " + group.dgGuid), testing::HasSubstr("Volume1"));
  }
}

// The column on disk 1 is placed where the database lies and marked for a rebuild. The
// reactivation itself is accepted, but the store has to refuse to write there. Nothing is damaged
// then, and the volume is read as before.
TEST_F(GroupWithAPast, FillsNoColumnInTheDatabaseOfAMember) {
  makeGroup(3);
  const Volume raid = make(LdmVolType::Raid5, 1024, {1, 2, 3});
  LdmDiskGroup group = disks.read();
  const LdmDisk& first = *group.findDiskById(1);
  for (const Vblk* piece : group.records.childrenOf(*group.records.findRecordByRid(first.diskRid))) {
    auto& place = *group.records.fieldsOf<SubdiskFields>(piece->rid);
    place.Start = first.pubLen();
    place.Flags |= SubdiskFields::waitsForRebuild;
  }
  ASSERT_EQ(ReactivateVolume(group, raid.rid).code(), 0u);
  EXPECT_NE(storeDatabase(group, disks.sectors()).code(), 0u);
  EXPECT_TRUE(isThere(raid));
}

// Disk 1 gave up its part of the half while disk 2 still has the other part. When disk 2 brings
// its part, it must not revive the one on disk 1, where something else may lie. The stores inside
// the helpers would fail if the records clashed.
TEST_F(GroupWithAPast, BringsNoPartOfAHalfThatWasGivenUpWithItsOtherDisk) {
  for (const bool getsAnother : {false, true}) {
    const Volume mirror = makeUnevenMirror();
    disks.take(3);
    store(1);  // the half on disk 3 is old from here on
    keepOnly({1, 3});
    giveUpHalf(mirror, 1);
    // In the second round a new half is put on disk 1, so the room there is in use again.
    if (getsAnother) addHalf(mirror, 1);
    keepOnly({2, 3});
    store(2);
    disks.putBack(1);
    store(1);  // takes the disk back, with nothing in the place that it has given up
  }
}

// As above, but the volume also grows by 200 sectors while disks 1 and 2 are both away. Disk 2 can
// still return, without its part of the half.
TEST_F(GroupWithAPast, BringsNoPartOfAHalfThatWasGivenUpBeforeTheVolumeChangedWithoutEither) {
  const Volume mirror = makeUnevenMirror();
  disks.take(3);
  store(1);  // the half on disk 3 is old from here on
  keepOnly({1, 3});
  giveUpHalf(mirror, 1);
  disks.take(1);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(GrowVolume(group, mirror.rid, 600, {{group.findDiskById(3)->diskRid, 200}}).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  group = disks.read();
  EXPECT_EQ(reactivateStalledDisk(group, group.findDiskById(2)->diskRid).code(), 0u);
}

// Disk 3 knows only that the half on disk 2 is old. After a use by turns, disks 1 and 2 have both
// halves marked as old. When disk 3 meets disk 1 alone, it must not rely on its own outdated view
// and read the half there.
TEST_F(GroupWithAPast, ReadsNoHalfOfAMirrorThatItsDiskKnowsAsOldWithTheOther) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(2);
  store(1);  // disk 3 knows the half on disk 2 as old from here on
  for (const std::uint32_t id : {2, 1}) {
    keepOnly({id});
    store(id);
  }
  disks.putBack(2);
  store(1);  // now both are old
  keepOnly({3});
  store(3);
  disks.putBack(1);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Failed);
}

// Disk 2 has missed a store and gets a mirror for its volume, and that store is cut anywhere. It
// was never used apart, so no cut may make it look as if it had been.
TEST_F(GroupWithAPast, TakesADiskBackThatWasCutWhileItsVolumeGotAMirror) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Simple, 300, {2});
  disks.take(2);
  make(LdmVolType::Simple, 100, {1});
  disks.putBack(2);
  const auto mirror = [&](LdmDiskGroup& group) {
    return AddMirror(group, volume.rid, {{group.findDiskById(1)->diskRid, volume.size}});
  };
  cutEverywhere(mirror, [&] {
    EXPECT_FALSE(disks.read().findDiskById(2)->past.hasOwnData());
    EXPECT_TRUE(isThere(volume));
  });
}

// Both disks of the striped volume were away together, and a store that should bring them back is
// cut. One may be up to date then and the other not, but the volume wasn't written, so it must
// stay healthy.
TEST_F(GroupWithAPast, TakesDisksBackOfWhichACutLeavesOneBehind) {
  makeGroup(3);
  const Volume volume = make(LdmVolType::Striped, 512, {1, 2});
  for (const std::uint32_t id : {1, 2}) disks.take(id);
  make(LdmVolType::Simple, 100, {3});
  for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  const auto create = [&](LdmDiskGroup& group) {
    std::uint64_t rid = 0;
    return CreateVolume(group, {.size = 100, .space = {{group.findDiskById(1)->diskRid}}}, rid);
  };
  cutEverywhere(create, [&] { EXPECT_EQ(stateOf(volume), LdmVolumeState::Healthy); });
}

// A store is cut on the two disks of the mirror while disk 3 gets all of it. Then they miss
// another store together. They may disagree about the first store, but not about the mirror.
TEST_F(GroupWithAPast, ReadsAMirrorWhoseDisksWereAwayTogetherSinceACut) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const auto create = [&](LdmDiskGroup& group) {
    std::uint64_t rid = 0;
    return CreateVolume(group, {.size = 100, .space = {{group.findDiskById(3)->diskRid}}}, rid);
  };
  cutEverywhere(create, [&] {
    for (const std::uint32_t id : {1, 2}) disks.take(id);
    make(LdmVolType::Simple, 100, {3});
    for (const std::uint32_t id : {1, 2}) disks.putBack(id);
    EXPECT_NE(stateOf(mirror), LdmVolumeState::Failed);
    make(LdmVolType::Simple, 100, {3});  // one disk may not have finished their last store
    EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
  });
}

// Disks 1 and 2 both miss the end of a store, are then used together, and disks 3 and 4 go on
// apart from them. The half-finished store must not pass for a separate use of one of the two.
TEST_F(GroupWithAPast, ReadsAMirrorWhoseDisksWereUsedApartSinceACut) {
  makeGroup(4);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  for (int i = 0; i < 8; ++i) {  // however many stores there were
    for (const auto& image : disks.images()) image->forgetWrites();
    store(3);
    for (const std::uint32_t id : {1, 2}) {
      const std::uint64_t vmdb = disks.read().findDiskById(id)->heads.vblkAreaStart;
      const std::vector<DiskImage::Write>& writes = disks.image(id).writes();
      // Searches from the end of the log for the last write that starts at the VMDB.
      const auto last = std::ranges::find(writes.rbegin(), writes.rend(), vmdb, &DiskImage::Write::sector);
      // Keeps just the writes before that one. If it is at index 8 of 10 writes, the distance to
      // the end of the reversed log is 9, and 9 - 1 keeps writes 0 to 7. So the store is begun but
      // not finished.
      disks.image(id).cutAfter(static_cast<std::size_t>(writes.rend() - last) - 1);
    }
    keepOnly({1, 2});
    store(1);
    keepOnly({3, 4});
    store(4);
    keepOnly({1, 2, 3, 4});
    EXPECT_TRUE(isThere(mirror));
    for (const auto& image : disks.images()) image->cutAfter(0);
  }
}

// Disk 2 fails during one store, misses the next, and then the store that brings it back is cut on
// disks 1 and 2. Two unfinished stores in a row must not make the striped volume doubtful.
TEST_F(GroupWithAPast, TakesADiskBackThatWasCutTwice) {
  makeGroup(3);
  const Volume volume = make(LdmVolType::Striped, 512, {1, 2});
  const auto create = [&](LdmDiskGroup& group) {
    std::uint64_t rid = 0;
    return CreateVolume(group, {.size = 100, .space = {{group.findDiskById(1)->diskRid}}}, rid);
  };
  // The outer rounds end when disk 2 takes a whole store without failing. The inner ones run
  // completely for each of them.
  for (int writes = 0, failures = 1; failures != 0; ++writes) {
    int left = writes;
    FailingDisk second(disks.image(2), left);
    LdmDiskGroup group = disks.read();
    ASSERT_EQ(create(group).code(), 0u);
    Fdisk::DM::SectorDisks failing = disks.sectors();
    failing[2] = &second;
    failures = storeDatabase(group, failing).failed();
    disks.take(2);
    make(LdmVolType::Simple, 100, {3});
    disks.putBack(2);
    SCOPED_TRACE(writes);
    cutEverywhere(create, [&] {
      const LdmDiskGroup seen = disks.read();
      EXPECT_EQ(seen.GetVolumeState(*seen.records.findRecordByRid(volume.rid)), LdmVolumeState::Healthy);
    });
  }
}

// Disk 1 gave up its half and has another volume in its place, which disk 3 doesn't know. Even
// with the later store cut, disks 1 and 3 together must not read the mirror, because its content
// on disk 1 is gone.
TEST_F(GroupWithAPast, DoesntTrustADiskThatWasCutApartFromTheOthers) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(3);
  giveUpHalf(mirror, 1);
  make(LdmVolType::Simple, 300, {1});  // in its place
  for (const std::uint32_t id : {1, 2}) disks.take(id);
  disks.putBack(3);
  make(LdmVolType::Simple, 100, {3});
  disks.take(3);
  for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  const auto create = [&](LdmDiskGroup& changed) {
    std::uint64_t rid = 0;
    return CreateVolume(changed, {.size = 100, .space = {{changed.findDiskById(2)->diskRid}}}, rid);
  };
  cutEverywhere(create, [&] {
    disks.take(2);
    disks.putBack(3);
    const LdmDiskGroup seen = disks.read();
    EXPECT_EQ(seen.GetVolumeState(*seen.records.findRecordByRid(mirror.rid)), LdmVolumeState::Failed);
    // Puts the disks back as they were, as cutEverywhere expects disks 1 and 2 there in its next
    // round.
    disks.take(3);
    disks.putBack(2);
  });
}

// Disk 2 was used apart, its half was given up, and a new one on disk 3 got the same numbers. When
// disk 2 returns, its claims concern the old half and must not be applied to the new one.
TEST_F(GroupWithAPast, MirrorsAVolumeAnewWhoseOtherHalfWasUsedApart) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  for (const std::uint32_t id : {1, 3}) disks.take(id);
  make(LdmVolType::Simple, 100, {2});
  disks.take(2);
  for (const std::uint32_t id : {1, 3}) disks.putBack(id);
  giveUpHalf(mirror);
  addHalf(mirror, 3);  // it gets the numbers of the old one
  disks.putBack(2);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
}

// Disk 1 has a mirror with disk 2, but the group of disk 3 knows a simple volume there. Writing it
// through the group would leave disk 1 believing in the other half. So it is only readable until
// disk 1 is brought back.
TEST_F(GroupWithAPast, WritesNoVolumeWhoseDiskWouldStillCountAnotherHalf) {
  makeGroup(3);
  const Volume volume = make(LdmVolType::Simple, 300, {1});
  disks.take(3);
  addHalf(volume, 2);
  for (const std::uint32_t id : {1, 2}) disks.take(id);
  disks.putBack(3);
  for (int i = 0; i < 3; ++i) make(LdmVolType::Simple, 100, {3});
  disks.putBack(1);
  EXPECT_EQ(stateOf(volume), LdmVolumeState::FailedRedundancy);
  make(LdmVolType::Simple, 100, {1}, true);
  EXPECT_EQ(stateOf(volume), LdmVolumeState::Healthy);
  EXPECT_TRUE(isThere(volume));
}

/// The group is a third disk's, and knows a simple volume on the first. That has become a mirror apart from it, and the
/// half on the second disk is the newer one.
class MirrorKnownAsASimpleVolume : public GroupWithAPast {
 protected:
  // Builds the common past, with room for what a test wants to happen while disks 1 and 2 are used
  // together. At the end the volume has failed for the group, since the half that it knows is the
  // old one.
  void useApart(const std::function<void()>& meanwhile) {
    makeGroup(3);
    volume = make(LdmVolType::Simple, 300, {1});
    other = make(LdmVolType::Simple, 100, {2});
    guid = guidOf(volume);
    disks.take(3);
    // Here the simple volume becomes a mirror, and disk 3 doesn't hear of it.
    addHalf(volume, 2);
    meanwhile();
    keepOnly({2});
    store(2);  // the half on disk 1 is old from here on
    newer = writeHalf(volume, 2);
    keepOnly({3});
    // Several stores make disk 3 the one with the newest database, so its view of the volume sets
    // the start.
    for (int i = 0; i < 4; ++i) store(3);
    keepOnly({1, 2, 3});
    store(3);
    LdmDiskGroup group = disks.read();
    EXPECT_EQ(group.GetVolumeState(*group.findVolumeByGuid(guid)), LdmVolumeState::Failed);
  }

  // The second volume lies on disk 2 and is there to be replaced, where a test wants to keep that
  // disk out.
  Volume volume, other;
  RecordGuid guid;
  std::vector<std::byte> newer;
};

TEST_F(MirrorKnownAsASimpleVolume, GoesOnWithItsNewerHalf) {
  const std::function<void()> pasts[] = {[] {}, [&] { store(1); }};  // a volume of its own keeps a disk out in any case
  for (const auto& past : pasts) {
    useApart(past);
    // Through a volume on either disk, or through the volume itself. Whichever way is taken, the
    // newer half has to be found under the old GUID, also when both disks have come back
    // afterwards.
    const std::function<void()> ways[] = {[&] { store(1); }, [&] { store(2); }, [&] { reactivate(volume); }};
    for (const auto& bringBack : ways) {
      for (const auto& image : disks.images()) image->forgetWrites();
      bringBack();
      EXPECT_EQ(firstSectorOf(guid), newer);
      for (const std::uint32_t id : {1, 2}) store(id);
      EXPECT_EQ(firstSectorOf(guid), newer);
      for (const auto& image : disks.images()) image->cutAfter(0);
    }
  }
}

// Disk 2 with the newer half can't return, because another volume has been put where the group
// still has one. The user then takes the half on disk 1, though it is old, and the volume is
// healthy with it.
TEST_F(MirrorKnownAsASimpleVolume, IsTakenAsItIsWhereTheNewerHalfCantComeBack) {
  useApart([&] {
    remove(other.rid);
    store(2);  // in its place, which keeps the disk out
  });
  reactivate(volume);
  EXPECT_TRUE(isThere(volume));
  const LdmDiskGroup group = disks.read();
  EXPECT_EQ(group.GetVolumeState(*group.findVolumeByGuid(guid)), LdmVolumeState::Healthy);
}

// Disk 1 is kept out by a volume in the place of another, and the group of disk 3 still knows its
// simple volume. That can be read as long as the half on disk 1 is good, and not once disk 1
// itself calls it old.
TEST_F(GroupWithAPast, ReadsTheHalfThatTheGroupKnowsUnlessItsDiskKnowsItAsOld) {
  for (const bool isOld : {false, true}) {
    SCOPED_TRACE(isOld);
    makeGroup(3);
    const Volume volume = make(LdmVolType::Simple, 300, {1}), other = make(LdmVolType::Simple, 100, {1});
    keepOnly({1, 2});
    addHalf(volume, 2);
    remove(other.rid);
    store(1);  // in its place, which keeps the disk out
    if (isOld) {
      keepOnly({2});
      store(2);
      keepOnly({1, 2});
      store(2);
    }
    keepOnly({3});
    for (int i = 0; i < 4; ++i) store(3);
    keepOnly({1, 2, 3});
    EXPECT_EQ(stateOf(volume) == LdmVolumeState::Failed, isOld);
  }
}

// A column moves from disk 2 to disk 4 in a store that is cut. If the volume counts as healthy, it
// gets new content, and later only disks 1 and 2 are there. The replaced column on disk 2 must not
// be used for reading then.
TEST_F(GroupWithAPast, CountsNoColumnThatWasReplacedInAStoreThatWasCut) {
  makeGroup(4);
  // The second volume is only a source of other content: with a number higher by 1, its bytes
  // differ from those of the first.
  const Volume volume = make(LdmVolType::Raid5, 256, {1, 2, 3}), newer{volume.rid + 1, volume.size};
  const auto replace = [&](LdmDiskGroup& group) {
    const Vblk& record = *group.records.findRecordByRid(volume.rid);
    const std::vector<Fdisk::LdmExtentEntry> columns = group.GetVolumeLayout(record);
    const auto old = std::ranges::find(columns, 2u, &Fdisk::LdmExtentEntry::diskId);
    // The column is named by its own number from the layout, and not by the disk on which it lies.
    return ReplaceRAID5Column(group, volume.rid, old->column, group.findDiskById(4)->diskRid);
  };
  cutEverywhere(replace, [&] {
    LdmDiskGroup group = disks.read();
    const Vblk* record = group.records.findRecordByRid(volume.rid);
    // Only a volume that can be written is of interest here, as the new content has to reach its
    // columns.
    if (group.GetVolumeState(*record) != LdmVolumeState::Healthy) return;
    VolumeOfGroup(group, *record, disks.sectors()).write(0, newer.data());
    for (const std::uint32_t id : {3, 4}) disks.take(id);
    group = disks.read();
    record = group.records.findRecordByRid(volume.rid);
    // Nothing to read is allowed. If something is shown, it must be the content that was written
    // last.
    if (group.GetVolumeState(*record) != LdmVolumeState::Failed) {
      EXPECT_EQ(VolumeOfGroup(group, *record, disks.sectors()).read(0, volume.size), newer.data());
    }
    for (const std::uint32_t id : {3, 4}) disks.putBack(id);
  });
}

// A store is cut after disk 1 has finished it. On disk 2 the room of the new or grown volume may
// still count as free, so disk 2 alone could use it for something else. Such a volume mustn't be
// written before the user has reactivated it.
TEST_F(GroupWithAPast, WritesNoRoomThatIsFreeAgainWithoutTheDiskThatFinishedAStore) {
  makeGroup(2);
  const Volume grown = make(LdmVolType::Striped, 512, {1, 2});
  const auto check = [&] {
    const std::vector<LdmVolume> volumes = disks.read().volumes();
    keepOnly({2});
    // What disk 2 would know if it were used alone.
    const LdmDiskGroup alone = disks.read();
    for (const bool wasAway : {false, true}) {
      keepOnly({1});
      if (wasAway) store(1);
      disks.putBack(2);
      for (const LdmVolume& volume : volumes) {
        const std::optional<LdmVolume> there = alone.findLdmVolumeByRid(volume.rid);
        // Disk 2 keeps the room only if it has the volume with the same size. Otherwise the volume
        // has to be shown as readable but not healthy.
        const bool keepsRoom = there && there->size == volume.size;
        EXPECT_EQ(stateOf({volume.rid}), keepsRoom ? LdmVolumeState::Healthy : LdmVolumeState::FailedRedundancy);
      }
    }
    for (const LdmVolume& volume : volumes) {
      // After that, disk 2 knows the volume as well, so it can be written from then on.
      reactivate({volume.rid});
      EXPECT_EQ(stateOf({volume.rid}), LdmVolumeState::Healthy);
    }
  };
  const auto space = [](const LdmDiskGroup& group) {
    return SpaceRequests{{group.findDiskById(1)->diskRid}, {group.findDiskById(2)->diskRid}};
  };
  std::uint64_t rid = 0;
  cutEverywhere([&](LdmDiskGroup& group) { return GrowVolume(group, grown.rid, 1024, space(group)); }, check);
  const auto create = [&](LdmDiskGroup& group) {
    return CreateVolume(group, {.type = LdmVolType::Striped, .size = 512, .space = space(group)}, rid);
  };
  cutEverywhere(create, check);
}

// The new room lies on disk 2 alone, so no second disk can disagree about it. The volume must be
// healthy after a cut at any point, with the old size or the new one.
TEST_F(GroupWithAPast, CanWriteAVolumeThatGotRoomOnOneDiskWhereverThePowerWent) {
  makeGroup(2);
  const Volume grown = make(LdmVolType::Simple, 300, {2});
  const auto check = [&] {
    for (const LdmVolume& volume : disks.read().volumes()) EXPECT_EQ(volume.state, LdmVolumeState::Healthy);
  };
  const auto space = [](const LdmDiskGroup& group) { return SpaceRequests{{group.findDiskById(2)->diskRid}}; };
  std::uint64_t rid = 0;
  cutEverywhere([&](LdmDiskGroup& group) { return GrowVolume(group, grown.rid, 600, space(group)); }, check);
  cutEverywhere([&](LdmDiskGroup& group) { return CreateVolume(group, {.size = 300, .space = space(group)}, rid); },
                check);
}

// Disk 1 was used alone and written, disk 3 was used alone, and disk 2 has the old half. A further
// half on disk 3 must be copied from disk 1. Then it alone shows which source was taken.
TEST_F(GroupWithAPast, MirrorsTheHalfThatWasUsedApartAndNotTheOldOne) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const std::vector<std::byte> newer(sectorSize, std::byte{7});
  for (const std::uint32_t id : {1, 3}) {
    for (const std::uint32_t other : {1, 2, 3}) disks.take(other);
    disks.putBack(id);
    make(LdmVolType::Simple, 100, {id});
    const LdmDiskGroup alone = disks.read();
    for (const Fdisk::LdmExtentEntry& half : alone.GetVolumeLayout(*alone.records.findRecordByRid(mirror.rid))) {
      if (half.diskId == 1) disks.image(1).setSector(half.start, newer);
    }
  }
  for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  addHalf(mirror, 3);
  const auto first = [&] {
    const LdmDiskGroup seen = disks.read();
    return VolumeOfGroup(seen, *seen.records.findRecordByRid(mirror.rid), disks.sectors()).read(0, 1);
  };
  EXPECT_EQ(first(), newer);
  // Only disk 3 is left, so this reads what was copied.
  for (const std::uint32_t id : {1, 2}) disks.take(id);
  EXPECT_EQ(first(), newer);
}

// Disk 3 was told that the half on disk 1 is old, but didn't see it copied anew. When it comes
// back, its older knowledge must give way, and the mirror is healthy.
TEST_F(GroupWithAPast, TrustsAHalfThatWasMadeAnewThoughAnotherDiskKnowsItAsOld) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(1);
  make(LdmVolType::Simple, 100, {2});
  disks.take(2);
  make(LdmVolType::Simple, 100, {3});
  disks.take(3);
  for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  reactivate(mirror);
  disks.putBack(3);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
}

// Disk 4 knows the half on disk 1 as old, and a third half was made on disk 3 without it. The
// reactivation with all disks there has to settle this for good, so that the mirror is healthy in
// the next reading, too.
TEST_F(GroupWithAPast, TrustsAHalfThatWasMadeAnewThoughADiskWithAThirdOneKnowsItAsOld) {
  makeGroup(4);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(1);
  make(LdmVolType::Simple, 100, {4});
  disks.take(4);
  addHalf(mirror, 3);
  for (const std::uint32_t id : {2, 3}) disks.take(id);
  for (const std::uint32_t id : {1, 4}) disks.putBack(id);
  make(LdmVolType::Simple, 100, {4});
  for (const std::uint32_t id : {2, 3}) disks.putBack(id);
  reactivate(mirror);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
}

// Disk 5 stays out for a mirror of its own and holds an old view of the column on disk 3. That
// column is made anew by the reactivation. Later it is needed, when disk 2 is missing, and must
// count in spite of disk 5.
TEST_F(GroupWithAPast, TrustsAColumnThatWasMadeAnewThoughADiskThatStaysOutKnowsItAsOld) {
  makeGroup(5);
  make(LdmVolType::Mirrored, 96, {3, 5});  // keeps disk 5 out, for both halves will be written
  disks.take(1);
  const Volume volume = make(LdmVolType::Raid5, 512, {2, 3, 4});
  disks.take(3);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  for (const std::uint32_t id : {2, 4, 5}) disks.take(id);
  for (const std::uint32_t id : {1, 3}) disks.putBack(id);
  make(LdmVolType::Simple, 100, {1});
  for (const std::uint32_t id : {2, 4, 5}) disks.putBack(id);
  reactivate(volume);
  disks.take(2);
  EXPECT_TRUE(isThere(volume));
}

// Disk 1 comes back with a volume of its own, and disk 4 with the knowledge that the half on disk
// 3 was old. The reactivated mirror has to be healthy, and the own volume of disk 1 must appear
// just once after it has returned.
TEST_F(GroupWithAPast, TrustsAHalfThatWasMadeAnewThoughADiskWithAVolumeOfItsOwnKnowsItAsOld) {
  makeGroup(4);
  disks.take(1);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {2, 3});
  disks.take(3);
  make(LdmVolType::Simple, 100, {2});
  disks.take(2);
  disks.putBack(1);
  const Volume own = make(LdmVolType::Simple, 200, {1});
  for (const std::uint32_t id : {1, 4}) disks.take(id);
  disks.putBack(2);
  make(LdmVolType::Simple, 100, {2});
  for (const std::uint32_t id : {1, 3, 4}) disks.putBack(id);
  reactivate(mirror);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
  store(1);
  EXPECT_EQ(std::ranges::count(disks.read().volumes(), own.size, &LdmVolume::size), 1);
}

// The group got the mirror from disk 1, while disk 2 with the other half stays out. A new half on
// disk 3 must count at once, without any doubt because of the one that is kept out.
TEST_F(GroupWithAPast, CountsANewHalfOfAMirrorWhoseOtherDiskStaysOut) {
  makeGroup(3);
  keepOnly({1, 2});
  const RecordGuid guid = guidOf(make(LdmVolType::Mirrored, 300, {1, 2}));
  keepOnly({3});
  store(3);
  keepOnly({1, 2, 3});
  store(1);  // brings its half
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(group.findDiskById(2)->diskType, LdmDiskType::Stalled);
  ASSERT_EQ(AddMirror(group, group.findVolumeByGuid(guid)->rid, {{group.findDiskById(3)->diskRid, 300}}).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  group = disks.read();
  EXPECT_EQ(group.GetVolumeState(*group.findVolumeByGuid(guid)), LdmVolumeState::Healthy);
}

// The reactivation of a mirror brings disks back, and with disk 1 also its part of another volume,
// of which disk 4 has the newer content. That part must not be shown as good just because its disk
// was accepted for something else.
TEST_F(GroupWithAPast, BringsNoOldDataOfAnotherVolumeWithAReactivation) {
  makeGroup(5);
  for (const auto& image : disks.images()) image->forgetWrites();
  for (const LdmVolType type : {LdmVolType::Mirrored, LdmVolType::Spanned}) {
    SCOPED_TRACE(static_cast<int>(type));
    // Back to the freshly made group before each type. The log was emptied once before the loop,
    // so the mark stays there.
    for (const auto& image : disks.images()) image->cutAfter(0);
    keepOnly({2, 3, 4, 5});
    const Volume mirror = make(LdmVolType::Mirrored, 300, {2, 3});
    keepOnly({2, 4, 5});
    store(2);
    keepOnly({1, 4, 5});
    const Volume other = make(type, 200, {1, 4});
    const RecordGuid guid = guidOf(other);
    keepOnly({4});
    store(4);
    const std::vector<std::byte> newer = writeHalf(other, 4);
    keepOnly({2});
    store(2);
    keepOnly({1, 2, 3, 5});
    // Where it brings a part of a volume, a copy of the first disk would keep the group from being stored.
    if (type == LdmVolType::Spanned) disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
    reactivate(mirror);
    EXPECT_TRUE(firstSectorOf(guid).empty());
    if (type == LdmVolType::Spanned) continue;
    disks.putBack(4);
    store(4);
    EXPECT_EQ(firstSectorOf(guid), newer);
  }
}

// Disk 2 is put back by one store, and the user accepts this for the spanned volume. The RAID5 on
// the same disks lacks disk 3, and its column on disk 2 is doubtful, so it has to remain failed.
TEST_F(GroupWithAPast, ReadsNoOldColumnsAfterTheReactivationOfAnotherVolumeOfARestoredDisk) {
  makeGroup(3);
  const Volume spanned = make(LdmVolType::Spanned, 200, {1, 2}), raid5 = make(LdmVolType::Raid5, 512, {1, 2, 3});
  disks.take(3);
  disks.image(2).forgetWrites();
  store(1);
  disks.image(2).cutAfter(0);  // it is put back to its old state
  LdmDiskGroup group = disks.read();
  // Only the group in memory is changed, whether it succeeds or not. The spanned volume is read
  // from the disks afterwards.
  std::ignore = ReactivateVolume(group, spanned.rid);
  EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(raid5.rid)), LdmVolumeState::Failed);
  EXPECT_TRUE(isThere(spanned));
}

// Disks 2 and 3 were put back together, so their columns still fit each other. Accepting the
// spanned volume must not mark them as old, for later they are all that is left of the RAID5.
TEST_F(GroupWithAPast, GivesUpNoWholeRaid5OfRestoredDisksForAnotherVolume) {
  makeGroup(3);
  const Volume spanned = make(LdmVolType::Spanned, 200, {2, 3}), raid5 = make(LdmVolType::Raid5, 512, {1, 2, 3});
  for (const std::uint32_t id : {2, 3}) disks.image(id).forgetWrites();
  store(1);
  for (const std::uint32_t id : {2, 3}) disks.image(id).cutAfter(0);
  EXPECT_EQ(stateOf(spanned), LdmVolumeState::FailedRedundancy);
  reactivate(spanned);
  EXPECT_EQ(stateOf(spanned), LdmVolumeState::Healthy);
  disks.take(1);
  EXPECT_TRUE(isThere(raid5));
}

// The parts of a spanned volume were never written apart, but its disks went separate ways. It can
// be read at first, and after the user's confirmation it is written as before.
TEST_F(GroupWithAPast, WritesASpannedVolumeOnceItIsReactivatedAfterItsDisksWereUsedByTurns) {
  makeGroup(2);
  const Volume spanned = make(LdmVolType::Spanned, 400, {1, 2});
  for (const std::uint32_t id : {1, 2, 1}) {
    keepOnly({id});
    store(id);
  }
  disks.putBack(2);
  EXPECT_EQ(stateOf(spanned), LdmVolumeState::FailedRedundancy);
  reactivate(spanned);
  EXPECT_EQ(stateOf(spanned), LdmVolumeState::Healthy);
  EXPECT_TRUE(isThere(spanned));
}

// Disk 1 is put back to before the RAID5, so it has no column, and the one on disk 2 has missed a
// store. With disk 1 taken out of its volumes, too few good columns would remain, so this is
// refused.
TEST_F(GroupWithAPast, GivesUpNoRaid5WithARestoredDiskThatLacksItsColumn) {
  makeGroup(3);
  disks.image(1).forgetWrites();
  make(LdmVolType::Raid5, 512, {1, 2, 3});
  disks.take(2);
  store(3);
  disks.putBack(2);
  disks.image(1).cutAfter(0);  // it is put back to its old state
  LdmDiskGroup group = disks.read();
  EXPECT_EQ(removeDiskFromVolumes(group, group.findDiskById(1)->diskRid).code(), Fdisk::ErrorCode::ldmVolumeFailed);
}

// The half on disk 2 was removed and made anew after its state was saved. With that old state
// back, disk 2 is used with disk 3. The content from before must not be shown once disk 1 with the
// newer half is there.
TEST_F(GroupWithAPast, ReadsNoOldHalfThatWasMadeAnewSinceItsDiskWasSaved) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  const RecordGuid guid = guidOf(mirror);
  const std::vector<std::byte> old = firstSectorOf(guid);
  keepOnly({1, 2});
  disks.image(2).forgetWrites();
  store(1);
  giveUpHalf(mirror, 2);
  addHalf(mirror, 2);
  writeHalf(mirror, 1);
  disks.image(2).cutAfter(0);
  keepOnly({2, 3});
  store(3);
  keepOnly({1, 2, 3});
  EXPECT_NE(firstSectorOf(guid), old);
}

// Disk 2 is put back to before the store in which the half on disk 1 became old, so only disk 3
// still says so. After a reactivation with all of them there, this must no longer matter.
TEST_F(GroupWithAPast, MakesAHalfAnewThatOnlyADiskFromAnotherTimeCallsOld) {
  makeGroup(3);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(1);
  disks.image(2).forgetWrites();
  make(LdmVolType::Simple, 100, {3});
  disks.image(2).cutAfter(0);  // it is put back to its old state
  disks.take(3);
  disks.putBack(1);
  make(LdmVolType::Simple, 100, {1});
  disks.putBack(3);
  reactivate(mirror);
  EXPECT_EQ(stateOf(mirror), LdmVolumeState::Healthy);
}

// With hundreds of volumes the database and the log of a store become large. Removing a disk
// changes all mirrors in one store, and no cut may leave one that can't be read.
TEST_F(GroupWithAPast, ChangesHundredsOfMirrorsAtOnce) {
  constexpr std::ptrdiff_t count = 250;
  for (int i = 0; i < 2; ++i) disks.add();
  LdmDiskGroup group = disks.makeGroup();
  for (int i = 0; i < count; ++i) {
    VolumeRequest request{.type = LdmVolType::Mirrored, .size = 16};
    // No size is given for the space, so CreateVolume takes what a half needs. The mirrors are all
    // made in memory and stored at once.
    for (const LdmDisk& disk : group.disks) request.space.push_back({disk.diskRid});
    std::uint64_t rid = 0;
    ASSERT_EQ(CreateVolume(group, request, rid).code(), 0u);
  }
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  const auto countIf = [&](auto&& test) { return std::ranges::count_if(disks.read().records, test); };
  const auto clear = [](LdmDiskGroup& changed) { return removeDisk(changed, changed.findDiskById(2)->diskRid); };
  cutEverywhere(clear, [&] {
    const std::vector<LdmVolume> volumes = disks.read().volumes();
    const auto isReadable = [](const LdmVolume& volume) {
      return volume.state == LdmVolumeState::Healthy || volume.state == LdmVolumeState::FailedRedundancy;
    };
    // A mirror with one half or with both is readable, so each of the 250 must be in one of these
    // two states, whether the cut came before or after the change took effect.
    EXPECT_EQ(std::ranges::count_if(volumes, isReadable), count);
  });
  disks.take(2);
  make(LdmVolType::Simple, 100, {1});
  // The cuts have been taken back, so all mirrors have two halves again. With disk 2 away, the
  // next store has to mark one half of each as waiting: 250 in total.
  EXPECT_EQ(countIf([](const Vblk& record) {
              const auto* plex = record.as<PlexFields>();
              return plex && plex->PlxFlags & PlexFields::waitsForCopy;
            }),
            count);
}

// The only disk of the volume is missing. Neither growing onto the other disk nor shrinking may
// change its record, as disk 2 would return with the old size.
TEST_F(GroupWithAPast, ResizesNoVolumeThatIsMissing) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Simple, 300, {2});
  disks.take(2);
  LdmDiskGroup group = disks.read();
  const SpaceRequests space = {{group.findDiskById(1)->diskRid, 100}};
  EXPECT_EQ(GrowVolume(group, volume.rid, 400, space, {.mayChangeType = true}).code(),
            Fdisk::ErrorCode::ldmVolumeFailed);
  EXPECT_EQ(ShrinkVolume(group, volume.rid, 200).code(), Fdisk::ErrorCode::ldmVolumeFailed);
}

TEST_F(GroupWithAPast, KnowsWhichOfItsDisksWasUsedLastWhereTheClockIsBehind) {
  for (int i = 0; i < 2; ++i) disks.add();
  LdmDiskGroup group = disks.makeGroup();
  // Puts the time of the last store far into the future, so the clock of this computer seems to be
  // behind. The order of later stores must then be found without trusting it alone.
  group.dbTimestamp = ldmNow() * 2;
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  for (const std::uint32_t last : {1, 2, 1, 2, 1, 2}) {
    // Both disks are used alone, the one named last at the end. 3 - last is the other of the two,
    // so the order changes from round to round.
    for (const std::uint32_t id : {3 - last, last}) {
      std::this_thread::sleep_for(std::chrono::milliseconds(4));  // nobody is faster with a cable
      keepOnly({id});
      store(id);
    }
    keepOnly({1, 2});
    group = disks.read();
    // The disk that was used last sets the state of the group, and the other one stays out.
    EXPECT_EQ(group.primaryDisk, last);
    EXPECT_EQ(std::ranges::count(group.disks, LdmDiskType::Stalled, &LdmDisk::diskType), 1);
    // Brings both disks back, so the next round starts from a group that agrees again.
    store(1);
    store(2);
  }
}

// A disk and its copy are there at once, and nothing tells them apart. The volumes can be read,
// but a change is refused until the copy is gone.
TEST_F(GroupWithAPast, ChangesNothingWhereADiskMayBeTheCopyOfTheRightOne) {
  makeGroup(2);
  const Volume simple = make(LdmVolType::Simple, 300, {1}), striped = make(LdmVolType::Striped, 512, {1, 2}),
               mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  using enum LdmVolumeState;
  const auto states = [&] {
    const LdmDiskGroup group = disks.read();
    std::vector<LdmVolumeState> found;
    for (const Volume& volume : {simple, striped, mirror}) {
      found.push_back(group.GetVolumeState(*group.records.findRecordByRid(volume.rid)));
    }
    return found;
  };
  disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  // The simple volume lies on this disk alone. The other two also have a part on disk 2, and they
  // are shown as not fully healthy.
  EXPECT_EQ(states(), (std::vector{Healthy, FailedRedundancy, FailedRedundancy}));
  for (const Volume& volume : {simple, striped, mirror}) EXPECT_TRUE(isThere(volume)) << volume.rid;
  // One of the two would count as the newer one from then on.
  LdmDiskGroup group = disks.read();
  EXPECT_EQ(DeleteVolume(group, simple.rid).code(), Fdisk::ErrorCode::ldmGroupNotUnderstood);
  disks.take(3);
  EXPECT_EQ(states(), (std::vector{Healthy, Healthy, Healthy}));
}

// If the copy was used later than the disk, it is the right one, and the volume is healthy. If
// both are equal, the choice stays open, and the volume can only be read.
TEST_F(GroupWithAPast, TellsADiskFromItsCopyWhenBothWereAway) {
  makeGroup(2);
  const Volume striped = make(LdmVolType::Striped, 512, {1, 2});
  disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  for (const bool isNewer : {false, true}) {
    SCOPED_TRACE(isNewer);
    disks.take(1);
    if (isNewer) make(LdmVolType::Simple, 100, {3});
    disks.take(3);
    make(LdmVolType::Simple, 100, {2});
    for (const std::uint32_t id : {1, 3}) disks.putBack(id);
    const LdmDiskGroup group = disks.read();
    EXPECT_EQ(group.GetVolumeState(*group.records.findRecordByRid(striped.rid)),
              isNewer ? LdmVolumeState::Healthy : LdmVolumeState::FailedRedundancy);
    // The disk that was taken as a member has a number in the group. For the copy used last that
    // is image 3, and otherwise image 1.
    EXPECT_NE(group.findDiskById(isNewer ? 3 : 1)->diskRid, 0u);
  }
}

// Disk 1 is the only one that knows of a deletion. When it leaves the group, disk 2 has to be told
// first, or the deleted volume would come back with it.
TEST_F(GroupWithAPast, LetsTheOnlyDiskGoThatIsUpToDate) {
  makeGroup(2);
  const Volume volume = make(LdmVolType::Simple, 300, {2}), deleted = make(LdmVolType::Simple, 300, {1});
  disks.take(2);
  LdmDiskGroup group = disks.read();
  ASSERT_EQ(DeleteVolume(group, deleted.rid).code(), 0u);
  ASSERT_EQ(storeDatabase(group, disks.sectors()).code(), 0u);
  disks.putBack(2);
  for (const auto& image : disks.images()) image->forgetWrites();
  for (const bool clears : {false, true}) {
    SCOPED_TRACE(clears);
    CoreBench core({&disks.image(1), &disks.image(2)});
    EXPECT_EQ(clears ? core.clear() : CoreBench::reasonOf([&] { Fdisk::Operation::makeDiskBasic(core.computer, 1); }),
              0u);
    EXPECT_TRUE(isThere(volume));
    // The volume on disk 2 remains, and the deleted one must not return.
    EXPECT_EQ(disks.read().volumes().size(), 1u);
    for (const auto& image : disks.images()) image->cutAfter(0);
  }

  // What the other disk has of its own stays there.
  disks.take(1);
  const Volume own = make(LdmVolType::Simple, 300, {2});
  disks.putBack(1);
  disks.take(2);
  make(LdmVolType::Simple, 300, {1});
  disks.putBack(2);
  CoreBench core({&disks.image(1), &disks.image(2)});
  EXPECT_EQ(core.clear(), 0u);
  for (const Volume& each : {volume, own}) EXPECT_TRUE(isThere(each)) << each.rid;
}

// All copies of the private header on disk 2 are blank, so the disk can't be understood. Making it
// basic would throw away what may still be there, so it is refused.
TEST_F(GroupWithAPast, MakesNoDiskBasicWhoseHeadersAreLost) {
  for (int i = 0; i < 2; ++i) disks.add();
  const LdmDisk disk = *disks.makeGroup().findDiskById(2);
  for (const std::uint64_t place : disk.privHeadSectors()) {
    disks.image(2).setSector(place, std::vector<std::byte>(sectorSize));
  }
  CoreBench core({&disks.image(1), &disks.image(2)});
  EXPECT_EQ(CoreBench::reasonOf([&] { Fdisk::Operation::makeDiskBasic(core.computer, 2); }),
            Fdisk::ErrorCode::ldmStructureDamaged);
}

// One half was made the whole volume on disk 2, and disk 1 went on with the mirror. After
// changeHost the stores of the two can't be compared, so both halves are shown, and the user can
// look at each.
TEST_F(GroupWithAPast, ShowsBothHalvesWhereEitherComputerMayHaveWrittenLast) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2});
  disks.take(1);
  giveUpHalf(mirror);
  const LdmDiskGroup group = disks.read();
  disks.putBack(1);
  disks.take(2);
  make(LdmVolType::Simple, 100, {1});
  changeHost(disks.image(1), *group.findDiskById(2));

  CoreBench core({&disks.image(1), &disks.image(2)});
  EXPECT_EQ(portionsOf(core, group.records.fieldsOf<VolumeFields>(mirror.rid)->GUID).size(), 2u);
}

// Disk and copy were used by turns, each with a store of its own. After changeHost it is open
// which was written last, so the volume is shown twice.
TEST_F(GroupWithAPast, ShowsAVolumeOnADiskAndOnItsCopyWhereEitherComputerMayHaveWrittenLast) {
  makeGroup(1);
  const Volume volume = make(LdmVolType::Simple, 300, {1});
  const LdmDiskGroup group = disks.read();
  disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  for (const std::uint32_t id : {1, 2}) {
    disks.take(3 - id);
    make(LdmVolType::Simple, 100, {id});
    disks.putBack(3 - id);
  }
  changeHost(disks.image(2), *group.findDiskById(1));

  CoreBench core({&disks.image(1), &disks.image(2)});
  EXPECT_EQ(portionsOf(core, group.records.fieldsOf<VolumeFields>(volume.rid)->GUID).size(), 2u);
}

/// Somebody tried the copy out, alone or with another disk, and then went on with the disk itself.
TEST_F(GroupWithAPast, WritesNoVolumeOfWhichTheCopyOfADiskWasUsedWithoutTheRest) {
  // Image 3 is the copy itself where the group has two disks, so it is used alone. With three
  // disks the copy is image 4, and image 3 is a regular disk that is used together with the copy.
  for (const unsigned count : {2, 3}) {
    SCOPED_TRACE(count);
    makeGroup(count);
    const Volume spanned = make(LdmVolType::Spanned, 600, {1, 2});
    disks.addCopy(disks.image(2).path(), disks.image(2).lastSector() + 1);
    disks.take(1);
    disks.take(2);
    make(LdmVolType::Simple, 100, {3});
    disks.putBack(1);
    disks.putBack(2);
    const LdmDiskGroup group = disks.read();
    EXPECT_EQ(group.GetVolumeState(*group.findVolumeByGuid(group.records.fieldsOf<VolumeFields>(spanned.rid)->GUID)),
              LdmVolumeState::FailedRedundancy);
    // The volume can still be read, but since the disk itself and its copy have gone apart, no
    // change to the group is accepted.
    EXPECT_EQ(group.checkChangeable().code(), Fdisk::ErrorCode::ldmGroupNotUnderstood);
  }
}

// Follows two halves on disks that seem to come from different computers through a series of user
// commands: first the newer one is shown alone, then both when it is open which is newer, and
// finally the one that the user keeps.
TEST_F(GroupWithAPast, ShowsTheNewerOfTwoHalvesThatDifferentComputersHad) {
  makeGroup(2);
  const Volume mirror = make(LdmVolType::Mirrored, 300, {1, 2}), simple = make(LdmVolType::Simple, 300, {1});
  disks.take(1);
  make(LdmVolType::Simple, 100, {2});
  const LdmDiskGroup group = disks.read();
  // The last entry of the layout is the half on disk 2, which the next line confirms.
  const Fdisk::LdmExtentEntry half = group.GetVolumeLayout(*group.records.findRecordByRid(mirror.rid)).back();
  ASSERT_EQ(half.diskId, 2u);
  const std::vector<std::byte> newer(sectorSize, std::byte{0x77});
  disks.image(2).setSector(half.start, newer);
  changeHost(disks.image(1), *group.findDiskById(2));  // both have their headers in the same places

  DiskImage basic(200000);
  // A plain disk with one partition, so that there is something to turn into a dynamic disk.
  basic.sfdisk("2048,8000");
  CoreBench core({&disks.image(1), &disks.image(2), &basic});
  Fdisk::Operation::makeDiskDynamic(core.computer, 3);  // makes no half newer
  // Looks the portions up anew at each call, because the commands below let the bench read the
  // disks again.
  const auto findVolumes = [&](const Volume& volume) {
    return portionsOf(core, group.records.fieldsOf<VolumeFields>(volume.rid)->GUID);
  };
  ASSERT_EQ(findVolumes(mirror).size(), 1u);
  std::vector<std::byte> first(sectorSize);
  EXPECT_TRUE(findVolumes(mirror)[0]->view().readExactly(0, first.data(), 1).ok());
  EXPECT_EQ(first, newer);

  // The simple one is there for the disk that has it, and a change of it goes there.
  const auto healthy = [](const Fdisk::PSPortion* portion) {
    return portion->locationAs<Fdisk::LdmLocation>()->state == static_cast<std::uint32_t>(LdmVolumeState::Healthy);
  };
  // The simple volume is shown once for each side that knows it, and only where its disk belongs
  // to that side is it healthy.
  const std::vector<const Fdisk::PSPortion*> both = findVolumes(simple);
  const auto there = std::ranges::find_if(both, healthy);
  ASSERT_NE(there, both.end());
  const auto requestFor = [&](const Fdisk::PSPortion& portion) {
    Fdisk::Parameters parameters = core.request();
    parameters.set(Fdisk::Keys::volumeId, Fdisk::volumeOfPortion(core.computer, portion.id()).id());
    return parameters;
  };
  // The command goes to the group that has the disk. Afterwards no healthy version is left, though
  // the other side may still show the volume as missing.
  EXPECT_TRUE(core.stage.Delete(requestFor(**there)).ok());
  EXPECT_TRUE(std::ranges::none_of(findVolumes(simple), healthy));

  // From now on either half may have been written last. The user reads both, and chooses.
  std::map<bool, Fdisk::Parameters> halves;
  for (const Fdisk::PSPortion* shown : findVolumes(mirror)) {
    ASSERT_TRUE(shown->view().readExactly(0, first.data(), 1).ok());
    // Sorts the two shown halves by their content, with true for the newer one. Both keys must
    // exist, or the two portions would show the same.
    halves[first == newer] = requestFor(*shown);
  }
  ASSERT_EQ(halves.size(), 2u);
  // As long as both sides claim the mirror, neither can be reactivated, for the other disk is
  // missing from its point of view.
  for (const auto& [isNewer, request] : halves) {
    Fdisk::Parameters parameters = request;
    parameters.set(Fdisk::Keys::reactivateVolume, true);
    parameters.set(Fdisk::Keys::realOperation, true);
    EXPECT_EQ(CoreBench::reasonOf([&] { Fdisk::throwIfFailed(core.stage.Change(parameters)); }),
              Fdisk::ErrorCode::ldmDiskMissing);
  }
  const auto portionOf = [&](bool isNewer) {
    // Finds the portion through the id of the volume, which stays valid when the disks are read
    // again, while the portions get new ids.
    return Fdisk::findVolume(core.computer, halves[isNewer].get(Fdisk::Keys::volumeId)).portionId();
  };
  EXPECT_NE(portionOf(false), portionOf(true)) << "the disks were read anew";
  // Gives up the older half. The newer one has to remain as the only one, with its content
  // unchanged.
  EXPECT_TRUE(core.stage.Delete(halves[false]).ok());
  ASSERT_EQ(findVolumes(mirror).size(), 1u);
  EXPECT_TRUE(findVolumes(mirror)[0]->view().readExactly(0, first.data(), 1).ok());
  EXPECT_EQ(first, newer);
}

/// The first two disks have a mirror, and were used without the third. They have a volume that it doesn't know.
class MirrorThatWasUsedApart : public GroupWithAPast {
 protected:
  void SetUp() override {
    // The striped volume on disks 1 and 2 is unknown to disk 3, which makes three stores alone and
    // sets the state of the group. So the first two disks stay out when they return, and the
    // mirror on them is shown through what disk 3 knows.
    makeGroup(3);
    mirror = make(LdmVolType::Mirrored, 300, {1, 2});
    disks.take(3);
    make(LdmVolType::Striped, 512, {1, 2});
    for (const std::uint32_t id : {1, 2}) disks.take(id);
    disks.putBack(3);
    for (int i = 0; i < 3; ++i) make(LdmVolType::Simple, 100, {3});
    for (const std::uint32_t id : {1, 2}) disks.putBack(id);
  }

  // Known to all three disks, with halves on disks 1 and 2.
  Volume mirror;
};

// The new half goes to disk 3 and must be copied from disks that stay out. It is read alone in the
// end, so a half without content would be noticed.
TEST_F(MirrorThatWasUsedApart, GetsAnotherHalf) {
  addHalf(mirror, 3);
  for (const std::uint32_t id : {1, 2}) disks.take(id);
  EXPECT_TRUE(isThere(mirror));
}

// Disks 1 and 2 stay out, but removing a half of their mirror must reach their own databases.
// Otherwise they would still believe in two halves when they are used without disk 3.
TEST_F(MirrorThatWasUsedApart, TellsItsDisksThatOneHalfIsGivenUp) {
  CoreBench core({&disks.image(1), &disks.image(2), &disks.image(3)});
  const RecordGuid guid = guidOf(mirror);
  Fdisk::Parameters parameters = core.request();
  parameters.set(Fdisk::Keys::volumeId, Fdisk::volumeOfPortion(core.computer, portionsOf(core, guid).at(0)->id()).id());
  parameters.set(Fdisk::Keys::removeMirror, true);
  // Indexes start at 0, so 1 means the second half.
  parameters.set(Fdisk::Keys::plexIndex, std::uint32_t{1});
  parameters.set(Fdisk::Keys::realOperation, true);
  ASSERT_EQ(core.stage.Change(parameters).code(), 0u);
  disks.take(3);
  const LdmDiskGroup group = disks.read();
  // Read with disks 1 and 2 alone. With one half left, the volume is a simple one.
  EXPECT_EQ(group.volumeTypeOf(*group.findVolumeByGuid(guid)), LdmVolType::Simple);
}

}  // namespace
