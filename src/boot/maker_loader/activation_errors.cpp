#include "boot/maker_loader/activation_errors.h"

#include <algorithm>

#include "boot/linux_mapping/retarget_errors.h"
#include "common/trace.h"
#include "texts/maker_loader.h"

namespace LoaderActivator {

using Common::Error;

constexpr std::pair<std::uint32_t, TextId> texts[] = {
    {ActivationError::bootDiskMissing, Text::activationBootDiskMissing},
    {ActivationError::noTarget, Text::activationNoTarget},
    {ActivationError::sourceNotOpened, Text::activationSourceNotOpened},
    {ActivationError::invalidSource, Text::activationInvalidSource},
    {ActivationError::sectorOfFileUnknown, Text::activationSectorUnknown},
    {ActivationError::partitionOutOfReach, Text::activationPartitionOutOfReach},
    {ActivationError::sourceTooLarge, Text::activationSourceTooLarge},
    {ActivationError::overflow, Text::activationOverflow},
    {ActivationError::mbrNotRead, Text::activationMbrNotRead},
    {ActivationError::invalidBootSector, Text::activationInvalidBootSector},
    {ActivationError::mbrNotPointed, Text::activationMbrNotPointed},
    {ActivationError::fileFailed, Text::activationFileFailed},
    {ActivationError::unknownFileError, Text::activationUnknownFileError},
    {ActivationError::foreignMbr, Text::activationForeignMbr},
    {ActivationError::bootPartitionMissing, Text::activationPartitionMissing},
    {ActivationError::sectorNotRead, Text::activationSectorNotRead},
    {ActivationError::sectorNotWritten, Text::activationSectorNotWritten},
    {ActivationError::notRecovered, Text::activationNotRecovered},
    {ActivationError::directoryNotChanged, Text::activationDirectoryNotChanged},
    {ActivationError::notCopied, Text::activationNotCopied},
};

Error activationError(std::uint32_t code, std::initializer_list<std::string> fields, const Error& cause) {
  const auto text = std::ranges::find(texts, code, &std::pair<std::uint32_t, TextId>::first);
  const Error error = text == std::end(texts) ? Common::ErrorRecord::create(code)
                                              : RestoreAnywhere::makeError(code, text->second, fields);
  return cause.failed() ? Error(error).setCause(cause) : error;
}

Error fileError(file_object& file) {
  const Error cause = file.takeError();
  return activationError(cause.failed() ? ActivationError::fileFailed : ActivationError::unknownFileError, {}, cause);
}

void traceActivation(const char* text) {
  constexpr int detailLevel = 1, module = 95;
  traceMessageA(detailLevel, module, 0, text);
}

}  // namespace LoaderActivator
