// Partitions that are deleted and put back: what the disk holds then, and at every moment in between.
#include <gmock/gmock.h>

#include <cstring>

#include "engine/model/tables_support.h"

namespace {

// Exactly one of sfdisk and parted is filled in; the fixture runs parted when sfdisk is empty. The
// two last fields are first sectors and must match a start in the script. In the GPT schemes
// "logical" is simply the second partition to delete.
struct Scheme {
  const char* name;
  std::uint32_t sectorSize;
  std::string sfdisk, parted;
  std::uint64_t primary, logical;  // the partitions that are deleted and put back
};
// GoogleTest finds this overload by the argument's type, so failures print the scheme's name
// rather than its bytes.
void PrintTo(const Scheme& made, std::ostream* out) { *out << made.name; }

const Scheme schemes[] = {
    {"MBR with logical partitions", 512,
     "label: dos\nlabel-id: 0x12345678\n1: start=2048, size=20480, type=83, bootable\n2: start=24576, size=8192, "
     "type=7\n"
     "3: start=40960, size=90000, type=f\n5: start=43008, size=10240, type=83\n6: start=55296, size=10240, type=82\n"
     "7: start=67584, size=10240, type=83",
     "", 24576, 55296},
    {"GPT with gaps in the numbers", 512,
     "label: gpt\n1: start=2048, size=20480\n3: start=40960, size=4096, type=uefi\n5: start=30720, size=2048\n"
     "9: start=61440, size=10240",
     "", 30720, 40960},
    {"MBR on sectors of 4096 bytes", 4096, "",
     "mklabel msdos mkpart primary 256 2559 mkpart primary 3072 4095 mkpart extended 5120 16000 mkpart logical 5376 "
     "6000 "
     "mkpart logical 7168 8191 mkpart logical 9216 9999",
     3072, 7168},
    {"GPT on sectors of 4096 bytes", 4096, "",
     "mklabel gpt mkpart a 256 2559 mkpart b 3072 4095 mkpart c 5120 6000 mkpart d 7168 8191", 3072, 5120},
};

class RoundTrip : public testing::TestWithParam<Scheme> {
 protected:
  // The image has 64 MiB with either sector size: 131072 sectors of 512 bytes or 16384 of 4096.
  RoundTrip() : image((64 << 20) / GetParam().sectorSize, GetParam().sectorSize) {
    const Scheme& scheme = GetParam();
    // GRUB's code reaches over the place of the hidden-type record.
    std::vector<std::byte> code(image.sectorSize(), std::byte{0xA7});
    image.setSector(0, code);
    scheme.sfdisk.empty() ? image.parted(scheme.parted) : image.sfdisk(scheme.sfdisk);
    std::vector<std::byte> sector = image.sector(0);
    // Only bytes 440 to 511 stay as the tool wrote them: disk signature, entries and boot
    // signature. The rest gets the filler back, so that a stray write there shows up. With
    // 512-byte sectors the second copy is empty.
    std::copy_n(code.begin(), 440, sector.begin());
    std::copy(code.begin() + 512, code.end(), sector.begin() + 512);
    image.setSector(0, sector);
    // From here on writes() tells only what a test itself causes.
    image.forgetWrites();
  }

  struct Lost {
    std::uint64_t start, tableStart, count;
    std::uint32_t slot;
  };
  // Call this while the partition still exists: find() gives null after a removal, and the result
  // is dereferenced unchecked.
  static Lost note(TableDisk& disk, std::uint64_t first) {
    const holder& partition = *disk.find(first);
    return {first, disk.tableOf(first), partition.count, partition.entryIndex};
  }
  // A new primary partition need not land in its old entry, since lower ones may be free, so it is
  // moved to the noted slot. Logical ones have no such step; tableStart says where their table
  // goes.
  static bool putBack(TableDisk& disk, const Lost& lost) {
    holder* created = disk.create(lost.start, lost.tableStart, lost.count);
    return created && (!created->isPrimary() || created->moveEntry(lost.slot, true).ok());
  }

  DiskImage image;
};

// Test names can't contain spaces, so the index stands in for the scheme's name.
INSTANTIATE_TEST_SUITE_P(Tables, RoundTrip, testing::ValuesIn(schemes),
                         [](const auto& scheme) { return "Scheme" + std::to_string(scheme.index); });

}  // namespace

