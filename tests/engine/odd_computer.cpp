/*
 * Builds a computer in memory whose answers to queries are out of the ordinary. openOddComputer
 * installs addOddComputer as the engine's hook for the length of one command; the hook adds the
 * computer, sets its flags and then adds three disks. Their order matters: the volume on the third
 * is made of pieces of computer.firstDisk, so the boot disk must come first.
 */
#include "engine/odd_computer.h"

#include "engine/hooks.h"
#include "engine/lu_api.h"
#include "engine/model_support.h"
#include "fdisk/format/mbr.h"

namespace {

using Common::Error;

// The partition covers sectors 63 to 8063, clear of the next one at 8192.
constexpr std::uint32_t partitionStart = 63, partitionLength = 8001;

struct MountedVolume : vol_handler {
  void* getNativeHandle() const override { return const_cast<MountedVolume*>(this); }
  Error getPathName(Common::WString& path) override {
    path = u"/";
    return {};
  }
};

struct OddDisk : ModelDisk {
  using ModelDisk::ModelDisk;
  std::string getName() const override { return getSystemNumber() == 1 ? "first" : "second"; }
  Error getSpaceName(Common::WString& name) override {
    name = u"space";
    return {};
  }
  Error isCompositeVolume(bool& answer) override {
    answer = true;
    return {};
  }
  // With a value and a group, nothing but the type of the first MBR entry changes, to 0x42, the
  // mark of a dynamic disk. Other calls go to the base class.
  Error assignToDiskGroup(std::uint32_t value, const Common::Guid& group) override {
    if (value == 0 || group.isZero()) return ModelDisk::assignToDiskGroup(value, group);
    return Fdisk::Format::changeMbr(*this, [](Fdisk::Format::MbrSector& sector) {
      sector.entries[0].type = 0x42;
      return Error();
    });
  }
};

struct LogicalVolume : holder_easy_vol {
  using holder_easy_vol::holder_easy_vol;
  // Copying as LogicalVolume keeps the overrides below working in the clone.
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override {
    return place(std::make_unique<LogicalVolume>(*this), toDisk, toParent);
  }
  const Common::Guid* getUnderlyingGuid() const override { return &underlying; }
  Error getLvmId(std::string& id) override {
    id = "volume";
    return {};
  }
  const Common::Guid underlying{};
};

/// All four entries are taken, but the extended partition has room.
void writeTable(MemoryDisk& medium) {
  const auto fill = [&](Fdisk::Format::MbrSector& sector) {
    // Start, length and type. The two small partitions adjoin, 8192 + 128 = 8320, and
    // addVolumeDisk uses them as its pieces, so change both places together. The extended
    // partition ends at 10240 + 6144 = 16384, the size given to the first medium.
    constexpr std::uint32_t places[][3] = {
        {partitionStart, partitionLength, 0x83}, {8192, 128, 0x83}, {8320, 128, 0x83}, {10240, 6144, 0x05}};
    for (unsigned slot = 0; slot < 4; ++slot) {
      sector.entries[slot].place(places[slot][0], places[slot][1], 0, medium.geometry());
      sector.entries[slot].type = static_cast<std::uint8_t>(places[slot][2]);
    }
    // Sector 64 lies inside the first partition, which makes that one the holder of the loader.
    sector.hiddenTypes.loaderSector = partitionStart + 1;
    sector.hiddenTypes.drive = 0x80;
    sector.hiddenTypes.seal();
    sector.bootSignature = sector.goodSignature;
    return Error();
  };
  std::ignore = Fdisk::Format::changeMbr(medium, fill);
}

struct OddComputer : plain_computer {
  bool isEmulated() const override { return true; }
  bool isHookComputer() const override { return true; }
  std::string getName() const override { return "odd (1)"; }
  bool allowsWriting() const override { return true; }

  bool refreshVolumes() override {
    for (holder* item = firstDisk->holders.head; item; item = item->link.next) {
      // The check for a volume keeps a repeated refresh from attaching a second handler.
      if (item->first == partitionStart && !item->volume) item->setVolumeHandler(new MountedVolume);
    }
    return false;
  }

  // The disks of the model only refer to these media, so they live in the computer itself.
  MemoryDisk first{16384}, second{4096};
};

void addBootDisk(OddComputer& computer) {
  writeTable(computer.first);
  stddisk& disk = computer.addDisk(std::make_unique<OddDisk>(&computer, 1, computer.first));
  takeOverGeometry(disk, {32, 15, 0});
  std::ignore = checkBiosGeometry(disk);
  // The same drive number as in the hidden-type record that writeTable makes.
  disk.detectedBios = {0x80, true};
  disk.reportedPhysical = {2, 4096};
  disk.interface = {3, 1, 2, 3};
  disk.modelText = "model";
  disk.builtIn = disk.pendingOperation = true;
  disk.speed = 1'000'000;
}

// Gets no partition table; only its flags set it apart.
void addWornDisk(OddComputer& computer) {
  stddisk& disk = computer.addDisk(std::make_unique<OddDisk>(&computer, 2, computer.second));
  disk.readOnly = true;
  disk.stateWord = diskWasReplaced;
}

void addVolumeDisk(OddComputer& computer) {
  stddisk& disk = computer.addDisk(std::make_unique<disk_easy_vol>(&computer, "group", "name", layoutCompositeOther));
  const std::uint32_t first = computer.firstDisk->getNumber();
  // Both pieces lie on the first disk, 256 sectors in all. Its number is asked for rather than
  // assumed.
  const std::vector<VolumeExtent> pieces = {{first, 0, 8192, 128}, {first, 0, 8320, 128}};
  holderListAppend(disk.holders, std::make_unique<LogicalVolume>(&disk, pieces, nullptr, layoutCompositeOther));
}

}  // namespace

lu_computer* addOddComputer(std::uint64_t, std::uint32_t) {
  auto& computer = static_cast<OddComputer&>(addComputer(std::make_unique<OddComputer>()));
  computer.capability = managesLetters | showsLiveLetters | bootsFromFirmware;
  computer.savedFreeLetters = computer.workingFreeLetters = 0xFF;
  computer.restartRequired = true;
  computer.disksUsable = false;
  addBootDisk(computer);
  addWornDisk(computer);
  addVolumeDisk(computer);
  return &computer;
}

void openOddComputer() {
  Engine::setComputerHook(addOddComputer);
  lu_api_set(EngineCommand::openComputerByHook, 0);
  Engine::setComputerHook(nullptr);
}
