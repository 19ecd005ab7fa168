// Makes and owns the drivers of one computer.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>

#include "fdisk/core/driver.h"

namespace Fdisk {

/// In the order of their layers.
enum class Scheme { mbr, gpt, ldm };

class PSDriverFactory {
 public:
  using Drivers = std::map<std::uint32_t, std::unique_ptr<PSDriver>>;
  using Maker = std::function<std::unique_ptr<PSDriver>()>;

  PSDriverFactory(std::uint32_t stageId, std::uint32_t computerId);
  virtual ~PSDriverFactory() = default;

  /// Deletes all drivers and makes a new raw one.
  void reset();
  /// Makes and keeps a driver of each scheme.
  std::list<PSDriver*> createDrivers();
  /// Deletes those that have tables on no disk.
  void prune();

  /// Throws for an unknown id.
  PSDriver& getDriver(std::uint32_t id) const;
  PSDriver& rawDriver() const { return *rawDriver_; }
  /// By id, without the raw one.
  const Drivers& drivers() const { return drivers_; }
  /// Null when no disk has the scheme.
  PSDriver* findDriver(Scheme scheme) const;
  /// One that has read nothing and isn't kept here: for disks that are to get the scheme. Throws without a maker.
  std::unique_ptr<PSDriver> makeDriver(Scheme scheme) const;

  std::map<Scheme, Maker> makers;

 private:
  Drivers drivers_;
  std::map<Scheme, std::uint32_t> driverIds_;
  std::unique_ptr<PSDriver> rawDriver_;
  std::uint32_t stageId_;
  std::uint32_t computerId_;
};

}  // namespace Fdisk
