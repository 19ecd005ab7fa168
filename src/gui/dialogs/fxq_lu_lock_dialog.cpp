#include "gui/dialogs/fxq_lu_lock_dialog.h"

#include <set>

#include "common/escape_markup.h"
#include "gui/dialogs/running_programs.h"
#include "gui/text/fxq_text_view.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_tree_list.h"
#include "processor/message_format.h"
#include "texts/buttons.h"
#include "texts/disk_questions.h"

namespace {

constexpr int widest = 400;
constexpr std::uint32_t windowOptions = FXQLuLockDialog::offersToFree - 1;  // the others are the dialog's own

constexpr FXMapEntry lockMap[] = {
    fxMap<&FXQLuLockDialog::onLink>(SEL_COMMAND, FXQLuLockDialog::ID_LINK),
    fxMap<&FXQLuLockDialog::onCmdAnswer>(SEL_COMMAND, FXQLuLockDialog::ID_ANSWER, FXQLuLockDialog::ID_ANSWER + 5),
    fxMap<&FXQLuLockDialog::onCmdCancel>(SEL_COMMAND, ID_CANCEL),
    fxMap<&FXQLuLockDialog::onGuardOver>(SEL_TIMEOUT, 0),
};

}  // namespace

FXIMPLEMENT(FXQLuLockDialog, FXDialogBox, lockMap)

FXQLuLockDialog::FXQLuLockDialog(FXWindow* owner, Common::WStringView partition, std::uint32_t options)
    : FXDialogBox(dialogOwner(owner->getApp(), owner), catalogueTexts[Text::partitionInUseTitle],
                  options & windowOptions, {}, 16, 8) {
  choices_ = new FXVerticalFrame(this, LAYOUT_SIDE_BOTTOM | LAYOUT_FILL_X | PACK_UNIFORM_HEIGHT, {0, 0, 8, 0}, 6);
  const auto add = [&](TextId text, const char* icon, Answer answer) {
    return new FXButton(choices_, catalogueTexts[text], getApp()->loadIcon(icon), this, ID_ANSWER + answer,
                        FRAME_RAISED | FRAME_THICK | LAYOUT_FILL_X | JUSTIFY_LEFT | ICON_BEFORE_TEXT, {4, 8, 4, 4});
  };
  if (options & offersRetry) add(Text::lockTryAgain, "lock_retry", tryAgain)->setDefault();
  if (options & offersToFree) add(Text::freeItNow, "lock_force", freeNow);
  constexpr TextId ways[] = {Text::goOnWithoutLock1, Text::goOnWithoutLock2, Text::goOnWithoutLock3,
                             Text::goOnWithoutLock4};
  const std::uint32_t without = options / optionFor(way1);
  if (without >= way1 && without <= way4)
    add(ways[without - 1], "lock_continue", without == unlocked ? goOnUnlocked : goOnWithout);
  if (options & offersToGiveUp) add(Text::giveUpStep, "lock_cancel", giveUp);
  // It comes in the middle of the writing: a press so soon is for what was there before.
  for (FXWindow* choice : choices_->children()) choice->disable();
  getApp()->addTimeout(this, 0, guardTime);

  auto* row = new FXHorizontalFrame(this, LAYOUT_FILL, 0, pictureGap);
  new FXLabel(row, {}, getApp()->loadIcon("message_warning"), 0, 0);
  auto* text = new FXQTextView(row, this, ID_LINK, TEXTVIEW_PARENT_BACKCOLOR | LAYOUT_FILL_X | LAYOUT_CENTER_Y);
  text->setText(Processor::formatMessageArg(
      catalogueTexts[without == way4 ? Text::partitionCannotBeCompleted : Text::partitionMustBeFree],
      escapeMarkup(partition)));
}

int FXQLuLockDialog::getDefaultWidth() {
  return wrappedWidth(*this, FXDialogBox::getDefaultWidth(), widest, getFirst());
}

long FXQLuLockDialog::onLink(FXObject*, FXSelector, void*) { return tellTarget(SEL_COMMAND); }

long FXQLuLockDialog::onCmdAnswer(FXObject*, FXSelector selector, void*) {
  getApp()->stopModal(this, static_cast<int>(fxSelectorId(selector)) - ID_ANSWER);
  hide();
  return 1;
}

long FXQLuLockDialog::onCmdCancel(FXObject* sender, FXSelector, void* data) {
  if (const FXWindow* first = choices_->getFirst(); first && !first->isEnabled()) return 1;
  return onCmdAnswer(sender, fxSelector(SEL_COMMAND, ID_ANSWER + giveUp), data);
}

long FXQLuLockDialog::onGuardOver(FXObject*, FXSelector, void*) {
  for (FXWindow* choice : choices_->children()) choice->enable();
  return 1;
}

FXQLockHoldersDialog::FXQLockHoldersDialog(FXWindow* owner, Common::WStringView partition,
                                           const std::vector<LockHolder>& holders)
    : FXDialogBox(dialogOwner(owner->getApp(), owner), catalogueTexts[Text::programsInTheWay],
                  dialogDecorations | DECOR_SHRINKABLE | DECOR_STRETCHABLE, {0, 0, 500, 400}, {16, 16, 16, 12}, 8) {
  (new FXQButtonRow(this))->addButton(catalogueTexts[Text::ok], this, ID_ACCEPT, true);
  new FXLabel(this,
              FXWString(Processor::formatMessageArg(catalogueTexts[Text::programsThatUse], withoutControls(partition))),
              nullptr, LAYOUT_FILL_X | JUSTIFY_LEFT, flushLabel);
  auto* tree = new FXTreeList(this, 20, nullptr, 0, LAYOUT_FILL);
  std::vector<ProcessEntry> programs;
  for (const LockHolder& holder : holders) programs.push_back({holder.process, {}, nullptr});
  describeProcesses(programs);
  for (std::size_t i = 0; i < holders.size(); ++i) {
    FXTreeItem* program =
        tree->appendItem(nullptr, std::make_unique<FXTreeItem>(programs[i].name, std::move(programs[i].icon)));
    for (const Common::WString& file : std::set<Common::WString>(holders[i].files.begin(), holders[i].files.end())) {
      tree->appendItem(program, std::make_unique<FXTreeItem>(withoutControls(file)));
    }
  }
  tree->sortItems();
}
