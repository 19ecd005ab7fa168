/*
 * Builds the error for a partition table operation by looking up the user's text for its code.
 */
#include "fdisk/table_errors.h"

#include "texts/table_errors.h"

namespace Fdisk {

static TextId textOf(std::uint32_t code) {
  switch (code) {
    case ErrorCode::placeTaken:
      return Text::noRoomAtPlace;
    case ErrorCode::mbrTableFull:
      return Text::primarySlotsFull;
    case ErrorCode::mbrHiddenTypeRefused:
      return Text::cannotHidePartition;
    case ErrorCode::startReadableAgain:
      return Text::startReadableAgain;
    case ErrorCode::startNotWritten:
      return Text::startNotWritten;
    case ErrorCode::gptMissing:
      return Text::tableUnreadable;
    case ErrorCode::gptTableFull:
      return Text::tableFull;
    case ErrorCode::gptNoRoomForBackup:
      return Text::noRoomForTableCopy;
    default:
      // 0 stands for "no text", so an id of 0 can't be used for a real one. For such a code
      // tableError passes null, and the error still has its code and site.
      return 0;
  }
}

Common::Error tableError(std::uint32_t code, Common::Site site) {
  const TextId text = textOf(code);
  return Common::ErrorRecord::createWide(code, text ? catalogueTexts[text] : nullptr, site);
}

}  // namespace Fdisk
