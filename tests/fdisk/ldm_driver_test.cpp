// Disks that become dynamic, and basic again. sfdisk makes them, and ldmtool judges what they become.
#include <gmock/gmock.h>

#include <cstring>
#include <random>
#include <set>

#include "core_support.h"
#include "engine/seeds.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/ldm/driver/ldm_driver.h"
#include "fdisk/ldm/driver/op_request.h"
#include "fdisk/ldm/driver/platform_flags.h"
#include "fdisk/ldm/errors.h"
#include "fdisk/table_errors.h"
#include "support/disk_image.h"
#include "support/disk_service.h"
#include "texts/core_errors.h"
#include "texts/ldm_errors.h"

using namespace Fdisk;
using Ldm::LdmDiskGroup;
using testing::HasSubstr;
using Partition = CoreBench::Partition;

namespace {

constexpr std::uint64_t sectors = 200000;
// The extended partition covers 40000 to 139999 and has the three logical ones inside. It is only
// their container and doesn't become a volume itself.
const std::string mbr =
    "1: start=2048, size=8000, type=c, bootable\n2: start=40000, size=100000, type=5\n4: start=180000, size=5000\n"
    "5: start=42048, size=10000\n6: start=70000, size=10000\n7: start=100000, size=10000\n";
const std::string msr = "E3C9E316-0B5C-4DB8-817D-F92DF00215AE", esp = "C12A7328-F81F-11D2-BA4B-00A0C93EC93B",
                  metadata = "5808C8AA-7E8F-42E0-85D2-E1E90434CFB3";

struct Case {
  const char* what;
  std::string table;
  // prepare() marks the ends of these partitions, and isRead() looks for the marks. A partition
  // that is missing here is neither marked nor checked.
  std::vector<Partition> becomeVolumes;
  bool isJudged = true;  // ldmtool knows a disk only by its first entry
  // One row has a size of its own, 12 * 255 * 63 + 100 = 192880, which is 100 sectors beyond a
  // whole number of cylinders. Its logical partition ends before 190795, so 2085 sectors remain
  // behind it.
  std::uint64_t size = sectors;
};
// Some tests pick rows by their position: 0, 1, 4 and 5. A new row belongs at the end, or those
// numbers have to change too.
const Case convertible[] = {
    {"primary and logical partitions",
     mbr,
     {{2048, 8000}, {42048, 10000}, {70000, 10000}, {100000, 10000}, {180000, 5000}}},
    {"four primary ones",
     "63,1000\n2048,8000\n20000,8000\n30000,8000",
     {{63, 1000}, {2048, 8000}, {20000, 8000}, {30000, 8000}}},
    {"a maker's partition in front", "63,1985,12\n2048,8000", {{2048, 8000}}, false},
    {"a logical partition right before the database",
     "1: start=2048, size=8000\n2: start=100000, size=92800, type=5\n5: start=102048, size=88747",
     {{2048, 8000}, {102048, 88747}},
     true,
     12 * 255 * 63 + 100},
    {"an empty MBR", "label: dos", {}},
    {"a GPT with a reserved partition",
     "label: gpt\n1: start=2048, size=32768, type=" + msr + "\nstart=34816, size=5000\nstart=50000, size=9000",
     {{34816, 5000}, {50000, 9000}}},
    {"a GPT with room in front",
     "label: gpt\nstart=70000, size=5000, type=" + esp + "\nstart=80000, size=9000",
     {{80000, 9000}}},
};

std::vector<std::byte> markOf(std::uint64_t sector) {
  // The value is between 1 and 251, so a mark differs from an empty sector. Sector 2048 gets 41.
  // Sectors that are a multiple of 251 apart share a mark, which is why isRead() compares the
  // place as well.
  return std::vector<std::byte>(512, static_cast<std::byte>(1 + sector % 251));
}

void prepare(DiskImage& disk, const Case& c) {
  disk.sfdisk(c.table);
  for (const Partition& partition : c.becomeVolumes) {
    // With both ends marked, a volume that is shifted or has another length is noticed. In a
    // partition of one sector the two coincide and get the same mark.
    for (const std::uint64_t sector : {partition.first, partition.first + partition.count - 1}) {
      disk.setSector(sector, markOf(sector));
    }
  }
  // The tests take the list of writes for the work of the conversion alone, so what preparing has
  // left in it must go.
  disk.forgetWrites();
}

/// The sectors that lead to the database.
std::set<std::uint64_t> headersOf(const DiskImage& disk) {
  // It goes by the contents of the writes and not by known places, so it works for both table
  // styles. A header that was written twice counts once.
  std::set<std::uint64_t> headers;
  for (const DiskImage::Write& write : disk.writes()) {
    if (std::memcmp(write.after.data(), "PRIVHEAD", 8) == 0) headers.insert(write.sector);
  }
  return headers;
}

/// Whether what lies there is shown, in one piece, and holds what it did.
bool isRead(const CoreBench& core, const Partition& wanted, bool asVolume) {
  for (const auto& [id, portion] : core.head()) {
    const auto* volume = portion.locationAs<LdmLocation>();
    // Without asVolume a portion of either kind will do, which is what counts after an interrupted
    // conversion, where the disk may be basic or dynamic.
    if (portion.freeSpace || (asVolume && !volume)) continue;
    Partition place{};
    if (const auto* entry = portion.locationAs<MbrLocation>()) place = {entry->start, entry->count};
    if (const auto* entry = portion.locationAs<GptLocation>()) place = {entry->start, entry->size};
    // Only a volume in one piece has a single place on the disk. Others keep the zeros and match
    // no wanted partition.
    if (volume && volume->subDisks.size() == 1) {
      const LdmExtentEntry& piece = volume->subDisks.begin()->second;
      place = {piece.start, piece.size};
    }
    if (place != wanted) continue;
    std::vector<std::byte> first(512), last(512);
    // The view counts from the start of the portion, so its sector 0 has to hold the mark of the
    // partition's first sector on the disk. The first portion at the right place decides: if its
    // contents differ, the search ends with false.
    return portion.view().readExactly(0, first.data(), 1).ok() && first == markOf(wanted.first) &&
           portion.view().readExactly(wanted.count - 1, last.data(), 1).ok() &&
           last == markOf(wanted.first + wanted.count - 1);
  }
  return false;
}

std::uint32_t convert(CoreBench& core, std::uint32_t diskId = 1) {
  // Yields 0 if the operation went through, otherwise the code of the error it ended with. Tests
  // compare it with 0 or with the code they expect.
  return CoreBench::reasonOf([&] { Operation::makeDiskDynamic(core.computer, diskId); });
}
std::uint32_t revert(CoreBench& core, std::uint32_t diskId = 1) {
  return CoreBench::reasonOf([&] { Operation::makeDiskBasic(core.computer, diskId); });
}
/// Where new volumes may go.
LdmLocation::SubDisks roomForVolumes(const CoreBench& core) {
  // The first free portion that belongs to the dynamic disks answers for all. Without one the
  // result is empty, so tests that loop over it first check that there is something to loop over.
  for (const auto& [id, portion] : core.head()) {
    if (portion.freeSpace && portion.locationAs<LdmLocation>()) return portion.locationAs<LdmLocation>()->subDisks;
  }
  return {};
}
bool hasTableInDatabase(const CoreBench& core) {
  // The drivers name the sectors where they keep their own structures. A sector that is named
  // twice, be it by two drivers or by the same one, means that one structure lies over another.
  std::set<std::uint64_t> taken;
  for (const auto& [id, driver] : core.computer.driverFactory().drivers()) {
    for (const auto& [portionId, sectors] : driver->GetLocation()->getStoreSectors()) {
      for (const std::uint64_t sector : sectors) {
        if (!taken.insert(sector).second) return true;
      }
    }
  }
  return false;
}
Parameters changeOf(const CoreBench& core, std::uint32_t volumeId) {
  Parameters parameters = core.request();
  parameters.set(Keys::volumeId, volumeId);
  parameters.set(Keys::realOperation, true);
  parameters.set(Keys::driverFactory, &core.computer.driverFactory());
  return parameters;
}
/// With a copy on each disk. One to start from gets an entry of its own, which is to be active.
std::uint32_t createVolume(CoreBench& core, std::uint64_t size, bool isToStartFrom,
                           std::vector<std::uint32_t> disks = {1}, bool isPrimary = true) {
  // Each disk gets a request for the full size, since with several disks the volume is a mirror
  // and not a sum. Two disks with 20480 give a volume of 20480.
  return core.create(0, 0, isPrimary, [&](Parameters& parameters) {
    std::deque<LdmOpRequest> space;
    for (const std::uint32_t diskId : disks) space.push_back({diskId, size});
    parameters.set(Keys::volumeType, disks.size() == 1 ? LdmVolType::Simple : LdmVolType::Mirrored);
    parameters.set(Keys::volumeSize, size);
    parameters.set(Keys::opRequest, std::move(space));
    parameters.set(Keys::retainingVolume, isToStartFrom);
    parameters.set(Keys::activeBootStatus, isToStartFrom);
    parameters.set(Keys::realOperation, true);
    parameters.set(Keys::driverFactory, &core.computer.driverFactory());
  });
}
std::uint32_t deleteVolume(CoreBench& core, std::uint32_t volumeId) {
  // Delete returns its error, while reasonOf works with what is thrown, so the error has to be
  // thrown first.
  return CoreBench::reasonOf([&] { throwIfFailed(core.stage.Delete(changeOf(core, volumeId))); });
}
std::uint32_t resizeVolume(CoreBench& core, std::uint32_t volumeId, std::uint64_t size) {
  return CoreBench::reasonOf([&] {
    Parameters parameters = changeOf(core, volumeId);
    parameters.set(Keys::volumeSize, size);
    // The new size is requested from disk 1 alone, so this suits only volumes that lie there as a
    // whole.
    parameters.set(Keys::opRequest, std::deque<LdmOpRequest>{{1, size}});
    parameters.set(Keys::modifyVolumeType, true);
    throwIfFailed(core.stage.Change(parameters));
  });
}
bool isDynamic(const CoreBench& core) { return core.computer.driverFactory().findDriver(Scheme::ldm); }

}  // namespace

