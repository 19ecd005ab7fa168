// A GPT whose second copy lies elsewhere than at the disk's end, because a partition has that.
#include <gmock/gmock.h>
#include <zlib.h>

#include <cstring>
#include <functional>
#include <map>

#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "support/disk_image.h"

using namespace Fdisk;
using Format::Gpt;
using Format::GptEntry;
using Format::GptHeader;

namespace {

// The 16384 bytes of entries take 32 sectors of 512 bytes, but only 4 of 4096, so the places
// beside a table have to be computed from the sector size.
constexpr std::uint32_t sectorSizes[] = {512, 4096};

// Lets the first entry of the MBR cover this very disk, from sector 1 to its end. A sector 0 that
// was copied from a disk of another size needs this afterwards.
void protect(DiskImage& disk) {
  EXPECT_TRUE(Format::changeMbr(disk, [&](Format::MbrSector& sector) {
                sector.entries[0].place(1, disk.lastSector(), 0, disk.geometry());
                return Common::Error();
              }).ok());
}

/// A disk that was copied to a smaller one, which cuts off the last of its partitions.
class CutDisk : public DiskImage {
 public:
  // Lies between 20 and 60, so that the cut goes through the third partition of the larger disk.
  static constexpr std::uint64_t mebibytes = 40;

  // With sectors of 512 bytes, mebibyte is 2048, entries is 32 and copy is 2047, the sector just
  // before a partition that begins at the first mebibyte. copy is computed from mebibyte, so it
  // must stay declared after it.
  explicit CutDisk(std::uint32_t sectorSize)
      : DiskImage(mebibytes * (1 << 20) / sectorSize + 1, sectorSize),
        mebibyte((1 << 20) / sectorSize),
        entries(16384 / sectorSize),
        copy(mebibyte - 1) {}

  /// As the wizard leaves it. The first partition begins where it is said.
  void cut(std::uint64_t first) {
    DiskImage larger(64 * mebibyte, sectorSize());
    const auto from = [&](std::uint64_t start, std::uint64_t end) {
      return " mkpart a " + std::to_string(start) + " " + std::to_string(end - 1);
    };
    // The first partition leaves entries + 1 sectors free before the second, just enough for a
    // copy of the table. With 512 bytes a sector these are 20447 to 20479.
    larger.parted("mklabel gpt" + from(first, 10 * mebibyte - entries - 1) + from(10 * mebibyte, 12 * mebibyte) +
                  from(20 * mebibyte, 60 * mebibyte));
    // The MBR, the header and the entries of the first copy. The second copy stays behind on the
    // larger disk.
    for (std::uint64_t sector = 0; sector < entries + 2; ++sector) setSector(sector, larger.sector(sector));
    fill(lastSector() - 100, lastSector() + 1);
    std::optional<Gpt> gpt = Gpt::read(*this);
    ASSERT_TRUE(gpt && gpt->useWholeDisk(*this) && gpt->write(*this).ok());
    protect(*this);
    EXPECT_TRUE(hasAllOfOthers());
  }

  /// Somebody's bytes, which no table may be written over.
  void fill(std::uint64_t first, std::uint64_t end, std::size_t bytesOfLast = 512) {
    for (std::uint64_t sector = first; sector < end; ++sector) {
      std::vector<std::byte> bytes(sectorSize());
      // Only the last sector may be used in part, with zeros behind. bytesOfLast must not exceed
      // the sector size.
      std::fill_n(bytes.begin(), sector + 1 == end ? bytesOfLast : bytes.size(), std::byte{0xB1});
      setSector(sector, bytes);
      others_[sector] = bytes;
    }
  }
  bool hasAllOfOthers() const {
    return std::ranges::all_of(others_, [this](const auto& one) { return sector(one.first) == one.second; });
  }
  // Doesn't forget what fill has noted: wiping a filled sector would make hasAllOfOthers fail.
  void wipe(std::uint64_t first, std::uint64_t end) {
    for (std::uint64_t sector = first; sector < end; ++sector) setSector(sector, std::vector<std::byte>(sectorSize()));
  }

  const std::uint64_t mebibyte, entries, copy;

