// The note in sector 0 of some disks of where a boot-time component finds its loader.
#pragma once

#include <cstdint>

#include "common/error.h"
#include "engine/model/stddisk.h"

class holder;

/// Which disk is asked for the note.
enum class BootNoteOn {
  bootDisk,  // the BIOS's first disk, whose note names the loader's
  ownDisk    // the loader's own, for the time when it is the first one
};

/// A note that leads into a range of sectors. Without this, it would still lead there when something else lies in them.
class adv_boot_ext {
 public:
  explicit adv_boot_ext(BootNoteOn place) : place_(place) {}
  adv_boot_ext(const adv_boot_ext&) = delete;
  adv_boot_ext& operator=(const adv_boot_ext&) = delete;

  /// A note that leads nowhere. The flag tells the component that its loader is gone for good.
  void init(bool isLoaderGone);
  /// skipBootDisk: the BIOS's first disk isn't asked as the loader's own, for it is asked as the first one anyway.
  void locate(stddisk& disk, std::uint64_t firstSector, std::uint64_t sectorCount, bool skipBootDisk = true);
  void locateForHolder(const holder& partition, bool skipBootDisk = true);
  /// A new note for that disk.
  void pointTo(stddisk& noteDisk, std::uint8_t biosDrive, std::uint32_t loaderSector);
  bool isFound() const { return noteDisk_; }
  const AdvancedBootRecord& record() const { return record_; }
  /// Makes the note on its disk lead nowhere. Other bytes stay, and so do all when boot code stands there by now.
  /// With noWrite only the disk's model changes.
  [[nodiscard]] Common::Error disable(bool noWrite, bool isLoaderGone);
  /// When the loader is overwritten: it is gone for the disk that starts the computer.
  [[nodiscard]] Common::Error disable() { return disable(false, place_ == BootNoteOn::bootDisk); }
  /// Stores the note in its disk's model and, unless noWrite, in sector 0, where it never replaces boot code. With a
  /// buffer of 512 bytes, the new sector goes there and the disk stays as it is.
  [[nodiscard]] Common::Error write(bool noWrite, void* buffer = nullptr);

 private:
  const BootNoteOn place_;
  stddisk* noteDisk_ = nullptr;
  AdvancedBootRecord record_;
};

bool holderHoldsLoader(const holder& partition);
