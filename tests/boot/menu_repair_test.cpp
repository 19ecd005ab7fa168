// Windows' menus follow the partitions that a commit changed, and nothing else in them does.

#include "boot/menus/menu_repair.h"

#include "boot/made_commit.h"
#include "boot/menus/entry_retargeter.h"
#include "boot/windows_files.h"
#include "common/error_codes.h"
#include "fsdrivers/driver_factory.h"
#include "support/foreign_files.h"
#include "support/hive_log.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using namespace kel;

const std::string efiStore = "EFI/Microsoft/Boot/BCD";
const Common::WString biosLoader = u"\\Windows\\system32\\winload.exe";

struct MenuRepair : testing::Test, MadeCommit {
  void SetUp() override { SKIP_WITHOUT("reglookup"); }

  static void putStore(const Partition& partition, const std::string& store) {
    partition->files->put("EFI/Microsoft/Boot/bootmgfw.efi", "");
    partition->files->put(efiStore, store);
  }

  /// A second repair must find nothing to do.
  void expectRepair(const Partition& partition, const std::string& wanted) {
    const Repair repair = repairBcdStore(context, partition, StoreEfi);
    EXPECT_TRUE(repair.error.ok() && repair.changed) << std::hex << repair.error.code();
    // Both stores go through lookUp, because a hive that was edited in place need not have the
    // same bytes as one made afresh with the same values.
    EXPECT_EQ(lookUp(partition->files->contents(efiStore)), lookUp(wanted));
    expectNoRepair(partition);
  }

  // Counting the volume's writes also catches a repair that reports no change yet writes the same
  // bytes again. With an error given, the repair has to fail with that code and still write
  // nothing.
  void expectNoRepair(const Partition& partition, std::uint32_t error = 0) {
    const std::uint64_t writes = partition->files->volume().writes;
    const Repair repair = repairBcdStore(context, partition, StoreEfi);
    EXPECT_EQ(repair.error.code(), error);
    EXPECT_FALSE(repair.changed);
    EXPECT_EQ(partition->files->volume().writes, writes);
  }
};

// The entries stand for different ways in which a device may relate to the commit. First and
// Recovery name the partition that came back with another GUID, the latter from inside a wrapped
// image device, so these two have to follow while the other four stay as they were.
TEST_F(MenuRepair, ChangesOnlyWhatMissesARecoveredPartition) {
  const auto disk = now->add(Scheme::gpt);
  const auto esp = disk->add(2048, 100), windows = disk->add(4096, 100), second = disk->add(8192, 100);
  wasThere(second);  // and the EFI system partition came back with its old GUID
  const auto former = wasRecovered(windows);
  MadeWorkspace elsewhere;
  // This partition has the same start and size as windows, 4096 and 100, so a repair that went by
  // position instead of GUID would change its entry too.
  const auto unplugged = elsewhere.add()->add(Scheme::gpt)->add(4096, 100);
  const auto store = [&](const partition_info& first) {
    return makeStore(bcdDeviceOf(*esp), {{u"First", bcdDeviceOf(first)},
                                         {u"Recovery", wrapBcdDevice(bcdDeviceOf(first), u"\\winre.wim")},
                                         {u"Second", bcdDeviceOf(*second), biosLoader},
                                         {u"Unplugged", bcdDeviceOf(*unplugged)},
                                         {u"Located", bcdDeviceOfKind(8)},
                                         {u"Damaged", "no device"}});
  };
  putStore(esp, store(*former));
  expectRepair(esp, store(*windows));
}

TEST_F(MenuRepair, FollowsANewSignatureOnlyOnTheDiskThatGotIt) {
  const auto clone = now->add(), disk = now->add(), third = now->add();
  clone->sectorSize = disk->sectorSize = 4096;
  const auto cloned = clone->add(256, 100), windows = disk->add(256, 100), other = third->add(2048, 100);
  wasThere(cloned);
  wasThere(other);
  wasRecovered(windows);
  // Before the commit both disks had one signature, so a device in an old store fits the clone as
  // well as the lost partition.
  formerOf(*disk)->signature = clone->signature;
  // It starts through UEFI, from an MBR disk.
  const auto store = [](const partition_info& named) {
    return makeStore(bcdDeviceOf(named), {{u"A", bcdDeviceOf(named)}});
  };
  // The three stores are the same. On windows the name means its own disk and has to follow the
  // new signature; on the other two it means the clone, which still has the old signature, and
  // nothing may change.
  for (const auto& partition : {cloned, windows, other}) putStore(partition, store(*cloned));

  expectRepair(windows, store(*windows));
  expectNoRepair(cloned);
  std::swap(before->disks[0], before->disks[2]);  // whichever of the two is found first
  expectNoRepair(other);
}

