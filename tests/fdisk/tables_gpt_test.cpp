// The bytes of GPTs, on disks that sfdisk partitioned.
#include "fdisk/format/gpt.h"

#include <gmock/gmock.h>
#include <zlib.h>

#include <cstring>
#include <functional>
#include <map>

#include "fdisk/gpt_types.h"
#include "support/disk_image.h"
#include "support/memory_disk.h"

using namespace Fdisk;
using Format::Gpt;
using Format::GptEntry;
using Format::GptHeader;

namespace {

// Checks GPT reading, repair and rewriting against tables that sfdisk made, so the code under test
// is measured by an independent tool. Most tests follow one path: partition a disk image, damage
// or replace chosen sectors, call Gpt::read, change the table through addPartition or setEntry and
// write, then compare the partition list and the raw sectors. They lean on one layout of 512-byte
// sectors: the primary header in sector 1 with entries in 2 to 33, the backup entries from last -
// 32 and the backup header in last. Order matters, as damage has to come after partitioning and
// before the read.
constexpr std::uint64_t last = 131071;
// Number, first sector and length, as the sfdisk script in partition() asks for them. Number 5
// lies in front of number 3 on the disk, so slot order and disk order differ.
const std::vector<ListedPartition> made = {{1, 2048, 20480}, {3, 40960, 4096}, {5, 30720, 2048}};

// Slots 2 and 4 stay free on purpose: addPartition fills slot 2, and a gap shows that numbers are
// kept rather than packed. The name has a non-ASCII letter to exercise the UTF-16 conversion.
void partition(DiskImage& disk) {
  disk.sfdisk(
      "label: gpt\n1: start=2048, size=20480, name=\"Daten \u00e4\"\n3: start=40960, size=4096, type=uefi\n"
      "5: start=30720, size=2048");
}

GptHeader headerOf(const DiskImage& disk, std::uint64_t sector) {
  GptHeader header;
  std::memcpy(&header, disk.sector(sector).data(), sizeof header);
  return header;
}

// Seals a changed header with a valid checksum, so that a reader has to judge the fields
// themselves. The header comes by value, which leaves the caller's copy as it was, and the bytes
// of the sector behind it are kept.
void putHeader(DiskImage& disk, std::uint64_t sector, GptHeader header) {
  // The checksum is defined over the header with its own field set to zero, so this has to come
  // first.
  header.headerCrc = 0;
  header.headerCrc = static_cast<std::uint32_t>(crc32(0, reinterpret_cast<const Bytef*>(&header), sizeof header));
  std::vector<std::byte> bytes = disk.sector(sector);
  std::memcpy(bytes.data(), &header, sizeof header);
  disk.setSector(sector, bytes);
}

void wipe(DiskImage& disk, std::uint64_t sector) { disk.setSector(sector, std::vector<std::byte>(disk.sectorSize())); }

/// Adds an entry to the first free slot, the second one.
Common::Error addPartition(DiskImage& disk) {
  std::optional<Gpt> gpt = Gpt::read(disk);
  if (!gpt) return Common::ErrorRecord::create(1);
  GptEntry entry{};
  entry.type = GptType::linuxData;
  entry.unique.data1 = 77;
  entry.first = 61440;
  // The last sector is inclusive: 61440 + 2047 gives the 2048 sectors that withAdded lists.
  entry.last = 61440 + 2047;
  // Entries count from 0 here, while the listed partitions count from 1, so index 1 becomes
  // partition 2.
  gpt->setEntry(1, entry);
  return gpt->write(disk);
}
// What a disk must list after addPartition: the partitions of made, unchanged, and the new number
// 2.
const std::vector<ListedPartition> withAdded = {{1, 2048, 20480}, {2, 61440, 2048}, {3, 40960, 4096}, {5, 30720, 2048}};

}  // namespace

TEST(GptTables, TypesAreTheFormatsOwn) {
  EXPECT_EQ(GptType::linuxData.toString(), "0FC63DAF-8483-4772-8E79-3D69D8477DE4");
  EXPECT_EQ(GptType::fromMbrType(0x82), GptType::linuxSwap);
  EXPECT_EQ(GptType::fromMbrType(0x0B), GptType::basicData);
  EXPECT_EQ(GptType::toMbrType(GptType::efiSystem), 0xEF);
  EXPECT_EQ(GptType::toMbrType(GptType::biosBoot), 0);
}