TEST(LdmDriver, EveryPartitionBecomesAVolumeAndNoPowerCutLosesOne) {
  for (const Case& c : convertible) {
    SCOPED_TRACE(c.what);
    DiskImage disk(c.size);
    prepare(disk, c);
    {
      // The bench lives only in this block, so that it is gone before other programs look at the
      // image.
      CoreBench core({&disk});
      ASSERT_EQ(convert(core), 0u);
      EXPECT_TRUE(isDynamic(core));
      for (const Partition& partition : c.becomeVolumes) EXPECT_TRUE(isRead(core, partition, true)) << partition.first;
      PSDriver& driver = *core.computer.driverFactory().findDriver(Scheme::ldm);
      // The layer is processed a second time over its own result. If the driver took its volumes
      // for new input, they would be there twice and the sizes would differ.
      EXPECT_TRUE(driver.ReprocessLayer(core.head()).ok());
      EXPECT_EQ(driver.GetLayer().size(), core.head().size()) << "what it has put there itself comes once";
      EXPECT_NE(convert(core), 0u);
      EXPECT_FALSE(hasTableInDatabase(core));
    }
    EXPECT_EQ(complaintsAbout(disk), "");
    const std::string tool = "ldmtool -d " + disk.path() + ' ', groups = outputOf(tool + "scan");
    // ldmtool prints the GUIDs of the groups in quotes, and the 36 characters after the first
    // quote are the one to ask for.
    const std::size_t quote = groups.find('"');
    if (c.isJudged) {
      ASSERT_NE(quote, groups.npos) << groups;
      const std::string shown = outputOf(tool + "show diskgroup " + groups.substr(quote + 1, 36));
      const std::size_t volumes = shown.find("\"volumes\""), disks = shown.find("\"disks\"");
      // The tool writes an empty list on one line, and otherwise one line for each volume besides
      // those of the two brackets. Five volumes therefore give 7.
      const auto lines = std::ranges::count(shown.substr(volumes, disks - volumes), '\n');
      EXPECT_EQ(lines, c.becomeVolumes.empty() ? 1 : static_cast<long>(c.becomeVolumes.size()) + 2) << shown;
    }

    // One header is damaged at a time, and the others must still lead to the volumes. The sector
    // is put back afterwards, so that the next round and the undoing below start from a whole
    // disk.
    for (const std::uint64_t damaged : headersOf(disk)) {
      const std::vector<std::byte> header = disk.sector(damaged);
      disk.setSector(damaged, markOf(damaged));
      const CoreBench core({&disk});
      for (const Partition& partition : c.becomeVolumes) EXPECT_TRUE(isRead(core, partition, true)) << damaged;
      disk.setSector(damaged, header);
    }
    // The writes are undone from the last to the second, and after each step the disk is as if the
    // power had failed there. With 3 writes, the states after 2 and after 1 are looked at. At each
    // of them every partition must be found, be it as a partition or as a volume.
    for (std::size_t writes = disk.writes().size(); writes-- > 1;) {
      const DiskImage::Write undone = disk.writes()[writes];
      disk.setSector(undone.sector, undone.before);
      const CoreBench core({&disk});
      for (const Partition& partition : c.becomeVolumes) {
        ASSERT_TRUE(isRead(core, partition, false)) << partition.first << ", cut after " << writes;
      }
    }
  }
}

TEST(LdmDriver, AConversionThatFailsLosesNothingAndIsDoneTheNextTime) {
  for (const Case* c : {&convertible[0], &convertible[4]}) {
    // Starts below zero only to enter the loop. FailingDisk counts it down with the writes, and it
    // ends below zero if there was one too many. The first round that doesn't use it up was a
    // whole conversion and is the last.
    int left = -1;
    for (int writes = 0; left < 0; ++writes) {
      SCOPED_TRACE(c->what + (" fails at write " + std::to_string(writes)));
      DiskImage disk(sectors);
      prepare(disk, *c);
      left = writes;
      FailingDisk failing(disk, left);
      CoreBench core({&failing});
      const bool isRefused = convert(core) != 0;
      // A failed write may not pass for success, and with enough writes allowed there may be no
      // refusal.
      EXPECT_EQ(isRefused, left < 0);
      // The new bench reads the same image without the failing layer, like a program that is
      // started again.
      CoreBench next({&disk});
      for (const Partition& partition : c->becomeVolumes) EXPECT_TRUE(isRead(next, partition, false));
      // The write that failed may have come after the point where the disk counts as dynamic. Then
      // there is nothing left to convert, and the volumes have to be there already.
      if (!isDynamic(next)) {
        EXPECT_EQ(convert(next), 0u);
      }
      for (const Partition& partition : c->becomeVolumes) EXPECT_TRUE(isRead(next, partition, true));
      EXPECT_EQ(complaintsAbout(disk), "");
    }
  }
}