 private:
  std::map<std::uint64_t, std::vector<std::byte>> others_;
};

// A table that can't be read gives an empty list, so a lost table shows up as a difference when
// lists are compared.
std::vector<std::uint64_t> startsIn(const std::optional<Gpt>& gpt) {
  std::vector<std::uint64_t> starts;
  for (std::uint32_t slot = 0; gpt && slot < gpt->slots(); ++slot) {
    if (!gpt->entry(slot).isFree()) starts.push_back(gpt->entry(slot).first.value());
  }
  return starts;
}

/// Takes the first partition off, and cuts the power after each write.
void changeAtEveryCut(CutDisk& disk) {
  std::optional<Gpt> gpt = Gpt::read(disk);
  ASSERT_TRUE(gpt.has_value());
  const std::vector<std::uint64_t> before = startsIn(gpt);
  if (!gpt->isPrimaryGood()) {
    ASSERT_TRUE(gpt->useWholeDisk(disk));
  }
  gpt->setEntry(0, {});
  // From here on, writes() counts those of the one change alone.
  disk.forgetWrites();
  ASSERT_TRUE(gpt->write(disk).ok());
  const std::vector<std::uint64_t> after = startsIn(gpt);
  // Runs from no write at all up to all of them, so the disk is whole again behind the loop, as
  // the checks there need it.
  for (std::size_t writes = 0; writes <= disk.writes().size(); ++writes) {
    disk.cutAfter(writes);
    // Either the old table or the new one, but neither a mixture nor none.
    EXPECT_THAT(startsIn(Gpt::read(disk)), testing::AnyOf(before, after)) << "cut after " << writes;
    EXPECT_TRUE(disk.hasAllOfOthers()) << "cut after " << writes;
  }
  EXPECT_EQ(startsIn(Gpt::read(disk)), after);
  EXPECT_EQ(complaintsAbout(disk), "");

  // Each copy will do.
  const std::vector<std::byte> header = disk.sector(1);
  disk.wipe(1, 2);
  EXPECT_EQ(startsIn(Gpt::read(disk)), after);
  // Put back, because callers go on to read this disk.
  disk.setSector(1, header);
}

}  // namespace

TEST(GptCopies, AreWrittenOverNothingButACopy) {
  struct Case {
    const char* what;
    std::function<void(CutDisk&)> putThere;
    bool stays = false;
  };
  // With 512 bytes a sector, the second copy has its entries in 2015 to 2046 and its header in
  // 2047. The first loader fills 1983 to 2045, the next ends 72 bytes into 2015. Zeros are
  // nobody's, so after wiping, the copy may stay where it was.
  const Case cases[] = {
      {"nothing", [](CutDisk&) {}, true},
      {"a loader that ends over the entries", [](auto& d) { d.fill(d.copy - 2 * d.entries, d.copy - 1); }},
      {"one that ends within their first sector",
       [](auto& d) { d.fill(d.copy - 2 * d.entries, d.copy - d.entries + 1, 72); }},
      {"one of a sector where the header was", [](auto& d) { d.fill(d.copy, d.copy + 1, 200); }},
      {"the entries were wiped", [](auto& d) { d.wipe(d.copy - d.entries, d.copy); }, true},
      {"the header was wiped", [](auto& d) { d.wipe(d.copy, d.copy + 1); }, true},
  };
  for (const std::uint32_t sectorSize : sectorSizes) {
    CutDisk pattern(sectorSize);
    pattern.cut(pattern.mebibyte);
    for (const Case& c : cases) {
      SCOPED_TRACE(testing::Message() << c.what << ", " << sectorSize);
      CutDisk disk(sectorSize);
      // This copies the sectors, but not what pattern has noted as somebody's, so hasAllOfOthers
      // watches only what putThere adds.
      disk.put(pattern, 0);
      c.putThere(disk);
      changeAtEveryCut(disk);
      EXPECT_EQ(Gpt::read(disk)->backupHeader() == disk.copy, c.stays);
    }
  }
}

