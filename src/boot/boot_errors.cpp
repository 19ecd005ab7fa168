/*
 * Turns a numeric code into an error record that carries the catalogue's text for it. bootError
 * passes the code to textOf, which folds related codes into one message, and then attaches the
 * caller's cause and site. The number stays in the record beside the text, so codes that read the
 * same to the user can still be told apart. Nothing is kept between calls.
 */
#include "boot/boot_errors.h"

#include "common/catalogue.h"
#include "texts/boot_errors.h"

namespace kel {

// Returns null for a code without a text, such as noStore or bootSectorFailed, so a caller must
// allow for null. Several codes may share a message: deviceDamaged (0x390031) and fieldNotInDevice
// (0x390032) both give windowsMenuEntryOfOtherKind.
static const char16_t* textOf(std::uint32_t code) {
  switch (code) {
    case BootError::keyMissing:
    case BootError::valueMissing:
    case BootError::valueOfOtherType:
      return catalogueTexts[Text::registryIncomplete];
    case BootError::hiveNotOpened:
      return catalogueTexts[Text::registryUnreadable];
    case BootError::hiveNotChanged:
      return catalogueTexts[Text::registryNotChanged];
    case BootError::hibernated:
      return catalogueTexts[Text::windowsIsHibernated];
    case BootError::leftUnclean:
      return catalogueTexts[Text::windowsVolumeLeftUnclean];
    case BootError::loaderDamaged:
      return catalogueTexts[Text::windowsLoaderDamaged];
    case BootError::startedByNoMenu:
      return catalogueTexts[Text::windowsStartedByNoMenu];
    case BootError::loaderNotActivated:
      return catalogueTexts[Text::makerLoaderNotActivated];
    case BootError::disksNotListed:
      return catalogueTexts[Text::makerLoaderWithoutDisks];
    case BootError::otherIsActive:
      return catalogueTexts[Text::windowsIsNotActive];
    case BootError::needsMbr:
      return catalogueTexts[Text::windowsNeedsMbr];
    case BootError::fileMissing:
      return catalogueTexts[Text::bootFilesNotCopied];
    case BootError::bootEntryNotWritten:
    case BootError::bootVariablesFailed:
      return catalogueTexts[Text::firmwareMenuNotChanged];
    case BootError::storeNotOpened:
    case BootError::menuUnusable:
      return catalogueTexts[Text::windowsMenuUnreadable];
    // Adding an entry has a text of its own; updating, removing and replacing share the next one.
    case BootError::entryNotCreated:
      return catalogueTexts[Text::windowsMenuEntryNotAdded];
    case BootError::deviceNotUpdated:
    case BootError::entryNotRemoved:
    case BootError::entryNotReplaced:
      return catalogueTexts[Text::windowsMenuNotChanged];
    case BootError::deviceHoldsNoPlace:
    case BootError::deviceDamaged:
    case BootError::fieldNotInBootIni:
    case BootError::fieldNotInDevice:
    case BootError::fieldOfOtherStyle:
      return catalogueTexts[Text::windowsMenuEntryOfOtherKind];
    case BootError::partitionNotFound:
      return catalogueTexts[Text::windowsMenuPartitionMissing];
    case BootError::nothingToChange:
      return catalogueTexts[Text::windowsMenuUpToDate];
    case BootError::notInBootIni:
      return catalogueTexts[Text::windowsMenuOfOldKind];
    case BootError::noBiosTarget:
      return catalogueTexts[Text::noPartitionForBios];
    case BootError::noEfiTarget:
      return catalogueTexts[Text::noPartitionForUefi];
    case BootError::storedSystemDamaged:
    case BootError::noStoredSystems:
      return catalogueTexts[Text::storedSystemsUnreadable];
    // A code newly added to the header lands here until it gets a case, and its record then has no
    // text.
    default:
      return nullptr;
  }
}

// The cause is set even when the caller gave none; it is then a default-constructed Error.
Common::Error bootError(std::uint32_t code, const Common::Error& cause, Common::Site site) {
  return Common::ErrorRecord::createWide(code, textOf(code), site).setCause(cause);
}

}  // namespace kel