TEST(LdmDriver, WhatOtherSystemsFindByItsEntryKeepsIt) {
  const std::string windows = "EBD0A0A2-B9E5-4433-87C0-68B6B72699C7", recovery = "DE94BBA4-06D1-4D40-A16A-BFD50179D6AC",
                    linux = "0FC63DAF-8483-4772-8E79-3D69D8477DE4";
  const Case c{"",
               "label: gpt\nstart=2048, size=2048, type=" + recovery + "\nstart=4096, size=32768, type=" + msr +
                   "\nstart=40000, size=9000, type=" + windows + "\nstart=50000, size=9000, type=" + linux +
                   "\nstart=60000, size=9000, type=" + recovery,
               {{40000, 9000}, {50000, 9000}, {60000, 9000}}};
  DiskImage disk(sectors);
  prepare(disk, c);
  // In the order of the table: recovery, reserved, Windows data, Linux and recovery. The indexes
  // below refer to this list.
  const std::vector<ListedPartition> before = listPartitions(disk);
  CoreBench core({&disk});
  ASSERT_EQ(convert(core), 0u);
  for (const Partition& partition : c.becomeVolumes) EXPECT_TRUE(isRead(core, partition, true)) << partition.first;
  const std::vector<ListedPartition> after = listPartitions(disk);
  // The entry of the Windows data partition goes, since a volume takes its place. Those of the
  // Linux and recovery types have to stay exactly as they were, also where a volume now covers the
  // same sectors.
  for (const std::size_t kept : {0, 3, 4}) EXPECT_THAT(after, testing::Contains(before.at(kept)));
  EXPECT_THAT(after, testing::Not(testing::Contains(before.at(2))));
  // The reserved partition has given 2048 of its 32768 sectors to the database, so 30720 are left.
  // The recovery partition in front of it stays a plain partition.
  EXPECT_THAT(core.partitions(), testing::ElementsAre(Partition{2048, 2048}, Partition{4096, 30720}))
      << "a volume isn't shown a second time";
}

TEST(LdmDriver, RandomTablesAreConvertedWholeOrNotAtAll) {
  forEachSeed([](unsigned seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const auto below = [&](std::uint64_t limit) { return random() % limit; };
    // About a third of the seeds give a GPT. Its reserved partition has between 2304 and 62303
    // sectors from 2048 on, so it ends before 65000, where the others may begin.
    const bool isGpt = below(3) == 0;
    Case c{"",
           isGpt ? "label: gpt\nstart=2048, size=" + std::to_string(2304 + below(60000)) + ", type=" + msr + '\n'
                 : "label: dos\n",
           {}};
    std::uint64_t next = isGpt ? 65000 : 63 + below(5000);
    // On a GPT the reserved partition has number 1 already, so counting goes on from there.
    unsigned number = isGpt;
    const auto add = [&](std::uint64_t most) {
      // About half of the partitions start right behind the one before, the others after a gap of
      // up to 2999 sectors.
      next += below(2) * below(3000);
      const Partition partition{next, 1 + below(most)};
      c.table += std::to_string(++number) + ": start=" + std::to_string(next) +
                 ", size=" + std::to_string(partition.count) + '\n';
      c.becomeVolumes.push_back(partition);
      next += partition.count;
    };
    for (unsigned count = below(isGpt ? 8 : 5); count-- > 0;) add(isGpt ? 15000 : 30000);
    if (!isGpt && c.becomeVolumes.size() < 4 && below(2)) {
      // The extended partition ends at 193000 or at 199900. The second leaves only 100 sectors
      // behind it, so that refusals for lack of room come up too.
      const std::uint64_t size = 193000 + below(2) * 6900 - std::min<std::uint64_t>(next, 190000);
      c.table += "4: start=" + std::to_string(next) + ", size=" + std::to_string(size) + ", type=5\n";
      // Logical partitions are numbered from 5, however few primary ones there are.
      number = 4;
      for (const std::uint64_t end = next + size - 5000; next < end && below(4) != 0;) {
        next += 2100;  // sfdisk wants so much before each
        add(std::min<std::uint64_t>(4900, end + 4900 - next));
      }
    }
    DiskImage disk(sectors);
    prepare(disk, c);
    CoreBench core({&disk});
    const std::uint32_t reason = convert(core);
    if (reason != 0) {
      // Lack of room is the only reason accepted. Any other code, or a single write before the
      // refusal, is a failure.
      EXPECT_EQ(reason, ErrorCode::ldmNoRoomForDatabase) << c.table;
      EXPECT_TRUE(disk.writes().empty()) << c.table;
    }
    EXPECT_FALSE(hasTableInDatabase(core)) << c.table;
    for (const Partition& partition : c.becomeVolumes) {
      // After a refusal the partitions must still be readable as they were. After a conversion
      // only volumes count.
      EXPECT_TRUE(isRead(core, partition, reason == 0)) << partition.first << " of " << c.table;
    }
    for (unsigned cuts = disk.writes().empty() ? 0 : 20; cuts-- > 0;) {
      // The number is below the count of writes, so the cut falls before the last one and may also
      // come before the first, which leaves the disk as it was prepared.
      const std::size_t writes = below(disk.writes().size());
      disk.cutAfter(writes);
      const CoreBench again({&disk});
      for (const Partition& partition : c.becomeVolumes) {
        EXPECT_TRUE(isRead(again, partition, false))
            << partition.first << ", cut after " << writes << " of " << c.table;
      }
    }
  });
}

TEST(LdmDriver, ADiskWithoutRoomStaysAsItIs) {
  constexpr std::uint32_t noRoom = ErrorCode::ldmNoRoomForDatabase;
  // The first partition ends at 2048 + 197952 = 200000, the very end of the disk. The second row
  // covers sectors 1 to 62 and with them sector 6, where the header would go.
  const Case cases[] = {{"a partition up to the end", "2048,197952", {}},
                        {"a partition where the header belongs", "1,62\n2048,8000", {}},
                        {"an extended partition where the database goes", "2048,8000\n198000,1900,5", {}},
                        {"a maker's partition between others", "2048,8000\n20000,100,12", {}},
                        {"a reserved partition that is too small", "label: gpt\n2048,100," + msr + "\n4096,1000", {}},
                        {"an old database alone", "label: gpt\n70000,2048," + metadata + "\n80000,9000", {}},
                        {"an old database of another size",
                         "label: gpt\n2048,32768," + msr + "\n34816,4096," + metadata + "\n50000,9000",
                         {}}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    prepare(disk, c);
    CoreBench core({&disk});
    EXPECT_EQ(convert(core), noRoom);
    // The refusal has to come before the first write, since a half-made database would be worse
    // than none.
    EXPECT_TRUE(disk.writes().empty());
    EXPECT_FALSE(isDynamic(core));
  }
  DiskImage disk(sectors);
  disk.sfdisk("2048,8000");
  disk.setSector(6, markOf(6));  // of a boot loader
  disk.forgetWrites();
  CoreBench core({&disk});
  EXPECT_EQ(convert(core), noRoom);
  // The sector is emptied again, so that the next refusal can only come from the sector in use.
  disk.setSector(6, std::vector<std::byte>(512));
  // Sector 199000 is in no partition of the table, but the database would go there. The code must
  // name the use and not a lack of room.
  core.disks[0]->usedSector = sectors - 1000;  // in a partition that is mounted and was deleted
  EXPECT_EQ(convert(core), ErrorCode::volumeInUse);
  EXPECT_TRUE(disk.writes().empty());
}

TEST(LdmDriver, SaysWhyADiskCannotBecomeDynamic) {
  // The second disk has 25000 sectors of 4096 bytes, as many bytes as the first, so size can't be
  // the reason why it is refused.
  DiskImage blank(sectors), large(sectors / 8, 4096);
  large.parted("mklabel msdos mkpart primary 256 1000");
  const std::pair<DiskImage*, TextId> cases[] = {{&blank, Text::mbrMissing}, {&large, Text::ldmSectorsTooLarge}};
  for (const auto& [disk, reason] : cases) {
    CoreBench core({disk});
    const Common::Error refusal = resultOf([&] { Operation::makeDiskDynamic(core.computer, 1); });
    // The text is compared and not just the code, because it is what tells the two reasons apart
    // for the user.
    EXPECT_EQ(refusal.describe(), catalogueTexts[reason]);
  }
}

