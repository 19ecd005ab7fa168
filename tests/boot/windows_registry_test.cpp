// A Windows' drive letters: reading them, and making them follow the partitions that a commit changed.

#include "boot/files/files.h"
#include "boot/made_commit.h"
#include "boot/windows/registry_fixups.h"
#include "boot/windows/registry_repair.h"
#include "boot/windows_files.h"
#include "fsdrivers/driver_factory.h"
#include "support/foreign_files.h"
#include "support/hive_log.h"
#include "support/volume.h"

namespace {

using namespace kel;
using Common::WString;
using testing::HasSubstr;

const std::string systemHive = "Windows/System32/config/SYSTEM";
const WString driveC = u"\\DosDevices\\C:", driveD = u"\\DosDevices\\D:", driveE = u"\\DosDevices\\E:";

struct WindowsRegistry : testing::Test, MadeCommit {
  void SetUp() override { SKIP_WITHOUT("reglookup"); }

  // Puts the files back on each call, so each repair starts from the given hive and an untouched
  // bootstat.dat. The root is in lower case on purpose, while the folder is Windows.
  static os_info_impl install(const Partition& partition, const std::string& hive) {
    partition->files->put(systemHive, hive);
    partition->files->put("Windows/System32/config/SOFTWARE", makeHive([](auto&) {}));
    partition->files->put("Windows/bootstat.dat", "0123456789..x");
    os_info_impl system(OsType::ntxp);
    system.setBootPartition(partition);
    system.setSystemPartition(partition);
    system.setSystemRoot(u"windows");
    return system;
  }

