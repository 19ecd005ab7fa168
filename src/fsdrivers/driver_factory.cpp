/*
 * Offers a volume to each driver in turn until one accepts it, reading the first sector beforehand
 * if the caller hasn't supplied it.
 */
#include "fsdrivers/driver_factory.h"

#include <vector>

#include "fsdrivers/ext/ext_driver.h"
#include "fsdrivers/fat/fat_driver.h"
#include "fsdrivers/hfsplus/hfsplus_driver.h"
#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/refs/refs_driver.h"

namespace {

/// In the order in which they get their turn.
const std::vector<DriverProbe> probes = {
    FATDriver::Probe,

    ntfs::NTFSDriver::Probe,

    ReFSDriver::Probe,

    extfs::ExtfsDriver::Probe,

    hfsplus::HFSPlusDriver::Probe,
};

}  // namespace

DriverPtr FileSystemDriverFactory::Probe(const VolumeSource& source, Common::Error& why) {
  why = {};
  // The boot sector is filled in on a copy, so the caller's source stays as it was.
  VolumeSource volume = source;
  std::vector<std::byte> firstSector(source.device.sectorSize());
  if (volume.bootSector.empty()) {
    const Common::Error error = source.device.io(IoOp::Read, source.firstSector, firstSector.data(), 1);
    if (error.failed()) {
      why = FileReadFailed().setCause(error);
      return nullptr;
    }
    volume.bootSector = firstSector;
  }
  for (const DriverProbe probe : probes) {
    Common::Error refusal;
    if (DriverPtr driver = probe(volume, refusal)) {
      why = {};
      return driver;
    }
    // The first reason given is kept. If NTFS recognises a damaged volume and ext refuses it
    // later, NTFS's reason is reported; FileNotSupported is left for when no driver gave one.
    if (why.ok()) why = refusal;
  }
  if (why.ok()) why = FileNotSupported();
  return nullptr;
}
