/*
 * Answers the interfaces of the Virtual Disk Service from a group of dynamic disks on images. Its
 * objects keep only a reference to the FakeDiskService and the ids of what they stand for, and
 * they read the group from the disks at each question, so a change made through one is seen by the
 * others. Creating and removing volumes really alters the database on the images, while access
 * paths and migrations are merely noted for the test to look at. The FakeDiskService must outlive
 * the objects that it hands out.
 */
#include "support/disk_service.h"

#include "fdisk/ldm/group/store.h"
#include "fdisk/ldm/vds/context.h"

using namespace Fdisk::Vds;
using Fdisk::Ldm::LdmDiskGroup;
using Fdisk::Ldm::Vblk;

namespace {

/// Names for objects that the database has no GUIDs for.
Id idOf(char kind, std::uint64_t number) {
  // The first byte is the kind, and the last eight hold the number with its lowest byte at the
  // end. Disk 3 becomes 'd', then zeros, then 3. Other methods get a disk's number back from the
  // last byte alone, so it has to stay below 256.
  Id id{static_cast<std::uint8_t>(kind)};
  for (std::size_t i = 15; i > 7; --i, number >>= 8) id[i] = static_cast<std::uint8_t>(number);
  return id;
}

// Gives a pointer to the concrete class, which then converts to the interface that an answer asks
// for.
template <class Object>
std::shared_ptr<Object> share(Object object) {
  return std::make_shared<Object>(std::move(object));
}

// Volumes make plexes and plexes make volumes, so one of the two must be declared ahead, and
// getVolume is defined once both are complete.
class FakeVolume;

class FakePlex : public Plex {
 public:
  FakePlex(FakeDiskService& service, std::uint64_t volume, std::uint64_t rid)
      : service_(service), volume_(volume), rid_(rid) {}
  Answer<Properties> properties() override { return {ok, {idOf('p', rid_), ""}}; }
  Answer<std::vector<DiskExtent>> queryExtents() override {
    const LdmDiskGroup group = service_.disks().read();
    const Vblk& volume = *group.records.findRecordByRid(volume_);
    // The layout names plexes by number, but this object knows the id of its record, so it's
    // translated before the comparison.
    const std::uint32_t number = group.plexNumber(*group.records.findRecordByRid(rid_));
    std::vector<DiskExtent> extents;
    for (const Fdisk::LdmExtentEntry& extent : group.GetVolumeLayout(volume)) {
      // The layout counts in sectors and the service in bytes: an extent of 2048 sectors is
      // reported as 1048576. Extents of the volume's other plexes are left out.
      if (extent.plex == number)
        extents.push_back({idOf('d', extent.diskId), true, extent.start * 512, extent.size * 512});
    }
    return {ok, extents};
  }
  Answer<std::shared_ptr<Volume>> getVolume() override;

 private:
  FakeDiskService& service_;
  std::uint64_t volume_, rid_;
};

class FakeVolume : public Volume {
 public:
  FakeVolume(FakeDiskService& service, std::uint64_t rid) : service_(service), rid_(rid) {}
  Answer<Properties> properties() override { return {ok, {idOf('v', rid_), ""}}; }
  Objects<Plex> queryPlexes() override {
    const LdmDiskGroup group = service_.disks().read();
    Objects<Plex> plexes;
    for (const Vblk* plex : group.records.childrenOf(*group.records.findRecordByRid(rid_))) {
      plexes.value.push_back(share(FakePlex(service_, rid_, plex->rid)));
    }
    return plexes;
  }
  Result remove(bool) override {
    // A negative result plays a refusal, and is returned before the database is touched. Other
    // values don't show here: a removal that works answers ok.
    if (service_.resultOfChanges < 0) return service_.resultOfChanges;
    LdmDiskGroup group = service_.disks().read();
    // The database is stored only if the volume could be deleted from the group in memory.
    const bool isDone = DeleteVolume(group, rid_).ok() && storeDatabase(group, service_.disks().sectors()).ok();
    return isDone ? ok : -1;
  }
  Result addAccessPath(const std::string& path) override {
    // The path is noted even when the answer is a failure, so a test can see that the attempt was
    // made.
    service_.paths.push_back(path);
    return service_.resultOfChanges;
  }