  /// Answers the hive as reglookup reads it afterwards.
  std::string repair(const Partition& partition, const std::string& hive, bool changes, std::uint32_t error = 0) {
    // Counted before the files are put, which must not count as a write itself: a repair that
    // changes nothing is expected to leave the number as it was.
    const std::uint64_t writes = partition->files->volume().writes;
    const Repair result = repairSystemRegistry(context, install(partition, hive));
    EXPECT_EQ(result.error.code(), error);
    EXPECT_EQ(result.changed, changes);
    EXPECT_EQ(partition->files->volume().writes != writes, changes);
    // A changed hive goes along with the bytes 10 and 11 of bootstat.dat being set to 1. Nothing
    // else in that file may change.
    EXPECT_EQ(partition->files->contents("Windows/bootstat.dat"), changes ? "0123456789\1\1x" : "0123456789..x");
    // After an error the hive may be one that reglookup can't read, so there is no text to answer.
    return error ? "" : lookUp(partition->files->contents(systemHive));
  }
};

TEST_F(WindowsRegistry, ChangesOnlyLettersThatMissARecoveredPartition) {
  const auto disk = now->add(Scheme::gpt);
  const auto windows = disk->add(2048, 100), data = disk->add(4096, 100), other = now->add()->add(63, 100);
  wasThere(other);  // and Windows came back with its old GUID
  const auto former = wasRecovered(data);
  const auto hive = [&](const partition_info& drive) {
    // Only D names the former partition, so only D may change. F has 12 bytes like the value of an
    // MBR partition but fits none. G has the former GUID behind a wrong prefix, so it must not be
    // taken for a partition.
    return makeSystemHive({{driveC, mountedDeviceOf(*windows)},
                           {driveD, mountedDeviceOf(drive)},
                           {driveE, mountedDeviceOf(*other)},
                           {u"\\DosDevices\\F:", "unplugged..."},
                           {u"\\DosDevices\\G:", "NOT:DMIO" + mountedDeviceOf(*former).substr(8)}});
  };
  EXPECT_EQ(repair(windows, hive(*former), true), lookUp(hive(*data)));
  // Once the letters are right, a further repair must not write.
  repair(windows, hive(*data), false);
}

TEST_F(WindowsRegistry, FollowsANewSignatureOnlyOnTheDiskThatGotIt) {
  const auto disk = now->add(), clone = now->add(), third = now->add();
  // Sector 256 of 4096 bytes starts at byte 0x100000. Both partitions start there, so their values
  // in the hive differ in nothing but the signature.
  clone->sectorSize = disk->sectorSize = 4096;
  const auto windows = disk->add(256, 100), cloned = clone->add(256, 100), other = third->add(63, 100);
  wasRecovered(windows);
  wasThere(cloned);
  wasThere(other);
  // Before the commit the disk had the signature that the clone still has. The same hive therefore
  // means the Windows' own partition on the first disk, and the clone's on the other two.
  formerOf(*disk)->signature = clone->signature;
  const std::string hive = makeSystemHive({{driveC, mountedDeviceOf(*cloned)}});
  EXPECT_EQ(repair(windows, hive, true), lookUp(makeSystemHive({{driveC, mountedDeviceOf(*windows)}})));
  repair(cloned, hive, false);
  repair(other, hive, false);
}

TEST_F(WindowsRegistry, OfAWindowsThatWasThereKeepsTheLettersOfAClone) {
  const auto [windows, recovered, cloned, alsoCloned] = addClonedDisk();
  const std::string hive = makeSystemHive({{driveC, mountedDeviceOf(*windows)}, {driveD, mountedDeviceOf(*cloned)}});
  // Letters that name partitions of the clone are left alone, both while it is plugged in and
  // after its disk is gone.
  repair(windows, hive, false);
  repair(windows, makeSystemHive({{driveC, mountedDeviceOf(*windows)}, {driveE, mountedDeviceOf(*alsoCloned)}}), false);
  unplugLastDisk();
  repair(windows, hive, false);
}

/// A clone that is plugged in keeps the recovered partition from getting its old GUID back.
TEST_F(WindowsRegistry, FollowsARecoveredPartitionWhoseGuidACloneHas) {
  const auto disk = now->add(Scheme::gpt), clone = now->add(Scheme::gpt);
  const auto windows = disk->add(2048, 100), data = disk->add(4096, 100), cloned = clone->add(4096, 100);
  wasThere(windows);
  wasThere(cloned);
  // The former GUID of data is the present one of the clone, so the value of D fits both. The
  // letter is expected to move to the recovered partition.
  wasRecovered(data)->guid = cloned->guid;
  const auto hive = [&](const partition_info& drive) {
    return makeSystemHive({{driveC, mountedDeviceOf(*windows)}, {driveD, mountedDeviceOf(drive)}});
  };
  EXPECT_EQ(repair(windows, hive(*cloned), true), lookUp(hive(*data)));
}

/// Of a Windows that knows the partition, of two sectors behind the first one, as its drive C.
std::string makeHiveWithVolume(const partition_info& partition) {
  return makeHive([&](Fdisk::RegKey& root) {
    const WString set = u"ControlSet001\\";
    std::ignore = root.createKey(u"Select")->value(u"Current")->set({"DW", Fdisk::ULong(1)});
    setBinary(root, u"MountedDevices", driveC, mountedDeviceOf(partition));
    // The key's name holds hexadecimal bytes: sector 1 starts at 0x200 and two sectors are 0x400.
    // It fits only a partition with just this signature, start and length.
    setBinary(root, set + volumeInstancesPath + u"\\1&0&Signature1AOffset200Length400", u"Class", "volume");
    setBinary(root, set + volumeClassPath + u"\\0000", u"Inf", "volume.inf");
    // The gap after 0000 and the key that isn't a number show how the next key is chosen: it has
    // to be 0004.
    for (const char16_t* name : {u"\\0003", u"\\Properties"}) root.createKey((set + volumeClassPath + name).c_str());
  });
}

TEST_F(WindowsRegistry, KnowsAVolumeThatOnlyGrewByItsNewLength) {
  const auto disk = now->add();
  disk->signature = 0x1A;
  const auto windows = disk->add(1, 4);
  // The partition had two sectors and now has four, so its key has to say Length800 instead of
  // Length400. The second repair starts from the repaired hive and has nothing left to do.
  wasThere(windows)->count = 2;
  EXPECT_THAT(repair(windows, makeHiveWithVolume(*windows), true), HasSubstr("Signature1AOffset200Length800/Driver"));
  repair(windows, windows->files->contents(systemHive), false);
}

TEST_F(WindowsRegistry, GivesACopyItsOwnLetterAndVolumeKey) {
  const auto disk = now->add(), target = now->add();
  disk->signature = 0x1A;
  target->signature = 0xB2;
  const auto source = disk->add(1, 2), rival = now->add(Scheme::gpt)->add(34, 2), copy = target->add(2048, 2);
  // Both copies come from the same source. The swap puts the rival's disk before the target, so
  // taking the first copy that turns up would give the wrong letter.
  std::swap(now->disks[1], now->disks[2]);
  copy->origin = rival->origin = wasThere(source)->identifier;
  const std::string hive = makeHiveWithVolume(*source);
  const std::string read = repair(copy, hive, true);
  // The copy starts at sector 2048, byte 0x100000, which stands behind the signature B2 in the
  // value of C. Its volume key gets a class key of its own, copied from 0000, and the key of the
  // source stays.
  for (const char* line :
       {"SignatureB2Offset100000Length400/Class,BINARY,volume\n", "2092F}/0004/Inf,BINARY,volume.inf\n",
        "SignatureB2Offset100000Length400/Driver,SZ,{71A27CDD-812A-11D0-BEC7-08002BE2092F}\\0004\n",
        "Signature1AOffset200Length400/Class", "C:,BINARY,%B2%00%00%00%00%00%10%00%00%00%00%00\n"}) {
    EXPECT_THAT(read, HasSubstr(line));
  }
  // A single copy may take only one new class key.
  EXPECT_THAT(read, testing::Not(HasSubstr("0005")));
  EXPECT_THAT(repair(rival, hive, true), HasSubstr("C:,BINARY,DMIO:ID:"));
}

TEST_F(WindowsRegistry, IsATroubleOnlyWhenItIsUnreadableOrWouldHaveToChange) {
  const auto windows = now->add(Scheme::gpt)->add(2048, 100);
  const std::string stale = makeSystemHive({{driveC, mountedDeviceOf(*wasRecovered(windows))}});
  const std::string right = makeSystemHive({{driveC, mountedDeviceOf(*windows)}});
  // A hive that was left open is no trouble while its letters are right. It becomes one when they
  // would have to change.
  repair(windows, leaveHiveOpen(right), false);
  repair(windows, leaveHiveOpen(stale), false, BootError::hiveNotOpened);
  repair(windows, "no hive", false, BootError::hiveNotOpened);
  windows->files->volume().writesLeft = 0;
  repair(windows, stale, false, BootError::hiveNotChanged);
  windows->files->put("hiberfil.sys", "hibr....");
  repair(windows, right, false);
  // There are still no writes left, so this error also shows that hibernation is noticed before
  // anything is written.
  repair(windows, stale, false, BootError::hibernated);
}

TEST_F(WindowsRegistry, OnNtfsIsChangedWhereOtherToolsFindIt) {
  const auto windows = now->add(Scheme::gpt)->add(2048, 100);
  const std::string stale = makeSystemHive({{driveC, mountedDeviceOf(*wasRecovered(windows))}});
  Volume volume("mkntfs -FQq", 4 << 20, 512);
  {
    Common::Error why;
    const DriverPtr driver = FileSystemDriverFactory::Probe({volume, 0, volume.sectors()}, why);
    ASSERT_TRUE(driver);
    // From here on the repair works on the NTFS volume and not on the files that install puts into
    // memory. The function refers to driver, so it must not be called after this block.
    windows->openRoot = [&] { return driver->OpenRootDirectory(); };
    const auto root = windows->openRootDirectory();
    // The parents come first, as each call makes one folder.
    for (const char16_t* path : {u"Windows", u"Windows\\System32", u"Windows\\System32\\config"}) root->makeDir(path);
    const auto config = root->openDir(u"Windows\\System32\\config");
    // An old log that is hidden and a system file must not keep the repair from succeeding.
    ASSERT_TRUE(replaceFileIn(*config, u"SYSTEM", stale).ok() && replaceFileIn(*config, u"SYSTEM.LOG1", "old").ok());
    config->setAttributes(u"SYSTEM.LOG1", FileAttribute::hidden | FileAttribute::system);

    const Repair result = repairSystemRegistry(context, install(windows, ""));
    EXPECT_TRUE(result.error.ok() && result.changed);
  }
  // The block above has ended, so the driver is closed before ntfscat opens the volume.
  EXPECT_EQ(lookUp(outputOf("ntfscat " + volume.path() + ' ' + systemHive)),
            lookUp(makeSystemHive({{driveC, mountedDeviceOf(*windows)}})));
}

TEST_F(WindowsRegistry, TellsWhereItHadThePartitionsMounted) {
  constexpr std::uint32_t noScheme = 0x8000;  // of disks that belong to a group
  const auto mbr = now->add(), gpt = now->add(Scheme::gpt), dynamic = now->add(noScheme);
  const auto windows = mbr->add(63, 100), unknown = mbr->add(200, 100), named = mbr->add(400, 100),
             bare = gpt->add(34, 100), volumeOfGroup = dynamic->add(63, 100);
  // The bytes of this GUID, with its first three groups in little-endian order, are the text
  // 0123456789abcdef that the value of E holds.
  volumeOfGroup->guid = guidOf("33323130-3534-3736-3839-616263646566");
  bare->guid = guidOf("03020100-0504-0706-0809-0a0b0c0d0e0f");
  const WString volume = u"Volume{11111111-2222-3333-4444-555555555555}";
  os_info_impl system = install(windows, "no hive");
  // The hive is read at the time of the call, so the same system can answer once a readable hive
  // is in place.
  EXPECT_THROW(system.getMountedPartitions(), Common::Error);
  install(windows, makeSystemHive({{u"#{11111111-2222-3333-4444-555555555555}", mountedDeviceOf(*windows)},
                                   {u"\\dosdevices\\c:", mountedDeviceOf(*windows)},
                                   {u"\\DosDevices\\D:\\", mountedDeviceOf(*unknown)},
                                   {u"\\DosDevices\\E:", "DMIO:ID:0123456789abcdef"},
                                   {u"\\??\\" + volume, mountedDeviceOf(*named)}}));
  std::vector<std::pair<PartitionPtr, WString>> found;
  for (const MountedPartition& each : system.getMountedPartitions())
    found.emplace_back(each.getPartition(), each.getMountPoint());
  EXPECT_EQ(found, (decltype(found){{windows, u"C:\\"},
                                    {named, u"\\\\?\\" + volume + u"\\"},
                                    {bare, u"\\\\?\\Volume{03020100-0504-0706-0809-0A0B0C0D0E0F}\\"},
                                    {volumeOfGroup, u"E:\\"}}));
}

TEST_F(WindowsRegistry, OfAWindowsThatWasNotClosedIsReadAndRepairedThroughItsLogs) {
  const auto sample = findSample("windows/SYSTEM_B.xz");
  if (!sample) GTEST_SKIP() << "SALVADEX_SAMPLES has no hive of Windows";
  const auto unpack = [&](const std::string& suffix) {
    return outputOf("xz -dc " + sample->parent_path().string() + "/SYSTEM_B" + suffix + ".xz");
  };
  const auto windows = now->add(Scheme::gpt)->add(2048, 100), stick = now->add()->add(2048, 100);
  stick->disk->signature = 0x76D45981;
  wasThere(stick);
  wasRecovered(windows)->guid = guidOf("09931f21-7faf-44a9-81d8-1e73c14b9eaf");
  os_info_impl system = install(windows, unpack(""));
  for (const std::string suffix : {".LOG1", ".LOG2"}) windows->files->put(systemHive + suffix, unpack(suffix));

  const Repair result = repairSystemRegistry(context, system);
  EXPECT_TRUE(result.error.ok() && result.changed);
  // With the logs emptied, the letters can come only from the hive itself, so the repair must have
  // brought into it what the logs held.
  for (const std::string suffix : {".LOG1", ".LOG2"}) windows->files->put(systemHive + suffix, "");
  std::vector<WString> letters;
  for (const MountedPartition& each : system.getMountedPartitions()) letters.push_back(each.getMountPoint());
  EXPECT_THAT(letters, testing::ElementsAre(u"C:\\", u"F:\\"));  // only the logs knew of F:
}

TEST(RegistryFixups, NameTheDiskGroupAndTheNewMachine) {
  SKIP_WITHOUT("reglookup");
  struct : MadeComputer {
    Common::Guid getComputerGuid() const override { return guidOf("03020100-0504-0706-0809-0A0B0C0D0E0F"); }
    std::string getName() const override { return "Dg0"; }
  } computer;
  // One root stands in for both the control set and the software hive, as the two functions write
  // under different keys.
  const std::string read = lookUp(makeHive([&](Fdisk::RegKey& root) {
    for (const char16_t* path : {u"Services\\dmboot", u"Wow6432Node\\Quorvex\\Timetab2"}) root.createKey(path);
    writeDmioBootInfo(computer, root, true);
    EXPECT_TRUE(setBareMetalFlag(root));
  }));
  for (const char* line : {"Primary Disk Group/ID,SZ,03020100-0504-0706-0809-0a0b0c0d0e0f\n", "Group/Name,SZ,Dg0\n",
                           "dmboot/Start,DWORD,0x00000000\n", "Timetab2/BareMetal,DWORD,0x00000001\n"}) {
    EXPECT_THAT(read, HasSubstr(line));
  }
  // The disks beside a Windows may be another computer's.
  const std::string kept = lookUp(makeHive([&](Fdisk::RegKey& root) {
    // An ID is already there, and with false as the last argument it has to stay and no name may
    // be added.
    setValue(*createKey(root, u"Services\\dmio\\Boot Info\\Primary Disk Group"), u"ID", {"SZ", WString(u"its own")});
    writeDmioBootInfo(computer, root, false);
  }));
  EXPECT_THAT(kept, HasSubstr("Primary Disk Group/ID,SZ,its own\n"));
  EXPECT_THAT(kept, testing::Not(HasSubstr("Dg0")));
}

}  // namespace