TEST_F(MenuRepair, OfAStoreThatWasThereFollowsOnlyWhatHasComeBack) {
  const auto [windows, recovered, cloned, alsoCloned] = addClonedDisk();
  const auto storeWith = [&own = *windows](const partition_info& other) {
    return makeStore(bcdDeviceOf(own), {{u"Here", bcdDeviceOf(own)}, {u"Other", bcdDeviceOf(other)}});
  };
  // Here names the store's own partition and has to survive both rounds. Other has to move from
  // alsoCloned to recovered, but to stay where it names cloned, also once the last disk is gone.
  putStore(windows, storeWith(*alsoCloned));
  expectRepair(windows, storeWith(*recovered));
  putStore(windows, storeWith(*cloned));
  expectNoRepair(windows);
  unplugLastDisk();
  expectNoRepair(windows);
}

TEST_F(MenuRepair, TurnsACopyOnAnMbrDiskIntoOneForTheBios) {
  const auto source = now->add(Scheme::gpt)->add(2048, 100), copy = now->add()->add(63, 100);
  copy->origin = wasThere(source)->identifier;
  const auto store = [](const partition_info& named, const Common::WString& loader) {
    return makeStore(bcdDeviceOf(named), {{u"A", bcdDeviceOf(named), loader},
                                          {u"B", wrapBcdDevice(bcdDeviceOf(named), u"\\a.wim"), loader}});
  };
  putStore(copy, store(*source, StoreEntry().loader));
  // Source lies on a GPT disk and copy on one with an MBR, so the loader's path has to change
  // along with the devices, in B too, whose device is wrapped in an image.
  expectRepair(copy, store(*copy, biosLoader));
}

TEST_F(MenuRepair, ReplacesOnlyTheEntryOfTheSystemAndPassesTheDefaultOn) {
  const auto source = now->add()->add(63, 100), copy = now->add(Scheme::gpt)->add(2048, 100);
  const auto former = wasThere(source);
  copy->origin = former->identifier;
  MadeWorkspace elsewhere;
  putStore(copy, makeStore(bcdDeviceOfKind(5), {{u"Old", bcdDeviceOf(*source), biosLoader},
                                                {u"Unplugged", bcdDeviceOf(*elsewhere.add()->add()->add(63, 100))}}));
  const MenuPtr menu = openBcdParser(*copy->files->openDir(u"EFI\\Microsoft"), StoreEfi, false);
  BcdEntryRetargeter retargeter(context, menu, copy);
  retargeter.setRecreatePartition(former);
  ASSERT_TRUE(retargeter.replaceEntry(*menu->defaultEntry(), LoaderEfi).ok());
  EXPECT_TRUE(retargeter.run().ok());

  // The default was the entry Old, which is gone by now. A default that names the copy's GUID
  // shows that it went to the replacement instead of staying on a deleted entry.
  EXPECT_EQ(menu->defaultEntry()->deviceLocation(ApplicationDevice).partitionGuid, copy->guid);
  std::vector<Common::WString> names;
  for (const auto entries = menu->entries(); entries->isValid(); entries->next()) {
    if (entries->current()->isWindowsLoader()) names.push_back(entries->current()->description());
  }
  EXPECT_THAT(names, testing::UnorderedElementsAre(u"Windows", u"Unplugged"));
}