 private:
  FakeDiskService& service_;
  std::uint64_t rid_;
};

Answer<std::shared_ptr<Volume>> FakePlex::getVolume() { return {ok, share(FakeVolume(service_, volume_))}; }

class FakeAsync : public Async {
 public:
  explicit FakeAsync(Answer<std::shared_ptr<Volume>> answer) : answer_(std::move(answer)) {}
  // There is nothing to wait for: the work was done before this object was made, and each call
  // gives the same answer.
  Answer<std::shared_ptr<Volume>> wait() override { return answer_; }

 private:
  Answer<std::shared_ptr<Volume>> answer_;
};

// Stands either for the group on the disks or, when new, for a pack that exists nowhere on them
// and has fixed properties.
class FakePack : public Pack {
 public:
  explicit FakePack(FakeDiskService& service, bool isNew = false) : service_(service), isNew_(isNew) {}
  Answer<Properties> properties() override {
    // Its 'n' is what migrateDisks notes as the target when disks are moved to a new pack.
    if (isNew_) return {ok, {idOf('n', 1), "New"}};
    const LdmDiskGroup group = service_.disks().read();
    // Only the first five characters of the group's name are given.
    return {ok, {group.groupGuidBinary(), group.dgName.substr(0, 5)}};
  }
  Objects<Disk> queryDisks() override;
  Objects<Volume> queryVolumes() override {
    Objects<Volume> volumes;
    for (const auto& volume : service_.disks().read().volumes()) {
      volumes.value.push_back(share(FakeVolume(service_, volume.rid)));
    }
    return volumes;
  }
  Answer<std::shared_ptr<Async>> createVolume(VolumeType type, const std::vector<InputDisk>& disks,
                                              std::uint32_t stripeSize) override;
  Answer<bool> migrateDisks(const std::vector<Id>& disks, const Id& targetPack) override {
    // Moves nothing. Disk 3 on its way to a new pack is noted as "3 to n".
    for (const Id& disk : disks) service_.moved.push_back(std::to_string(disk.back()) + " to " + char(targetPack[0]));
    return {service_.resultOfChanges, service_.wantsRestart};
  }

 private:
  FakeDiskService& service_;
  bool isNew_;
};

class FakeDisk : public Disk {
 public:
  FakeDisk(FakeDiskService& service, std::uint32_t id) : service_(service), id_(id) {}
  /// Windows counts its drives from 0.
  Answer<Properties> properties() override {
    // Disk 1 is PhysicalDrive10 and disk 2 is PhysicalDrive11.
    return {ok, {idOf('d', id_), R"(\\?\PhysicalDrive)" + std::to_string(id_ + 9)}};
  }
  Answer<std::shared_ptr<Pack>> getPack() override { return {ok, share(FakePack(service_))}; }