// A copy is a header together with its own entries. Losing the primary header and the backup
// entries leaves one good half of each, and the halves must not be combined into a table.
TEST(GptTables, EitherCopyWillDo) {
  struct Case {
    const char* what;
    std::function<void(DiskImage&)> damage;
    bool readable;
  };
  const Case cases[] = {
      {"both good", [](DiskImage&) {}, true},
      {"no primary header", [](DiskImage& disk) { wipe(disk, 1); }, true},
      {"no primary entries", [](DiskImage& disk) { wipe(disk, 2); }, true},
      {"no backup header", [](DiskImage& disk) { wipe(disk, last); }, true},
      {"a primary and a backup half", [](DiskImage& disk) { wipe(disk, 1), wipe(disk, last - 32); }, false},
      {"neither", [](DiskImage& disk) { wipe(disk, 1), wipe(disk, last); }, false}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(last + 1);
    partition(disk);
    c.damage(disk);
    // Empties the write log, so the check after the read proves that reading repairs nothing by
    // itself.
    disk.forgetWrites();
    const std::optional<Gpt> gpt = Gpt::read(disk);
    EXPECT_TRUE(disk.writes().empty());
    ASSERT_EQ(gpt.has_value(), c.readable);
    // Nothing is left to change in the unreadable cases; the checks below need a table.
    if (!gpt) continue;
    EXPECT_EQ(gpt->slots(), 128u);
    EXPECT_EQ(gpt->entry(0).getName(), u"Daten \u00e4");
    EXPECT_EQ(gpt->entry(2).type, GptType::efiSystem);
    EXPECT_EQ(gpt->entry(4).first.value(), 30720u);
    EXPECT_TRUE(gpt->entry(1).isFree());

    ASSERT_TRUE(addPartition(disk).ok());
    EXPECT_EQ(complaintsAbout(disk), "") << "a change repairs the other copy";
    EXPECT_EQ(listPartitions(disk), withAdded);
  }
}

// Replays a change write by write and looks at the disk after each prefix of the log. A reader
// must find either the old table or the new one, whichever copy was damaged beforehand.
TEST(GptTables, ThePowerMayGoAfterAnySector) {
  // The value last + 1 lies past the disk and stands for no damage. The others are the first
  // sector of either header or either entry array.
  for (const std::uint64_t damaged : {last + 1, std::uint64_t{1}, std::uint64_t{2}, last, last - 32}) {
    SCOPED_TRACE(damaged);
    DiskImage disk(last + 1);
    partition(disk);
    if (damaged <= last) wipe(disk, damaged);
    ASSERT_TRUE(addPartition(disk).ok());
    bool sawAfter = false;
    // Starts at 0, the state before the first write, and includes the full count, the finished
    // change.
    for (std::size_t writes = 0; writes <= disk.writes().size(); ++writes) {
      disk.cutAfter(writes);
      const std::vector<ListedPartition> now = listPartitions(disk);
      // Once the new table has been seen it has to stay: the flag never goes back, so a later
      // return to the old list fails the next check.
      sawAfter = sawAfter || now == withAdded;
      EXPECT_EQ(now, sawAfter ? withAdded : made) << "after " << writes << " of " << disk.writes().size();
      const std::optional<Gpt> gpt = Gpt::read(disk);
      ASSERT_TRUE(gpt.has_value());
      EXPECT_EQ(gpt->entry(1).isFree(), !sawAfter);
      // With an intact primary at the start, it has to be good after every single write. Only
      // damage in sector 1 or 2 excuses a bad one, since it was bad before the change began.
      EXPECT_TRUE(gpt->isPrimaryGood() || damaged < 3) << "systems would show no partitions";
    }
    EXPECT_TRUE(sawAfter);

    // A change that was cut off is no hindrance for the next one.
    if (damaged <= last) continue;
    // The count is taken once, before the loop, because addPartition inside it may write again and
    // alter the log.
    for (std::size_t writes = 0, all = disk.writes().size(); writes <= all; ++writes) {
      disk.cutAfter(writes);
      ASSERT_TRUE(addPartition(disk).ok());
      EXPECT_EQ(listPartitions(disk), withAdded);
      EXPECT_EQ(complaintsAbout(disk), "");
    }
  }
}

