// Has the Virtual Disk Service change dynamic disks, so that Windows knows of it at once.
#pragma once

#include <map>

#include "fdisk/ldm/group/changes.h"
#include "fdisk/ldm/group/computer.h"
#include "fdisk/ldm/vds/context.h"

namespace Fdisk::Vds {

/// Who changes dynamic disks.
enum class LdmWay : std::uint32_t {
  Refused = 0,      // nobody may
  Unavailable = 1,  // only Windows may, and can't
  OwnDatabase = 4,  // this program
  Vds = 6
};

/// What an operation touches.
struct LdmWayRequest {
  bool windowsWayAllowed = false;
  const Ldm::LdmDiskGroup* group = nullptr;
  const Ldm::LdmDiskGroup* otherGroup = nullptr;  // where something goes to
  const Ldm::LdmDisk* disk = nullptr;
  std::uint64_t volumeRid = 0;  // 0: none
  Ldm::SpaceRequests requests;
};

/// For one driver. It knows the service's objects that stand for disks, groups, volumes and plexes since the last
/// binding.
class VdsClient {
 public:
  /// The numbers are the properties "DiskNumber" of the disks, by their ids. All three must outlive the client.
  VdsClient(Ldm::LdmComputer& computer, const DM::SectorDisks& disks,
            const std::map<std::uint32_t, std::uint32_t>& diskNumbers)
      : computer_(computer), disks_(disks), diskNumbers_(diskNumbers) {}

  /// Starts the service, unless it was before. Answers Vds if it can be used, else OwnDatabase.
  LdmWay initVds();
  /// Reads the service's view and finds all objects anew.
  [[nodiscard]] Common::Error bindVds();

  /// Throws Ldm::Error when the service is to change what it doesn't know.
  LdmWay chooseLdmWay(const LdmWayRequest& request, std::uint32_t platformFlags);

  /// Of the request only the type and the space count. Reads the group anew and answers the volume's RID.
  [[nodiscard]] Common::Error VdsCreateVolume(Ldm::LdmDiskGroup& group, const Ldm::VolumeRequest& request,
                                              std::uint64_t& volumeRid);
  /// A drive letter, or a folder on a drive.
  [[nodiscard]] Common::Error addVdsAccessPath(const Ldm::LdmDiskGroup& group, std::uint64_t volumeRid,
                                               std::string path);
  [[nodiscard]] Common::Error deleteVdsVolume(Ldm::LdmDiskGroup& group, std::uint64_t volumeRid);
  [[nodiscard]] Common::Error moveDiskToGroupPack(const Ldm::LdmDiskGroup& group, const Ldm::LdmDisk& disk);
  [[nodiscard]] Common::Error moveDiskToNewPack(const Ldm::LdmDisk& disk);
  [[nodiscard]] Common::Error migrateVdsDisk(const Id& disk, const Id& targetPack);

  // All zero for what isn't bound.
  Id bindingOf(const Ldm::LdmDisk& disk) const;
  Id bindingOf(const Ldm::LdmDiskGroup& group) const;
  Id bindingOf(const Ldm::LdmDiskGroup& group, std::uint64_t rid) const;

 private:
  // Groups go by their numbers: two can have one GUID, and then also the same RIDs.
  using RecordKey = std::pair<std::uint32_t, std::uint64_t>;

  void bindDisks(Service& service);
  void bindPack(Pack& pack);
  void bindGroups(SoftwareProvider& provider);
  void bindVolumes(const Ldm::LdmDiskGroup& group, SoftwareProvider& provider);
  void bindPlex(const Ldm::LdmDiskGroup& group, const Ldm::Vblk& plex, SoftwareProvider& provider);
  std::shared_ptr<Pack> findVdsPack(const Ldm::LdmDiskGroup& group) const;
  const Ldm::Vblk* findVolumeRecordByVdsId(const Ldm::LdmDiskGroup& group, const Id& id) const;
  std::shared_ptr<Volume> findVdsVolume(const Ldm::LdmDiskGroup& group, std::uint64_t volumeRid) const;
  bool isBound(const LdmWayRequest& request) const;

  Ldm::LdmComputer& computer_;
  const DM::SectorDisks& disks_;
  const std::map<std::uint32_t, std::uint32_t>& diskNumbers_;
  bool vdsReady_ = false;  // the service was asked for, whether it started or not
  std::map<std::uint32_t, Id> boundDisks_;
  std::map<std::uint32_t, Id> boundGroups_;
  std::map<RecordKey, Id> boundRecords_;
};

}  // namespace Fdisk::Vds
