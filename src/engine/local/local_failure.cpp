/*
 * Builds coded errors for work on local disks, with the library's status as their cause, and picks
 * out particular statuses.
 */
#include "engine/local/local_failure.h"

#include "platform/linux/voltrax.h"
#include "texts/system_errors.h"

Common::Error fail(LocalFailure failure, Common::Site site) {
  // A text of 0 becomes a null pointer and isn't looked up.
  return Common::ErrorRecord::createWide(failure.code, failure.text ? catalogueTexts[failure.text] : nullptr, site);
}

Common::Error addVoltraxStatus(LocalFailure failure, const Common::Error& status, Common::Site site) {
  Common::Error error = fail(failure, site);
  if (vxStatus(status) == VxStatus::mediumError) error.setCause(fail({0x100155, Text::diskMediumDamaged}, site));
  return error.setCause(status);
}

bool isNoSuchVolumeStatus(const Common::Error& status) { return vxStatus(status) == VxStatus::noSuchVolume; }