TEST(GptCopies, InFrontCountOnlyWhileNothingNewerIsLeft) {
  enum Answer { counts, mayBeOld, isOld };
  struct Case {
    const char* what;
    std::function<void(CutDisk&, std::vector<std::byte>& entries)> change;  // the first sector of the first copy's
    Answer answer;
  };
  // An entry has 128 bytes, so slot 3, the highest used here, still ends within a sector of 512.
  const auto at = [](auto& entries, std::size_t slot) { return entries.begin() + slot * sizeof(GptEntry); };
  const Case cases[] = {
      {"the same entries", [](auto&, auto&) {}, counts},
      {"another program has made a partition",
       [&](auto& disk, auto& entries) {
         GptEntry entry;
         std::memcpy(&entry, &entries[0], sizeof entry);
         entry.first = 12 * disk.mebibyte, entry.last = 13 * disk.mebibyte;
         std::memcpy(&*at(entries, 3), &entry, sizeof entry);
       },
       isOld},
      {"it has deleted one", [&](auto&, auto& entries) { std::fill(at(entries, 1), at(entries, 2), std::byte{0}); },
       isOld},
      {"they were wiped", [](auto&, auto& entries) { std::ranges::fill(entries, std::byte{0}); }, mayBeOld},
      {"something else is there", [](auto&, auto& entries) { std::ranges::fill(entries, std::byte{0xB1}); }, mayBeOld},
  };
  for (const std::uint32_t sectorSize : sectorSizes) {
    CutDisk disk(sectorSize);
    disk.cut(disk.mebibyte);
    // Without the first header the second copy has to answer, and the entries left in sector 2 are
    // all that can tell whether it is current.
    disk.wipe(1, 2);
    const std::vector<std::byte> made = disk.sector(2);
    for (const Case& c : cases) {
      SCOPED_TRACE(testing::Message() << c.what << ", " << sectorSize);
      std::vector<std::byte> entries = made;
      c.change(disk, entries);
      disk.setSector(2, entries);
      const std::optional<Gpt> gpt = Gpt::read(disk);
      EXPECT_EQ(gpt.has_value(), c.answer != isOld);
      // Where the table is refused there is no gpt to ask, and both sides are false.
      EXPECT_EQ(gpt && gpt->mayBeOld(), c.answer == mayBeOld);
    }
  }
}

TEST(GptCopies, GoBetweenPartitionsWhereNoneFitsInFront) {
  for (const std::uint32_t sectorSize : sectorSizes) {
    SCOPED_TRACE(sectorSize);
    CutDisk disk(sectorSize);
    // The first partition begins right behind the first copy, in sector 34 with 512 bytes a
    // sector, so the gap before the second one has to do.
    disk.cut(2 + disk.entries);
    EXPECT_EQ(Gpt::read(disk)->backupHeader(), 10 * disk.mebibyte - 1);
    changeAtEveryCut(disk);
  }
}

TEST(GptCopies, MayNameTheEntriesOfTheFirst) {
  for (const std::uint32_t sectorSize : sectorSizes) {
    for (const bool isFirstLost : {false, true}) {
      SCOPED_TRACE(testing::Message() << sectorSize << isFirstLost);
      CutDisk disk(sectorSize);
      disk.parted("mklabel gpt mkpart a 3000 4000 mkpart b 5000 6000");
      std::vector<std::byte> bytes = disk.sector(disk.lastSector());
      GptHeader header;
      std::memcpy(&header, bytes.data(), sizeof header);
      header.arraySector = 2;
      // The checksum is taken over the header with this field at zero, and after arraySector has
      // changed.
      header.headerCrc = 0;
      header.headerCrc = crc32_z(0, reinterpret_cast<const Bytef*>(&header), sizeof header);
      std::memcpy(bytes.data(), &header, sizeof header);
      disk.setSector(disk.lastSector(), bytes);
      if (isFirstLost) disk.wipe(1, 2);
      changeAtEveryCut(disk);
    }
  }
}

TEST(GptCopies, GoWithTheirDiskToAnotherOne) {
  for (const std::uint32_t sectorSize : sectorSizes) {
    CutDisk source(sectorSize);
    source.cut(source.mebibyte);
    const std::uint64_t size = source.lastSector() + 1, needed = source.entries + 1;
    // The target is larger by nothing, by one sector less than a copy needs, or by just enough.
    // Only then does the second copy move to its end.
    for (const std::uint64_t more : {std::uint64_t{0}, needed - 1, needed}) {
      SCOPED_TRACE(testing::Message() << sectorSize << " + " << more);
      DiskImage target(size + more, sectorSize);
      target.setSector(0, source.sector(0));
      protect(target);
      target.forgetWrites();
      std::optional<Gpt> gpt = Gpt::read(source);
      gpt->moveTo(target);
      ASSERT_TRUE(gpt->writeOver(target).ok());
      EXPECT_EQ(gpt->backupHeader(), more == needed ? target.lastSector() : source.copy);
      EXPECT_EQ(complaintsAbout(target), "");
      for (std::size_t writes = 0; writes <= target.writes().size(); ++writes) {
        target.cutAfter(writes);
        // The target had no table before, so an early cut may leave it without one.
        EXPECT_THAT(startsIn(Gpt::read(target)), testing::AnyOf(testing::IsEmpty(), startsIn(gpt)));
      }
    }
  }
}
