/*
 * Lets the user choose which columns of a header are shown and in what order. The constructor
 * copies the header's offered columns into a checkable list, one row per column, with the column's
 * id as the row's data. Moving and checking change this list alone, so the header stays as it was
 * until onCmdAccept carries order and visibility over. Filling and accepting both pass over the
 * columns that isOffered refuses, which keeps rows and header positions in step.
 */
#include "gui/views/fxq_choose_details_dialog.h"

#include "gui/dialogs/dialog_parts.h"
#include "gui/views/fxq_simple_list.h"
#include "texts/buttons.h"
#include "texts/lists.h"

// Up and Down share their handlers through the id range, and the handlers tell them apart by the
// id in the selector.
constexpr FXMapEntry chooseDetailsMap[] = {
    fxMap<&FXQChooseDetailsDialog::onCmdMove>(SEL_COMMAND, FXQChooseDetailsDialog::ID_UP,
                                              FXQChooseDetailsDialog::ID_DOWN),
    fxMap<&FXQChooseDetailsDialog::onUpdMove>(SEL_UPDATE, FXQChooseDetailsDialog::ID_UP,
                                              FXQChooseDetailsDialog::ID_DOWN),
    fxMap<&FXQChooseDetailsDialog::onCmdAccept>(SEL_COMMAND, ID_ACCEPT),
    fxMap<&FXQChooseDetailsDialog::onHelpTopic>(SEL_COMMAND, ID_HELP_ID),
};
FXIMPLEMENT(FXQChooseDetailsDialog, FXDialogBox, chooseDetailsMap)

namespace {

/// Others keep their place and stay as they are.
bool isOffered(const FXQColumnInfo& column) {
  // ALWAYS_SHOWN fixes the state of a column, so together with HIDDEN it is fixed as hidden. Alone
  // it still gets a row, with a check that can't be changed.
  const bool isAlwaysHidden = column.has(FXQColumnInfo::HIDDEN) && column.has(FXQColumnInfo::ALWAYS_SHOWN);
  return !column.has(FXQColumnInfo::NOT_IN_MENU) && !isAlwaysHidden;
}

}  // namespace

// Uses the same test as the rows, so it is false when the list would be empty.
bool FXQChooseDetailsDialog::hasChoice(const FXQHeader& header) {
  for (int i = 0; i < header.getNumItems(); ++i) {
    if (isOffered(header.getColumnInfo(i))) return true;
  }
  return false;
}

FXQChooseDetailsDialog::FXQChooseDetailsDialog(FXWindow* owner, FXQHeader* header)
    : FXDialogBox(dialogOwner(owner->getApp(), owner), catalogueTexts[Text::columnsTitle],
                  dialogDecorations | DECOR_STRETCHABLE, {0, 0, 0, 400}, {16, 16, 16, 12}, 8),
      header_(header) {
  auto* buttons = new FXQButtonRow(this);
  FXButton* ok = buttons->addButton(catalogueTexts[Text::ok], this, ID_ACCEPT);
  ok->setOptions(FRAME_RAISED | FRAME_THICK | BUTTON_DEFAULT);  // the list has the keys at first
  FXButton* cancel = buttons->addButton(catalogueTexts[Text::cancel], this, ID_CANCEL);
  FXButton* more = getApp()->hasHelp() ? buttons->addButton(catalogueTexts[Text::help], this, ID_HELP) : nullptr;

  new FXLabel(this, catalogueTexts[Text::columnsToShow], nullptr, JUSTIFY_LEFT | LAYOUT_FILL_X, flushLabel);
  auto* row = new FXHorizontalFrame(this, LAYOUT_FILL, 0, 8);
  auto* frame = new FXVerticalFrame(row, LAYOUT_FILL | FRAME_LINE, 0);
  // Unsorted, because the order of the rows is what the user sets here.
  columns_ = new FXQSimpleList(frame, std::uint32_t{LAYOUT_FILL} | ICONLIST_UNSORTED, nullptr, 0);
  columns_->setAccessibleName(catalogueTexts[Text::columnsTitle]);
  auto* moves = new FXVerticalFrame(row, PACK_UNIFORM_WIDTH, 0, 8);
  const auto addMove = [&](TextId text, unsigned command) {
    return new FXButton(moves, catalogueTexts[text], nullptr, this, command, FRAME_RAISED | FRAME_THICK | LAYOUT_FILL_X,
                        {10, 10, 2, 2});
  };
  up_ = addMove(Text::moveUp, ID_UP);
  down_ = addMove(Text::moveDown, ID_DOWN);

  using enum FXQColumnInfo::Flag;
  columns_->appendColumn({}, ALWAYS_SHOWN | NOT_IN_MENU, FXQIconList::checkColumn);
  columns_->appendColumn(catalogueTexts[Text::columnCaption], ALWAYS_SHOWN | NOT_IN_MENU | STRETCHED);
  for (int i = 0; i < header->getNumItems(); ++i) {
    const FXQColumnInfo& column = header->getColumnInfo(i);
    if (!isOffered(column)) continue;
    FXQIconItem* shown = columns_->addItem(column.label);
    // The id and not the position, since positions shift while onCmdAccept swaps columns.
    shown->getItem()->data = column.id;
    columns_->setChecked(shown, header->isColumnVisible(i), false);
    if (column.has(ALWAYS_SHOWN)) {
      columns_->getBrowser()->setInSet(FXQBrowser::uncheckable, shown->getItem(), true, false);
    }
  }
  setInitialWindow(columns_);
  std::uint32_t help = 0;
  for (FXWindow* button : {ok, cancel}) appendHelpAssoc(help++, button, catalogueTexts[Text::columnsButtonHelp]);
  if (more) appendHelpAssoc(help, more, catalogueTexts[Text::columnsMoreHelp]);
  appendHelpAssoc(5, columns_, catalogueTexts[Text::columnsListHelp]);
  appendHelpAssoc(6, up_, catalogueTexts[Text::columnsButtonHelp]);
  appendHelpAssoc(7, down_, catalogueTexts[Text::columnsButtonHelp]);
}

