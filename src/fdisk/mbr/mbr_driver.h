// The driver of MBR disks. Protective and dynamic entries are partitions like any other here: later drivers claim them.
#pragma once

#include <functional>
#include <set>

#include "fdisk/core/driver.h"
#include "fdisk/mbr/mbr_disk_image.h"

namespace Fdisk {

/// A partition keeps its portion's id through all changes; a gap gets a new one with each.
class PSMbrDriver final : public PSDriver {
 public:
  class StoreMbrLocation final : public Location {
   public:
    explicit StoreMbrLocation(const PSMbrDriver& driver) : driver_(driver) {}
    PortionMap getStoreDisks() const override;
    /// The extended tables as they are on the disks now. Throws when one can't be read.
    Sectors getStoreSectors() const override;

   private:
    const PSMbrDriver& driver_;
  };

  PSMbrDriver() = default;
  PSMbrDriver(const PSMbrDriver&) = delete;
  PSMbrDriver& operator=(const PSMbrDriver&) = delete;

  void Accept(PSDriverVisitor& visitor) override { visitor.visitMbrDriver(*this); }
  /// A disk whose tables can't all be read passes through as a whole.
  Common::Error ProcessDisks(const PortionMap& rawLayer, const PortionMap& headLayer) override;
  const PortionMap& GetLayer() const override { return portions_; }
  const Location* GetLocation() override { return &location_; }
  Common::Error CheckUnchanged(std::uint32_t diskId) override;

  // The first two leave a disk alone whose table they have read.
  Common::Error InitDisks(PSDriverFactory*, const PortionMap&, const PortionMap& portions, const Parameters&) override;
  Common::Error ConvertDisks(PSDriverFactory*, const DiskMap& disks, const PortionMap&, const Parameters&) override;
  Common::Error ClearDisks(PSDriverFactory*, const PortionMap&, const PortionMap& portions, const Parameters&) override;
  Common::Error RemoveDisks(PSDriverFactory*, const DiskMap& disks, const PortionMap&, const Parameters&) override;

  /// Needs "DiskID", "Start", "Size", "Type" and "PrimaryFlag". Aligns unless "BeginAligned" and "EndAligned" say no.
  Created CreatePortion(const Parameters& parameters) override;
  Common::Error DeletePortion(const Parameters& parameters) override;
  /// Takes "Start", "Size", "Type", "HiddenFlag", "PrimaryFlag" and "ActiveBootStatus", and aligns nothing.
  Common::Error ChangePortion(const Parameters& parameters) override;
  Common::Error CheckCommit() const override;
  Common::Error Commit() override;

 private:
  using Start = std::pair<std::uint32_t, std::uint64_t>;  // disk and sector

  Start startOfPortion(const Parameters& parameters) const;
  void edit(std::uint32_t diskId, const std::function<void(MbrDiskImage&)>& change);
  void makeEmpty(std::uint32_t diskId, SimpleDisk& disk);
  void makeBlank(std::uint32_t diskId, SimpleDisk& disk);
  PSPortion portionOf(std::uint32_t diskId, const MbrDiskImage& image, const MbrRecord& record) const;
  void rebuildLayer();

  PortionMap portions_;
  PortionMap disks_;  // the layer below
  std::map<Start, std::uint32_t> portionIds_;
  std::map<std::uint32_t, MbrDiskImage> images_;
  std::set<std::uint32_t> newTables_;  // disks whose table has still to take the place of what they hold
  StoreMbrLocation location_{*this};
};

}  // namespace Fdisk
