#include "boot/maker_loader/loader_mbr.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "boot/maker_loader/activation_errors.h"
#include "boot/views/errors.h"
#include "boot/views/finders.h"
#include "fdisk/buffer.h"

namespace LoaderActivator {

using Common::Error;
using Fdisk::Format::MbrSector;

constexpr std::uint8_t loaderIsGone = 2;

template <class Read>
static Error readFirstBytes(std::uint32_t sectorSize, MbrSector& out, Read read) {
  Fdisk::AlignedBuffer sector(std::max<std::size_t>(sectorSize, sizeof out));
  const Error error = read(sector.data());
  if (error.ok()) std::memcpy(&out, sector.data(), sizeof out);
  return error;
}

Error readMbrSector(Fdisk::SimpleDisk& sectors, MbrSector& out) {
  return readFirstBytes(sectors.sectorSize(), out,
                        [&](std::byte* sector) { return sectors.readExactly(0, sector, 1); });
}

Error readMbrSector(kel::disk_info& disk, MbrSector& out) {
  return readFirstBytes(disk.getSectorSize(), out,
                        [&](std::byte* sector) { return disk.transferSectors(IoOp::Read, 0, sector, 1); });
}

void LoaderMbrRecord::setSectorDevice(Fdisk::SimpleDisk* sectors) {
  sectors_ = sectors;
  disk_ = nullptr;
  sector_ = {};
}

void LoaderMbrRecord::read() {
  const Error error = sectors_ ? readMbrSector(*sectors_, sector_)
                      : disk_  ? readMbrSector(*disk_, sector_)
                               : Common::ErrorRecord::create(kel::DetectionError::missing);
  if (error.failed()) throw activationError(ActivationError::mbrNotRead, {}, error);
}

bool LoaderMbrRecord::isSumIntact() const {
  std::array<std::uint8_t, sizeof sector_.hiddenTypes> bytes;
  std::memcpy(bytes.data(), &sector_.hiddenTypes, sizeof bytes);
  return std::accumulate(bytes.begin(), bytes.end(), 0u) % 256 == 0;
}

void LoaderMbrRecord::checkLoaderMbr(bool acceptByFlag) const {
  const bool saysGone = acceptByFlag && sector_.hiddenTypes.modes[0] & loaderIsGone;
  const bool leadsToLoader = loaderSector() != 0 && biosDrive() >= kel::firstBiosDisk;
  if (!isThere() || !(saysGone || leadsToLoader)) throw activationError(ActivationError::foreignMbr);
}

static bool hasLoaderRecord(const kel::DiskPtr& disk) {
  try {
    LoaderMbrRecord mbr(disk);
    mbr.read();
    mbr.checkLoaderMbr(false);
    return mbr.biosDrive() == kel::firstBiosDisk;
  } catch (const Error&) {
    return false;
  }
}

kel::DiskPtr findBootDisk(const kel::ComputerPtr& computer, const kel::DiskPtr& fallback) {
  kel::DiskPtr disk;
  if (kel::findDiskByBiosNumber({computer}, kel::firstBiosDisk, disk).ok()) return disk;
  for (const kel::DiskPtr& each : all(computer->getDisks())) {
    if (each->getBiosNumber() == 0 && hasLoaderRecord(each)) return each;
  }
  if (fallback && fallback->getBiosNumber() == 0) return fallback;
  throw activationError(ActivationError::bootDiskMissing, {std::to_string(kel::firstBiosDisk)});
}

kel::DiskPtr findDiskOfDrive(const kel::ComputerPtr& computer, const kel::DiskPtr& bootDisk, std::uint8_t drive) {
  if (drive == kel::firstBiosDisk) return bootDisk;
  kel::DiskPtr disk;
  if (const Error error = kel::findDiskByBiosNumber({computer}, drive, disk); error.failed()) throw error;
  return disk;
}

LoaderBootPlace findLoaderBootPartition(const kel::ComputerPtr& computer) {
  const kel::DiskPtr bootDisk = findBootDisk(computer);
  const std::shared_ptr<Fdisk::SimpleDisk> sectors = bootDisk->getSectorAccess();
  if (!sectors) throw activationError(ActivationError::foreignMbr);
  LoaderMbrRecord mbr;
  mbr.setSectorDevice(sectors.get());
  mbr.read();
  mbr.checkLoaderMbr(false);

  const kel::DiskPtr disk = findDiskOfDrive(computer, bootDisk, mbr.biosDrive());
  const std::uint32_t sector = mbr.loaderSector();
  const kel::PartitionPtr partition = disk->findPartitionContaining(sector);
  const kel::LocationPtr location = disk->findLocationContaining(sector);
  if (!partition || !location) throw activationError(ActivationError::bootPartitionMissing);
  const auto start = static_cast<std::uint32_t>(location->getStartSector());
  return {partition, start, sector - start};
}

}  // namespace LoaderActivator