TEST_F(MenuRepair, LeavesAStoreAsItWasWhenItCannotBeChanged) {
  const auto windows = now->add(Scheme::gpt)->add(2048, 100);
  const auto former = wasRecovered(windows);
  const auto store = [](const partition_info& named) {
    return makeStore(bcdDeviceOf(named), {{u"A", bcdDeviceOf(named)}});
  };
  // This hive was left open but already names the present partition. As nothing in it needs a
  // change, its state is no error, unlike in the loop below, where the store still names the
  // former partition.
  putStore(windows, leaveHiveOpen(store(*windows)));
  expectNoRepair(windows);
  for (const std::string& bytes : {leaveHiveOpen(store(*former)), std::string(8192, 'x')}) {
    putStore(windows, bytes);
    expectNoRepair(windows, BootError::storeNotOpened);
  }

  // Round by round the repair is allowed one write more: none in the first, one in the second,
  // until it succeeds. Whichever write is the first to fail, the store must still open afterwards.
  for (std::uint64_t writes = 0;; ++writes) {
    putStore(windows, store(*former));
    windows->files->volume().writesLeft = writes;
    const Repair repair = repairBcdStore(context, windows, StoreEfi);
    if (repair.error.ok()) break;
    const MenuPtr menu = openBcdParser(*windows->files->openDir(u"EFI\\Microsoft"), StoreEfi, true);
    // makeStore gave both objects the same partition, so equal devices mean that none or both of
    // them were changed. Different ones would be a store caught halfway.
    EXPECT_EQ(menu->bootManagerEntry()->deviceLocation(ApplicationDevice),
              menu->defaultEntry()->deviceLocation(OsDevice));
    ASSERT_LT(writes, 100u);
  }
  EXPECT_EQ(lookUp(windows->files->contents(efiStore)), lookUp(store(*windows)));

  putStore(windows, store(*former));
  // HIBR at the head of hiberfil.sys marks a hibernated Windows, which would resume with its own
  // stale view of the volume. So even a store that needs a change is refused.
  windows->files->put("hiberfil.sys", "HIBR");
  expectNoRepair(windows, BootError::hibernated);
}

TEST_F(MenuRepair, ChangesFourDevicesOfARealStore) {
  const auto sample = findSample("windows/BCD.xz");
  if (!sample) GTEST_SKIP() << "SALVADEX_SAMPLES has no store of Windows";
  const auto disk = now->add(Scheme::gpt);
  disk->guid = guidOf("0b2394a9-095e-487d-8d48-719ecd4d78ca");
  const auto esp = disk->add(2048, 100), windows = disk->add(4096, 100);
  esp->guid = guidOf("36be3955-63bf-4068-a6ab-00195cca3a22");
  // Sixteen bytes of 0x41 read as AAAAAAAAAAAAAAAA in whatever order a GUID's fields are stored,
  // so grep finds the new devices in the listing below.
  windows->guid = guidOf("41414141-4141-4141-4141-414141414141");
  wasThere(esp);
  wasRecovered(windows)->guid = guidOf("8e0f2c38-e4ea-47ba-b7fc-9d8c74dccf0b");
  const std::string original = outputOf("xz -dc " + sample->string());
  putStore(esp, original);
  EXPECT_TRUE(repairBcdStore(context, esp, StoreEfi).changed);

  const TemporaryFolder folder;
  folder.put("before", lookUp(original));
  folder.put("after", lookUp(esp->files->contents(efiStore)));
  folder.put("store", esp->files->contents(efiStore));
  // Behind diff's mark and /Objects/{, columns 13 to 20 hold the first eight digits of the
  // object's GUID, and 60 to 68 the element with its slash. Two objects with two elements each
  // make four devices.
  EXPECT_EQ(
      outputOf("cd " + folder.path() + "; diff before after | grep '^>' | grep AAAAAAAAAAAAAAAA | cut -c13-20,60-68"),
      "733b62e411000001/\n733b62e421000001/\n733b62e511000001/\n733b62e521000001/\n");
  EXPECT_EQ(outputOf("cd " + folder.path() + "; diff before after | grep -c '^[<>]'"), "8\n");
  EXPECT_NO_THROW(runTool("hivexml " + (folder / "store")));
}

// The path stands twice, as default and as the key of its entry, and both have to change alike.
// Its folder is in lower case while the tests create WINDOWS, so names must match without regard
// to case.
std::string bootIniFor(int number) {
  const std::string path = "multi(0)disk(0)rdisk(0)partition(" + std::to_string(number) + ")\\windows";
  return "[boot loader]\r\ndefault=" + path + "\r\n[operating systems]\r\n" + path +
         "=\"XP\" /fastdetect\r\nC:\\=\"DOS\"\r\n";
}

