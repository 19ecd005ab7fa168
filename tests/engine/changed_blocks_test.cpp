// What changed on a volume since an earlier moment, as far as the source of its disks has noted it.
#include <gtest/gtest.h>

#include <random>

#include "engine/bridge/composite_volume.h"
#include "engine/emulated/cbt_snapshot_volume.h"
#include "engine/emulated_machine.h"
#include "engine/model_support.h"

namespace {

using Fdisk::SectorExtent;
using Fdisk::DM::PlexType;

/// Its tracking ids are the numbers of writes so far.
struct NotingDisk : MemoryDisk {
  using MemoryDisk::MemoryDisk;
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // Noted before the write is tried, so a write that fails is named as well.
    if (operation == IoOp::Write) notes.push_back({first, count});
    return MemoryDisk::io(operation, first, buffer, count);
  }
  std::vector<SectorExtent> notes;
};

struct NotedDisk : ProvidedDisk {
  // Refers to the disk's own list, so later writes show up here, too. The disk has to outlive this
  // object.
  explicit NotedDisk(const NotingDisk& disk) : notes(disk.notes) {}
  std::string getTrackingName() override { return std::to_string(notes.size()); }
  Common::Error getChangedExtents(const std::string& baseline, SectorExtent range,
                                  std::vector<SectorExtent>& changed) override {
    // An id is a position in the notes: after five writes it is "5", and the loop begins with the
    // sixth. With an empty baseline all notes are looked at.
    for (std::size_t i = baseline.empty() ? 0 : std::stoul(baseline); i < notes.size(); ++i) {
      // Neither range includes its end. Against the range {100, 50}, a note {149, 10} counts and
      // {150, 10} doesn't. A note is added whole, so it may reach out of the range.
      if (notes[i].first < range.first + range.count && range.first < notes[i].first + notes[i].count)
        changed.push_back(notes[i]);
    }
    return {};
  }
  const std::vector<SectorExtent>& notes;
};

struct NotingSource : MachineSource {
  NotingSource(Machine& machine, std::vector<NotingDisk>& disks) : MachineSource(machine), disks(disks) {}
  Common::Error lookupDiskByNumber(std::uint32_t number, std::unique_ptr<ProvidedDisk>& disk) override {
    // Numbers begin with 1. For 0 the unsigned subtraction wraps to the largest value, so that
    // finds no disk either. An unknown number isn't an error: the pointer is just left as it was.
    if (number - 1 < disks.size()) disk = std::make_unique<NotedDisk>(disks[number - 1]);
    return {};
  }
  Common::Error lookupDiskByName(const std::string& name, std::unique_ptr<ProvidedDisk>& disk) override {
    return name == "first" ? lookupDiskByNumber(1, disk) : Common::Error();
  }
  std::vector<NotingDisk>& disks;
};

struct NamedDisk : ModelDisk {
  using ModelDisk::ModelDisk;
  std::string getName() const override { return name; }
  std::string name = "first";
};

class ChangedBlocks : public testing::Test {
 protected:
  static constexpr std::uint64_t pieceSize = 1024, chunk = 16;

  std::vector<std::byte> read(Fdisk::SimpleDisk& volume, std::uint64_t count) {
    std::vector<std::byte> contents(count * 512);
    EXPECT_TRUE(volume.io(IoOp::Read, 0, contents.data(), count).ok());
    return contents;
  }

  /// Writes to the disk at random, and holds its answer against what the volume on it says.
  void check(stddisk& disk, std::uint64_t start, std::uint64_t count) {
    const auto volume = createCBTSnapshotVolume(source, disk, start, count - 1);
    std::minstd_rand random(3);
    for (int round = 0; round < 50; ++round) {
      const char* id = volume->getTrackingId();
      ASSERT_TRUE(id);
      // Taken before the writes, as it has to name the moment at which the contents were read.
      const std::string baseline = id;
      const std::vector<std::byte> before = read(*volume, count);
      for (int i = 0; i < 3; ++i) {
        std::vector<std::byte> data(40 * 512, std::byte(random()));
        // Writes 1 to 40 sectors, and the data holds 40. With 4095 as the last sector, the start
        // is at most 4054, so the write stays on the disk.
        ASSERT_TRUE(disk.io(IoOp::Write, random() % (disk.lastSector() - 40), data.data(), random() % 40 + 1).ok());
      }
      const std::vector<std::byte> after = read(*volume, count);

      // Asks for a part only: it starts at 0 to 199 and is 300 sectors shorter than the volume, so
      // it ends at least 101 sectors before the volume does.
      const SectorExtent range{random() % 200, count - 300};
      std::vector<SectorExtent> changed;
      ASSERT_TRUE(volume->getChangedExtents(baseline.c_str(), range, changed).ok());
      // As large as the disk and not just the range, since extents may reach out of the range.
      std::vector<bool> isNamed(disk.lastSector() + 1);
      for (const SectorExtent& extent : changed) {
        ASSERT_LE(extent.first + extent.count, isNamed.size());
        std::fill_n(isNamed.begin() + static_cast<std::ptrdiff_t>(extent.first), extent.count, true);
      }
      // Three writes touch at most 120 sectors of the disk, so the bound leaves ample room for
      // rounding and parity.
      EXPECT_LT(std::ranges::count(isNamed, true), 1000) << "that would be nearly everything";
      for (std::uint64_t sector = range.first; sector < range.first + range.count; ++sector) {
        // Checks one direction only: a changed sector has to be named, but a named one may have
        // kept its contents.
        const bool isSame = std::equal(&before[sector * 512], &before[sector * 512] + 512, &after[sector * 512]);
        ASSERT_TRUE(isSame || isNamed[sector]) << sector;
      }
    }
  }

