#include "gui/dialogs/disk_questions.h"

#include "common/catalogue.h"
#include "common/escape_markup.h"
#include "gui/dialogs/fxq_message_box.h"
#include "processor/message_format.h"

namespace {

enum Text : std::size_t {
  textCannotRead = 753,
  textCannotFlush = 755,
  textCannotVerify = 757,
  textCannotWrite = 759,
  textWhatContinueDoes = 2340,
  textUsedByProgram = 2560,
  textUsedByThisProgram = 2561,
  textInUse = 2562,
  textOwnName = 3179
};

std::size_t errorText(std::uint32_t operation) {
  switch (operation) {
    case 2:
      return textCannotRead;
    case 5:
      return textCannotVerify;
    case 6:
      return textCannotFlush;
    default:
      return textCannotWrite;
  }
}

}  // namespace

DiskErrorAnswer askDiskIoError(Common::WStringView disk, std::uint32_t operation, std::uint64_t sector) {
  const Processor::String text =
      Processor::formatMessage(catalogueTexts[errorText(operation)], {sector, escapeMarkup(disk)});
  switch (FXQMessageBox::show({.flags = FXQMessageBox::kindError,
                               .text = text.toWString() + u"\n\n" + catalogueTexts[textWhatContinueDoes],
                               .buttons = FXQMessageBox::buttonTryAgain | FXQMessageBox::buttonContinue |
                                          FXQMessageBox::buttonAlwaysContinue | FXQMessageBox::buttonCancel})) {
    case FXQMessageBox::buttonTryAgain:
      return DiskErrorAnswer::retry;
    case FXQMessageBox::buttonContinue:
      return DiskErrorAnswer::ignore;
    case FXQMessageBox::buttonAlwaysContinue:
      return DiskErrorAnswer::ignoreAll;
    default:
      return DiskErrorAnswer::abort;
  }
}

bool askDiskLocked(Common::WStringView disk, Common::WStringView program) {
  const std::size_t text = program.empty()                          ? textInUse
                           : program == catalogueTexts[textOwnName] ? textUsedByThisProgram
                                                                    : textUsedByProgram;
  return FXQMessageBox::show(
             {.flags = FXQMessageBox::kindError,
              .text = Processor::formatMessage(catalogueTexts[text], {escapeMarkup(disk), escapeMarkup(program)})
                          .toWString(),
              .buttons = FXQMessageBox::buttonTryAgain | FXQMessageBox::buttonCancel}) == FXQMessageBox::buttonTryAgain;
}