// Null when there is no current row or it can't move further. At the top previousPosition gives
// the same row back, at the bottom nextPosition gives null. A null row must not reach
// previousPosition, which would take it for the end and give the last row.
FXQIconItem* FXQChooseDetailsDialog::findOther(unsigned command) const {
  FXQIconItem* row = columns_->getCurrentItem();
  if (!row) return nullptr;
  auto* other =
      static_cast<FXQIconItem*>(command == ID_UP ? columns_->previousPosition(row) : columns_->nextPosition(row));
  return other == row ? nullptr : other;
}

long FXQChooseDetailsDialog::onUpdMove(FXObject* sender, FXSelector selector, void*) {
  // The one in use stays, or the next Enter would close the dialog. It does nothing then.
  const FXButton* button = fxSelectorId(selector) == ID_UP ? up_ : down_;
  const bool isUsable = findOther(fxSelectorId(selector)) || button->hasFocus();
  sender->handle(this, fxSelector(SEL_COMMAND, isUsable ? ID_ENABLE : ID_DISABLE), nullptr);
  return 1;
}

// The rows stay where they are, and change what they stand for.
long FXQChooseDetailsDialog::onCmdMove(FXObject*, FXSelector selector, void*) {
  FXQIconItem* row = columns_->getCurrentItem();
  FXQIconItem* other = findOther(fxSelectorId(selector));
  if (!other) return 1;
  FXQBrowser& browser = *columns_->getBrowser();
  FXQBrowserItem *a = row->getItem(), *b = other->getItem();
  std::swap(a->data, b->data);
  const FXWString text = row->getText(FXQIconList::nameColumn);
  row->setText(FXQIconList::nameColumn, other->getText(FXQIconList::nameColumn));
  other->setText(FXQIconList::nameColumn, text);
  // The column takes its check and its fixed state along. isIn keeps what a had, as the next line
  // overwrites it.
  for (const auto set : {FXQBrowser::checks, FXQBrowser::uncheckable}) {
    const bool isIn = browser.isInSet(set, a);
    browser.setInSet(set, a, browser.isInSet(set, b), false);
    browser.setInSet(set, b, isIn, false);
  }
  // The moved column is now at b, so choosing b lets a further press carry the same column on.
  columns_->chooseItem(b, FXQBrowser::byClick, 0);
  columns_->update();
  return 1;
}

long FXQChooseDetailsDialog::onHelpTopic(FXObject*, FXSelector, void* data) {
  constexpr std::uint32_t topic = 1000;
  *static_cast<std::uint32_t*>(data) = topic;
  return 1;
}

long FXQChooseDetailsDialog::onCmdAccept(FXObject* sender, FXSelector selector, void* data) {
  const auto& rows = columns_->getItems();
  auto row = rows.begin();
  // Puts the columns in place from the front. With A, X, B, C, where X isn't offered, and rows C,
  // A, B: position 0 swaps with 3 and gives C, X, B, A; X is skipped; position 2 swaps with 3 and
  // gives C, X, A, B.
  for (int i = 0; i < header_->getNumItems() && row != rows.end(); ++i) {
    if (!isOffered(header_->getColumnInfo(i))) continue;
    const FXQBrowserItem* item = (*row++)->getItem();
    header_->swapItems(i, header_->findColumn(static_cast<std::uint32_t>(item->data)), true);
    // Must follow the swap, as position i holds the row's column from then on.
    columns_->getBrowser()->getCheckState(item) ? header_->showColumn(i, true) : header_->hideColumn(i, true);
  }
  return FXDialogBox::onCmdAccept(sender, selector, data);
}
