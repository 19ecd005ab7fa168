// A disk as the core knows it: an id, properties, sectors and a lock.
#pragma once

#include <cstdint>
#include <map>

#include "fdisk/object_bases.h"

namespace Fdisk {

class Disk;
class LocationVisitor;
/// By disk id. Owns none.
using DiskMap = std::map<std::uint32_t, Disk*>;

class Disk : public IdObject, public PropertyObject {
 public:
  Disk();

  virtual void accept(LocationVisitor& visitor) = 0;
  /// A sector that can't be read is an error here, never zeros.
  virtual SimpleDisk& simpleDisk() = 0;
  [[nodiscard]] virtual Common::Error lock() = 0;
  [[nodiscard]] virtual Common::Error unlock() = 0;
  /// Fails while the running system uses any of these sectors, as it does those of a mounted volume.
  [[nodiscard]] virtual Common::Error checkUnused(std::uint64_t /*first*/, std::uint64_t /*count*/) { return {}; }
  /// Its tables may have been written: whoever else has read them is to read them again.
  [[nodiscard]] virtual Common::Error invalidate(const DiskMap& /*computerDisks*/) { return {}; }
};

/// Stands for a member of a disk group that isn't there. It refuses every access.
class DiskMissing : public Disk {
 public:
  void accept(LocationVisitor& visitor) override;
  SimpleDisk& simpleDisk() override { return view_; }
  Common::Error lock() override { return {}; }
  Common::Error unlock() override { return {}; }

 private:
  SimpleDiskRestricted view_{nullptr, SimpleDiskRestricted::refused};
};

}  // namespace Fdisk
