// The driver of dynamic disks. Each volume of a disk group is a portion of its layer.
#pragma once

#include <memory>
#include <set>

#include "fdisk/core/driver.h"
#include "fdisk/ldm/group/changes.h"
#include "fdisk/ldm/group/computer.h"
#include "fdisk/ldm/vds/client.h"
#include "fdisk/mapper/mapper_io.h"

namespace Fdisk {

/// Changes are made in memory, and reach the disks with the commit: the whole database of each changed group, then the
/// partition tables that follow it. "RealOperation" says whether a change is to be committed at all, or only shown.
/// Where Windows' Virtual Disk Service makes or deletes a volume, or converts a disk, that has happened at once.
class PSLdmDriver final : public DiskGroupDriver {
 public:
  /// The databases, with the headers that lead to them.
  class LdmDriverLocation final : public Location {
   public:
    explicit LdmDriverLocation(const PSLdmDriver& driver) : driver_(driver) {}
    PortionMap getStoreDisks() const override;
    Sectors getStoreSectors() const override;

   private:
    const PSLdmDriver& driver_;
  };

  PSLdmDriver() = default;

  /// Of the groups and the layer as they are now. It has read nothing by itself.
  std::unique_ptr<PSDriver> Clone() const override;
  Common::Error ProcessDisks(const PortionMap& rawLayer, const PortionMap& headLayer) override;
  /// Reads these disks, whatever the layer says of them.
  Common::Error ProcessRawDisks(const DiskMap& disks, const PortionMap& headLayer) override;
  Common::Error ReprocessLayer(const PortionMap& headLayer) override;
  const PortionMap& GetLayer() const override { return ldmLayer_; }
  const Location* GetLocation() override { return &location_; }
  bool QueryState() const override { return hasChanged_; }
  Common::Error CheckUnchanged(std::uint32_t diskId) override;
  DiskGroups GetDiskGroups() override;

  Common::Error InitDisks(PSDriverFactory* factory, const PortionMap& rawLayer, const PortionMap& portions,
                          const Parameters& parameters) override;
  /// Makes the disks on which the portions lie dynamic, in the first group or in a new one. Each partition becomes a
  /// volume. Everything is checked before anything changes.
  Common::Error ConvertDisks(PSDriverFactory* factory, const DiskMap& disks, const PortionMap& portions,
                             const Parameters& parameters) override;
  /// Takes the disk "DiskID" out of its group, or all of these without one: with "RemoveCleanup" also what its volumes
  /// have there, which is only planned without "RealOperation"; else only if it has none.
  Common::Error ClearDisks(PSDriverFactory* factory, const PortionMap& rawLayer, const PortionMap& portions,
                           const Parameters& parameters) override;
  Common::Error RemoveDisks(PSDriverFactory* factory, const DiskMap& disks, const PortionMap& portions,
                            const Parameters& parameters) override;

  /// Needs "VolumeType", "VolumeSize" and "OpRequest", which may be empty: then the disks are chosen by "AutoStrategy".
  Created CreatePortion(const Parameters& parameters) override;
  Common::Error DeletePortion(const Parameters& parameters) override;
  /// One kind of change: "ReactivateVolume", "RemoveMirror", "ReplaceColumn", "AddMirror", or else "DriveHint" and
  /// "VolumeSize".
  Common::Error ChangePortion(const Parameters& parameters) override;
  Common::Error Commit() override;

 private:
  using Group = Ldm::LdmDiskGroup;
  struct ConvertedDisk {
    std::uint32_t groupNumber;
    std::uint64_t diskRid;
    std::uint32_t diskId;
    PSDriver* tables;
  };

  void noteDamage(const DiskMap& disks);
  void buildLdmLayer();
  bool isOutdated(const Group& group, const Ldm::LdmVolume& volume) const;
  PSPortion portionOf(const Group& group, const Ldm::LdmVolume& volume) const;
  bool isClaimed(const PSPortion& portion) const;

  const LdmLocation& volumeAt(std::uint32_t portionId) const;
  Group& groupOf(std::uint32_t portionId);
  Ldm::SpaceRequests spaceRequestsOf(const Parameters& parameters, const Group* expected) const;
  void reactivateVolume(Group& group, std::uint64_t volumeRid) const;
  void changeVolume(Group& group, std::uint64_t volumeRid, const Parameters& parameters) const;
  void takeOver(Group& group, Group changed, bool isReal);
  /// Or a change by the service would lose what was changed here.
  bool isStored() const { return toStore_.empty() && leaving_.empty(); }
  bool createsByService(const Group& group, Ldm::VolumeRequest& request, const Parameters& parameters);
  Created createByService(Group& group, Ldm::VolumeRequest request, const std::string& driveHint);
  void convertByService(std::uint32_t diskId);
  Common::Error storeGroups();
  Common::Error commitTables();
  void takeBack(const ConvertedDisk& converted);
  void releaseDisk(std::uint32_t diskId, PSDriverFactory& factory, const Parameters& parameters);

  Ldm::LdmComputer computer_;
  PortionMap ldmLayer_;
  PortionMap headLayer_;
  PortionMap rawLayer_;
  DM::SectorDisks sectorDisks_;
  std::map<std::uint32_t, std::uint32_t> diskNumbers_;
  Vds::VdsClient service_{computer_, sectorDisks_, diskNumbers_};
  std::vector<std::shared_ptr<DiskMissing>> missingDisks_;
  std::set<std::uint32_t> toStore_;  // the numbers of groups
  // Since the last commit.
  std::vector<ConvertedDisk> converted_;
  std::vector<Ldm::LdmDisk> leaving_;  // to lose their headers once their group is stored without them
  std::set<PSDriver*> tables_;         // to follow the database
  bool hasChanged_ = false;  // made or changed a volume, or released a disk: the service makes no more volumes
  LdmDriverLocation location_{*this};
};

}  // namespace Fdisk