TEST(LdmDriver, ADiskBecomesDynamicBesideOneThatHasLostItsDatabase) {
  DiskImage lost(sectors), disk(sectors), next(sectors);
  for (DiskImage* each : {&lost, &disk, &next}) each->sfdisk("label: dos\n2048,8000");
  CoreBench before({&lost});
  ASSERT_EQ(convert(before), 0u);
  // The database of an MBR disk is at its end. With it wiped, the header in sector 6 remains and
  // leads to nothing.
  for (std::uint64_t i = sectors - 2200; i < sectors; ++i) lost.setSector(i, std::vector<std::byte>(512));
  CoreBench core({&lost, &disk, &next});
  // The second disk can't join a group whose database is gone and founds one. The third then has
  // to join that.
  EXPECT_EQ(convert(core, 2), 0u);
  EXPECT_EQ(convert(core, 3), 0u);
  std::multiset<LdmLocation::DatabaseGuid> groupsOfVolumes;
  for (const auto& [id, portion] : core.head()) {
    const auto* volume = portion.freeSpace ? nullptr : portion.locationAs<LdmLocation>();
    if (volume) groupsOfVolumes.insert(volume->groupGuid);
  }
  // The lost disk shows no volume, so two remain, one on each of the others. The set is sorted, so
  // if its first and last GUIDs are equal, both volumes are in one group.
  ASSERT_EQ(groupsOfVolumes.size(), 2u);
  EXPECT_EQ(*groupsOfVolumes.begin(), *groupsOfVolumes.rbegin());
  EXPECT_EQ(core.clear(), 0u);
  EXPECT_EQ(core.label(Scheme::mbr), 0u);
  EXPECT_EQ(convert(core), 0u);
}

TEST(LdmDriver, ADiskJoinsNoGroupWhoseOnlyDiskDoesNotBelongToIt) {
  DiskImage lost(sectors), disk(sectors);
  for (DiskImage* each : {&lost, &disk}) each->sfdisk("label: dos\n2048,8000");
  CoreBench before({&lost});
  ASSERT_EQ(convert(before), 0u);
  // The header holds the GUID of its disk as text, and the records name the disk by the same text.
  // The loop alters it in the records only, so that the database no longer knows the disk it lies
  // on.
  const std::string guid = Ldm::detectDiskStyle(1, lost).diskGuid;
  for (const DiskImage::Write& write : std::vector(lost.writes())) {
    std::vector<std::byte> sector = write.after;
    const auto bytes = std::as_bytes(std::span(guid));
    const auto found = std::search(sector.begin(), sector.end(), bytes.begin(), bytes.end());
    // Headers hold the GUID too but must stay as they are, so only sectors with records are
    // changed. One digit is enough to make it another disk.
    if (std::memcmp(sector.data(), "VBLK", 4) != 0 || found == sector.end()) continue;
    *found = std::byte(guid[0] == '0' ? '1' : '0');
    lost.setSector(write.sector, sector);
  }
  CoreBench core({&lost, &disk});
  EXPECT_EQ(convert(core, 2), 0u);
  const std::string groups = outputOf("ldmtool scan " + lost.path() + ' ' + disk.path());
  // Each group is printed as one quoted GUID, so four quotes are two groups: the second disk
  // hasn't joined the first.
  EXPECT_EQ(std::ranges::count(groups, '"'), 4) << groups;
  std::set<std::string> names;
  for (const auto& [id, portion] : core.head()) {
    if (const auto* volume = portion.locationAs<LdmLocation>()) names.insert(volume->name);
  }
  EXPECT_EQ(names.size(), 2u) << "Linux names the volumes after their groups";
}

TEST(LdmDriver, ADiskWithADamagedDatabaseCanBeCleared) {
  DiskImage disk(sectors);
  disk.sfdisk("label: dos\n2048,8000");
  disk.forgetWrites();
  CoreBench before({&disk});
  ASSERT_EQ(convert(before), 0u);
  // A copy, so that the iterator found below stays valid whatever is written to the disk later.
  const std::vector<DiskImage::Write> writes = disk.writes();
  // Looks for a record sector whose first slot has a value in byte 15. Emptying that one damages
  // the database, while the headers that lead to it stay whole.
  const auto records = std::ranges::find_if(writes, [](const DiskImage::Write& write) {
    return std::memcmp(write.after.data(), "VBLK", 4) == 0 && write.after[15] != std::byte{0};
  });
  ASSERT_NE(records, writes.end());
  disk.setSector(records->sector, std::vector<std::byte>(512));
  DiskImage next(sectors);
  next.sfdisk("2048,8000");
  CoreBench both({&disk, &next});
  EXPECT_EQ(convert(both, 2), 0u) << "in a group of its own";
  // A fresh bench with the damaged disk alone, so that what follows can't lean on the group of the
  // other disk.
  CoreBench core({&disk});
  EXPECT_EQ(createVolume(core, 1000, false), ErrorCode::noPortion) << "nobody knows what is free";
  // Clearing must work without a readable database, as it is the way out of this state. After it
  // the disk takes a label and a partition like any other.
  EXPECT_EQ(core.clear(), 0u);
  EXPECT_EQ(core.label(Scheme::mbr), 0u);
  EXPECT_EQ(core.create(2048, 1000), 0u);
}

TEST(LdmDriver, ADiskThatHeldExfatBecomesDynamic) {
  constexpr std::uint32_t noRoom = ErrorCode::ldmNoRoomForDatabase;
  DiskImage disk(sectors);
  // The file system is made on the whole disk first, and the partition table is put over it. What
  // sfdisk leaves of it is what stands in the way of the conversion.
  outputOf("mkfs.exfat " + disk.path());
  disk.sfdisk("label: dos\n2048,8000");
  disk.forgetWrites();
  CoreBench covered({&disk});
  EXPECT_EQ(convert(covered), noRoom) << "without the partition, the file system is back";
  EXPECT_TRUE(disk.writes().empty());
  // The label written by the program takes the remains away, unlike the one by sfdisk, so the same
  // disk can be converted afterwards.
  EXPECT_EQ(CoreBench({&disk}).label(Scheme::mbr), 0u);
  CoreBench core({&disk});
  EXPECT_EQ(convert(core), 0u);
  EXPECT_TRUE(isDynamic(core));

  DiskImage other(sectors);
  // The extended partition starts at sector 6, so its own table is just where the header of the
  // dynamic disk would go.
  other.sfdisk("label: dos\n6,8000,5");
  CoreBench extended({&other});
  EXPECT_EQ(convert(extended), noRoom) << "the table of the extended partition looks the same";
}

TEST(LdmDriver, NoVolumeLiesOverTheHeaderOfADiskWithShortTracks) {
  DiskImage disk(sectors);
  disk.sfdisk("label: dos");
  CoreBench core({&disk});
  // A track has 15 sectors here. The first free place must still come behind the header in sector
  // 6, which makes it sector 7.
  core.disks[0]->properties.set(Keys::advancedLocus, AdvancedLocus(4, 15, sectors - 1));
  ASSERT_EQ(convert(core), 0u);
  EXPECT_EQ(roomForVolumes(core).at(0).start, 7u);
}

TEST(LdmDriver, TheReservedPartitionIsLargerFrom16GiBOn) {
  // 16 << 21 sectors of 512 bytes are 16 GiB. The first disk is one sector smaller, so the pair
  // tests both sides of the limit.
  constexpr std::uint64_t limit = 16 << 21;
  for (const auto& [size, reserved] : {std::pair(limit - 1, 65536), {limit, 262144}}) {
    DiskImage disk(size);
    disk.sfdisk("label: gpt");
    CoreBench core({&disk});
    ASSERT_EQ(convert(core), 0u);
    // The reserved partition is made with 65536 or 262144 sectors and gives 2048 of them to the
    // database, so 63488 or 260096 are left in its entry.
    EXPECT_EQ(core.partitions().at(0).count, reserved - 2048u) << "the database has the rest";
  }
}