  // The model and the source refer to these elements, so the vector is declared first and must not
  // grow.
  std::vector<NotingDisk> disks{NotingDisk(4096), NotingDisk(4096), NotingDisk(4096)};
  TestModel model{{&disks[0], &disks[1], &disks[2]}};
  Machine machine;
  NotingSource source{machine, disks};
};

TEST_F(ChangedBlocks, EverySectorThatChangedIsNamed) {
  NamedDisk plain(&model.computer, 1, disks[0]);
  check(plain, 500, 3000);

  // Three disks give two members of 512 sectors each, 3072 in all. RAID 5 spends a third of that
  // on parity, which leaves 2048.
  const struct {
    PlexType type;
    std::uint64_t dataPieces;
  } cases[] = {{PlexType::simple, 3}, {PlexType::striped, 3}, {PlexType::raid5, 2}};
  for (const auto& [type, dataPieces] : cases) {
    SCOPED_TRACE(static_cast<int>(type));
    Fdisk::Old::VolumeRecord record;
    auto& plex = record.plexes.emplace_back();
    plex.type = type;
    plex.chunkSize = chunk;
    for (std::uint32_t i = 0; i < 3; ++i) {
      const std::uint32_t column = type == PlexType::simple ? 0 : i;
      // Each disk has two members that lie apart: on the first disk at 100 and 2000, on the second
      // at 200 and 1999.
      for (const std::uint64_t first : {100 * (i + 1), 2000 - i}) {  // it has grown
        plex.members.push_back({column, model.disk(i + 1).getNumber(), 0, first, pieceSize / 2, true});
      }
    }
    const auto volume = CompositeVolumeFactory::DMStdDisk::create(CompositeVolumeFactory::createSpec(record),
                                                                  dataPieces * pieceSize, 512);
    check(*volume, 0, dataPieces * pieceSize);
  }
}

TEST_F(ChangedBlocks, WhatCantBeToldFails) {
  NamedDisk unknown(&model.computer, 1, disks[0]);
  // The source knows only the name "first", so it finds no disk for this one, and there is nobody
  // to ask for changes.
  unknown.name = "other";
  const auto volume = createCBTSnapshotVolume(source, unknown, 0, 99);
  std::vector<SectorExtent> changed;
  EXPECT_EQ(volume->getTrackingId(), nullptr);
  EXPECT_TRUE(volume->getChangedExtents(nullptr, {0, 100}, changed).failed());

  const CompositeLayout layout{1, 0, {{100, 50, 0, 1}, {200, 50, 50, 2}}};
  std::unique_ptr<CompositeVolumeMapper> mapper;
  ASSERT_TRUE(CompositeVolumeMapperImpl::create(layout, source, mapper).ok());
  // A baseline has one line for each member: its start, its size and the id of its disk, which is
  // 0 as long as nothing was written.
  EXPECT_TRUE(mapper->getChangedExtents("100,50,0\n200,50,0", {0, 100}, changed).ok());
  // In turn: no lines at all, one too few, a size that differs from the layout, a missing id, and
  // a size that isn't a number.
  for (const char* baseline : {"", "100,50,0", "100,50,0\n200,51,0", "100,50,\n200,50,0", "100,x,0\n200,50,0"}) {
    EXPECT_TRUE(mapper->getChangedExtents(baseline, {0, 100}, changed).failed()) << baseline;
  }
}

}  // namespace
