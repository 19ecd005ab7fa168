// Volumes that Linux doesn't show, but other systems do: with letters, twice, and made of pieces.
#include <gtest/gtest.h>

#include "engine/local/native_volumes_refresher.h"
#include "engine/local/win_disk_easy_vol.h"
#include "engine/model_support.h"
#include "support/disk_image.h"

namespace {

using Common::Error;

// What the made-up system tells about one volume. Fields left out stay empty, so {{{0, 1, 2048,
// 2048}}} is a volume with one extent and neither path nor letter.
struct Shown {
  std::vector<VolumeExtent> extents;
  std::uint32_t kind = 0;
  Common::Guid id;
  Common::WString path;
  std::uint8_t letter = 0;
};

struct ShowingComputer : plain_computer {
  struct Handler : vol_handler {
    // Keeps a reference to the computer's list, not a copy, so a test that edits computer.volumes
    // changes what handlers made earlier answer. Numbers count from 1, hence the index number - 1.
    Handler(const ShowingComputer& computer, std::uint32_t number) : all(computer.volumes), number(number) {}
    std::uint32_t getVolumeNumber() const override { return number; }
    Error getVolumeFlags(std::uint32_t& flags) override {
      // A handler may outlive its entry: after volumes.clear() number 1 is above size 0, and the
      // base class answers for it. The getters below index the list directly and need an entry
      // that is still there.
      return number <= all.size() ? Error() : vol_handler::getVolumeFlags(flags);
    }
    Error getPathName(Common::WString& path) override { return give(path, all[number - 1].path); }
    Error getUniqueIdTail(Common::Guid& id) override { return give(id, all[number - 1].id); }
    Error getDriveLetter(std::uint8_t& letter) override { return give(letter, all[number - 1].letter); }
    Error getExtents(std::vector<VolumeExtent>& extents, std::uint32_t& kind) override {
      kind = all[number - 1].kind;
      return give(extents, all[number - 1].extents);
    }

    const std::vector<Shown>& all;
    const std::uint32_t number;
  };

  template <class T>
  static Error give(T& out, const T& value) {
    out = value;
    return {};
  }
  Error getVolumeCount(std::uint32_t& count) override {
    return give(count, static_cast<std::uint32_t>(volumes.size()));
  }
  Error openVolume(std::uint32_t volume, VolHandlerPtr& handler) override {
    return give(handler, VolHandlerPtr(new Handler(*this, volume)));
  }

  std::vector<Shown> volumes;
};

/// A disk with one partition, and a pseudo-disk.
class LocalVolumes : public testing::Test {
 protected:
  LocalVolumes() {
    image.sfdisk("label: dos\n2048,2048,7\n");
    disk = &computer.addDisk(std::make_unique<ModelDisk>(&computer, 1, image));
    pseudoDisk = &static_cast<win_disk_easy_vol&>(
        computer.addDisk(std::make_unique<win_disk_easy_vol>(&computer, "group", "", layoutDynamic)));
    pseudoDisk->pauseBetweenLooks = {};
    std::uint32_t flags = rescanReadsTables;
    EXPECT_TRUE(computer.rescan(flags).ok());
  }

  bool refresh() { return NativeVolumesRefresher(computer).refresh(); }
  holder& partition() const { return *disk->getRootHolder(layoutAsRead)->getContents().at(0); }
  holder& addVolumeOfPieces() {
    // The model names the disk by its own number in the first field, the system (ofPieces) by
    // number 1 in the second. The pieces also stand in the opposite order, so a match can depend
    // on neither.
    const std::vector<VolumeExtent> pieces = {{disk->getNumber(), 0, 6000, 10}, {disk->getNumber(), 0, 5000, 10}};
    holderListAppend(pseudoDisk->holders,
                     std::make_unique<holder_easy_vol>(pseudoDisk, pieces, nullptr, layoutDynamic));
    return *pseudoDisk->holders.tail;
  }

  const Shown ofPieces{{{0, 1, 5000, 10}, {0, 1, 6000, 10}}, layoutDynamic};
  // Declared before the model, and so destroyed after it, because the disk in the model is made
  // from this image.
  DiskImage image{8192};
  const TestModel model;
  ShowingComputer& computer = static_cast<ShowingComputer&>(addComputer(std::make_unique<ShowingComputer>()));
  stddisk* disk = nullptr;
  win_disk_easy_vol* pseudoDisk = nullptr;
};

TEST_F(LocalVolumes, OfTwinsTheOneWithAPathCounts) {
  // Both have the extent of the one partition; number 2 wins by its path, though number 1 comes
  // first.
  computer.volumes = {{{{0, 1, 2048, 2048}}}, {{{0, 1, 2048, 2048}}, 0, {}, u"E:", 'E'}};
  EXPECT_TRUE(refresh());
  EXPECT_EQ(partition().volume->getVolumeNumber(), 2u);
  EXPECT_EQ(partition().getLiveLetter(), 'E');
  EXPECT_TRUE(computer.unattached.contains(1));
  EXPECT_FALSE(refresh());

  // A new letter alone, on a volume already tied, counts as a change.
  computer.volumes[1].letter = 'F';
  EXPECT_TRUE(refresh());
  EXPECT_EQ(partition().getLiveLetter(), 'F');
  computer.volumes.clear();
  refresh();
  EXPECT_TRUE(computer.unattached.empty());
}

TEST_F(LocalVolumes, OfPiecesAreTiedOnlyIfTheComputerShowsThem) {
  const holder& volume = addVolumeOfPieces();
  computer.volumes = {ofPieces};
  refresh();
  EXPECT_FALSE(volume.volume);
  computer.compositeFlag = true;
  EXPECT_TRUE(refresh());
  EXPECT_TRUE(volume.volume);
  EXPECT_FALSE(refresh());
}

TEST_F(LocalVolumes, ThatWereJustMadeAreWaitedFor) {
  holder& volume = addVolumeOfPieces();
  // No volumes are shown yet, so the search ends with an error; once ofPieces is listed, the same
  // call ties it as number 2.
  EXPECT_EQ(pseudoDisk->matchSystemVolume(volume).code(), 0x100156u);
  computer.volumes = {{{{0, 1, 2048, 2048}}}, ofPieces};
  EXPECT_TRUE(pseudoDisk->matchSystemVolume(volume).ok());
  EXPECT_EQ(volume.volume->getVolumeNumber(), 2u);
}

TEST_F(LocalVolumes, OfDisksThatTheSystemDoesNotHaveNeedNoWait) {
  // The list of volumes is empty here too, yet the plain disk reports success where the
  // pseudo-disk above answers with an error.
  EXPECT_TRUE(disk->matchSystemVolume(partition()).ok());
  EXPECT_TRUE(disk->initializeDrive(layoutMbr).ok());
}

}  // namespace
