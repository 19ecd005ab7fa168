#include "app/wizard/wizard_commit.h"

#include "common/catalogue.h"
#include "common/escape_markup.h"
#include "gui/dialogs/fxq_message_box.h"
#include "operations/partition_name.h"
#include "platform/windows/layer.h"
#include "processor/message_format.h"

VolumeLockAnswer WizardCommit::onVolumeLockFailed(std::uint32_t holderId, std::uint32_t, const std::vector<OpenFiles>& files,
                                                  const Common::Error&) {
  constexpr std::size_t inUse = 2198, programsOf = 2564, freeNow = 2201, giveUp = 2206, title = 2197;
  Common::WString text = catalogueTexts[inUse];
  if (!files.empty()) {
    text += u"\n\n" + Processor::formatMessage(catalogueTexts[programsOf],
                                               {escapeMarkup(LuProcessor::getPartitionShortName(holderId))})
                          .toWString();
    for (const OpenFiles& program : files) {
      text += u"\n" + escapeMarkup(Windows::LayerNT::instance().processName(program.pid));
    }
  }
  const std::uint32_t answer = FXQMessageBox::show(
      {.flags = FXQMessageBox::kindWarning,
       .text = text,
       .caption = catalogueTexts[title],
       .buttons = FXQMessageBox::buttonTryAgain | FXQMessageBox::buttonCustom1 | FXQMessageBox::buttonCustom2,
       .customButtons = Common::WString(catalogueTexts[freeNow]) + u"\t" + catalogueTexts[giveUp]});
  if (answer & FXQMessageBox::buttonTryAgain) return lockIsRetried;
  return answer & FXQMessageBox::buttonCustom1 ? volumeIsDismounted : lockFails;
}

DiskLockAnswer WizardCommit::onDiskLockFailed(std::uint32_t disk, Common::WStringView owner, const Common::Error&) {
  constexpr std::size_t byProgram = 2560, byItself = 2561, byUnknown = 2562, ownName = 3179;
  const std::size_t text = owner.empty() ? byUnknown : owner == catalogueTexts[ownName] ? byItself : byProgram;
  const std::uint32_t answer = FXQMessageBox::show(
      {.flags = FXQMessageBox::kindWarning,
       .text = Processor::formatMessage(catalogueTexts[text], {escapeMarkup(LuProcessor::getDiskName(disk)), escapeMarkup(owner)}).toWString(),
       .buttons = FXQMessageBox::buttonTryAgain | FXQMessageBox::buttonCancel});
  constexpr DiskLockAnswer tryAgain{};  // any other answer than the named ones
  return answer & FXQMessageBox::buttonTryAgain ? tryAgain : diskLockCancels;
}
