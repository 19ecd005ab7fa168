// The systems of a whole computer: detected, or read from an archive's list.
#include "boot/detection/os_iterator.h"

#include <gmock/gmock.h>

#include "boot/detection/os_information_reader.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/installed_disk.h"
#include "boot/repair/correspondence.h"
#include "common/trace.h"
#include "engine/api_support.h"
#include "engine/model/holders.h"
#include "engine/model/letters.h"
#include "engine/model/model.h"
#include "support/volume.h"

using namespace kel;
using testing::ElementsAre;

namespace {

std::vector<std::string> describe(const IteratorPtr<os_info>& systems) {
  std::vector<std::string> lines;
  for (const OsPtr& system : all(systems)) {
    lines.push_back(Common::toUtf8(system->getName()) + " " + std::to_string(system->getBootPartition()->getNumber(0)) +
                    " " + std::to_string(system->getSystemPartition()->getNumber(0)));
  }
  return lines;
}

// A partition is written as disk and number, and 1-0x2 shows that hexadecimal digits are accepted
// too. The other element and the empty first mounted_partition have to be skipped: the test below
// finds a single system with a single mount.
const std::string storedList = R"(<computer><oses><serializer_version value="7"/><other/><os>
  <name>Stored</name><boot_partition value="1-1"/><system_partition value="1-0x2"/><os_type value="NT7"/>
  <linux_swap_partitions><partition value="1-1"/></linux_swap_partitions>
  <mounted_partitions><mounted_partition/>
    <mounted_partition><partition value="1-2"/><mounted_partition value="C:"/></mounted_partition></mounted_partitions>
  <is_server_os value="1"/><system_platform value="64"/><can_boot_from_bios value="0"/>
  <can_boot_from_uefi is_init="1" value="0"/></os></oses></computer>)";

// The search goes on behind the inserted text, so a replacement that contains what was looked for
// can't be replaced again. An empty from would match everywhere and must not be passed.
std::string replaced(std::string text, const std::string& from, const std::string& to) {
  for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
  return text;
}

struct Archive : MadeComputer, StoredOsInformation {
  Archive() {
    const auto disk = add();
    disk->pit = pit;
    disk->add(100, 10);
    disk->add(200, 10);
  }
  // The engine gets an address as a plain number. The cast to the base comes first because, with
  // two bases, the StoredOsInformation part may lie at another address than the object itself.
  std::uint64_t getEngineValue198() const override {
    return reinterpret_cast<std::uint64_t>(static_cast<const StoredOsInformation*>(this));
  }
  Common::Error read(std::uint32_t, std::string& text) override {
    text = list;
    return {};
  }

  PitId pit = std::make_shared<lu1_pit_identifier>(1, 0);
  std::string list = storedList;
};

}  // namespace

TEST(OsIterator, FindsEachWindowsOnceAndWritesNothing) {
  UefiWindowsDisk uefi;
  BiosWindowsDisk bios;
  const std::string digest = "cksum " + uefi.path() + " " + bios.path(), before = runTool(digest);
  {
    // The engine has to be gone before the second checksum is taken, so that anything it writes
    // while closing is counted as well. This block ends its life in time.
    const Recovery engine(uefi.path() + ":" + bios.path());
    const ComputerPtr computer = makeEngineWorkspace()->getCurrentComputer();
    EXPECT_THAT(describe(createOsIterator(computer)), ElementsAre("Windows 10 1 2", "Windows 7 1 2"));

    const DiskPtr disk = all(computer->getDisks()).back();
    EXPECT_EQ(findWindowsSystemOn(disk->findPartitionByNumber(0, 2))->getName(), u"Windows 7");
    EXPECT_EQ(findWindowsSystemOn(disk->findPartitionByNumber(0, 1)), nullptr);
    EXPECT_EQ(getSingleOsLetterSetter()->Init(*getLocalComputer()).code(), 0x390008u);
  }
  EXPECT_EQ(runTool(digest), before);
}

