/*
 * Makes a file's backup object by handing its id and the flags to the backup factory.
 */
#include "fsdrivers/hfsplus/hfsplus_file.h"

#include "fsdrivers/hfsplus/backup/backup_objects.h"

namespace hfsplus {

std::unique_ptr<FileSystemDriver::BackupObject> HFSPlusFileObject::CreateBackupObject(std::uint32_t flags) {
  return HFSPlusBackupObjectFactory(driver_).CreateBackupObject(id_, flags);
}

}  // namespace hfsplus
