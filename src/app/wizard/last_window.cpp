/*
 * Ends a recovery with the finish dialog if nothing at all is left to tell, else with a message
 * box. The question of a restart comes after either.
 */
#include "app/wizard/last_window.h"

#include "gui/dialogs/fxq_finish_dialog.h"
#include "gui/dialogs/fxq_message_box.h"
#include "platform/windows/layer.h"
#include "texts/recovery.h"

using Box = FXQMessageBox;

void showLastWindow(FXWindow* owner, const CommitResult& result, const Common::WString& message) {
  if (result.isWhole() && result.blocked.empty() && result.boot.troubles.empty()) {
    FXQFinishDialog(owner, catalogueTexts[Text::wizardTitle], message).execute();
  } else {
    // A whole result gets here only through blocked partitions or boot troubles, and then the box
    // warns. Otherwise a cancel merely informs, and the rest is an error.
    const auto failure = result.cancelled ? Box::kindInformation : Box::kindError;
    Box::show({.owner = owner,
               .flags = Box::comesUnasked | (result.isWhole() ? Box::kindWarning : failure),
               .text = message,
               .caption = catalogueTexts[Text::wizardTitle],
               .buttons = Box::buttonOk});
  }
  const bool restarts = result.restartRequired && Box::confirm(owner, catalogueTexts[Text::restartQuestion]);
  if (restarts && Windows::LayerNT::instance().restartComputer(false) != 0) {
    Box::show({.owner = owner,
               .flags = Box::kindInformation,
               .text = catalogueTexts[Text::restartFailed],
               .buttons = Box::buttonOk});
  }
}
