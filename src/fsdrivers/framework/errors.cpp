/*
 * Gives a refusal to write its text for the user, and turns errors of the resizer into the file
 * errors that leave the drivers.
 */
#include "fsdrivers/framework/errors.h"

#include "common/catalogue.h"
#include "resizer/errors.h"
#include "texts/read_only.h"

namespace {

TextId textOf(ReadOnlyReason reason) {
  switch (reason) {
    case ReadOnlyReason::driverOnlyReads:
      return Text::readOnlyDriver;
    case ReadOnlyReason::newerFeatures:
      return Text::readOnlyNewerFeatures;
    case ReadOnlyReason::journalNotUnderstood:
      return Text::readOnlyJournal;
    case ReadOnlyReason::hibernated:
      return Text::readOnlyHibernated;
    case ReadOnlyReason::notShutDown:
      return Text::readOnlyNotShutDown;
    case ReadOnlyReason::partialImage:
      return Text::readOnlyPartialImage;
    case ReadOnlyReason::ambiguous:
      return Text::readOnlyAmbiguous;
    case ReadOnlyReason::damaged:
      return Text::readOnlyDamaged;
    case ReadOnlyReason::locked:
      break;
  }
  // Reached by locked, which breaks out of the switch, and by a value without a case.
  return Text::readOnlyLocked;
}

constexpr std::uint32_t familyOf(std::uint32_t code) { return code >> 16; }

}  // namespace

Common::Error readOnlyError(ReadOnlyReason reason, Common::Site site) {
  return Common::ErrorRecord::createWide(Common::ErrorCode::fileWriteProtected, catalogueTexts[textOf(reason)], site);
}

Common::Error NewHandlerGuard::asFileError(const Common::Error& error) {
  // The internal code stands for its whole family here, as only the upper 16 bits are compared.
  // The error itself stays on as the cause.
  if (familyOf(error.code()) != familyOf(resizer::ErrorCode::internal)) return error;
  return FileCorrupt().setCause(error);
}
