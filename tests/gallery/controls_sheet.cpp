// A dialog with every control.
#include "gallery/gallery.h"
#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_color_well.h"
#include "platform/toolkit/fx_dialog_box.h"
#include "platform/toolkit/fx_group_box.h"
#include "platform/toolkit/fx_header.h"
#include "platform/toolkit/fx_list.h"
#include "platform/toolkit/fx_progress_bar.h"
#include "platform/toolkit/fx_slider.h"
#include "platform/toolkit/fx_text_field.h"
#include "platform/toolkit/fx_tree_list.h"

namespace {

constexpr std::uint32_t button = FRAME_RAISED | FRAME_THICK;

void addChoices(FXComposite* parent) {
  auto* choices = new FXGroupBox(parent, u"Choices", LAYOUT_FILL);
  // U+2382 stands before the letter that becomes the access key. The escape takes exactly four hex
  // digits, so the a of "access" isn't drawn into it.
  new FXLabel(choices, u"A label with an \u2382access key", nullptr, JUSTIFY_LEFT);
  for (const auto state : {FXCheckButton::off, FXCheckButton::on, FXCheckButton::maybe}) {
    (new FXCheckButton(choices, u"A box to check"))->setCheck(state);
  }
  auto* disabled = new FXCheckButton(choices, u"Disabled");
  disabled->setCheck(FXCheckButton::on);
  // Comes after the check mark is set, so that the sheet shows a checked box that can't be
  // changed.
  disabled->disable();
  (new FXRadioButton(choices, u"One of two"))->setCheck(FXCheckButton::on);
  new FXRadioButton(choices, u"The other");
}

void addFields(FXComposite* parent) {
  auto* fields = new FXGroupBox(parent, u"Fields", LAYOUT_FILL);
  constexpr std::uint32_t wide = FRAME_SUNKEN | FRAME_THICK | LAYOUT_FILL_X;
  // There is no caption in front of them.
  const auto named = [](Common::WStringView name, auto* control) {
    // The control comes back with its own type, which auto* keeps, so that a setter only some
    // controls have, such as setProgress(), can follow in the same statement.
    control->setAccessibleName(name);
    return control;
  };
  named(u"Text", new FXTextField(fields, 20, nullptr, 0, wide))->setText(u"Text");
  named(u"Password", new FXTextField(fields, 20, nullptr, 0, wide | TEXTFIELD_PASSWD))->setText(u"secret");
  named(u"Done", new FXProgressBar(fields, nullptr, 0, LAYOUT_FILL_X, 0))->setProgress(40);
  named(u"Size", new FXSlider(fields, nullptr, 0, LAYOUT_FILL_X));
  named(u"Colour", new FXColorWell(fields, 0xFF00CCFF));
}

void addLists(FXApp& app, FXComposite* parent) {
  auto* column = new FXVerticalFrame(parent, FRAME_LINE | LAYOUT_FILL, 0, 0);
  auto* header = new FXHeader(column, nullptr, 0, HEADER_BUTTON | HEADER_RESIZE | LAYOUT_FILL_X);
  header->appendItem(u"Disk", nullptr, 90);
  header->appendItem(u"Label", nullptr, 120);
  header->setArrowDir(0, FXHeaderItem::Arrow::down);
  auto* list = new FXList(column, nullptr, 0, LIST_BROWSESELECT | LAYOUT_FILL);
  list->setAccessibleName(u"Disks");
  for (const char16_t* name : {u"sda1 (Data)", u"sda2 (Photos)", u"sda3"}) {
    list->appendItem(std::make_unique<FXListItem>(name, app.loadIcon("partition")));
  }
  // Rows count from 0, so this picks sda2 (Photos).
  list->selectItem(1);
}

// Only the dialog is held by a unique_ptr. The other controls are made with new, given a parent
// and not deleted here, so the raw pointers are for use within the function alone. Children are
// laid out in the order they are made: the question, the three groups, the line, the buttons.
std::unique_ptr<FXTopWindow> makeControls(FXApp& app) {
  auto dialog = std::make_unique<FXDialogBox>(&app, u"Controls", DECOR_TITLE | DECOR_CLOSE);
  auto* all = new FXVerticalFrame(dialog.get(), LAYOUT_FILL, 10, 8);
  auto* head = new FXHorizontalFrame(all, LAYOUT_FILL_X, 0, 12);
  new FXLabel(head, u"", app.loadIcon("message_question"), LAYOUT_CENTER_Y);
  new FXLabel(head, u"Really end the search?\nNothing has been written yet.", nullptr, JUSTIFY_LEFT | LAYOUT_CENTER_Y);
  auto* groups = new FXHorizontalFrame(all, LAYOUT_FILL, 0, 8);
  addChoices(groups);
  addFields(groups);
  addLists(app, groups);
  new FXHorizontalSeparator(all, LAYOUT_FILL_X);
  auto* row = new FXHorizontalFrame(all, LAYOUT_RIGHT | PACK_UNIFORM_WIDTH, 0, 8);
  // The buttons have no target, so a press sends no command to code of this sheet. No is the
  // default and starts with the focus, so that Return answers No.
  new FXButton(row, u"\u2382Yes", nullptr, nullptr, 0, button);
  new FXButton(row, u"\u2382No", nullptr, nullptr, 0, button | BUTTON_DEFAULT | BUTTON_INITIAL);
  (new FXButton(row, u"Details", nullptr, nullptr, 0, button))->disable();
  return dialog;
}

// Made when the program starts, before main() runs. So it takes the function and not a finished
// dialog: makeControls() needs a running app for its icons.
const Sheet controls("controls", makeControls);

}  // namespace
