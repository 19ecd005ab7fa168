// The sector with which a BIOS starts GRUB: how to tell it, and how to change it.
#pragma once

#include "boot/grub/grub_layout.h"
#include "boot/grub/image_bytes.h"

namespace kel {

/// Where GRUB 2's boot sector finds the first sector of the core image.
struct CorePointer {
  static constexpr std::size_t offset = 0x5A;

  le16 loadAddress;
  le64 sector;
  std::uint8_t drive;
};
static_assert(sizeof(CorePointer) == 11);

/// Where stage 1 of GRUB legacy finds the first sector of the next stage.
struct StagePointer {
  static constexpr std::size_t offset = 0x40;

  std::uint8_t drive;
  std::uint8_t forcesLba;
  le16 loadAddress;
  le32 sector;
  le16 segment;
};
static_assert(sizeof(StagePointer) == 10);

template <class Pointer>
Pointer pointerIn(std::string_view bootSector) {
  return fieldAt<Pointer>(bootSector, Pointer::offset);
}

/// The address of the segment, with the old one's distance from its own.
inline std::uint16_t loadAddressOf(std::uint16_t segment, const le16& old) {
  return static_cast<std::uint16_t>(segment * paragraph + old.value() % paragraph);
}

bool isGrubLegacyStage1(std::string_view sector);
bool isGrub2BootImage(std::string_view sector);

/// Sector 0. Throws the disk's error.
std::string readBootSector(Fdisk::SimpleDisk& sectors);

/// The boot sector of a layout, while an activator changes its pointer.
class GrubBootSector {
 public:
  GrubBootSector(LayoutPtr layout, std::string sector)
      : layout_(std::move(layout)), saved_(sector), working_(std::move(sector)) {}

  /// Only the bytes that were changed: the table in the same sector may be newer than this copy. Throws a failure.
  void save();

 protected:
  void changeDrive(std::uint8_t& drive, std::uint8_t value) const;

  const LayoutPtr layout_;
  std::string saved_, working_;
};

}  // namespace kel