TEST(GptTables, ABootLoaderBehindTheHeaderStays) {
  DiskImage disk(last + 1);
  partition(disk);
  // As some small computers have it: the entries right before the first usable sector.
  for (std::uint64_t i = 0; i < 32; ++i) disk.setSector(2016 + i, disk.sector(2 + i));
  // Sector 16 lies within 2 to 33, where primary entries usually go. With the header wiped too,
  // only the backup can supply the table, and the rebuilt primary has to put its entries somewhere
  // else.
  const std::vector<std::byte> loader(512, std::byte{0xB1});
  disk.setSector(16, loader);
  wipe(disk, 1);
  ASSERT_TRUE(addPartition(disk).ok());
  EXPECT_EQ(disk.sector(16), loader);
  EXPECT_EQ(complaintsAbout(disk), "");
}

TEST(GptTables, AChangeTouchesNothingElse) {
  DiskImage disk(last + 1);
  partition(disk);
  std::vector<std::byte> header = disk.sector(1);
  // Byte 500 lies behind the 92 bytes of the header and outside its checksum, so the table stays
  // valid and the byte shows whether the rest of the sector is preserved.
  header[500] = std::byte{0x77};
  disk.setSector(1, header);
  ASSERT_TRUE(addPartition(disk).ok());
  std::map<std::uint64_t, std::vector<std::byte>> before;
  // emplace keeps the first value for a sector, so one that was written twice is still compared
  // with its content before the change.
  for (const DiskImage::Write& write : disk.writes()) before.emplace(write.sector, write.before);
  for (const auto& [sector, bytes] : before) {
    for (std::size_t i = 0; i < bytes.size(); ++i) {
      if (bytes[i] == disk.sector(sector)[i]) continue;
      const bool isHeader = sector == 1 || sector == last;
      // Bytes 16 to 19 hold the header's own checksum and 88 to 91 that of the entries. Adding a
      // partition alters nothing else in a header.
      const bool isChecksum = (i >= 16 && i < 20) || (i >= 88 && i < 92);
      // Entries take 128 bytes, so the second one fills bytes 128 to 255 of the first array sector
      // in both copies.
      const bool isSecondEntry = (sector == 2 || sector == last - 32) && i >= 128 && i < 256;
      EXPECT_TRUE(isHeader ? isChecksum : isSecondEntry) << "byte " << i << " of sector " << sector;
    }
  }
}

TEST(GptTables, HostileHeadersAreNoTables) {
  struct Case {
    const char* what;
    std::function<void(GptHeader&)> change;
  };
  // Each case breaks one rule and leaves the other fields good. The start ~0 - 1 is there for
  // overflow: adding 32 sectors wraps around to 30, which looks like a place on the disk. The
  // start last - 3 leaves room for just 4 of the 32 sectors.
  const Case cases[] = {{"no entries", [](GptHeader& h) { h.entryCount = 0; }},
                        {"more entries than memory", [](GptHeader& h) { h.entryCount = 0xFFFFFFFF; }},
                        {"entries of 64 bytes", [](GptHeader& h) { h.entrySize = 64; }},
                        {"entries of 192 bytes", [](GptHeader& h) { h.entrySize = 192; }},
                        {"entries of 2 GiB", [](GptHeader& h) { h.entrySize = 0x80000000; }},
                        {"usable area backwards", [](GptHeader& h) { h.firstUsable = h.lastUsable.value() + 1; }},
                        {"usable area over the header", [](GptHeader& h) { h.firstUsable = 0; }},
                        {"entries among the partitions", [](GptHeader& h) { h.arraySector = 4096; }},
                        {"entries past the end", [](GptHeader& h) { h.arraySector = ~std::uint64_t{0} - 1; }},
                        {"entries half past the end", [](GptHeader& h) { h.arraySector = last - 3; }},
                        {"entries over the header", [](GptHeader& h) { h.arraySector = 1; }},
                        {"entries over sector 0", [](GptHeader& h) { h.arraySector = 0; }},
                        {"header of another place", [](GptHeader& h) { h.ownSector = 7; }},
                        {"header of 0 bytes", [](GptHeader& h) { h.headerSize = 0; }},
                        {"header of 4 GiB", [](GptHeader& h) { h.headerSize = 0xFFFFFFFF; }}};
  DiskImage disk(last + 1);
  partition(disk);
  // Without the backup the primary decides alone; otherwise a rejected header would be hidden by
  // the good copy.
  wipe(disk, last);
  const GptHeader good = headerOf(disk, 1);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    GptHeader header = good;
    c.change(header);
    putHeader(disk, 1, header);
    EXPECT_FALSE(Gpt::read(disk).has_value());
  }
  GptHeader header = good;
  // Sector 4096 is inside partition 1, which runs from 2048 to 22527. Unlike the cases above, this
  // pointer doesn't make the table unreadable, but the write must not follow it.
  header.otherSector = 4096;
  putHeader(disk, 1, header);
  ASSERT_TRUE(addPartition(disk).ok());
  EXPECT_EQ(headerOf(disk, 1).otherSector.value(), last) << "a backup never lands among the partitions";
}

