#include "fdisk/snapshot_volume.h"

namespace Fdisk {

Common::Error SnapshotVolume::allocateBuffer(std::unique_ptr<AlignedBuffer>& buffer, std::uint64_t) {
  buffer.reset();
  return Common::ErrorRecord::create(0x102005);
}

bool SnapshotVolume::joinGroup(SnapshotVolume* other) {
  return other && other != this && other->getGroupToken() == getGroupToken();
}

Common::Error SnapshotVolume::getGroupMembers(std::map<std::uint32_t, SnapshotVolume*>&) const {
  return Common::ErrorRecord::create(0x102010);
}

Common::Error SnapshotVolume::adoptSnapshot(std::shared_ptr<VxSnapshot>) {
  return Common::ErrorRecord::create(0x102002);
}

Common::Error SnapshotVolume::setVssParameters(const BackupSettings&) { return Common::ErrorRecord::create(0x10200B); }

Common::Error SnapshotVolume::getDeviceName(Common::WString& name) const {
  name.clear();
  return Common::ErrorRecord::create(0x10200E);
}

}  // namespace Fdisk
