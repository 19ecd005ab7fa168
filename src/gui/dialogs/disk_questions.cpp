/*
 * Puts the engine's disk problems to the user as message boxes and turns the pressed button into
 * an answer. Both questions come unasked, fill a text from the catalogue with the names, and offer
 * to try again. An I/O error can also be passed over, once or always.
 */
#include "gui/dialogs/disk_questions.h"

#include "common/escape_markup.h"
#include "gui/dialogs/fxq_message_box.h"
#include "processor/message_format.h"
#include "texts/disk_questions.h"
#include "texts/drive_errors.h"

namespace {

TextId errorText(std::uint32_t operation) {
  switch (operation) {
    case 2:
      return Text::cannotReadSector;
    case 5:
      return Text::cannotVerifySector;
    case 6:
      return Text::cannotFlushSector;
    // Writing, operation 3, ends here, and so does any code not listed above.
    default:
      return Text::cannotWriteSector;
  }
}

}  // namespace

DiskErrorAnswer askDiskIoError(Common::WStringView disk, std::uint32_t operation, std::uint64_t sector,
                               bool mayBeMoving) {
  // The names become part of a text with markup, so they are escaped first; otherwise characters
  // in a disk's name could be taken for tags.
  const Processor::String text =
      Processor::formatMessage(catalogueTexts[errorText(operation)], {sector, escapeMarkup(disk)});
  Common::WString answers = catalogueTexts[Text::whatContinueDoes];
  // The extra sentence on what cancelling does is added just when the caller says that data may be
  // on the move.
  if (mayBeMoving) answers.append(u" ").append(catalogueTexts[Text::whatCancelFinishes]);
  switch (FXQMessageBox::show({.flags = FXQMessageBox::kindError | FXQMessageBox::comesUnasked,
                               .text = text.toWString() + u"\n\n" + answers,
                               .buttons = FXQMessageBox::buttonTryAgain | FXQMessageBox::buttonContinue |
                                          FXQMessageBox::buttonAlwaysContinue | FXQMessageBox::buttonCancel})) {
    case FXQMessageBox::buttonTryAgain:
      return DiskErrorAnswer::retry;
    case FXQMessageBox::buttonContinue:
      return DiskErrorAnswer::ignore;
    case FXQMessageBox::buttonAlwaysContinue:
      return DiskErrorAnswer::ignoreAll;
    // Cancel, and any result other than the three above, stops the operation.
    default:
      return DiskErrorAnswer::abort;
  }
}

bool askDiskLocked(Common::WStringView disk, Common::WStringView program) {
  // The caller marks this program by passing the very text of the catalogue, in the current
  // language. Any other name that isn't empty is shown as it is.
  const TextId text = program.empty()                                ? Text::diskUsedByUnknownProgram
                      : program == catalogueTexts[Text::thisProgram] ? Text::diskUsedByThisProgram
                                                                     : Text::diskUsedByProgram;
  return FXQMessageBox::show(
             {.flags = FXQMessageBox::kindError | FXQMessageBox::comesUnasked,
              .text = Processor::formatMessage(catalogueTexts[text], {escapeMarkup(disk), escapeMarkup(program)})
                          .toWString(),
              .buttons = FXQMessageBox::buttonTryAgain | FXQMessageBox::buttonCancel}) == FXQMessageBox::buttonTryAgain;
}