TEST(GptTables, PartitionsOfALargerDiskAreCut) {
  // The smaller disk ends at sector 42000, within partition 3, which runs from 40960 to 45055. Cut
  // to the disk, it keeps 42001 - 40960 = 1041 sectors.
  DiskImage larger(last + 1), disk(42001);
  partition(larger);
  // Sectors 0 to 33 are the protective MBR, the primary header and its 32 sectors of entries. The
  // backup stays behind on the larger disk.
  for (std::uint64_t sector = 0; sector < 34; ++sector) disk.setSector(sector, larger.sector(sector));
  std::optional<Gpt> gpt = Gpt::read(disk);
  ASSERT_TRUE(gpt.has_value());
  EXPECT_FALSE(gpt->isPrimaryGood());
  EXPECT_TRUE(gpt->write(disk).failed()) << "nobody said where the backup belongs now";
  const std::vector<std::byte> loader(512, std::byte{0xB1});
  // The cut partition reaches the last sector, so the backup has to go in front of the partitions.
  // This sector in the gap below 2048 is taken and must survive.
  disk.setSector(2040, loader);
  ASSERT_TRUE(gpt->useWholeDisk(disk));
  ASSERT_TRUE(gpt->write(disk).ok());
  EXPECT_EQ(disk.sector(2040), loader);
  EXPECT_EQ(listPartitions(disk), (std::vector<ListedPartition>{{1, 2048, 20480}, {3, 40960, 1041}, {5, 30720, 2048}}));
  EXPECT_EQ(disk.nextWritten(40960), 42001u) << "the cut one still holds files";
  gpt = Gpt::read(disk);
  ASSERT_TRUE(gpt->isPrimaryGood());
  EXPECT_EQ(Gpt::examine(disk, gpt->backupHeader()), Gpt::CopyState::good);
}

