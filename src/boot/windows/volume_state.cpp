#include "boot/windows/volume_state.h"

#include <algorithm>

#include "boot/boot_errors.h"
#include "boot/detection/windows_files.h"
#include "common/error_codes.h"
#include "fsdrivers/ntfs/unclean_request.h"
#include "resizer/ntfs/restart_page.h"

namespace kel {

bool isHibernated(i_dir& root) {
  const auto file = root.openRead(u"hiberfil.sys", true);
  char signature[4] = {};
  if (file) file->readAll(signature, sizeof signature);
  return resizer::Ntfs::IsHibernated(Common::ByteView(signature, sizeof signature));
}

Common::Error checkFilesMayChange(i_dir& root) {
  if (isHibernated(root)) return bootError(BootError::hibernated);
  root.takeError();
  UncleanVolumeRequest request;
  root.control(request);
  const Common::Error error = root.takeError();
  const bool isUnreadable = error.failed() && error.code() != Common::ErrorCode::fileNotSupported;
  return request.isUnclean || isUnreadable ? bootError(BootError::leftUnclean, error) : Common::Error();
}

bool hasSleepingWindows(const DiskPtr& disk) {
  return std::ranges::any_of(all(disk->getPartitions()), [](const PartitionPtr& partition) {
    const auto root = isFatOrNtfs(*partition) ? partition->openRootDirectory() : nullptr;
    return root && isHibernated(*root);
  });
}

}  // namespace kel