TEST(LdmDriver, NoVolumeLiesOverATableBetweenPartitions) {
  // The table is made for a disk of half the size and copied to the start of the larger one. Its
  // backup then lies in the middle, around sector 100000, and not at the end.
  DiskImage smaller(sectors / 2), disk(sectors);
  smaller.sfdisk("label: gpt\n2048,32768," + msr);
  disk.put(smaller, 0);
  std::optional<Format::Gpt> gpt = Format::Gpt::read(disk);
  // Makes the following write leave the backup where it is. Otherwise it could move to the end of
  // the disk, and there would be nothing in between to avoid.
  gpt->keepBackup(disk);
  ASSERT_EQ(gpt->write(disk).code(), 0u);
  CoreBench core({&disk});
  ASSERT_EQ(convert(core), 0u);
  gpt = Format::Gpt::read(disk);
  // Confirms that the conversion has left the backup before the end, without which the loop below
  // would prove nothing.
  EXPECT_LT(gpt->backupHeader(), disk.lastSector());
  EXPECT_FALSE(roomForVolumes(core).empty());
  for (const auto& [key, free] : roomForVolumes(core)) {
    // The array of the backup lies in front of its header. A free piece must end before the array
    // or begin behind the header.
    EXPECT_TRUE(free.start + free.size <= gpt->backupArray() || free.start > gpt->backupHeader()) << free.start;
  }
}

TEST(LdmDriver, NoVolumeLiesOverTheImageOnAnInstallationStick) {
  constexpr std::uint32_t imageEnd = 60000;
  DiskImage disk(sectors);
  disk.sfdisk("2: start=70000, size=1000, type=ef");
  // Only the status and the length are set, so the entry keeps start 0 and type 0. It spans the
  // image from the first sector on, the table itself included.
  ASSERT_TRUE(Format::changeMbr(disk, [](Format::MbrSector& table) {
                table.entries[0].status = 0x80;
                table.entries[0].count = imageEnd;
                return Common::Error();
              }).ok());
  CoreBench core({&disk});
  ASSERT_EQ(convert(core), 0u);
  EXPECT_FALSE(roomForVolumes(core).empty());
  // Partition 2 starts at 70000, so there is free space behind the image and in front of it.
  // Nothing below 60000 may be offered.
  for (const auto& [key, free] : roomForVolumes(core)) EXPECT_GE(free.start, imageEnd);
}

TEST(LdmDriver, TheDatabaseGoesOverNothingThatLinuxStillShows) {
  const std::string primary = "2: start=4096, size=1000\n";
  const std::string logical =
      "3: start=40000, size=159900, type=5\n5: start=42048, size=1000\n6: start=150000, size=49000";
  struct Entry {
    const char* what;
    std::string made;
    // The sector of the table to change, or 0 for the MBR. The logical partition 6 starts at
    // 150000 and has its table 2048 sectors before, at 147952.
    std::uint64_t table;
    std::uint32_t start;
  };
  const Entry cases[] = {{"the image on an installation stick", primary, 0, 0},
                         {"a partition that was deleted by its type alone", primary, 0, 180000},
                         {"a logical one", primary + logical, 147952, 2048}};
  for (const Entry& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    disk.sfdisk(c.made);
    const auto change = [&](Format::MbrSector& table) {
      // Type 0 marks the entry as unused, but its start and length remain, and Linux goes by
      // those.
      table.entries[0].type = 0;
      table.entries[0].start = c.start;
      // A start counts from the sector of its table, so every entry ends at 199900: 0 + 199900,
      // 180000 + 19900, and 147952 + 2048 + 49900. All of them cover the place of the database.
      table.entries[0].count = static_cast<std::uint32_t>(sectors - 100 - c.table - c.start);
      return Common::Error();
    };
    ASSERT_TRUE((c.table ? Format::changeExtendedTable(disk, c.table, change) : Format::changeMbr(disk, change)).ok());
    disk.forgetWrites();
    CoreBench core({&disk});
    EXPECT_EQ(convert(core), ErrorCode::ldmNoRoomForDatabase);
    EXPECT_TRUE(disk.writes().empty());
  }
}

TEST(LdmDriver, AnEmptyDynamicDiskBecomesABasicOne) {
  for (const char* table : {"label: dos", "label: gpt"}) {
    SCOPED_TRACE(table);
    DiskImage disk(sectors), other(sectors);
    disk.sfdisk(table);
    other.sfdisk("2048,8000");
    CoreBench core({&disk, &other});
    // The empty disk comes first and the one with a volume joins its group, so the group goes on
    // when the first disk leaves it.
    ASSERT_EQ(convert(core, 1), 0u);
    ASSERT_EQ(convert(core, 2), 0u);
    // A disk with a volume must not be turned back, as the volume would be lost with the database.
    EXPECT_EQ(revert(core, 2), ErrorCode::ldmDiskNotEmpty);
    disk.forgetWrites();
    ASSERT_EQ(revert(core, 1), 0u);
    // Reads the disk alone and anew, so it shows what was written and not what the first bench
    // remembers.
    CoreBench basic({&disk});
    EXPECT_FALSE(isDynamic(basic));
    EXPECT_EQ(basic.create(100000, 5000), 0u);
    EXPECT_EQ(complaintsAbout(disk), "");
    // These writes include those of the new partition, so the power also fails while that is made.
    // At no point may the disk be one that is reported as faulty.
    for (std::size_t writes = disk.writes().size(); writes-- > 1;) {
      disk.cutAfter(writes);
      CoreBench next({&disk, &other});
      EXPECT_TRUE(next.computer.psManager().faults().empty()) << "cut after " << writes;
    }
  }
}

/// In seconds since 1970.
constexpr std::uint32_t inYear(unsigned year) { return (year - 1970) * 31'556'952; }

void putRaidSuperblock(DiskImage& disk, std::uint32_t creation, std::uint32_t lastUse) {
  // The fields are those of a Linux RAID superblock of version 1, which lies 4 KiB into the disk,
  // at sector 8. Its times and its place are 64 bits wide, and their upper halves stay zero here.
  std::array<std::uint32_t, 128> words{0xA92B4EFC, 1};
  words[16] = creation;
  words[36] = 8;  // its own sector
  words[48] = lastUse;
  disk.setSector(8, std::as_bytes(std::span(words)));
}

