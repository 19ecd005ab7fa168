// A machine whose disks are disk images, for the engine to open as a computer.
#pragma once

#include <string>
#include <vector>

#include "engine/emulated/emulation_source.h"
#include "support/disk_image.h"

// The disks aren't owned and must outlive the computer. A null entry is a disk that is gone: the
// others keep their numbers. Tests can change the list while the computer is open, and use the
// handler, which is null while none is registered.
struct Machine {
  std::vector<DiskImage*> disks;
  RefreshHandler* handler = nullptr;
  int descriptions = 0;
};

/// Names a moment by the number of sectors that had been written.
struct TrackedImage : ProvidedDisk {
  explicit TrackedImage(const DiskImage& disk) : disk(disk) {}
  std::string getTrackingName() override { return std::to_string(disk.writes().size()); }
  // The baseline is an index into the writes. With writes to sectors 10, 50 and 60 and baseline
  // "2", only 60 is looked at. A sector written twice is listed twice.
  Common::Error getChangedExtents(const std::string& baseline, Fdisk::SectorExtent range,
                                  std::vector<Fdisk::SectorExtent>& changed) override {
    for (std::size_t i = std::stoul(baseline); i < disk.writes().size(); ++i) {
      const std::uint64_t sector = disk.writes()[i].sector;
      // Subtracting after the first test avoids the overflow that first + count could have.
      if (sector >= range.first && sector - range.first < range.count) changed.push_back({sector, 1});
    }
    return {};
  }
  const DiskImage& disk;
};

/// Goes with the computer that is made of it.
class MachineSource : public EmulationSource {
 public:
  explicit MachineSource(Machine& machine) : machine_(machine) {}

  std::uint32_t getDiskCount() override { return static_cast<std::uint32_t>(machine_.disks.size()); }
  Common::Error lookupDiskByNumber(std::uint32_t number, std::unique_ptr<ProvidedDisk>& disk) override {
    disk = std::make_unique<TrackedImage>(*machine_.disks.at(number - 1));
    return {};
  }
  // Names have the form that describeDisk gives them, "disk 2", with the number after five
  // characters.
  Common::Error lookupDiskByName(const std::string& name, std::unique_ptr<ProvidedDisk>& disk) override {
    return lookupDiskByNumber(static_cast<std::uint32_t>(std::stoul(name.substr(5))), disk);
  }
  Common::Error describeDisk(std::uint32_t number, EmulatedDiskDescription& disk) override {
    // Counted before the disk is looked up, so failed attempts count too.
    ++machine_.descriptions;
    if (!machine_.disks[number - 1]) return missing();
    disk = {.key = 100 + number, .name = "disk " + std::to_string(number), .sectors = machine_.disks[number - 1]};
    disk.isBootDisk = number == 1;
    return {};
  }
  Common::Error checkDiskKey(std::uint64_t key) override {
    // Keys are 100 + number, so 102 is the second entry. A key below 101 wraps round to a huge
    // number and fails the comparison with the size.
    return key - 101 < machine_.disks.size() && machine_.disks[key - 101] ? Common::Error() : missing();
  }
  Common::Error getStartFlag(bool& isUefi) override {
    isUefi = false;
    return {};
  }
  std::string getName() override { return "machine"; }
  void registerRefreshHandler(RefreshHandler& handler) override { machine_.handler = &handler; }
  void unregisterRefreshHandler(RefreshHandler&) override { machine_.handler = nullptr; }

 private:
  static Common::Error missing() { return Common::ErrorRecord::createSystemStatus(ENODEV); }
  Machine& machine_;
};
