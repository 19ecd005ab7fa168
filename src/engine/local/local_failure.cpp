#include "engine/local/local_failure.h"

#include "platform/linux/voltrax.h"
#include "texts/system_errors.h"

Common::Error fail(LocalFailure failure, const Common::Error& reason, Common::Site site) {
  const char16_t* text = failure.text ? catalogueTexts[failure.text] : nullptr;
  Common::Error error = Common::ErrorRecord::createWide(failure.code, text, site);
  if (vxStatus(reason) == VxStatus::mediumError) error.setCause(fail({0x100155, Text::diskMediumDamaged}, {}, site));
  return error.setCause(reason);
}