/// Answers the sector of the last store.
std::uint64_t setDatabaseTimes(DiskImage& disk, std::uint32_t creation, std::uint32_t lastStore) {
  // Windows counts in steps of 100 nanoseconds from 1601, which is 11'644'473'600 seconds before
  // 1970.
  const auto stampOf = [](std::uint64_t seconds) { return (seconds + 11'644'473'600) * 10'000'000; };
  Ldm::LdmDisk dynamic = Ldm::detectDiskStyle(1, disk);
  throwIfFailed(UpdatePrivHeadTimestamp(dynamic, disk, stampOf(creation), 1));
  // Has to come before the next line, which changes one field of the VMDB and writes all of it
  // back. It needs the rest as it is on the disk.
  throwIfFailed(ValidateDatabase(disk, dynamic.heads));
  dynamic.heads.vmdb.timestamp = stampOf(lastStore);
  throwIfFailed(Ldm::writeSectors(disk, dynamic.heads.vblkAreaStart, Ldm::bytesOf(dynamic.heads.vmdb)));
  return dynamic.heads.vblkAreaStart;
}

TEST(LdmDriver, WhatADynamicDiskAndARaidWasLastItIs) {
  enum Use { dynamicDisk, either, raid };
  // The database is made in 2012 and last stored in 2014. A RAID that ended before 2012 is over,
  // and one created after 2014 has taken the disk. Where the spans overlap, or where the times of
  // the RAID contradict each other, as with 2016 to 2010, it may be either.
  const struct {
    std::uint32_t creation, lastUse;  // of the RAID
    Use now;
    // Without a database the overlap no longer matters, and the same times that gave "either" give
    // a RAID.
    bool hasDatabase = true;
  } cases[] = {{inYear(2008), inYear(2010), dynamicDisk},
               {inYear(2016), inYear(2020), raid},
               {inYear(2008), inYear(2020), either},  // the disk may have joined it in between
               {inYear(2008), inYear(2020), raid, false},
               {inYear(2013), inYear(2013), either},
               {inYear(2016), inYear(2010), either},
               {inYear(2021), inYear(2020), either},
               {0, 60, either},
               {inYear(2008), inYear(2012) - 3600, dynamicDisk}};
  for (const std::string table : {"label: dos", "label: gpt"}) {
    for (const auto& [creation, lastUse, now, hasDatabase] : cases) {
      SCOPED_TRACE(table + " " + std::to_string(creation) + " " + std::to_string(lastUse));
      const Partition volume{80000, 9000};
      DiskImage disk(sectors);
      prepare(disk, {"", table + "\nstart=80000, size=9000", {volume}});
      // The bench is gone at the end of the statement, so the image can be changed below with
      // nothing else holding on to it.
      ASSERT_EQ(convert(*std::make_unique<CoreBench>(std::vector<SimpleDisk*>{&disk})), 0u);
      const std::uint64_t database = setDatabaseTimes(disk, inYear(2012), inYear(2014));
      if (!hasDatabase) disk.setSector(database, std::vector<std::byte>(512));
      putRaidSuperblock(disk, creation, lastUse);
      disk.forgetWrites();

      CoreBench core({&disk});
      // In doubt the volume is still shown, so that its contents can be read. Only a certain RAID
      // hides it.
      EXPECT_EQ(isRead(core, volume, true), now != raid);
      // The loop goes over a copy, because deleting the volume changes the map that head() refers
      // to.
      for (const auto& [id, portion] : PortionMap(core.head())) {
        if (portion.freeSpace || !portion.locationAs<LdmLocation>()) continue;
        std::vector<std::byte> sector = markOf(volume.first);
        // Writes back the mark that is there already, so the outcome matters but the contents stay
        // the same.
        EXPECT_EQ(portion.view().io(IoOp::Write, 0, sector.data(), 1).ok(), now == dynamicDisk);
        EXPECT_EQ(deleteVolume(core, volumeOfPortion(core.computer, id).id()) == 0, now == dynamicDisk);
        break;
      }
      // By now the volume is deleted if the disk is certainly dynamic, and therefore empty enough
      // to be turned back. In the other cases the change has to be refused.
      EXPECT_EQ(revert(core) == 0, now == dynamicDisk);
      if (now != dynamicDisk) {
        EXPECT_NE(core.create(100000, 5000), 0u);
        EXPECT_TRUE(disk.writes().empty());
      }

      // A new label must work in each of the three cases, since it is how the user settles the
      // question. Then blkid may find neither the RAID nor anything else on the disk.
      EXPECT_EQ(core.label(Scheme::mbr), 0u);
      EXPECT_EQ(core.create(100000, 5000), 0u);
      EXPECT_EQ(outputOf("blkid -p -s TYPE -o value " + disk.path()), "");
    }
  }
}

TEST(LdmDriver, ADiskThatWasInARaidUntilNowCanBeChangedOnceItIsDynamic) {
  DiskImage disk(sectors);
  disk.sfdisk("2048,8000");
  const auto now = static_cast<std::uint32_t>(std::time(nullptr));
  // Both times are the present, so the RAID was in use right up to the conversion. The database
  // made a moment later must still win, or the new volume would be refused as in the cases in
  // doubt.
  putRaidSuperblock(disk, now, now);
  CoreBench core({&disk});
  ASSERT_EQ(convert(core), 0u);
  EXPECT_EQ(createVolume(core, 8000, false), 0u);
}

TEST(LdmDriver, ABasicDiskShowsNoFileSystemThatWasThereBeforeItsDatabase) {
  DiskImage disk(sectors);
  outputOf("mkfs.fat -I --mbr=n " + disk.path());
  disk.sfdisk("2048,8000");
  CoreBench core({&disk});
  ASSERT_EQ(convert(core), 0u);
  // The partition has become the only volume, so the first portion that isn't free is the one to
  // delete. The disk can be turned back only once it is empty.
  const auto volume = std::ranges::find_if(core.head(), [](const auto& entry) { return !entry.second.freeSpace; });
  ASSERT_EQ(deleteVolume(core, volumeOfPortion(core.computer, volume->first).id()), 0u);
  ASSERT_EQ(revert(core), 0u);
  EXPECT_EQ(CoreBench({&disk}).create(4096, 100), 0u);
  EXPECT_EQ(outputOf("blkid -p -s TYPE -o value " + disk.path()), "");
}

TEST(LdmDriver, AVolumeToStartFromHasAnEntryOfItsOwn) {
  const Case& c = convertible[1];  // whose table is full of other volumes
  DiskImage disk(sectors), empty(sectors), other(sectors);
  prepare(disk, c);
  for (DiskImage* each : {&empty, &other}) each->sfdisk("label: dos");
  CoreBench core({&disk, &empty, &other});
  for (const std::uint32_t id : {1u, 2u, 3u}) ASSERT_EQ(convert(core, id), 0u);
  const auto create = [&](LdmVolType type, const std::vector<std::uint32_t>& disks, bool isReal = true) {
    return core.create(0, 0, true, [&](Parameters& parameters) {
      const auto isOurs = [&](const auto& entry) { return entry.second.template locationAs<LdmLocation>(); };
      // Any dynamic portion serves to find the driver. The disks that the volume goes to are named
      // by the space request, not by this portion.
      parameters.set(Keys::portionId, std::ranges::find_if(core.head(), isOurs)->first);
      std::deque<LdmOpRequest> space;
      for (const std::uint32_t diskId : disks) space.push_back({diskId, 20480});
      parameters.set(Keys::volumeType, type);
      parameters.set(Keys::volumeSize, 20480);
      parameters.set(Keys::opRequest, std::move(space));
      parameters.set(Keys::retainingVolume, true);
      parameters.set(Keys::realOperation, isReal);
      parameters.set(Keys::activeBootStatus, true);
      parameters.set(Keys::driverFactory, &core.computer.driverFactory());
    });
  };
  empty.forgetWrites();
  // A plan gives something other than 0 here, so the untouched disk is what tells it from a real
  // creation.
  EXPECT_NE(create(LdmVolType::Simple, {2}, false), 0u);
  EXPECT_TRUE(empty.writes().empty()) << "it was only planned";
  EXPECT_EQ(create(LdmVolType::Simple, {2}), 0u);
  EXPECT_THAT(outputOf("sfdisk -d " + empty.path()), HasSubstr("size=       20480, type=42, bootable"));
  EXPECT_EQ(create(LdmVolType::Spanned, {2, 3}), ErrorCode::ldmNoFreeExtent) << "no system starts from that";
  // A mirror needs an entry on each disk, since each half can be started from. That the line ends
  // right after the type shows that neither entry is marked as bootable.
  EXPECT_EQ(create(LdmVolType::Mirrored, {2, 3}), 0u);
  for (const DiskImage* each : {&empty, &other}) {
    EXPECT_THAT(outputOf("sfdisk -d " + each->path()), HasSubstr("size=       20480, type=42\n"))
        << "another volume is active already";
    EXPECT_EQ(complaintsAbout(*each), "");
  }

  // All four entries are taken by volumes that were partitions. The request must fail without
  // pushing one of them out.
  const std::vector<ListedPartition> before = listPartitions(disk);
  EXPECT_NE(create(LdmVolType::Simple, {1}), 0u);
  EXPECT_EQ(listPartitions(disk), before);
  for (const Partition& partition : c.becomeVolumes) EXPECT_TRUE(isRead(core, partition, true)) << partition.first;
}

TEST(LdmDriver, AVolumeToStartFromLeavesTheOthersTheirEntries) {
  DiskImage first(sectors), second(sectors);
  for (DiskImage* each : {&first, &second}) each->sfdisk("label: dos");
  CoreBench core({&first, &second});
  for (const std::uint32_t id : {1u, 2u}) ASSERT_EQ(convert(core, id), 0u);
  // The mirror comes first and takes the start of both disks. The other volumes go to the second
  // disk only, behind its half.
  const auto create = [&](bool isToStartFrom) { return createVolume(core, 20480, isToStartFrom, {2}); };
  ASSERT_EQ(createVolume(core, 20480, true, {1, 2}), 0u);
  ASSERT_EQ(create(false), 0u);
  ASSERT_EQ(create(true), 0u);
  // After the third volume the entry at 63 must still be there and bootable, so the new one has
  // taken neither its place nor its mark.
  EXPECT_THAT(outputOf("sfdisk -d " + second.path()),
              HasSubstr("start=          63, size=       20480, type=42, bootable"))
      << "systems start from either half of a mirror";

  // Volumes without an entry of their own are still possible when the table is full. Neither the
  // refusal nor the plain volume after it may change the table.
  ASSERT_EQ(create(false), 0u);
  const std::vector<ListedPartition> before = listPartitions(second);
  EXPECT_EQ(create(true), ErrorCode::mbrTableFull) << "no entry would cover the last one";
  EXPECT_EQ(create(false), 0u);
  EXPECT_EQ(listPartitions(second), before);
}

TEST(LdmDriver, AVolumeOfAnotherSizeThanItsEntryKeepsIt) {
  // The first entry covers 63 to 20542. Shrunk to 10240, the volume leaves 10240 sectors in it,
  // which hold 8000 but not 30000. Grown to 30000, it reaches beyond its entry, and the next
  // volume starts behind it.
  constexpr struct {
    std::uint64_t changedSize, nextSize;
  } cases[] = {
      {10240, 8000},   // the next one lies in what the first has left of its entry
      {10240, 30000},  // behind it
      {30000, 8000},   // behind the first, which has outgrown its entry
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.changedSize << ", then " << c.nextSize);
    DiskImage disk(sectors);
    disk.sfdisk("label: dos");
    CoreBench core({&disk});
    ASSERT_EQ(convert(core), 0u);
    ASSERT_EQ(createVolume(core, 20480, true), 0u);
    ASSERT_EQ(resizeVolume(core, core.lastVolume, c.changedSize), 0u);
    EXPECT_EQ(createVolume(core, c.nextSize, true), 0u);
    const std::string table = outputOf("sfdisk -d " + disk.path());
    // The size is left open, as only the start and the mark of the first entry are fixed.
    EXPECT_THAT(table, testing::ContainsRegex("start= +63, size= +[0-9]+, type=42, bootable"));
    // sfdisk aligns the number to the right in 12 columns. One is the space in the text, and the
    // other 11 are shared by padding and digits.
    EXPECT_THAT(table, HasSubstr("size= " + std::string(11 - std::to_string(c.nextSize).size(), ' ') +
                                 std::to_string(c.nextSize) + ", type=42\n"));
    EXPECT_EQ(complaintsAbout(disk), "");
  }
}

TEST(LdmDriver, AVolumeToStartFromLeavesNoOtherWithoutAnEntry) {
  // Two volumes are made and the first is deleted, which leaves a gap before the second. The new
  // volume to start from must not take away the entry that covers the second one.
  const struct {
    const char* what;
    std::string table;
    // The gap in the second row goes from 20063 to 24062, which is 4000 sectors, so two volumes of
    // 1500 fit.
    std::uint64_t size;
  } cases[] = {
      {"in front of a larger free space", "2048,8000\n10048,8000", 20480},
      {"in a gap within a cylinder", "63,20000\n24063,3000", 1500},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    disk.sfdisk(c.table);
    CoreBench core({&disk});
    ASSERT_EQ(convert(core), 0u);
    ASSERT_EQ(createVolume(core, c.size, false), 0u);
    const std::uint32_t first = core.lastVolume;
    ASSERT_EQ(createVolume(core, c.size, false), 0u);
    ASSERT_EQ(deleteVolume(core, first), 0u);
    EXPECT_EQ(createVolume(core, 30000, true), 0u);

    const std::vector<ListedPartition> entries = listDataPartitions(disk);
    for (const auto& [id, portion] : core.head()) {
      const auto* volume = portion.freeSpace ? nullptr : portion.locationAs<LdmLocation>();
      if (!volume) continue;
      const LdmExtentEntry& piece = volume->subDisks.begin()->second;
      EXPECT_TRUE(std::ranges::any_of(entries, [&](const ListedPartition& entry) {
        // The volume must lie within a single entry from its first to its last sector. Touching
        // one isn't enough, nor are two that cover a part each.
        return entry.first <= piece.start && piece.start + piece.size <= entry.first + entry.count;
      })) << piece.start;
    }
  }
}

TEST(LdmDriver, TheProtectiveEntryOfAGptStaysAsItIs) {
  DiskImage disk(sectors);
  prepare(disk, convertible[5]);
  CoreBench core({&disk});
  ASSERT_EQ(convert(core), 0u);
  // Taken after the conversion, so the comparison concerns only the creation of the volume.
  const std::vector<std::byte> protective = disk.sector(0);
  EXPECT_EQ(createVolume(core, 20480, true), 0u);
  EXPECT_EQ(disk.sector(0), protective);
}

TEST(LdmDriver, NoTableOfALogicalPartitionLandsInAVolume) {
  DiskImage disk(sectors);
  disk.sfdisk("1: start=2048, size=8000\n2: start=20000, size=170000, type=5\n5: start=22048, size=5000");
  CoreBench core({&disk});
  ASSERT_EQ(convert(core), 0u);
  // The volumes are asked for as logical ones, so one to start from needs a table in front of it
  // besides its own sectors.
  const auto create = [&](bool isToStartFrom) { return createVolume(core, 20480, isToStartFrom, {1}, false); };
  ASSERT_EQ(create(false), 0u);
  const std::uint32_t first = core.lastVolume;
  ASSERT_EQ(create(false), 0u);
  ASSERT_EQ(create(true), 0u);  // right behind the others
  ASSERT_EQ(deleteVolume(core, first), 0u);
  // The deleted volume has left exactly 20480 free sectors, which is the size wanted, so there is
  // no room for the table as well.
  EXPECT_EQ(create(true), ErrorCode::ldmNoFreeExtent);  // a table would lie in the second one
  for (const auto& [id, portion] : core.head()) {
    if (portion.freeSpace || !portion.locationAs<LdmLocation>()) continue;
    // Fills every volume from end to end. If a table of the chain were inside one, it would be
    // overwritten and the check at the end would complain.
    std::vector<std::byte> bytes((portion.view().lastSector() + 1) * 512, std::byte{0x5A});
    EXPECT_TRUE(portion.view().io(IoOp::Write, 0, bytes.data(), bytes.size() / 512).ok());
  }
  EXPECT_EQ(complaintsAbout(disk), "");
}

TEST(LdmDriver, WhatWindowsMayDoDependsOnItsEdition) {
  // runningWindows is null here, which stands for a system that isn't Windows. A single flag is
  // left then.
  EXPECT_EQ(getLdmPlatformFlags(), noPrimaryGroup);
  using Answers = SysInfo::WindowsAnswers;
  // The difference that counts is who changes the disks: windowsChangesDisks, serviceChangesDisks
  // or both. Windows 5.2 as a server has both, and version 6 only the service.
  constexpr std::uint32_t windowsWay = anyWindows | windowsChangesDisks;
  constexpr std::uint32_t service = anyWindows | dynamicGptDisks | serviceChangesDisks;
  constexpr std::uint32_t newWindows = service | noPrimaryGroup | windows6;
  const struct {
    // A missing dynamicGptDisks comes with a service pack: 5.2 as a server has it from the first
    // one on. With isWow64, the 5.2 client has the flags of the service too, and the 6.1 server
    // lacks those of its edition.
    Answers answers;
    std::uint32_t flags;
  } cases[] = {
      {{.platformId = Answers::windows9x, .major = 4, .minor = 10}, 0},
      {{.major = 5, .productType = Answers::workstation}, windowsWay | clientEdition},
      {{.major = 5, .productType = Answers::server}, windowsWay | serverEdition},
      {{.major = 5, .minor = 1, .productType = Answers::workstation}, windowsWay | clientEdition},
      {{.major = 5, .minor = 1, .productType = Answers::workstation, .suiteMask = Answers::personalSuite}, 0},
      {{.major = 5, .minor = 2, .productType = Answers::server}, windowsWay | serverEdition | serviceChangesDisks},
      {{.major = 5, .minor = 2, .productType = Answers::server, .servicePackMajor = 1},
       windowsWay | serverEdition | serviceChangesDisks | dynamicGptDisks},
      {{.major = 6, .minor = 1, .productType = Answers::workstation}, newWindows | clientEdition},
      {{.major = 6, .productType = Answers::server}, newWindows | serverEdition | windows6Server},
      {{.major = 5, .minor = 2, .productType = Answers::workstation, .isWow64 = true}, service | clientEdition},
      {{.major = 6, .minor = 1, .productType = Answers::server, .isWow64 = true}, newWindows},
  };
  for (const auto& c : cases) {
    // The pointer is global and refers to the row of the table, so it has to be cleared after the
    // loop, before the table goes away and other tests run.
    SysInfo::runningWindows = &c.answers;
    EXPECT_EQ(getLdmPlatformFlags(), c.flags) << &c - cases;
  }
  SysInfo::runningWindows = nullptr;
}

TEST(LdmDriver, RefusesParametersOfAnotherTypeEvenIfItWouldntReadThem) {
  PSLdmDriver driver;
  // Each name belongs to a parameter that isn't a text. The driver has no disks and RemoveDisks
  // gets no objects at all, so the types must be checked before any of that is used.
  const auto withText = [](const char* name) {
    Parameters parameters;
    parameters.set(name, std::string("text"));
    return parameters;
  };
  EXPECT_EQ(driver.CreatePortion(withText("AutoStrategy")).error.code(), Common::ErrorCode::valueWrongType);
  EXPECT_EQ(driver.ChangePortion(withText("PlexIndex")).code(), Common::ErrorCode::valueWrongType);
  EXPECT_EQ(driver.RemoveDisks(nullptr, {}, {}, withText("InitWindowsLdm")).code(), Common::ErrorCode::valueWrongType);
}

TEST(LdmDriver, LeavesToWindowsWhatItsServiceCanDo) {
  DynamicDisks disks;
  disks.add(false, 65536);
  disks.add(false, 65536);
  disks.makeGroup();
  DiskImage basic(sectors);
  basic.sfdisk("2048,8000");
  disks.addCopy(basic.path(), sectors);
  FakeDiskService service(disks);
  CoreBench core({&disks.image(1), &disks.image(2), &disks.image(3)});
  for (TestDisk* disk : core.disks) disk->properties.set(Keys::diskNumber, disk->id() + 10);
  const SysInfo::WindowsAnswers server{.major = 6, .productType = SysInfo::WindowsAnswers::server};
  // This has to be set before the disks are read again, and it is cleared at the end, since it
  // points to a local variable.
  SysInfo::runningWindows = &server;
  core.computer.readAfterChange();

  const auto askForMirror = [](Parameters& parameters, std::uint64_t size) {
    parameters.set(Keys::volumeType, LdmVolType::Mirrored);
    parameters.set(Keys::volumeSize, size);
    parameters.set(Keys::opRequest, std::deque<LdmOpRequest>{{1, size}, {2, size}});
    parameters.set(Keys::realOperation, true);
    parameters.set(Keys::driveHint, "K");
  };
  const auto create = [&](std::uint64_t size, bool mayRound = true) {
    return core.create(0, 0, true, [&](Parameters& parameters) {
      // Without the alignment the size must be kept as it is, which the last part of the test uses
      // to ask for something that Windows wouldn't make.
      if (!mayRound) parameters.set(Keys::automaticAlign, false);
      askForMirror(parameters, size);
    });
  };
  const auto remove = [&] {
    Parameters parameters = core.request();
    parameters.set(Keys::volumeId, core.lastVolume);
    return CoreBench::reasonOf([&] { throwIfFailed(core.stage.Delete(parameters)); });
  };
  EXPECT_EQ(create(3000), 0u);
  EXPECT_THAT(service.paths, testing::ElementsAre("K:\\"));
  EXPECT_EQ(disks.read().volumes().at(0).volType, LdmVolType::Mirrored);
  // A megabyte is 2048 sectors, and 3000 is rounded down to one of them.
  EXPECT_EQ(disks.read().volumes().at(0).size, 2048u) << "Windows makes whole megabytes";
  // The first attempt has to pass on the failure of the service and leave the volume in place. The
  // second one, with the service working again, deletes the same volume.
  service.resultOfChanges = -1;
  EXPECT_EQ(remove(), ErrorCode::vdsDeleteFailed);
  service.resultOfChanges = Vds::ok;
  EXPECT_EQ(remove(), 0u);
  EXPECT_TRUE(disks.read().volumes().empty());
  EXPECT_EQ(create(3000), 0u);
  PSDriver& driver = *core.computer.driverFactory().findDriver(Scheme::ldm);
  Parameters old, next;
  old.set(Keys::portionId, findVolume(core.computer, core.lastVolume).portionId());
  // With no Windows set, the driver deletes the volume by itself. Its next creation must go back
  // to the service, which the third path shows.
  SysInfo::runningWindows = nullptr;
  EXPECT_EQ(driver.DeletePortion(old).code(), 0u);
  EXPECT_EQ(driver.Commit().code(), 0u);
  SysInfo::runningWindows = &server;
  askForMirror(next, 3000);
  EXPECT_EQ(driver.CreatePortion(next).error.code(), 0u);
  EXPECT_EQ(service.paths.size(), 3u) << "also once a volume was deleted without it";
  // The driver was called directly, past the stage, so the bench has to read the disks again
  // before it is used.
  core.computer.readAfterChange();

  EXPECT_EQ(convert(core, 3), 0u);
  EXPECT_THAT(service.moved, testing::ElementsAre(testing::StartsWith("3 to ")));
  // The length is given because the text holds zero bytes and would otherwise end at the first of
  // them.
  const std::string volumes("\x14\0\0\0\x2\0\0\0\0\0\0\0\x4\x4\0\0\0\0\0\0", 20);
  EXPECT_THAT(service.messages, testing::ElementsAre("537 " + volumes)) << "a device has arrived";

  // Read only now, after the third disk has joined, so the name and the GUID given to the older
  // Windows are those of the present group.
  const LdmDiskGroup group = disks.read();
  const SysInfo::WindowsAnswers older{.major = 5,
                                      .minor = 2,
                                      .productType = SysInfo::WindowsAnswers::server,
                                      .primaryGroup = {group.dgName, group.dgGuid}};
  SysInfo::runningWindows = &older;
  // The unrounded size is made without the service, so the number of paths stays at 3. Deleting
  // goes through the service nevertheless, as its failure comes back.
  EXPECT_EQ(create(1000, false), 0u) << "which Windows doesn't make";
  EXPECT_EQ(service.paths.size(), 3u);
  service.resultOfChanges = -1;
  EXPECT_EQ(remove(), ErrorCode::vdsDeleteFailed) << "the group is that Windows' own";
  SysInfo::runningWindows = nullptr;
}