TEST(BootIniRepair, GoesByWhereWindowsLies) {
  // The disk has a partition that starts, one with Windows that was put back, and one with data.
  const struct {
    const char* what;
    // Here named is the number in boot.ini, windows and data are the present numbers, and
    // dataBefore is data's number before the commit. In the second case the file says 2, which is
    // data's number, but Windows lies on 3, so 3 is wanted.
    int named, windows, data, dataBefore, wanted;
  } cases[] = {
      {"written before the loss", 2, 2, 3, 2, 2},
      {"Windows got another number", 2, 3, 2, 2, 3},
      {"a partition before it is still lost", 4, 2, 3, 2, 2},
  };
  for (const auto& c : cases) {
    MadeCommit commit;
    const auto disk = commit.now->add();
    const auto first = disk->add(63, 100), windows = disk->add(200, 100), data = disk->add(400, 100);
    windows->number = c.windows;
    data->number = c.data;
    commit.wasThere(first);
    commit.wasThere(data)->number = c.dataBefore;
    windows->files->put("WINDOWS/system32/ntoskrnl.exe", "");
    first->files->put("boot.ini", bootIniFor(c.named));
    // Without ntldr this call must succeed and leave the file alone. If it already did the repair,
    // the next one would report no change and fail the check in the last two cases.
    EXPECT_TRUE(repairBootIni(commit.context, first).error.ok()) << "without ntldr";
    first->files->put("ntldr", "OS Loader V5.1");
    const Repair repair = repairBootIni(commit.context, first);
    EXPECT_TRUE(repair.error.ok() && repair.changed == (c.named != c.wanted)) << c.what;
    EXPECT_EQ(first->files->contents("boot.ini"), bootIniFor(c.wanted)) << c.what;
  }
}

TEST(BootIniRepair, KeepsTwoWindowsApart) {
  const auto menuFor = [](int first, int second) {
    const auto path = [](int number) {
      return "multi(0)disk(0)rdisk(0)partition(" + std::to_string(number) + ")\\windows";
    };
    return "[boot loader]\ndefault=" + path(second) + "\n[operating systems]\n" + path(first) + "=\"One\"\n" +
           path(second) + "=\"Other\"\n";
  };
  const struct {
    const char* what;
    // These are the numbers in the file; the partitions now have 2 and 3. In the second case 1 has
    // to become 2 while 2 becomes 3: replacing one after the other could turn both into 3.
    int one, other;
    bool wasOtherLost;
  } cases[] = {
      {"written before the loss of the partition in front of them", 2, 3, false},
      {"written afterwards", 1, 2, false},
      {"a partition between them is still lost", 2, 4, true},
      {"a partition in front of them is still lost", 3, 4, false},
  };
  for (const auto& c : cases) {
    MadeCommit commit;
    const auto disk = commit.now->add();
    disk->add(63, 100)->number = 1;
    const auto one = disk->add(200, 100), other = disk->add(400, 100);
    one->number = 2;
    other->number = 3;
    commit.wasThere(one)->number = 1;
    if (!c.wasOtherLost) commit.wasThere(other)->number = 2;
    for (const auto& windows : {one, other}) windows->files->put("WINDOWS/system32/ntoskrnl.exe", "");
    one->files->put("ntldr", "OS Loader V5.1");
    one->files->put("boot.ini", menuFor(c.one, c.other));
    EXPECT_TRUE(repairBootIni(commit.context, one).error.ok());
    EXPECT_EQ(one->files->contents("boot.ini"), menuFor(2, 3)) << c.what;
  }
}

