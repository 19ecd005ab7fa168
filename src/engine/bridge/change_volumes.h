// Finds dynamic volumes in the partitioning core, and makes and deletes them there at once.
#pragma once

#include <memory>

#include "engine/bridge/volume_record.h"
#include "engine/model/volume_extent.h"
#include "fdisk/core/computer.h"

class holder;
class stddisk;

namespace Fdisk::Old {

class LdmFound : public PSDriverVisitor {
 public:
  void visitLdmDriver(DiskGroupDriver&) override { found = true; }
  bool found = false;
};

/// A volume with a piece in exactly this place.
class LdmPortionLocatorByLocation : public LocationVisitor {
 public:
  explicit LdmPortionLocatorByLocation(const VolumeExtent& target) : target_(target) {}
  void visitLdm(LdmLocation& location) override;
  bool found = false;

 private:
  VolumeExtent target_;
};

/// A volume with a piece where the record's first member lies.
class LdmPortionLocatorByVCC : public LocationVisitor {
 public:
  explicit LdmPortionLocatorByVCC(const VolumeRecord& target) : target_(target) {}
  void visitLdm(LdmLocation& location) override;
  bool found = false;

 private:
  const VolumeRecord& target_;
};

/// The first portion of the layer after whose visit the locator has found something, or null.
template <class Locator>
const PSPortion* findPortion(const PortionMap& layer, Locator locator) {
  for (const auto& [id, portion] : layer) {
    locator.found = false;
    portion.location().accept(locator);
    if (locator.found) return &portion;
  }
  return nullptr;
}

/// Null when the computer has no dynamic disks.
PSDriver* findLdmDriver(Computer& core);

/// Gives the record of what was made. All disks of the group are locked meanwhile, and read anew afterwards.
[[nodiscard]] Common::Error createVolumeNow(Computer& core, const VolumeRecord& wanted,
                                            std::unique_ptr<VolumeRecord>& made);
/// The engine may have read the disks anew afterwards, and the holder be gone.
[[nodiscard]] Common::Error deleteVolumeNow(const holder& volume);

}  // namespace Fdisk::Old

namespace Fdisk {

/// The disk group of a computer; the first that has a GUID.
class ParameterExtractor : public LocationVisitor {
 public:
  void visitLdm(LdmLocation& location) override;

  bool found = false;
  Common::Guid groupGuid;
  std::string groupName;
};

// Zero and empty without dynamic disks. They throw when nothing has been read.
Common::Guid getLdmGroupGuid(Computer& core);
std::string getLdmGroupName(Computer& core);

}  // namespace Fdisk
