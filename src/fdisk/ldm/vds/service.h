// The Virtual Disk Service of Windows, as far as the program calls it. Only Windows has one; tests bring their own.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fdisk/ldm/trace.h"
#include "fdisk/service_answer.h"

namespace Fdisk::Vds {

using Id = Ldm::RecordGuid;  // all zero: none

using Result = ServiceResult;
using namespace ServiceResults;
template <class Value>
using Answer = ServiceAnswer<Value>;
template <class Object>
using Objects = Answer<std::vector<std::shared_ptr<Object>>>;

struct Properties {
  Id id{};
  std::string name;
};

class Volume;
class Pack;

struct DiskExtent {
  Id disk{};
  bool isData = false;
  std::uint64_t offset = 0, size = 0;  // in bytes
};

class Plex {
 public:
  virtual ~Plex() = default;
  virtual Answer<Properties> properties() = 0;
  virtual Answer<std::vector<DiskExtent>> queryExtents() = 0;
  virtual Answer<std::shared_ptr<Volume>> getVolume() = 0;
};

class Volume {
 public:
  virtual ~Volume() = default;
  virtual Answer<Properties> properties() = 0;
  virtual Objects<Plex> queryPlexes() = 0;
  virtual Result remove(bool force) = 0;
  virtual Result addAccessPath(const std::string& path) = 0;
};

class Disk {
 public:
  virtual ~Disk() = default;
  virtual Answer<Properties> properties() = 0;
  virtual Answer<std::shared_ptr<Pack>> getPack() = 0;
};

enum class VolumeType : std::uint32_t { simple = 10, span, stripe, mirror, parity };

struct InputDisk {
  Id disk{};
  std::uint64_t size = 0;  // in bytes
};

/// An operation that the service has begun.
class Async {
 public:
  virtual ~Async() = default;
  /// What became of it, and the volume that it made.
  virtual Answer<std::shared_ptr<Volume>> wait() = 0;
};

class Pack {
 public:
  virtual ~Pack() = default;
  virtual Answer<Properties> properties() = 0;
  virtual Objects<Disk> queryDisks() = 0;
  virtual Objects<Volume> queryVolumes() = 0;
  /// The stripe size counts bytes.
  virtual Answer<std::shared_ptr<Async>> createVolume(VolumeType type, const std::vector<InputDisk>& disks,
                                                      std::uint32_t stripeSize) = 0;
  /// Answers whether Windows has to be started anew.
  virtual Answer<bool> migrateDisks(const std::vector<Id>& disks, const Id& targetPack) = 0;
};

class SoftwareProvider {
 public:
  virtual ~SoftwareProvider() = default;
  virtual Answer<Properties> properties() = 0;
  virtual bool isDynamic() const = 0;
  virtual Objects<Pack> queryPacks() = 0;
  virtual Answer<std::shared_ptr<Pack>> createPack() = 0;
};

class Service {
 public:
  virtual ~Service() = default;
  virtual Result waitForServiceReady() = 0;
  virtual Objects<SoftwareProvider> queryProviders() = 0;
  virtual Result reenumerate() = 0;
  virtual Result refresh() = 0;
  virtual Answer<std::shared_ptr<Disk>> getDisk(const Id& id) = 0;
};

/// One to all programs, as Windows' BroadcastSystemMessage takes it.
struct SystemMessage {
  std::uint32_t flags = 0, recipients = 0;
  std::uint32_t message = 0, parameter = 0;
  std::span<const std::byte> data;
};

struct BroadcastAnswer {
  std::int32_t result = 0;
  std::uint32_t lastError = 0;
  std::uint32_t recipients = 0;  // whom it has reached
};

class ServiceLoader {
 public:
  virtual ~ServiceLoader() = default;
  virtual Answer<std::shared_ptr<Service>> loadService() { return {classNotRegistered}; }

  // What comes with the service in Windows.
  /// A bit for each letter that a drive has.
  virtual std::uint32_t getLogicalDrives() { return 0; }
  /// Nothing where there is no such call.
  virtual std::optional<BroadcastAnswer> broadcastSystemMessage(const SystemMessage&) { return {}; }
};

/// Of the running system. There is always one, even if it has no service.
ServiceLoader& serviceLoader();
/// Null puts the system's own back.
void setServiceLoader(ServiceLoader* loader);

}  // namespace Fdisk::Vds