 private:
  FakeDiskService& service_;
  std::uint32_t id_;
};

Objects<Disk> FakePack::queryDisks() {
  Objects<Disk> disks;
  // Goes through the disks that are plugged in, so one that was taken away isn't listed.
  for (const auto& [id, sectors] : service_.disks().sectors()) disks.value.push_back(share(FakeDisk(service_, id)));
  return disks;
}

Answer<std::shared_ptr<Async>> FakePack::createVolume(VolumeType type, const std::vector<InputDisk>& disks,
                                                      std::uint32_t stripeSize) {
  using Fdisk::LdmVolType;
  static const std::map<VolumeType, LdmVolType> types = {{VolumeType::simple, LdmVolType::Simple},
                                                         {VolumeType::span, LdmVolType::Spanned},
                                                         {VolumeType::stripe, LdmVolType::Striped},
                                                         {VolumeType::mirror, LdmVolType::Mirrored},
                                                         {VolumeType::parity, LdmVolType::Raid5}};
  // A refusal comes from the call itself, without anything to wait for. A failure while the volume
  // is made is reported differently below: the call answers ok, and wait gives -1.
  if (service_.resultOfChanges < 0) return {service_.resultOfChanges};
  LdmDiskGroup group = service_.disks().read();
  Fdisk::Ldm::VolumeRequest request{.type = types.at(type)};
  // Without a stripe size the request keeps its default. Otherwise bytes become sectors: 65536 are
  // 128.
  if (stripeSize != 0) request.stripeSize = stripeSize / 512;
  for (const InputDisk& disk : disks) {
    request.space.push_back({.diskRid = group.findDiskById(disk.disk.back())->diskRid, .size = disk.size / 512});
    // A mirror is as large as one of its parts, so the size is replaced and not added up. Two
    // parts of 1 MiB give 2048 sectors for a mirror and 4096 for a span.
    request.size = type == VolumeType::mirror ? disk.size / 512 : request.size + disk.size / 512;
  }
  std::uint64_t rid = 0;
  const bool isMade = CreateVolume(group, request, rid).ok() && storeDatabase(group, service_.disks().sectors()).ok();
  if (!isMade) return {ok, share(FakeAsync({-1}))};
  return {ok, share(FakeAsync({ok, share(FakeVolume(service_, rid))}))};
}

// The basic provider has no packs, and the dynamic one has a single pack, the group on the disks.
class FakeProvider : public SoftwareProvider {
 public:
  FakeProvider(FakeDiskService& service, bool isDynamic) : service_(service), isDynamic_(isDynamic) {}
  Answer<Properties> properties() override { return {ok, {idOf('s', isDynamic_), "Provider"}}; }
  bool isDynamic() const override { return isDynamic_; }
  Objects<Pack> queryPacks() override {
    Objects<Pack> packs;
    if (isDynamic_) packs.value.push_back(share(FakePack(service_)));
    return packs;
  }
  Answer<std::shared_ptr<Pack>> createPack() override {
    // The pack is handed over together with the result, even if that is a failure. The disks
    // aren't changed by it.
    return {service_.resultOfChanges, share(FakePack(service_, true))};
  }

 private:
  FakeDiskService& service_;
  bool isDynamic_;
};

class FakeService : public Service {
 public:
  explicit FakeService(FakeDiskService& service) : service_(service) {}
  Result waitForServiceReady() override { return ok; }
  Objects<SoftwareProvider> queryProviders() override {
    Objects<SoftwareProvider> providers;
    providers.value.push_back(share(FakeProvider(service_, false)));
    // The basic provider is always listed, so without the dynamic one a caller still gets a list
    // that isn't empty.
    if (service_.hasProvider) providers.value.push_back(share(FakeProvider(service_, true)));
    return providers;
  }
  Result reenumerate() override { return ok; }
  Result refresh() override { return ok; }
  // The id isn't checked against the disks; its last byte is taken as the number.
  Answer<std::shared_ptr<Disk>> getDisk(const Id& id) override { return {ok, share(FakeDisk(service_, id.back()))}; }

 private:
  FakeDiskService& service_;
};

}  // namespace

FakeDiskService::~FakeDiskService() {
  // The loader goes first, so that no new service can come from this object. Then the context is
  // released, as what it holds may still refer to this one. The count is reset for whoever comes
  // next.
  setServiceLoader(nullptr);
  releaseVdsContext();
  vdsStartCount = 0;
}

Answer<std::shared_ptr<Service>> FakeDiskService::loadService() {
  // Plays a computer without the service: the answer has an error code and no object.
  if (!isInstalled) return {classNotRegistered};
  return {ok, share(FakeService(*this))};
}