TEST(BootIniRepair, KeepsTheEntryOfAWindowsThatStayedWhenAnotherComesBackBehindIt) {
  MadeCommit commit;
  const auto disk = commit.now->add();
  const auto first = disk->add(63, 100), windows = disk->add(200, 100), recovered = disk->add(400, 100);
  for (const auto& each : {first, windows}) commit.wasThere(each);
  for (const auto& each : {windows, recovered}) each->files->put("WINDOWS/system32/ntoskrnl.exe", "");
  const auto menuWith = [](int other) {
    return bootIniFor(2) + "multi(0)disk(0)rdisk(0)partition(" + std::to_string(other) + ")\\windows=\"Other\"\r\n";
  };
  first->files->put("ntldr", "OS Loader V5.1");
  // Partition 1 holds ntldr but no Windows, so its entry is wrong, while the one for 2 fits a
  // Windows that never went away. That leaves the recovered partition, number 3, for Other.
  first->files->put("boot.ini", menuWith(1));
  EXPECT_TRUE(repairBootIni(commit.context, first).error.ok());
  EXPECT_EQ(first->files->contents("boot.ini"), menuWith(3));
}

TEST(BootIniRepair, DoesNotGiveTheEntryOfALostWindowsToAnother) {
  MadeCommit commit;
  const auto windows = commit.now->add()->add(63, 100);
  commit.formerOf(*windows->disk);
  windows->files->put("WINDOWS/system32/ntoskrnl.exe", "");
  windows->files->put("ntldr", "OS Loader V5.1");
  // The Windows on partition 1 already has an entry, with its folder in capitals. The entry for 2
  // must therefore mean another one that is still lost, and it may not be bent to partition 1
  // although the default points at it.
  const std::string text = bootIniFor(2) + "multi(0)disk(0)rdisk(0)partition(1)\\WINDOWS=\"This one\"\r\n";
  windows->files->put("boot.ini", text);
  EXPECT_TRUE(repairBootIni(commit.context, windows).error.ok());
  EXPECT_EQ(windows->files->contents("boot.ini"), text);
}

TEST_F(MenuRepair, OnAFatVolumeLeavesTheOldFilesWhenThereIsNoRoom) {
  const auto partition = now->add()->add(63, 2048), former = wasRecovered(partition);
  former->number = 2;
  // Number and start differ from the present ones, 1 and 63, so boot.ini and the store both need a
  // change.
  former->start = 64;
  const auto store = [](const partition_info& named) { return makeStore(bcdDeviceOf(named), {}); };
  const TemporaryFolder folder;
  folder.put("BOOT.INI", bootIniFor(2));
  folder.put("ntldr", "OS Loader V5.1");
  folder.put("Boot/BCD", store(*former));
  for (const char* name : {"windows/a", "bootmgr", "Boot/BCD.LOG1"}) folder.put(name, "");

  for (const bool isFull : {true, false}) {
    Volume volume("mkfs.fat", 1 << 20, 512);
    volume.run("mcopy -s -i {} " + folder.path() + "/* ::");
    volume.run("mattrib -i {} +r +s +h ::BOOT.INI");
    volume.run("mattrib -i {} +s +h ::Boot/BCD.LOG1");
    const std::string freeBytes = volume.run("mdir -i {} | sed -n 's/bytes free//p' | tr -d ' \\n'");
    if (isFull) volume.run("head -c " + freeBytes + " /dev/zero | mcopy -i {} - ::fill");
    {
      Common::Error why;
      const DriverPtr driver = FileSystemDriverFactory::Probe({volume, 0, volume.sectors()}, why);
      ASSERT_TRUE(driver);
      // From here the partition's files are those on the FAT image. The lambda refers to driver,
      // which ends with this block, so the root must not be opened between that and the next
      // round.
      partition->openRoot = [&] { return driver->OpenRootDirectory(); };
      for (const Repair& repair : {repairBootIni(context, partition), repairBcdStore(context, partition, StoreBios)}) {
        EXPECT_EQ(repair.error.find(Common::ErrorCode::fileNoSpace).failed(), isFull);
        EXPECT_EQ(repair.changed, !isFull);
      }
    }
    EXPECT_EQ(volume.run("mtype -i {} ::boot.ini"), bootIniFor(isFull ? 2 : 1));
    EXPECT_THAT(volume.run("mattrib -i {} '::BOOT.*'"), testing::ContainsRegex("SHR +::/BOOT.INI\n"));
    EXPECT_EQ(lookUp(outputOf("mtype -i " + volume.path() + " ::Boot/BCD")),
              lookUp(store(isFull ? *former : *partition)));
    EXPECT_NO_THROW(volume.run("fsck.fat -n"));
  }
}

}  // namespace
