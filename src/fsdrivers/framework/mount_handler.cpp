#include "fsdrivers/framework/mount_handler.h"

#include "common/trace.h"
#include "fsdrivers/framework/driver.h"

namespace {

/// It holds no references: a driver leaves it with its last one.
struct MountedDrivers {
  Common::CriticalSection lock;
  std::map<FileSystemMountHandler::Place, FileSystemDriver*> byPlace;
};

/// Never destroyed, for static objects may hold drivers.
MountedDrivers& mounted() {
  static MountedDrivers& drivers = *new MountedDrivers;
  return drivers;
}

/// For failures that have no caller left to go to. The volume stays marked for a check.
void logFailure(const Common::Error& error) {
  constexpr int errorLevel = 4;
  if (error.failed()) traceText(errorLevel, error);
}

}  // namespace

DriverPtr FileSystemMountHandler::Share(Place place, const std::function<DriverPtr(Mount&)>& open) {
  [[maybe_unused]] static const int flushesAtExit = std::atexit(flushMountedDrivers);
  const Common::ScopedLock lock(mounted().lock);
  if (const auto found = mounted().byPlace.find(place); found != mounted().byPlace.end()) return found->second;

  Mount mount;
  DriverPtr driver = open(mount);
  if (!driver) return nullptr;
  driver->mount_ = std::move(mount);
  mounted().byPlace.emplace(place, driver.get());
  return driver;
}

Common::Error FileSystemMountHandler::RetireDrivers(const std::function<bool(Place)>& isChosen) {
  const Common::ScopedLock lock(mounted().lock);
  std::vector<boost::intrusive_ptr<FileSystemMountHandler>> chosen;
  for (const auto& [place, driver] : mounted().byPlace) {
    if (isChosen(place)) chosen.emplace_back(driver);
  }
  std::erase_if(mounted().byPlace, [&](const auto& entry) { return isChosen(entry.first); });

  Common::Error first;
  for (const auto& driver : chosen) {
    const Common::Error error = driver->Retire();
    logFailure(error);
    if (first.ok()) first = error;
  }
  return first;
}

void FileSystemMountHandler::Release() noexcept {
  for (std::uint32_t count = references_; count > 1;) {
    if (references_.compare_exchange_weak(count, count - 1)) return;
  }
  // Until the changes are written, nobody may take the driver from the table or probe its volume anew.
  const Common::ScopedLock lock(mounted().lock);
  if (--references_ != 0) return;
  std::erase_if(mounted().byPlace, [this](const auto& entry) { return entry.second == this; });
  logFailure(Retire());
  delete this;
}

void flushMountedDrivers() {
  const Common::ScopedLock lock(mounted().lock);
  for (const auto& [place, driver] : mounted().byPlace) {
    logFailure(static_cast<FileSystemMountHandler*>(driver)->TryFlush());
  }
}