TEST_P(RoundTrip, DeletedPartitionsComeBackAsTheyWere) {
  const Scheme& scheme = GetParam();
  SCOPED_TRACE(scheme.name);
  const std::vector<ListedPartition> before = listPartitions(image);
  TableDisk disk(image);
  ASSERT_EQ(disk.partitions(), listDataPartitions(image));
  const Lost primary = note(disk, scheme.primary), logical = note(disk, scheme.logical);

  ASSERT_TRUE(disk.remove(scheme.primary).ok());
  ASSERT_TRUE(disk.remove(scheme.logical).ok());
  EXPECT_EQ(complaintsAbout(image), "");
  EXPECT_EQ(disk.partitions(), listDataPartitions(image));
  EXPECT_EQ(disk.partitions().size(), listDataPartitions(image).size());
  // Each old start must lie in a free area, whose end is exclusive. In the first scheme 24576
  // falls in the gap between 22528, where partition 1 ends, and 40960.
  for (const std::uint64_t lost : {scheme.primary, scheme.logical}) {
    EXPECT_TRUE(std::ranges::any_of(disk.freeAreas(), [&](const auto& area) {
      return lost >= area.first && lost < area.first + area.second;
    })) << lost;
  }

  ASSERT_TRUE(putBack(disk, primary));
  ASSERT_TRUE(putBack(disk, logical));
  EXPECT_EQ(complaintsAbout(image), "");
  EXPECT_EQ(listPartitions(image), before);
  EXPECT_EQ(disk.partitions(), listDataPartitions(image));
  // So far the model was compared as its own changes left it; now the same must come out of a
  // fresh reading of the tables.
  disk.read();
  EXPECT_EQ(disk.partitions(), listDataPartitions(image));
}

TEST_P(RoundTrip, NothingElseChanges) {
  const Scheme& scheme = GetParam();
  SCOPED_TRACE(scheme.name);
  const std::uint64_t last = image.lastSector();
  TableDisk disk(image);
  const bool isGpt = disk.disk.getLayoutStyle() == layoutGpt;
  std::set<std::uint32_t> slots;
  std::map<std::uint64_t, std::vector<std::byte>> before;
  // Unlike in the test above, each partition is back before the next one goes.
  for (const std::uint64_t first : {scheme.primary, scheme.logical}) {
    const Lost lost = note(disk, first);
    slots.insert(lost.slot);
    ASSERT_TRUE(disk.remove(first).ok());
    ASSERT_TRUE(putBack(disk, lost));
  }
  // emplace keeps the first entry for a sector, so a sector written several times is still
  // compared with its contents before the first change.
  for (const DiskImage::Write& write : image.writes()) before.emplace(write.sector, write.before);
  ASSERT_FALSE(before.empty());
  for (const auto& [sector, bytes] : before) {
    const std::vector<std::byte> now = image.sector(sector);
    for (std::size_t i = 0; i < now.size(); ++i) {
      if (bytes[i] == now[i]) continue;
      // In an MBR or a logical partition's table only the four entries may differ, 4 * 16 bytes
      // from 446. Boot code, disk signature and boot signature must stay.
      bool isAllowed = i >= 446 && i < 510;
      if (isGpt && (sector == 1 || sector == last)) {
        // These are the two checksums in a GPT header: its own at 16 and that of the entry array
        // at 88.
        isAllowed = (i >= 16 && i < 20) || (i >= 88 && i < 92);
      } else if (isGpt) {
        const std::uint64_t arraySectors = 16384 / image.sectorSize();
        // The array takes 32 sectors of 512 bytes or 4 of 4096. The first copy begins at sector 2,
        // the other ends just before the last sector. Byte 0 of sector 3 with 512-byte sectors
        // gives (1 * 512 + 0) / 128 = slot 4. For sector 0 the subtraction wraps round to a huge
        // slot that no partition has, so a change to the protective MBR fails too.
        const std::uint64_t array = sector < arraySectors + 2 ? 2 : last - arraySectors;
        isAllowed = slots.contains(static_cast<std::uint32_t>(((sector - array) * image.sectorSize() + i) / 128));
      }
      ASSERT_TRUE(isAllowed) << "byte " << i << " of sector " << sector;
    }
  }
}

// Replays every change write by write. A reader of the disk must find either the old list or the
// new one at each point, never a mixture.
TEST_P(RoundTrip, ThePowerMayGoAfterAnyWrite) {
  const Scheme& scheme = GetParam();
  SCOPED_TRACE(scheme.name);
  TableDisk disk(image);
  const Lost primary = note(disk, scheme.primary), logical = note(disk, scheme.logical);
  const std::function<bool()> changes[] = {
      [&] { return disk.remove(scheme.primary).ok(); },
      [&] { return disk.remove(scheme.logical).ok(); },
      [&] { return disk.create(logical.start, logical.tableStart, logical.count) != nullptr; },
      [&] { return disk.create(primary.start, primary.tableStart, primary.count) != nullptr; },
  };
  for (const auto& change : changes) {
    SCOPED_TRACE(&change - changes);
    const std::vector<ListedPartition> before = listDataPartitions(image);
    // The count of writes below must cover this change alone.
    image.forgetWrites();
    ASSERT_TRUE(change());
    const std::vector<ListedPartition> after = listDataPartitions(image);
    ASSERT_NE(before, after);
    const std::size_t writes = image.writes().size();
    // No writes at all is the old state and all of them the new one, so only the points between
    // are tried. A change made with a single write has none.
    for (std::size_t done = 1; done < writes; ++done) {
      image.cutAfter(done);
      EXPECT_THAT(listDataPartitions(image), testing::AnyOf(before, after)) << done << " of " << writes;
      disk.read();
      EXPECT_THAT(disk.partitions(), testing::AnyOf(before, after)) << done << " of " << writes;
    }
    // The last cut left the image incomplete and the model read from it. Both must be whole again
    // before the next change builds on them.
    image.cutAfter(writes);
    disk.read();
    EXPECT_EQ(disk.partitions(), after);
  }
}
