// The mapping from old names to partitions, and the views that show only some of them.
#include <gmock/gmock.h>

#include "boot/detection/linux_names.h"
#include "boot/linux_mapping/linux_roles.h"
#include "boot/linux_mapping/partitions_dispatcher.h"
#include "made_linux.h"

using namespace RestoreAnywhere;

namespace {

// A role follows from the files in the partition, and swap needs none. The folder log and the name
// lock stand in two cases: with run they make Var, with an EFI folder instead they make None.
TEST(LinuxRoles, AreToldByFiles) {
  const std::tuple<const char*, std::vector<const char*>, LinuxRole> cases[] = {
      {"11ext", {"usr/bin/sh", "etc/issue"}, LinuxRole::Root},
      {"11ext", {"bin/sh", "grub2/x"}, LinuxRole::Boot},
      {"11ext", {"share/man/x"}, LinuxRole::Usr},
      {"11ext", {"log/x", "lock", "run"}, LinuxRole::Var},
      {"11ext", {"log/x", "lock", "EFI/x"}, LinuxRole::None},
      {"11fat", {"EFI/x"}, LinuxRole::Esp},
      {"11swap", {}, LinuxRole::Swap}};
  // Each case gets a system of its own, so that files from one case can't count in the next.
  for (const auto& [layout, files, role] : cases) {
    const MadeLinux system(layout);
    for (const char* file : files) system.at(1).files->put(file, "");
    EXPECT_EQ(detectLinuxRole(system.at(1)), role);
  }
  // Some systems make the file at each start, and keep only a link to it.
  const MadeLinux system("11ext");
  for (const char* file : {"bin/sh", "etc/passwd"}) system.at(1).files->put(file, "");
  // The link leads out of the partition, to a file that nobody put there. The role must come from
  // the link being there, not from opening what it points to.
  system.at(1).files->createLink(u"etc\\issue", u"../run/issue");
  EXPECT_EQ(detectLinuxRole(system.at(1)), LinuxRole::Root);
  EXPECT_TRUE(kel::hasLinuxIssueFile(system.disk->partitions[0]));
}

// The layout moves 5, 6, 7 and 8 to 6, 7, 8 and 9. The mapping is asked with names from before the
// commit, and numberOf shows the number that the partition has after it, or 0 for none.
TEST(PartitionMapping, AnswersOldNamesAndPrefersTheDiskThatAsks) {
  struct Named : MadeDisk {
    Common::WString getStrId() const override { return u"second"; }
  };
  MadeLinux system("56root 67ext 78ext 89swap");
  const auto second = std::make_shared<Named>();
  // Only the MadeDisk part is assigned, with its list of partitions, so getStrId keeps answering
  // "second". The partition still points to the disk it was made on, which leaves the computer
  // here, so its pointer is set anew below.
  static_cast<MadeDisk&>(*second) = *system.addDisk("11root");
  system.now->disks.back() = second;
  second->partitions[0]->disk = second.get();
  // Homes tell which partition was /home: 7 holds a and c, 8 holds a and b, and 8 is expected. The
  // line of c lacks the colon that ends the home in the other two.
  system.root->files->put("etc/passwd", "a:::::/home/a:\r\nb:::::/home/b:\nc:::::/home/c");
  for (const char* file : {"a/x", "c/x"}) system.at(7).files->put(file, "");
  for (const char* file : {"a/x", "b/x"}) system.at(8).files->put(file, "");
  // Both disks get the same label, on old 5 (now 6) and on the second disk's 1. Only the disk that
  // asks can decide between them; for "third", which no disk is called, the first disk's is
  // expected.
  for (const auto& disk : system.before->disks) disk->partitions[0]->label = u"wurzel-ä";

  const auto mapping = PartitionMapping::create(system.pairs());
  const auto numberOf = [](const PartitionInfoPtr& info) { return info ? info->view()->getNumber(0) : 0; };
  EXPECT_EQ(numberOf(mapping->findByDevice("/dev/sda6")), 7u);
  EXPECT_EQ(locationGrubDeviceText(mapping->findByLocation({0, 4, 0, Location::bios})->location()), "(hd0,5)");
  // GRUB's index 8 means number 9, which no partition had before the commit. The swap area has it
  // only now, so it must not be found.
  EXPECT_EQ(numberOf(mapping->findByLocation({0, 8, 0, Location::bios})), 0u);
  // The serial is filled with one byte, 16 * disk + number: 0x17 is partition 7 on disk 1.
  EXPECT_EQ(numberOf(mapping->findByUuid("17171717-1717-1717-1717-171717171717", {})), 7u);
  EXPECT_EQ(numberOf(mapping->findByLabel("wurzel-ä", u"third")), 6u);
  EXPECT_EQ(numberOf(mapping->findByLabel("wurzel-ä", u"second")), 1u);
  EXPECT_EQ(numberOf(mapping->findByMountPoint("/", u"")), 6u);
  EXPECT_EQ(numberOf(mapping->findByMountPoint("/home", {})), 8u);
  EXPECT_EQ(numberOf(mapping->findByMountPoint("/boot", {})), 0u);
  EXPECT_EQ(numberOf(mapping->swapPartitions().at(0)), 9u);
  // These views drop a label.
  EXPECT_TRUE(mapping->swapPartitions().at(0)->setLabel(makeSwapLabel()).failed());
}

TEST(PartitionMapping, DisksWithoutABiosNumberGetTheFreeOnes) {
  MadeLinux system("11ext");
  const auto numbered = system.addDisk("11ext"), uefi = system.addDisk("11fat 22ext", kel::Scheme::gpt);
  system.disk->biosNumber = 0;
  uefi->partitions[0]->type = 0xEF;
  uefi->partitions[0]->files->put("EFI/debian/grubx64.efi", "");

  const auto mapper = DiskNumbersMapper::create(system.pairs());
  const auto placeOn = [&](const std::shared_ptr<MadeDisk>& disk) {
    const Location location = locationOfPartition(disk->partitions.back(), *mapper);
    return std::tuple(locationGrubDeviceText(location), location.flag, location.uefi ? location.uefi->size() : 0);
  };
  // The second disk is expected at hd1 with flag 0. That leaves hd0 and hd2 for the other two,
  // which both show flag 1.
  EXPECT_EQ(placeOn(system.disk), std::tuple("(hd0,0)", 1u, 0u));
  EXPECT_EQ(placeOn(numbered), std::tuple("(hd1,0)", 0u, 0u));
  EXPECT_EQ(placeOn(uefi), std::tuple("(hd2,1)", 1u, 2u));
}

TEST(PartitionsDispatcher, ShowsWhatWasCollectedSoFar) {
  MadeLinux system("11root 22ext");
  system.addDisk("11ext");
  system.addDisk("");
  auto dispatcher = PartitionsDispatcher::create();
  // The same partition is given twice but counts once. The dispatcher learns of the other disks
  // only through it.
  for (int i = 0; i < 2; ++i) dispatcher->dispatchPartition(system.root);
  const kel::ComputerPtr computer = kel::all(dispatcher->computers()).at(0);
  const auto counts = [&] {
    return std::pair(kel::all(computer->getDisks()).size(), kel::partitionsOf(*computer).size());
  };

  EXPECT_EQ(counts(), std::pair(1ul, 1ul));
  // The real disk has a partition 2, but its view hides it until it is dispatched.
  EXPECT_EQ(kel::partitionsOf(*computer).at(0)->getDisk()->findPartitionByNumber(0, 2), nullptr);
  dispatcher->dispatchRemainingPartitions();
  EXPECT_EQ(counts(), std::pair(2ul, 3ul));
  // The third disk has no partitions, so the step before could not bring it in. The computer was
  // fetched once at the start; it grows with each step and must outlive the dispatcher.
  dispatcher->dispatchRemainingDisks();
  dispatcher.reset();
  EXPECT_EQ(counts(), std::pair(3ul, 3ul));
}

}  // namespace
