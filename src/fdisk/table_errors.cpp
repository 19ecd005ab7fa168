#include "fdisk/table_errors.h"

#include "common/catalogue.h"

namespace Fdisk {

static std::size_t textOf(std::uint32_t code) {
  switch (code) {
    case ErrorCode::placeTaken:
      return 986;
    case ErrorCode::mbrTableFull:
      return 1305;
    case ErrorCode::mbrHiddenTypeRefused:
      return 1308;
    case ErrorCode::gptMissing:
      return 987;
    case ErrorCode::gptTableFull:
      return 989;
    case ErrorCode::gptNoRoomForBackup:
      return 3480;
    default:
      return 0;
  }
}

Common::Error tableError(std::uint32_t code, Common::Site site) {
  const std::size_t text = textOf(code);
  return Common::ErrorRecord::createWide(code, text ? catalogueTexts[text] : nullptr, site);
}

}  // namespace Fdisk
