// A start menu of Windows, whichever form it has: boot.ini or a BCD store.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/error.h"
#include "common/guid.h"

namespace kel {

/// What an entry's device says of its partition. Each form of menu fills the fields that it has.
struct nt_boot_device_location {
  static constexpr std::uint32_t sectorSize = 512;  // of startSector, whatever the disk's is

  std::optional<std::uint32_t> biosNumber;
  std::optional<std::uint32_t> partitionNumber;  // in nt_boot_parser::partitionNumbering
  std::optional<std::uint32_t> diskSignature;
  std::optional<std::uint64_t> startSector;
  std::optional<Common::Guid> diskGuid;
  std::optional<Common::Guid> partitionGuid;

  bool operator==(const nt_boot_device_location&) const = default;
  bool isEmpty() const { return *this == nt_boot_device_location{}; }
};

enum DeviceSelector : std::uint32_t {
  OsDevice = 0,           // holds the system
  ApplicationDevice = 1,  // holds the loader
  ExtraDevice = 2
};

enum LoaderKind : std::uint32_t { LoaderBios = 0, LoaderEfi = 1 };

/// All false for a plain partition.
struct DeviceClass {
  bool isBoot = false;         // the one that the boot manager was started from
  bool isShortLocate = false;  // to be searched for
  bool isWrapped = false;      // an image in a file of a partition
  bool isLongLocate = false;   // to be searched for within such an image

  bool operator==(const DeviceClass&) const = default;
};

/// Must not outlive its parser.
class nt_boot_entry {
 public:
  virtual ~nt_boot_entry() = default;

  /// What the menu calls it by: a GUID in braces, or an ARC path.
  virtual Common::WString identifier() const = 0;
  virtual Common::WString description() const = 0;

  /// Makes the device a partition of this style that names none yet.
  [[nodiscard]] virtual bool resetDevice(DeviceSelector which, bool mbrStyle) = 0;
  virtual DeviceClass deviceClass(DeviceSelector which) const = 0;
  virtual nt_boot_device_location deviceLocation(DeviceSelector which) const = 0;
  /// Writes the fields that are present.
  [[nodiscard]] virtual Common::Error setDeviceLocation(DeviceSelector which,
                                                        const nt_boot_device_location& location) = 0;
  /// The image's path on the partition that a wrapped device names.
  virtual Common::WString wrappedFile(DeviceSelector which) const = 0;

  virtual Common::WString loaderPath() const = 0;
  virtual std::optional<LoaderKind> loaderKind() const = 0;
  [[nodiscard]] virtual bool setLoaderKind(LoaderKind kind) = 0;

  /// The same for two entries that start the same system.
  virtual std::string identityText() const = 0;
  /// Without a leading backslash.
  virtual Common::WString systemRoot() const = 0;
  /// With its drive letter.
  virtual Common::WString bootSectorFile() const = 0;

  virtual bool isWindowsLoader() const = 0;
  /// Whether it starts ntldr, which shows boot.ini.
  virtual bool isLegacyLoaderChain() const = 0;
  virtual bool isBootSectorEntry() const = 0;
  virtual bool hasDevice() const = 0;
  [[nodiscard]] virtual Common::Error reservedOperation() = 0;
};
using MenuEntryPtr = std::shared_ptr<nt_boot_entry>;

/// Walks the entries that the menu had when it was made. A fresh one stands on the first.
class nt_boot_iterator {
 public:
  explicit nt_boot_iterator(std::vector<MenuEntryPtr> entries) : entries_(std::move(entries)) {}

  void reservedOperation() {}
  void next() { ++position_; }
  bool isValid() const { return position_ < entries_.size(); }
  MenuEntryPtr current() const { return isValid() ? entries_[position_] : nullptr; }

  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

 private:
  std::vector<MenuEntryPtr> entries_;
  std::size_t position_ = 0;
};

/// A change is in the file when the operation that made it returns.
class nt_boot_parser {
 public:
  virtual ~nt_boot_parser() = default;

  virtual MenuEntryPtr defaultEntry() = 0;
  /// Only a BCD store has one.
  virtual MenuEntryPtr bootManagerEntry() = 0;

  [[nodiscard]] virtual bool setDefaultEntry(const nt_boot_entry& entry) = 0;
  /// Keeps the present default for restoreDefaultEntry.
  [[nodiscard]] virtual bool setDefaultEntryKeepingPrevious(const nt_boot_entry& entry) = 0;
  [[nodiscard]] virtual bool setBootOnce(const nt_boot_entry& entry) = 0;
  [[nodiscard]] virtual bool restoreDefaultEntry() = 0;
  [[nodiscard]] virtual bool setTimeout(std::uint32_t seconds) = 0;
  [[nodiscard]] virtual bool setTimeoutKeepingPrevious(std::uint32_t seconds) = 0;
  [[nodiscard]] virtual bool restoreTimeout() = 0;

  /// Null when the menu isn't open. Those of a BCD store are all its objects, not only the ones that the menu shows.
  virtual std::unique_ptr<nt_boot_iterator> entries() = 0;
  /// An entry for Windows on UEFI, at the end of the menu, whose devices name no partition yet.
  [[nodiscard]] virtual Common::Error createEntry(const Common::WString& description, MenuEntryPtr& entry) = 0;
  [[nodiscard]] virtual Common::Error removeEntry(const nt_boot_entry& entry) = 0;
  [[nodiscard]] virtual Common::Error reservedOperation() = 0;

  /// The scheme of partition_info::getNumber that its entries count by; numberingSchemes when that isn't known.
  virtual std::uint32_t partitionNumbering() = 0;

  /// The changes that the function makes reach the file at its end, all or none.
  [[nodiscard]] virtual Common::Error writeTogether(const std::function<void()>& changes) = 0;
};
using MenuPtr = std::shared_ptr<nt_boot_parser>;

}  // namespace kel