TEST(GptTables, ACopyInFrontOfThePartitionsIsFoundAndMadeAnew) {
  // The gap ends at 2047, right before the first partition. The header of the copy lands there,
  // with its entries in 2015 to 2046.
  constexpr std::uint64_t size = 42001, copy = 2047;
  const std::vector<std::byte> foreign(512, std::byte{0xB1});
  DiskImage larger(last + 1), cut(size), older(size);
  partition(larger);
  cut.setSector(0, larger.sector(0));
  for (std::uint64_t sector = 1; sector < 34; ++sector) cut.setSector(sector, larger.sector(sector));
  // The disk had a table of its own once.
  older.sfdisk("label: gpt\nstart=4096, size=100");
  // Puts a valid but outdated backup at the end of the disk, where it now lies inside partition 3.
  // It must neither be taken for the table nor be overwritten.
  for (std::uint64_t sector = size - 33; sector < size; ++sector) cut.setSector(sector, older.sector(sector));
  std::optional<Gpt> gpt = Gpt::read(cut);
  ASSERT_TRUE(gpt && gpt->useWholeDisk(cut) && gpt->write(cut).ok());
  ASSERT_EQ(gpt->backupHeader(), copy);

  const auto fill = [&](DiskImage& disk, std::uint64_t first, std::uint64_t end) {
    for (std::uint64_t sector = first; sector < end; ++sector) disk.setSector(sector, foreign);
  };
  struct Case {
    const char* what;
    std::function<void(DiskImage&)> damage;
    std::uint64_t copyAfter = copy;
  };
  // A wiped sector can be used again, so the copy returns to 2047. A foreign one can't: with 2047
  // taken, the old entries in 2015 to 2046 offer 32 sectors, one short of the 33 a copy needs, and
  // the header goes to 2014. A loader from 1000 on pushes it to 999.
  const Case cases[] = {
      {"its header", [](DiskImage& disk) { wipe(disk, copy); }},
      {"its header is something else now", [&](DiskImage& disk) { fill(disk, copy, copy + 1); }, 2014},
      {"its entries", [](DiskImage& disk) { wipe(disk, copy - 32); }},
      {"a loader lies over it", [&](DiskImage& disk) { fill(disk, 1000, copy + 1); }, 999},
      {"the first header", [](DiskImage& disk) { wipe(disk, 1); }},
      {"all in front of it", [](DiskImage& disk) {
         for (std::uint64_t sector = 0; sector < 34; ++sector) wipe(disk, sector);
       }}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(size);
    disk.put(cut, 0);
    c.damage(disk);
    const std::vector<std::byte> end = disk.sector(size - 1);
    gpt = Gpt::read(disk);
    ASSERT_TRUE(gpt.has_value());
    // Partition 3 ending in the last sector identifies the cut table; the outdated one has a
    // single partition.
    EXPECT_EQ(gpt->entry(2).last.value(), size - 1);
    if (!gpt->isPrimaryGood()) {
      ASSERT_TRUE(gpt->useWholeDisk(disk));
    }
    // Makes this version of the table distinguishable, so that the read after the wipe below
    // proves the copy was written anew.
    gpt->setEntry(0, {});
    ASSERT_TRUE(gpt->write(disk).ok());
    EXPECT_EQ(gpt->backupHeader(), c.copyAfter);
    // Without the primary header the next read depends on the copy in front of the partitions.
    wipe(disk, 1);
    gpt = Gpt::read(disk);
    ASSERT_TRUE(gpt.has_value());
    EXPECT_TRUE(gpt->entry(0).isFree());
    EXPECT_EQ(gpt->entry(2).last.value(), size - 1);
    EXPECT_EQ(disk.sector(size - 1), end);

    ASSERT_TRUE(Gpt::eraseHeaders(disk).ok());
    EXPECT_FALSE(Gpt::read(disk).has_value());
  }

  // What another program's table left in front of its partitions is none of it.
  wipe(cut, 0), wipe(cut, 1);
  cut.sfdisk("label: gpt\nstart=4096, size=100");
  // Now the new backup at the end competes with the old copy still lying at 2047, and the new one
  // has to win.
  wipe(cut, 1);
  EXPECT_EQ(Gpt::read(cut)->entry(0).first.value(), 4096u);
  wipe(cut, 0), wipe(cut, size - 1);
  cut.sfdisk("label: dos\nstart=4096, size=100");
  EXPECT_FALSE(Gpt::read(cut).has_value());
}

// Searching the gap for a place or a copy could mean about 2000 single reads. The failure count
// limits how many requests may run into the bad area, over both reads and useWholeDisk.
TEST(GptTables, ADyingDiskIsntTriedSectorBySector) {
  struct DyingDisk : SimpleDisk {
    explicit DyingDisk(DiskImage& image) : image(image) {
      sectorSize_ = image.sectorSize();
      lastSector_ = image.lastSector();
    }
    Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
      // A request passes only if it ends before the bad area or starts at 2048 or later. One that
      // merely touches the area fails as a whole, as a large read does on a real disk.
      if (first + count <= firstBad || first >= 2048) return image.io(operation, first, buffer, count);
      ++failures;
      return Common::ErrorRecord::createSystemStatus(30);
    }
    DiskImage& image;
    std::uint64_t firstBad = 34;
    int failures = 0;
  };
  DiskImage larger(last + 1), image(42001);
  partition(larger);
  for (std::uint64_t sector = 0; sector < 34; ++sector) image.setSector(sector, larger.sector(sector));
  DyingDisk disk(image);
  std::optional<Gpt> gpt = Gpt::read(disk);
  ASSERT_TRUE(gpt && gpt->useWholeDisk(disk));
  // Now the header and the entries are unreadable as well, so the reader has to give up after
  // looking for a copy.
  disk.firstBad = 1;
  EXPECT_FALSE(Gpt::read(disk).has_value());
  EXPECT_LT(disk.failures, 200) << "each may take half a minute";
}

