/*
 * Finds match by nonzero serial number and file system, the ext family counting as one kind; both
 * must have their details.
 */
#include "app/recovery/found_partition.h"

#include "resizer/fs_type.h"

bool FoundPartition::isSameVolume(const FoundPartition& other) const {
  const FXQPartitionItem &a = *details, &b = *other.details;
  const bool isSameKind =
      a.fileSystem == b.fileSystem || (resizer::IsExtFamily(a.fileSystem) && resizer::IsExtFamily(b.fileSystem));
  return isSameKind && a.serialNumber == b.serialNumber && a.serialNumber != decltype(a.serialNumber){};
}
