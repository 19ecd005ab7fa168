#include "platform/uefi/errors.h"

#include "common/catalogue.h"
#include "common/number.h"
#include "fdisk/format_message.h"
#include "platform/windows/layer.h"
#include "texts/firmware.h"

using Common::Error;
using Common::ErrorRecord;

Error Uefi::statusToError(std::uint32_t status, Common::WStringView variableName, Common::Site site) {
  namespace NtStatus = Windows::NtStatus;
  const auto make = [&](std::uint32_t code, TextId text) {
    return makeErrorWithArgument(code, catalogueTexts[text], variableName, site).addNtStatus(status);
  };
  switch (status) {
    case NtStatus::notImplemented:
      return ErrorRecord::create(ErrorCode::noVariables, site).addNtStatus(status);
    case NtStatus::variableNotFound:
      return make(ErrorCode::notFound, Text::firmwareVariableMissing);
    case NtStatus::noRoomForVariables:
      return make(ErrorCode::noRoom, Text::firmwareFull);
    case NtStatus::accessDenied:
      return make(ErrorCode::notPermitted, Text::firmwareProtected);
    default:
      return make(ErrorCode::callFailed, Text::firmwareCallFailed);
  }
}

Error Uefi::enableEnvironmentPrivilege() {
  if (Windows::LayerNT::instance().enablePrivilege("SeSystemEnvironmentPrivilege")) return {};
  return ErrorRecord::create(ErrorCode::notPermitted);
}

Common::WString formatOneArgument(const char16_t* pattern, Common::WStringView argument) {
  return Fdisk::FormatMessage(pattern).arg(Common::WString(argument)).text();
}

Error makeErrorWithArgument(std::uint32_t code, const char16_t* pattern, Common::WStringView argument,
                            Common::Site site) {
  return ErrorRecord::createWide(code, formatOneArgument(pattern, argument).c_str(), site);
}

Common::WString formatUInt64Text(std::uint64_t value, unsigned flags) {
  char16_t digits[32];
  Common::formatUInt64(digits, value, flags | Common::endWithNul);
  return digits;
}
