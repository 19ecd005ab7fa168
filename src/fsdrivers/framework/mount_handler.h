// How long a driver lives, and the table that keeps two drivers from ever working on one volume.
#pragma once

#include <atomic>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <compare>
#include <cstdint>
#include <functional>
#include <memory>

#include "fdisk/simple_disk.h"
#include "platform/windows/directory.h"

class FileSystemDriver;
struct VolumeSource;
using DriverPtr = boost::intrusive_ptr<FileSystemDriver>;

class ReferenceCount {
 protected:
  std::atomic<std::uint32_t> references_{0};
};

/// A driver lives as long as a DriverPtr, a directory, a file or an iterator of it does.
class FileSystemMountHandler : public ReferenceCount {
 public:
  enum class Mode {
    any = 0,         // the running system's mount if there is one, else our own driver
    ownDrivers = 1,  // never the system's mount
    systemOnly = 2,
    forChanges = 3,  // as any, but an ext volume that our driver can't write is mounted where only we see it
  };

  /// The root directory of a partition of the disk model, or null and why. The probe is FileSystemDriverFactory::Probe.
  /// Looking writes nothing; changes are on the disk once the directory has answered a WriteBackRequest without error.
  /// It needs the model, so it is the engine that defines it: call it on the engine's thread.
  static std::unique_ptr<rio_dir> OpenPartition(DriverPtr (*probe)(const VolumeSource&, Common::Error&),
                                                std::uint32_t partitionId, Mode mode, Common::Error& why);

  /// Where a volume begins. One place can have two ids in the model.
  struct Place {
    std::uint32_t disk = 0;
    std::uint64_t firstSector = 0;
    auto operator<=>(const Place&) const = default;
  };

  /// What a driver is given to keep while it works on a partition.
  struct Mount {
    std::uint32_t partitionId = 0;
    std::unique_ptr<Fdisk::SimpleDisk> device;  // its end releases the lock on the volume
    /// Only for a partition's image: where it keeps a sector of the volume.
    std::function<std::uint64_t(std::uint64_t)> translateSector;
  };

  /// The driver that works there. Without one, `open` makes it and fills in its mount, or answers null.
  static DriverPtr Share(Place place, const std::function<DriverPtr(Mount&)>& open);
  /// Retires the drivers whose place is chosen, and answers the first failure to write their changes.
  [[nodiscard]] static Common::Error RetireDrivers(const std::function<bool(Place)>& isChosen);

  virtual ~FileSystemMountHandler() = default;
  /// Brings all changes to the disk. Throws.
  virtual void Flush() {}
  virtual std::unique_ptr<rio_dir> OpenRootDirectory() = 0;
  /// Doesn't look whether the directory exists. Null for what is no path.
  virtual std::unique_ptr<rio_dir> OpenDirectory(const char16_t* path) = 0;

  void AddReference() noexcept { ++references_; }
  void Release() noexcept;

 protected:
  /// Flushes and gives up the device. References that remain answer "not ready" from then on.
  [[nodiscard]] virtual Common::Error Retire() = 0;

  Mount mount_;

 private:
  friend void flushMountedDrivers();
  [[nodiscard]] virtual Common::Error TryFlush() = 0;
};

inline void intrusive_ptr_add_ref(FileSystemMountHandler* handler) noexcept { handler->AddReference(); }
inline void intrusive_ptr_release(FileSystemMountHandler* handler) noexcept { handler->Release(); }

/// Runs at the program's end, for drivers that somebody still holds.
void flushMountedDrivers();
