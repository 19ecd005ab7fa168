// The layers of one computer: the raw disks at the bottom, each driver's over the one before, the head layer on top.
#pragma once

#include <functional>
#include <list>
#include <map>

#include "fdisk/core/driver.h"

namespace Fdisk {

class Computer;

/// Its layers are copies: they show a change after the next refresh, which also ends all references into them.
class PSManager {
 public:
  enum RefreshMode : std::uint32_t { rebuildAll = 0, keepLayers = 1, rebuildAfterChange = 2 };
  using Layers = std::map<std::uint32_t, PortionMap>;
  /// Refuses by throwing.
  using PortionCheck = std::function<void(const PSPortion&)>;

  explicit PSManager(Computer& computer) : computer_(computer) {}
  virtual ~PSManager() = default;

  void refresh(std::uint32_t mode = rebuildAll);
  void clear();

  // These throw what they don't find.
  const PortionMap& getHeadLayer() const;
  const PortionMap& getRawLayer() const;
  /// In any layer.
  const PSPortion& findPortion(std::uint32_t portionId) const;
  const PSPortion& findHeadPortion(std::uint32_t portionId) const;

  /// By the id of the driver that made them.
  const Layers& layers() const { return layers_; }
  /// The drivers that have tables on a disk, from the bottom up.
  const std::list<std::uint32_t>& driverOrder() const { return driverOrder_; }
  /// Those of all drivers; of a disk, the lowest driver's.
  const PSDriver::Faults& faults() const { return faults_; }

  // Each goes to the driver that owns "PortionID" of the head layer and commits it. A portion that isn't there is
  // thrown; the driver's failure is the cause of the answer.
  // The check sees the portion as it will be, before the commit.
  [[nodiscard]] Created createPortion(const Parameters& parameters, const PortionCheck& check = {});
  [[nodiscard]] Common::Error deletePortion(const Parameters& parameters);
  [[nodiscard]] Common::Error changePortion(const Parameters& parameters, const PortionCheck& check = {});

 private:
  void rebuild();
  const PortionMap& layerOf(std::uint32_t driverId) const;
  Common::Error runAndCommit(const Parameters& parameters, const std::function<Common::Error(PSDriver&)>& change);

  Computer& computer_;
  Layers layers_;
  std::list<std::uint32_t> driverOrder_;
  PSDriver::Faults faults_;
  std::uint32_t rawLayerId_ = 0;
  std::uint32_t headLayerId_ = 0;
};

}  // namespace Fdisk
