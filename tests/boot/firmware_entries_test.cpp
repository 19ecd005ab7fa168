// The firmware's start menu after a commit: what is added, what follows a partition, and what stays byte for byte.

#include "boot/firmware/firmware_entries.h"

#include "boot/firmware/boot_variable_repair.h"
#include "boot/made_commit.h"
#include "platform/linux/linux_layer.h"
#include "support/firmware_folder.h"
#include "support/volume.h"

namespace {

using namespace kel;
using namespace std::string_literals;
using testing::HasSubstr;

// Builds the entry from what the partition holds at this moment. Later changes to the partition do
// not reach it, which is how the tests get entries that are out of date.
std::string entryFor(const MadePartition& partition, std::u16string_view path = u"\\a.efi") {
  const std::string node =
      partition.disk->scheme == Scheme::gpt
          ? makeGptNode(partition.guid, partition.number, partition.start, partition.count)
          : makeMbrNode(partition.disk->signature, partition.number, partition.start, partition.count);
  return makeBootEntry(u"Name", node + makeFileNode(path), "data");
}

// Stands in for the platform layer and hands out a made firmware table: four bytes, the length of
// the table in 32 bits, then the table itself. The length comes from the string's size, so zeros
// within the table count.
struct WithTable : LinuxLayer {
  explicit WithTable(const std::string& table) : bytes("head" + bytesOfValue<std::uint32_t>(table.size()) + table) {}
  std::vector<std::byte> GetSystemFirmwareTable() override {
    const auto all = std::as_bytes(std::span(bytes));
    return {all.begin(), all.end()};
  }
  std::string bytes;
};

struct FirmwareEntries : testing::Test, MadeCommit {
  FirmwareEntries() { now->uefi = true; }

  Partition addWithLoader(MadeDisk& disk, std::uint64_t start) {
    const Partition partition = disk.add(start, 100);
    partition->files->put("a.efi", "");
    return partition;
  }

  // Notes the boot options and repairs them at once, with one repair object, as the second step
  // works on the numbers noted by the first. Tells whether anything was changed.
  bool fixVariables() {
    BootVariableRepair repair(context);
    EXPECT_TRUE(repair.recordBootOptionNumbers().ok() && repair.fixBootVariablesOfChangedPartitions().ok());
    return repair.hasChanged();
  }