// If the good header were erased although the other one couldn't be, a second attempt would find
// no sign of a GPT and report success, and the unreadable header might come back later. So both
// attempts must fail and leave the evidence.
TEST(GptTables, AHeaderThatCantBeReadNorErasedKeepsTheOtherCopy) {
  for (const std::uint64_t bad : {std::uint64_t{1}, last}) {
    MemoryDisk disk(last + 1);
    disk.unreadable.insert(bad);
    EXPECT_TRUE(Gpt::eraseHeaders(disk).ok()) << "nothing tells of a GPT";
    disk.unreadable.clear();
    ASSERT_TRUE(Gpt::create(disk, Common::Guid{1})->write(disk).ok());
    disk.unreadable.insert(bad);
    for (int attempt = 0; attempt < 2; ++attempt) EXPECT_TRUE(Gpt::eraseHeaders(disk).failed());
    EXPECT_TRUE(Gpt::hasHeader(disk));
    disk.unreadable.clear();
    EXPECT_TRUE(Gpt::eraseHeaders(disk).ok());
    EXPECT_FALSE(Gpt::hasHeader(disk));
  }
}

TEST(GptTables, ABackupIsFoundWhereTheDiskUsedToEnd) {
  DiskImage disk(last + 1);
  partition(disk);
  DiskImage larger(4 * last);
  for (std::uint64_t sector = 0; sector <= last; ++sector) {
    // Only the ends matter, as they hold both copies of the table; the content of the partitions
    // plays no part.
    if (sector < 64 || sector > last - 64) larger.setSector(sector, disk.sector(sector));
  }
  EXPECT_TRUE(Gpt::read(larger).has_value());
  wipe(larger, 2);
  EXPECT_TRUE(Gpt::read(larger).has_value()) << "the primary header names it";
  wipe(larger, 1);
  std::optional<Gpt> gpt = Gpt::read(larger);
  ASSERT_TRUE(gpt.has_value()) << "the protective MBR ends there";
  // The table keeps the bounds of the former disk until useWholeDisk extends them.
  EXPECT_LT(gpt->lastUsable(), last);
  ASSERT_TRUE(gpt->useWholeDisk(larger));
  ASSERT_TRUE(gpt->write(larger).ok());
  EXPECT_EQ(listPartitions(larger), made);
}

