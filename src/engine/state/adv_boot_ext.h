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

  void locate(stddisk& disk, std::uint64_t firstSector, std::uint64_t sectorCount);
  bool isFound() const { return noteDisk_; }
  const AdvancedBootRecord& record() const { return record_; }
  /// Makes the note on its disk lead nowhere. Other bytes stay, and so do all when boot code stands there by now.
  [[nodiscard]] Common::Error disable();

 private:
  const BootNoteOn place_;
  stddisk* noteDisk_ = nullptr;
  AdvancedBootRecord record_;
};

bool holderHoldsLoader(const holder& partition);
