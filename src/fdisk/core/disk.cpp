/*
 * Enters zeros and empty texts for a set of disk properties, which whoever brings the disk then
 * replaces, and leads visitors of a missing disk to their method for it.
 */
#include "fdisk/core/disk.h"

#include "fdisk/core/keys.h"
#include "fdisk/core/locations.h"

namespace Fdisk {

Disk::Disk() {
  for (const auto& key : {Keys::sectorSize, Keys::hdInterfaceHost, Keys::hdInterfaceBus, Keys::hdInterfaceTarget,
                          Keys::ntSerial, Keys::ordinal}) {
    properties.set(key, 0);
  }
  AdvancedLocus nothing;
  // A geometry without sectors per track is one that Chs::alignSector refuses.
  nothing.sectorsPerTrack = nothing.lastHead = 0;
  properties.set(Keys::advancedLocus, nothing);
  properties.set(Keys::biosNumber, 0);
  properties.set(Keys::hdInterfaceType, 0);
  properties.set(Keys::model, "");
  properties.set(Keys::physicalName, u"");
  properties.set(Keys::hwSerialNumber, u"");
}

void DiskMissing::accept(LocationVisitor& visitor) { visitor.visitMissingDisk(*this); }

}  // namespace Fdisk