  FirmwareFolder firmware;
};

TEST_F(FirmwareEntries, ANewOneGoesBehindTheLastThatWorks) {
  SKIP_WITHOUT("efibootmgr");
  const auto host = addWithLoader(*now->add(Scheme::gpt), 34), esp = addWithLoader(*now->add(), 2048);
  esp->disk->signature = 0xABCD;
  // No disk here has this partition, so the entry is dead. The host's entry works, and the network
  // entry names no partition: the new one belongs right behind 0001.
  firmware.put("Boot0000", makeBootEntry(u"Gone", makeGptNode({1}, 1, 1, 1)));
  firmware.put("Boot0001", entryFor(*host));
  firmware.put("Boot0003", makeBootEntry(u"Network", makeNode(1, 1, "ab")));
  firmware.setOrder({0, 1, 3});
  auto others = firmware.variables();
  EXPECT_FALSE(isNamedByFirmware(*esp));

  const Repair repair = createUefiBootEntry(esp, u"\\a.efi", u"Ours");
  EXPECT_TRUE(repair.error.ok() && repair.changed && isNamedByFirmware(*esp));
  // The new entry takes 2, the lowest free number, and stands behind 0001 in the order. In the
  // listing, 0x800 is the start 2048 and 0x64 the count 100.
  EXPECT_THAT(firmware.listing(), HasSubstr("BootOrder: 0000,0001,0002,0003\n"));
  EXPECT_THAT(firmware.listing(), HasSubstr("Boot0002* Ours\tHD(1,MBR,0xabcd,0x800,0x64)/File(\\a.efi)\n"));
  // The order has to change. What is left are the older entries, which must stay byte for byte.
  others.erase("BootOrder");
  EXPECT_THAT(firmware.variables(), testing::IsSupersetOf(others));
}

TEST_F(FirmwareEntries, NoneIsAddedWithoutNeedOrRight) {
  const auto esp = addWithLoader(*now->add(Scheme::gpt), 34), visitor = addWithLoader(*now->add(Scheme::gpt), 34);
  visitor->disk->builtIn = false;
  // The same path in capitals: the comparison ignores case, so the first call finds the loader
  // named already and succeeds without adding.
  firmware.put("Boot0001", entryFor(*esp, u"\\A.EFI"));
  firmware.setOrder({0, 1});
  const auto before = firmware.variables();
  const auto add = [](const Partition& partition, const char16_t* path) {
    const Repair repair = createUefiBootEntry(partition, path, u"Ours");
    EXPECT_FALSE(repair.changed);
    return repair.error.code();
  };
  EXPECT_EQ(add(esp, u"\\a.efi"), 0u);
  EXPECT_EQ(add(esp, u"\\missing.efi"), BootError::notOpened);
  EXPECT_EQ(add(visitor, u"\\a.efi"), 0u);
  // The disk is made built-in again, so that the vendor in the table is the only reason left to
  // add nothing. This too counts as success.
  visitor->disk->builtIn = true;
  WithTable layer("\0\5..\1Hewlett-Packard\0\0"s);
  const Windows::LayerNT::Replace guard(layer);
  EXPECT_EQ(add(visitor, u"\\a.efi"), 0u);
  EXPECT_EQ(firmware.variables(), before);
}

TEST_F(FirmwareEntries, FollowARecoveredPartitionAndNoneIsLost) {
  const auto esp = addWithLoader(*now->add(Scheme::gpt), 34);
  const auto former = wasRecovered(esp);
  firmware.put("Boot0000", entryFor(*former));
  firmware.put("Boot0001", entryFor(*former, u"\\missing.efi"));
  firmware.setOrder({1, 0});
  auto wanted = firmware.variables();

  // Each of the next two cases blocks the repair by itself: first the partition is on a disk that
  // is not built in, then another disk has a partition with the GUID that the entries name.
  esp->disk->builtIn = false;
  EXPECT_FALSE(fixVariables());
  esp->disk->builtIn = true;
  const auto clone = now->add(Scheme::gpt)->add(34, 100);
  clone->guid = former->guid;
  EXPECT_FALSE(fixVariables());
  now->disks.pop_back();

  EXPECT_TRUE(fixVariables());
  // The entry now names the recovered partition, behind four bytes of attributes. Boot0001 stays
  // as it was, since its loader is not on that partition, and so does the order.
  wanted["Boot0000"] = bytesOfValue(7) + entryFor(*esp);
  EXPECT_EQ(firmware.variables(), wanted);
}

TEST_F(FirmwareEntries, OfADeletedPartitionGoThoughAnotherHasItsNumber) {
  const auto disk = now->add();
  const auto kept = addWithLoader(*disk, 2048);
  const auto deleted = formerOf(*disk)->add(63, 100), former = wasThere(kept);
  // The kept partition had number 2 before the commit and now has the number of the deleted one.
  // Going by number alone would take the deleted one's entry for the kept one's.
  former->number = 2;
  firmware.put("Boot0000", entryFor(*deleted));
  firmware.put("Boot0001", entryFor(*former));
  firmware.put("Boot0002", entryFor(*kept));
  firmware.setOrder({0, 1, 2});
  BootVariableRepair repair(context);
  ASSERT_TRUE(repair.recordBootOptionNumbers().ok());
  // Put after the numbers were recorded, so it stays although it names the deleted partition.
  firmware.put("Boot0003", entryFor(*deleted));  // not noted
  auto wanted = firmware.variables();

  EXPECT_TRUE(repair.fixBootVariablesOfChangedPartitions().ok());
  wanted.erase("Boot0000");
  wanted["Boot0001"] = wanted["Boot0002"];
  // Four bytes of attributes, then the order in 16-bit numbers with the low byte first: 1, 2. The
  // removed 0 is gone from it as well.
  wanted["BootOrder"] = "\7\0\0\0\1\0\2\0"s;
  EXPECT_EQ(firmware.variables(), wanted);
}

TEST_F(FirmwareEntries, OfADeletedPartitionGoThoughAnotherLiesInItsPlace) {
  const auto disk = now->add(Scheme::gpt);
  const auto deleted = formerOf(*disk)->add(2048, 100), made = addWithLoader(*disk, 2048);
  // Start and size are the same for both, so only the GUID tells that the old partition is gone
  // and its entry must not pass to the new one.
  deleted->guid = guidOf("36BE3955-63BF-4068-A6AB-00195CCA3A22");
  made->guid = guidOf("0B2394A9-095E-487D-8D48-719ECD4D78CA");
  firmware.put("Boot0000", entryFor(*deleted));
  firmware.setOrder({0});
  EXPECT_TRUE(fixVariables());
  EXPECT_FALSE(firmware.variables().contains("Boot0000"));
}

TEST(BiosVendor, IsTheNamedStringOfTheFirstStructureOfType0) {
  // Byte 1 of a structure is its length and byte 4 the number of the vendor string, counted from
  // 1. In the first case 2 picks "two". Number 0, a number beyond the strings, a missing end, a
  // length of 0 and a length beyond the table all give an empty name.
  const std::pair<std::string, Common::WString> cases[] = {
      {"\0\5..\2one\0two\0\0"s, u"two"}, {"\1\4..a\0b\0\0\2\4..\0\0\0\5..\1one\0\0"s, u"one"},
      {"\0\5..\0one\0\0"s, u""},         {"\0\5..\3one\0two\0\0"s, u""},
      {"\0\5..\1no end"s, u""},          {"\1\0\0\0\1\0\0\0\1"s, u""},
      {"\1\377..a\0\0"s, u""},
  };
  for (const auto& [table, vendor] : cases) {
    WithTable layer(table);
    // Declared behind the layer, so the guard goes first and the layer is never in use after its
    // end.
    const Windows::LayerNT::Replace guard(layer);
    EXPECT_EQ(readBiosVendor(), vendor) << testing::PrintToString(table);
  }
}

}  // namespace
