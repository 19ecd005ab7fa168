// The errors and the trace lines of making a Linux follow its partitions.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

#include "common/catalogue.h"
#include "common/error.h"

namespace RestoreAnywhere {

namespace RetargetError {
inline constexpr std::uint32_t misuse = 0x1D0002;
inline constexpr std::uint32_t noBiosNumber = 0x1D01F4;
inline constexpr std::uint32_t menuNotRead = 0x1D0262;
inline constexpr std::uint32_t fstabFieldInvalid = 0x1D02BC;
inline constexpr std::uint32_t fstabLineInvalid = 0x1D02BD;
inline constexpr std::uint32_t fstabNotOpened = 0x1D0323;
inline constexpr std::uint32_t specUnknown = 0x1D0324;
inline constexpr std::uint32_t noPartitionForName = 0x1D0325;
inline constexpr std::uint32_t entryIncomplete = 0x1D0329;
inline constexpr std::uint32_t menuNotSaved = 0x1D032A;
inline constexpr std::uint32_t retargetingFailed = 0x1D032B;
inline constexpr std::uint32_t computerNotRetargeted = 0x1D0333;
inline constexpr std::uint32_t duplicateDeviceName = 0x1D0337;
inline constexpr std::uint32_t noLocation = 0x1D0338;
inline constexpr std::uint32_t loaderWithoutPartition = 0x1D0339;
inline constexpr std::uint32_t diskWithoutComputer = 0x1D033B;
inline constexpr std::uint32_t espNotOpened = 0x1D033C;
inline constexpr std::uint32_t efiDirectoryNotOpened = 0x1D033D;
inline constexpr std::uint32_t argumentsUnreadable = 0x1D033E;
inline constexpr std::uint32_t rootNotInserted = 0x1D0341;
inline constexpr std::uint32_t deviceNotDetached = 0x1D0342;
inline constexpr std::uint32_t noRestoreFlags = 0x1D0348;
}  // namespace RetargetError

/// For {0}, {1} and so on. UTF-8, as the files of a Linux are.
using MessageFields = std::initializer_list<std::string>;

Common::WString decimalText(int number);
Common::WString formatMessage(const char16_t* pattern, MessageFields fields);
inline Common::WString formatMessageNumber(const char16_t* pattern, int number) {
  return formatMessage(pattern, {std::to_string(number)});
}
inline Common::WString formatMessageText(const char16_t* pattern, const std::string& text) {
  return formatMessage(pattern, {text});
}
inline Common::WString formatMessageTwoTexts(const char16_t* pattern, const std::string& first,
                                             const std::string& second) {
  return formatMessage(pattern, {first, second});
}

Common::Error makeError(std::uint32_t code, TextId text, MessageFields fields = {}, Common::Site site = {});
Common::Error makeErrorWithNumber(std::uint32_t code, const char16_t* pattern, int number, Common::Site site = {});
Common::Error makeErrorWithText(std::uint32_t code, const char16_t* pattern, const std::string& text,
                                Common::Site site = {});

inline constexpr int retargetTraceModule = 29;
/// What a parser or the mapping has decided.
void traceDetail(const char16_t* pattern, MessageFields fields = {});
/// Progress, and changes.
void traceStep(TextId text, MessageFields fields = {});

}  // namespace RestoreAnywhere