// Several backups can be valid at once, one at the former end and one at the present end. What
// remains of sectors 0 to 3 has to decide between them, and mayBeOld reports when it can't.
TEST(GptTables, ABackupFromTheDisksEarlierLifeIsNeverTakenForTheTable) {
  constexpr std::uint64_t size = 4 * last;
  DiskImage image(last + 1), overwritten(size), emptied(size), grown(size);
  partition(image);
  overwritten.sfdisk("label: gpt\nstart=4096, size=100");
  emptied.sfdisk("label: gpt");
  for (DiskImage* disk : {&overwritten, &emptied, &grown}) {
    for (std::uint64_t sector = 0; sector <= last; ++sector) {
      if (sector < 64 || sector > last - 64) disk->setSector(sector, image.sector(sector));
    }
  }
  // Its table was moved to the new end and changed, and its protective MBR still names the old one.
  std::optional<Gpt> gpt = Gpt::read(grown);
  ASSERT_TRUE(gpt && gpt->useWholeDisk(grown));
  // Emptying the first slot sets the moved table apart: it begins with partition 3 at 40960, the
  // old backup with partition 1 at 2048.
  gpt->setEntry(0, {});
  ASSERT_TRUE(gpt->write(grown).ok());

  struct Case {
    const char* what;
    const DiskImage& disk;
    std::vector<std::uint64_t> lost;
    std::uint64_t first;  // of the first partition; 0: any
    bool mayBeOld = false;
  };
  // In overwritten and emptied the right backup is in last and a foreign one at the end of the
  // disk; in grown it is the other way round. Wiped entries equal those of a table without
  // partitions, so for emptied they must not count as a match.
  const Case cases[] = {
      {"the first entries tell", overwritten, {1}, 2048},
      {"the first header tells", overwritten, {2}, 2048},
      {"sector 0 tells", overwritten, {1, 2, 3}, 2048},
      {"the right one is lost", overwritten, {1, last}, 4096, true},
      {"the right one and the first entries are lost", overwritten, {2, last}, 4096, true},
      {"nothing is left of the right one", overwritten, {1, 2, 3, last}, 4096, true},
      {"zeros are no table without partitions", emptied, {1, 2, 3}, 2048},
      {"the table has moved", grown, {1}, 40960},
      {"it may have moved to either place", grown, {1, 2, 3}, 0, true},
      {"only one is left where it may be", grown, {1, 2, 3, last}, 40960, true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(size);
    disk.put(c.disk, 0);
    for (const std::uint64_t sector : c.lost) wipe(disk, sector);
    gpt = Gpt::read(disk);
    ASSERT_TRUE(gpt.has_value());
    std::uint32_t slot = 0;
    while (gpt->entry(slot).isFree()) ++slot;
    // A first of 0 turns both sides into 0, which accepts either table.
    EXPECT_EQ(c.first ? gpt->entry(slot).first.value() : 0, c.first);
    EXPECT_EQ(gpt->mayBeOld(), c.mayBeOld);
  }
}

TEST(GptTables, TheBackupOfAHugeDiskCountsWhereItsProtectiveEntryCantReach) {
  // An MBR counts sectors in 32 bits, at most 0xFFFFFFFF, so its protective entry can't describe
  // an end beyond 2 TiB with 512-byte sectors. Both former sizes exceed or just reach that limit,
  // and a backup found there must not be doubted.
  constexpr std::uint64_t twoTiB = 1ull << 32;
  for (const std::uint64_t formerSize : {twoTiB + last, twoTiB}) {
    DiskImage former(formerSize), disk(twoTiB + last);
    partition(former);
    disk.put(former, 0);
    for (const std::uint64_t lost : {1, 2, 3}) wipe(disk, lost);
    const std::optional<Gpt> gpt = Gpt::read(disk);
    ASSERT_TRUE(gpt.has_value());
    EXPECT_FALSE(gpt->mayBeOld()) << formerSize;
  }
}

TEST(GptTables, NewTablesSuitTheDisk) {
  // With 512-byte sectors the 128 entries of 128 bytes take 32 sectors: 2 + 32 = 34 is the first
  // usable one, and 33 are reserved at the end. With 4096-byte sectors they take 4, giving 6 and
  // 5. A disk of 40 sectors can't hold both copies.
  DiskImage small(40), disk(last + 1), modern(16384, 4096);
  EXPECT_FALSE(Gpt::create(small, {}).has_value());
  EXPECT_EQ(Gpt::create(disk, {})->firstUsable(), 34u);
  EXPECT_EQ(Gpt::create(disk, {})->lastUsable(), last - 33);
  EXPECT_EQ(Gpt::create(modern, {})->firstUsable(), 6u);
  EXPECT_EQ(Gpt::create(modern, {})->lastUsable(), 16383u - 5);
}

TEST(GptTables, LongNamesAreCutBetweenCharacters) {
  GptEntry entry{};
  // A name has room for 36 UTF-16 units. The last character needs two, 35 + 2 = 37, so it has to
  // go entirely, or half a surrogate pair would remain.
  entry.setName(std::u16string(35, u'a') + u"\U0001F4BE");
  EXPECT_EQ(entry.getName(), std::u16string(35, u'a'));
  entry.setName(std::u16string(40, u'b'));
  EXPECT_EQ(entry.getName(), std::u16string(36, u'b'));
}