TEST(OsIterator, TheOnlyWindowsTellsItsDriveLetters) {
  BiosWindowsDisk disk;
  const Recovery engine(disk.path());
  SingleOsLetterSetter& setter = *getSingleOsLetterSetter();
  std::string steps;
  setTraceLog(1, [&](const TraceEntry& entry) {
    if (entry.tag == 0x3901F4) steps += Common::toUtf8(entry.text) + "; ";
  });
  ASSERT_TRUE(setter.Init(*getLocalComputer()).ok());
  // The callback holds a reference to steps, so it is removed before that string can go out of
  // scope.
  setTraceLog(0, nullptr);
  EXPECT_EQ(
      steps,
      "0x3901F4 SingleOsLetterSetterImpl::Init; 0x3901F4 FindSingleOsOnComputer; 0x3901F4 Only one OS is found; ");

  // Bit 0 stands for C here. The disk's Windows uses C and D, so bits 0 and 1 are cleared and
  // 0b1111 becomes 0b1100. The boot partition has no letter and gives the dash further down.
  std::uint32_t freeLetters = 0b1111;
  setter.removeUsedLetters(freeLetters);
  EXPECT_EQ(freeLetters, 0b1100u);
  std::string letters;
  for (const PartitionPtr& partition : partitionsOf(*makeEngineWorkspace()->getCurrentComputer())) {
    std::uint8_t letter = 0;
    const holder& item = *findHolderById(engineNumberOf(partition->getIdentifier()));
    letters += setter.getLetterForHolder(item, letter).ok() ? static_cast<char>(letter) : '-';
  }
  EXPECT_EQ(letters, "-CD");
}

TEST(OsIterator, TakesAnArchivesListUnlessItIsDamaged) {
  const auto archive = std::make_shared<Archive>();
  EXPECT_THAT(describe(createOsIterator(archive, archive->pit)), ElementsAre("Stored 1 2"));
  const auto record = createOsIterator(archive, archive->pit)->current()->getInformationRecord();
  EXPECT_EQ(record->type, OsType::nt7);
  EXPECT_EQ(record->swapPartitions.size(), 1u);
  ASSERT_EQ(record->mountedPartitions.size(), 1u);
  EXPECT_EQ(record->mountedPartitions.front().getMountPoint(), u"C:");
  EXPECT_TRUE(record->isServer && !record->canBootFromBios && record->canBootFromUefi == false);

  // The first code is for a text in which no list can be found, the second for a list with a
  // missing or wrong part. Disk number 4294967297 is 2 to the power of 32 plus 1: cut to 32 bits
  // it would pass as disk 1. Partition 1-3 is well formed, but the archive's disk has just two.
  const struct {
    const char *from, *to;
    std::uint32_t code;
  } faults[] = {{"oses", "systems", 0x39002B},
                {"</computer>", "", 0x39002B},
                {"serializer_version", "v", 0x39002A},
                {"os_type", "type", 0x39002A},
                {"1-0x2", "-2", 0x39002A},
                {"1-0x2", "2", 0x39002A},
                {"1-0x2", "1-3", 0x39002A},
                {"1-0x2", "4294967297-1", 0x39002A},
                {"<partition value=\"1-1\"", "<swap value=\"1-1\"", 0x39002A},
                {"<mounted_partition value=\"C:\"/>", "", 0x39002A}};
  for (const auto& fault : faults) {
    archive->list = replaced(storedList, fault.from, fault.to);
    std::vector<OsInformationRecord> records;
    EXPECT_EQ(readOsInformation(records, {archive}, archive->list).code(), fault.code) << fault.from << " " << fault.to;
    // With a damaged list the iterator has to be empty, not to offer the systems that were read
    // before the fault.
    EXPECT_FALSE(createOsIterator(archive, archive->pit)->isValid());
  }
}
