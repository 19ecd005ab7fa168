/*
 * Turns an error code of the partitioning core into an error that carries the user's text. The
 * constructor of Fdisk::Error that takes a code comes here through coreError(), which searches one
 * constant table first. A code that isn't in it goes on to ldmError() or tableError(), chosen by
 * its upper bits. Nothing here throws or keeps state: the error is handed back to the caller.
 */
#include "fdisk/core_errors.h"

#include "fdisk/ldm/errors.h"
#include "texts/common_errors.h"
#include "texts/core_errors.h"

namespace Fdisk {

namespace {

struct ErrorText {
  std::uint32_t code;
  // Only the id is kept here; the text itself is looked up in catalogueTexts when an error is
  // made.
  TextId text;
};

// The search takes the first match, so a second row for the same code would have no effect. Two
// codes may share a text, as noPlexOfNumber and noPlex do.
constexpr ErrorText errorTexts[] = {
    {Common::ErrorCode::operationNotSupported, Text::operationNotPossible},
    {Common::ErrorCode::portionRefused, Text::diskAccessRefused},
    {Common::ErrorCode::noBufferMemory, Text::noMemoryForDisk},
    {Common::ErrorCode::valueReadOnly, Text::settingReadOnly},
    {Common::ErrorCode::valueWrongType, Text::settingOfWrongKind},
    {Common::ErrorCode::valueMissing, Text::settingMissing},
    {Common::ErrorCode::parameterMissing, Text::requiredSettingMissing},
    {Common::ErrorCode::noComputer, Text::coreNoComputer},
    {Common::ErrorCode::noDisk, Text::noSuchDisk},
    {ErrorCode::badArgument, Text::coreBadArgument},
    {ErrorCode::noStage, Text::coreNoStage},
    {ErrorCode::noPortion, Text::coreNoPortion},
    {ErrorCode::noDriver, Text::coreNoDriver},
    {ErrorCode::noLayer, Text::coreNoLayer},
    {ErrorCode::noObject, Text::coreNoObject},
    {ErrorCode::noPlexOfNumber, Text::coreNoPlex},
    {ErrorCode::outsideWindow, Text::coreOutsideWindow},
    {ErrorCode::diskNotLocked, Text::coreDiskNotLocked},
    {ErrorCode::diskReadOnly, Text::coreDiskReadOnly},
    {ErrorCode::tablesChanged, Text::coreTablesChanged},
    {ErrorCode::volumeInUse, Text::coreVolumeInUse},
    {ErrorCode::entriesMisplaced, Text::coreEntriesMisplaced},
    {ErrorCode::simulatedFailure, Text::coreSimulatedFailure},
    {ErrorCode::beyondColumn, Text::coreBeyondColumn},
    {ErrorCode::subDiskFailed, Text::coreSubDiskFailed},
    {ErrorCode::allPlexesFailed, Text::coreAllPlexesFailed},
    {ErrorCode::somePlexesFailed, Text::coreSomePlexesFailed},
    {ErrorCode::noPlex, Text::coreNoPlex},
    {ErrorCode::plexFailed, Text::corePlexFailed},
    {ErrorCode::mbrTableUnsigned, Text::mbrTableUnsigned},
    {ErrorCode::mbrMissing, Text::mbrMissing},
    {ErrorCode::mbrTableUnreadable, Text::mbrTableUnreadable},
    {ErrorCode::mbrNothingLeft, Text::mbrNothingLeft},
    {ErrorCode::mbrPlaceTaken, Text::mbrPlaceTaken},
    {ErrorCode::mbrEndNotAligned, Text::mbrEndNotAligned},
    {ErrorCode::mbrUnreadable, Text::mbrUnreadable},
    {ErrorCode::mbrNoPartition, Text::mbrNoPartition},
    {ErrorCode::mbrChainDamaged, Text::mbrChainDamaged},
    {ErrorCode::badPartitionType, Text::badPartitionType},
    {ErrorCode::mbrNotWritten, Text::mbrNotWritten},
    {ErrorCode::mbrTableNotWritten, Text::mbrTableNotWritten},
    {ErrorCode::gptEntryRequired, Text::gptEntryRequired},
    {ErrorCode::gptOverBootLoader, Text::gptOverBootLoader},
    {ErrorCode::gptCopyMayBeOld, Text::gptCopyMayBeOld},
};

}  // namespace

// The table goes before the families: 0x108401 gets its text here and never reaches tableError(),
// while 0x108801 has no row and does.
Common::Error coreError(std::uint32_t code, Common::Site site) {
  for (const ErrorText& known : errorTexts) {
    if (known.code == code) return Common::ErrorRecord::createWide(code, catalogueTexts[known.text], site);
  }
  constexpr std::uint32_t ldmFamily = 0x109000;
  // Clearing the low byte leaves the family: 0x109012 becomes 0x109000 and goes to ldmError(),
  // 0x108001 becomes 0x108000 and goes to tableError().
  return (code & ~0xFFu) == ldmFamily ? Ldm::ldmError(code, nullptr, site) : tableError(code, site);
}

}  // namespace Fdisk
