/*
 * Makes drivers from a table of makers and owns them by id. The constructor enters the makers of
 * the three schemes, and callers can change that table. createDrivers keeps what it makes, whereas
 * makeDriver gives the driver away. After the drivers have read the disks, prune drops those
 * without tables, and findDriver then answers null for their schemes.
 */
#include "fdisk/core/driver_factory.h"

#include "fdisk/core/raw_driver.h"
#include "fdisk/core_errors.h"
#include "fdisk/gpt/gpt_driver.h"
#include "fdisk/ldm/driver/ldm_driver.h"
#include "fdisk/mbr/mbr_driver.h"

namespace Fdisk {

PSDriverFactory::PSDriverFactory(std::uint32_t stageId, std::uint32_t computerId)
    : stageId_(stageId), computerId_(computerId) {
  makers[Scheme::mbr] = [] { return std::make_unique<PSMbrDriver>(); };
  makers[Scheme::gpt] = [] { return std::make_unique<PSGptDriver>(); };
  makers[Scheme::ldm] = [] { return std::make_unique<PSLdmDriver>(); };
  reset();
}

void PSDriverFactory::reset() {
  drivers_.clear();
  driverIds_.clear();
  rawDriver_ = std::make_unique<PSRawDriver>();
}

std::unique_ptr<PSDriver> PSDriverFactory::makeDriver(Scheme scheme) const {
  const auto maker = makers.find(scheme);
  if (maker == makers.end()) throw Error(ErrorCode::noDriver);
  std::unique_ptr<PSDriver> driver = maker->second();
  driver->properties.set(Keys::stageId, stageId_);
  driver->properties.set(Keys::computerId, computerId_);
  return driver;
}

// The map is sorted by Scheme, so the list comes out as MBR, GPT, LDM. The pointers in it are good
// until reset or prune deletes their drivers.
std::list<PSDriver*> PSDriverFactory::createDrivers() {
  std::list<PSDriver*> made;
  for (const auto& [scheme, maker] : makers) {
    std::unique_ptr<PSDriver> driver = makeDriver(scheme);
    // A second call without reset keeps the earlier drivers, but findDriver then knows only the
    // newer ones.
    const std::uint32_t id = driverIds_[scheme] = driver->id();
    made.push_back(driver.get());
    drivers_[id] = std::move(driver);
  }
  return made;
}

void PSDriverFactory::prune() {
  std::erase_if(drivers_, [](const Drivers::value_type& entry) {
    // A driver that names no location is kept, as nothing tells whether it has tables.
    const PSDriver::Location* tables = entry.second->GetLocation();
    return tables && tables->getStoreDisks().empty();
  });
}

PSDriver& PSDriverFactory::getDriver(std::uint32_t id) const {
  // The raw driver isn't in the map, so its id is compared first.
  if (id == rawDriver_->id()) return *rawDriver_;
  const auto found = drivers_.find(id);
  if (found == drivers_.end()) throw Error(ErrorCode::noDriver);
  return *found->second;
}

PSDriver* PSDriverFactory::findDriver(Scheme scheme) const {
  const auto id = driverIds_.find(scheme);
  // prune leaves the ids of deleted drivers in driverIds_, hence the second look into drivers_.
  return id != driverIds_.end() && drivers_.contains(id->second) ? &getDriver(id->second) : nullptr;
}

}  // namespace Fdisk
