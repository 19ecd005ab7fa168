/*
 * Finds the catalogue text for the code of a file system error. One table and one lookup serve two
 * ways: describeResizeError asks for a single error, and the processor gets the same lookup as its
 * fallback. An empty string from the lookup means that the table has nothing to add, and
 * describeResizeError then takes the processor's own message.
 */
#include "operations/resize_error_text.h"

#include <algorithm>

#include "processor/error_format.h"
#include "texts/common_errors.h"
#include "texts/file_system_errors.h"

namespace LuProcessor {

namespace {

// A row that yields gives its text only while the error describes nothing itself.
struct ErrorText {
  std::uint32_t code;
  TextId text;
  bool yieldsToRecord = false;  // to what the error itself has to say
};
// The search takes the first row that matches, so a second row with the same code would never be
// reached. The order of the rows doesn't matter otherwise.
constexpr ErrorText errorTexts[] = {
    {0x70002, Text::fileSystemNoMemory},
    {0x70003, Text::fileSystemReadFailed},
    {0x70004, Text::fileSystemWriteFailed},
    {0x70005, Text::noSuchFileSystem},
    {0x70006, Text::fileSystemLargerThanRoom},
    {0x70007, Text::cannotMakeFileSystem},
    {0x70008, Text::notPossibleWithSize},
    {0x70009, Text::labelNotSet},
    {0x7000A, Text::fileSystemVersionUnsupported},
    {0x7000B, Text::fatDamaged},
    {0x7000E, Text::folderDamaged},
    {0x7000F, Text::fileSizeInvalid},
    {0x70010, Text::notPossibleWithFileSystem},
    {0x70011, Text::groupDescriptionDamaged, true},
    {0x70012, Text::inodeDamaged},
    {0x70013, Text::foldersContradict},
    {0x70014, Text::dataPlaceInvalid},
    {0x70015, Text::filesCrossLinked},
    {0x70016, Text::spaceBitmapDamaged},
    {0x70017, Text::inodeBitmapDamaged},
    {0x70018, Text::fileRecordBitmapDamaged},
    {0x70019, Text::fileRecordDamaged},
    {0x7001A, Text::folderEntryWithoutFile},
    {0x7001B, Text::attributeListDamaged},
    {0x7001C, Text::dataRunsDamaged},
    {0x7001D, Text::fileSystemTreeDamaged},
    {0x7001E, Text::unfinishedChanges},
    {0x7001F, Text::fileSystemNeedsCheck},
    {0x70020, Text::fileSystemDamaged},
    {0x70021, Text::snapshotFailed},
    {0x70022, Text::operationCanceled},
    {0x70023, Text::badSectorsInTheWay},
    {0x70024, Text::volumesNotMergeable, true},
    {0x70025, Text::folderIndexDamaged},
    {0x70026, Text::fileSystemTooLarge, true},
    {0x7002D, Text::sectorSizesDiffer, true},
};

// 0x70011 without a description gives groupDescriptionDamaged, but with one it gives an empty
// string. 0x70002 gives its text in both cases.
Processor::String knownText(const Common::Error& error) {
  const auto known = std::ranges::find(errorTexts, error.code(), &ErrorText::code);
  // The end is tested first, since there is no row there whose flag could be read.
  if (known == std::end(errorTexts) || (known->yieldsToRecord && !error.describe().empty())) return u"";
  return catalogueTexts[known->text];
}

}  // namespace

Processor::String describeResizeError(const Common::Error& error) {
  if (error.ok()) return {};
  const Processor::String known = knownText(error);
  return known.isEmpty() ? Processor::describeError(error).message : known;
}

// Passes knownText and not describeResizeError: that one calls describeError, and as a fallback it
// could end up in the description that asked for it.
void provideResizeErrorTexts() { Processor::setErrorTextFallback(knownText); }

}  // namespace LuProcessor
