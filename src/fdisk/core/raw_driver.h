// The lowest layer: one portion for each disk whose first sector can be read.
#pragma once

#include "fdisk/core/driver.h"
#include "fdisk/format/mbr.h"

namespace Fdisk {

class PSRawDriver final : public PSDriver {
 public:
  void Accept(PSDriverVisitor& visitor) override { visitor.visitRawDriver(*this); }
  /// The given layer is what its own begins with.
  Common::Error ProcessRawDisks(const DiskMap& disks, const PortionMap& layer) override;
  const PortionMap& GetLayer() const override { return layer_; }
  /// Notices a table that somebody has put on a disk which had none.
  Common::Error CheckUnchanged(std::uint32_t diskId) override;

  Created CreatePortion(const Parameters&) override;
  Common::Error DeletePortion(const Parameters&) override;
  Common::Error ChangePortion(const Parameters&) override;
  Common::Error Commit() override;

 private:
  PortionMap layer_;
  std::map<std::uint32_t, Format::MbrSector> firstSectors_;
};

}  // namespace Fdisk
