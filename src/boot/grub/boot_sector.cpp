/*
 * Recognises the boot sectors of both GRUB generations, and reads and rewrites sector 0 of a disk.
 * The opening jump, the signature and a text behind the jump must all fit. Changes gather in
 * working_ until save() merges what differs from saved_ into a freshly read sector.
 */
#include "boot/grub/boot_sector.h"

#include "boot/files/texts.h"
#include "boot/grub/grub_messages.h"
#include "boot/views/trace.h"
#include "fdisk/buffer.h"
#include "texts/grub.h"

namespace kel {
namespace {

/// Each version jumps over its own fields, and has its name among the messages behind them.
bool isBootSectorWith(std::string_view jump, std::size_t codeAt, std::size_t codeEnd, std::string_view sector) {
  // A short jump counts from behind its own two bytes: EB 48 lands on 2 + 0x48 = 74 and EB 63 on 2
  // + 0x63 = 101, the codeAt of each version.
  return sector.starts_with(jump) && partOf(sector, biosSectorSize - 2, 2) == "\x55\xAA" &&
         bufferContainsString(partOf(sector, codeAt, codeEnd - codeAt), "GRUB ");
}

}  // namespace

bool isGrubLegacyStage1(std::string_view sector) { return isBootSectorWith("\xEB\x48\x90", 74, 440, sector); }

bool isGrub2BootImage(std::string_view sector) { return isBootSectorWith("\xEB\x63\x90", 101, 446, sector); }

std::string readBootSector(Fdisk::SimpleDisk& sectors) {
  Fdisk::AlignedBuffer buffer(sectors.sectorSize());
  throwOnFailure(sectors.readExactly(0, buffer.data(), 1));
  return {reinterpret_cast<const char*>(buffer.data()), sectors.sectorSize()};
}

void GrubBootSector::save() {
  if (working_ == saved_) return trace("MBR is not changed");
  traceText(Text::stage1Saving, {});
  Fdisk::SimpleDisk& sectors = *layout_->simpleDisk();
  Fdisk::AlignedBuffer buffer(sectors.sectorSize());
  throwOnFailure(sectors.readExactly(0, buffer.data(), 1));
  for (std::size_t i = 0; i < std::min(working_.size(), buffer.size()); ++i) {
    if (working_[i] != saved_[i]) buffer.data()[i] = static_cast<std::byte>(working_[i]);
  }
  throwOnFailure(sectors.io(IoOp::Write, 0, buffer.data(), 1));
  throwOnFailure(sectors.sync());
  // Reached only after write and sync have succeeded. After a throw the two copies still differ,
  // so another save() tries again.
  saved_ = working_;
  trace("MBR saved");
}

void GrubBootSector::changeDrive(std::uint8_t& drive, std::uint8_t value) const {
  if (drive != value) traceMessage2(Text::bootDriveChanged, drive, value);
  drive = value;
}

}  // namespace kel
