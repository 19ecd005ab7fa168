// A computer of the core: its disks, the layers over them and the drivers that make those.
#pragma once

#include <compare>
#include <list>
#include <map>
#include <memory>
#include <vector>

#include "fdisk/core/driver_factory.h"
#include "fdisk/core/manager.h"

namespace Fdisk {

struct InterfaceAddress {
  HDInterfaceType type{};
  std::uint32_t host = 0, bus = 0, target = 0;

  auto operator<=>(const InterfaceAddress&) const = default;
};

/// Sectors of a disk that are to fail.
struct SimulationEntry {
  enum Kind : std::uint32_t { aborted, sometimesAborted, damaged, sometimesDamaged };

  IoOp operation = IoOp::Read;
  std::uint64_t first = 0;
  std::uint64_t count = 0;
  std::uint32_t mode = 0;  // of damage: an ErrorSimulation::Damage
  Kind kind = aborted;
};

/// Sectors that are to get a file system, and the properties of their volume.
struct FormatTarget {
  const NamedVars::VarContainer& properties;
  SimpleDisk& disk;
};

class Computer : public IdObject, public PropertyObject {
 public:
  using Objects = std::map<std::uint32_t, std::unique_ptr<IdObject>>;

  explicit Computer(std::uint32_t stageId);
  ~Computer() override;
  Computer(const Computer&) = delete;
  Computer& operator=(const Computer&) = delete;

  /// Finds the disks anew and reads them. This one has only those that it was given.
  virtual void refresh() {}
  /// After disks were written, or may have been.
  virtual void readAfterChange() { psManager_.refresh(PSManager::rebuildAfterChange); }

  // The core knows no file system: a computer that does overrides both.
  /// Whether format would refuse so many sectors. Touches no disk.
  [[nodiscard]] virtual Common::Error checkFormat(std::uint32_t sectorSize, std::uint64_t sectors,
                                                  const Parameters& parameters);
  [[nodiscard]] virtual Common::Error format(const FormatTarget& target, const Parameters& parameters);

  std::uint32_t stageId() const { return stageId_; }
  PSManager& psManager() { return psManager_; }
  PSDriverFactory& driverFactory() { return driverFactory_; }
  /// Layers, drivers and the disks that these brought. They look into the disks, and so go whenever one of those does.
  void forgetLayers();

  /// Its own and those of drivers.
  const DiskMap& disks() const { return disks_; }
  /// Of its own, in the order of their adding.
  std::list<std::uint32_t> diskIds() const;
  /// Replaces one of the same id. Answers the id.
  std::uint32_t addDisk(std::unique_ptr<Disk> disk);
  /// The disk itself, unless the simulation table has its address.
  std::unique_ptr<Disk> attachErrorSimulator(std::unique_ptr<Disk> disk) const;
  /// Enters those that it doesn't have, without owning them.
  void mergeDisks(const DiskMap& others);
  void clearDisks();

  const Objects& objects() const { return objects_; }
  /// Replaces one of the same id. Answers the id; 0 for null.
  std::uint32_t putObject(std::unique_ptr<IdObject> object);
  void removeObject(std::uint32_t objectId) { objects_.erase(objectId); }
  void clearObjects() { objects_.clear(); }

  /// Holds for disks that are added from then on.
  std::map<InterfaceAddress, std::vector<SimulationEntry>> simulationTable;

 private:
  std::uint32_t stageId_;
  std::list<std::unique_ptr<Disk>> ownDisks_;
  DiskMap disks_;
  Objects objects_;
  PSDriverFactory driverFactory_;
  PSManager psManager_;
};

}  // namespace Fdisk
