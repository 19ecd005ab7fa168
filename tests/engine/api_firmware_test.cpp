// The entries of the firmware's start menu that the engine keeps for a partition.

#include "engine/api_support.h"
#include "engine/command_codes.h"
#include "engine/local/firmware_boot_entries.h"
#include "engine/model/computer.h"
#include "engine/query_codes.h"
#include "engine/state/engine_state.h"
#include "support/firmware_folder.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;
using Records = std::vector<FirmwareBootEntryRecord>;

// The holder found by its sector is selected again by its handle before the engine's current
// holder is read. There must be one at the sector, since the pointer is followed at once.
holder& selectAt(std::uint64_t sector) {
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  lu_api_set(Do::selectHolderAtSector, sector);
  lu_api_set(Do::selectHolder, lu_api_get(Ask::holder));
  return *engineState().currentHolder.get();
}

// The answer is a list on the heap that the asker owns; unique_ptr deletes it after the copy is
// made.
Records askForEntries() {
  const std::unique_ptr<Records> list(reinterpret_cast<Records*>(lu_api_get(Ask::firmwareBootEntries)));
  EXPECT_TRUE(list);
  return list ? *list : Records();
}

TEST(ApiFirmware, EntriesOfOnePartitionAreRestoredForAnother) {
  SKIP_WITHOUT("efibootmgr");
  DiskImage image(8192);
  // The third partition is logical, inside the extended one at 4096, so it gets number 5. Its
  // start and size appear below in hexadecimal: 6144 is 0x1800 and 1024 is 0x400.
  image.sfdisk("label: dos\nlabel-id: 0x1234abcd\n2048,2048,ef\n4096,4096,5\n6144,1024,ef");
  const FirmwareFolder firmware;
  firmware.put("Boot0001",
               makeBootEntry(u"First", makeMbrNode(0x1234ABCD, 1, 2048, 2048) + makeFileNode(u"\\a.efi"), "x"));
  firmware.setOrder({1});
  const Recovery recovery(image.path());

  selectAt(2048);
  EXPECT_EQ(lu_api_get(Ask::firmwareOrderReadable), 1u);
  const Records records = askForEntries();
  EXPECT_EQ(records, (Records{{u"First", u"\\a.efi", {std::byte{'x'}}}}));

  holder& second = selectAt(6144);
  lu_computer& computer = *second.getDisk()->getComputer();
  EXPECT_THAT(askForEntries(), testing::IsEmpty());
  // The second round must not add the entry twice. The restored entry takes the free number 0000
  // and does not enter the boot order.
  for (int round = 0; round < 2; ++round) EXPECT_TRUE(computer.restoreFirmwareBootEntries(second, records).ok());
  EXPECT_EQ(askForEntries(), records);
  EXPECT_THAT(
      firmware.listing(),
      testing::HasSubstr("BootOrder: 0001\nBoot0000* First\tHD(5,MBR,0x1234abcd,0x1800,0x400)/File(\\a.efi)x\n"));
  // An entry with an empty name makes the restore fail.
  EXPECT_EQ(computer.restoreFirmwareBootEntries(second, {{u"", u"\\b.efi"}}).code(), firmwareEntriesFailed);
}

TEST(ApiFirmware, WithoutUefiThereAreNoEntries) {
  DiskImage image(8192);
  image.sfdisk("label: gpt\n2048,2048,U");
  const Recovery recovery(image.path());
  holder& partition = selectAt(2048);
  EXPECT_EQ(lu_api_get(Ask::firmwareOrderReadable), 0u);
  EXPECT_THAT(askForEntries(), testing::IsEmpty());
  // Without firmware entries there is nowhere to restore to, and that counts as success.
  EXPECT_TRUE(partition.getDisk()->getComputer()->restoreFirmwareBootEntries(partition, {{u"A", u"\\a.efi"}}).ok());
}

}  // namespace
