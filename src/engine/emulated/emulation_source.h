// Whoever has disks that don't belong to the running computer gives them to the engine through this: those of another
// machine, or of a virtual one.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "common/error.h"
#include "fdisk/change_block_tracker.h"
#include "fdisk/simple_disk.h"

/// What a source can say of the changes to one of its disks.
class ProvidedDisk {
 public:
  virtual ~ProvidedDisk() = default;
  /// Names the state of the disk at this moment.
  virtual std::string getTrackingName() = 0;
  [[nodiscard]] virtual Common::Error getChangedExtents(const std::string& baseline, Fdisk::SectorExtent range,
                                                        std::vector<Fdisk::SectorExtent>& changed) = 0;
};

struct EmulatedDiskDescription {
  std::uint64_t key = 0;                 // the source's own, which stays with the disk
  std::string name;                      // by which identifiers name it
  Fdisk::SimpleDisk* sectors = nullptr;  // they belong to the source
  bool isReadOnly = false;
  bool isBootDisk = false;  // the emulated computer starts from it
};

class RefreshHandler {
 public:
  virtual ~RefreshHandler() = default;
  /// From any thread: disks came, went or have changed.
  virtual void refresh() = 0;
};

/// Disks are numbered from 1.
class EmulationSource {
 public:
  virtual ~EmulationSource() = default;

  virtual std::uint32_t getDiskCount() = 0;
  // Nothing for a disk that the source doesn't know, or whose changes it doesn't note.
  [[nodiscard]] virtual Common::Error lookupDiskByNumber(std::uint32_t number, std::unique_ptr<ProvidedDisk>& disk) = 0;
  [[nodiscard]] virtual Common::Error lookupDiskByName(const std::string& name,
                                                       std::unique_ptr<ProvidedDisk>& disk) = 0;
  [[nodiscard]] virtual Common::Error describeDisk(std::uint32_t number, EmulatedDiskDescription& disk) = 0;
  /// Fails for a disk that is gone.
  [[nodiscard]] virtual Common::Error checkDiskKey(std::uint64_t key) = 0;
  /// Whether the computer starts through UEFI.
  [[nodiscard]] virtual Common::Error getStartFlag(bool& isUefi) = 0;
  virtual std::string getName() = 0;

  virtual void registerRefreshHandler(RefreshHandler& handler) = 0;
  /// It neither runs nor will run afterwards.
  virtual void unregisterRefreshHandler(RefreshHandler& handler) = 0;
};
