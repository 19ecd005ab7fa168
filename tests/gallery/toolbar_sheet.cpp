// Toolbars in all their looks, the last one without enough room.
#include "gallery/gallery.h"
#include "gui/views/fxq_explorer_toolbar.h"
#include "platform/toolkit/fx_dialog_box.h"
#include "platform/toolkit/fx_group_box.h"

namespace {

using Panel = FXQExplorerToolbarPanel;

// Fills one dialog with five toolbars that have the same buttons, so that their looks can be
// compared. makeToolbars calls addPanel once for each look, with a view mode, a place for the text
// and a width hint.
void addPanel(FXApp& app, FXComposite* parent, std::uint32_t mode, std::uint32_t textPlace, std::uint32_t width) {
  auto* panel = new Panel(parent, FRAME_LINE | width);
  panel->setViewMode(mode);
  auto* toolbar = new FXQExplorerToolbar(panel, textPlace == ICON_BEFORE_TEXT ? TOOLBAR_OWN_WIDTHS : 0);
  // A button takes three pictures by name, so "copy" needs copy_24 and copy_32 as well.
  const auto add = [&](Common::WStringView text, const std::string& icon) {
    return new FXQExplorerButton(toolbar, text,
                                 {app.loadIcon(icon), app.loadIcon(icon + "_24"), app.loadIcon(icon + "_32")}, nullptr,
                                 0, FRAME_RAISED | BUTTON_TOOLBAR | textPlace);
  };
  add(u"Copy", "copy");
  add(u"Search again from the beginning", "menu_refresh");
  new FXVerticalSeparator(toolbar, 0, {}, 2);
  add(u"Help", "help")->disable();
  // The other panels fill the width of the dialog. This one is held at 240, which the long caption
  // of the second button helps to overrun.
  if (width == LAYOUT_FIX_WIDTH) panel->resize(240, 0);
}

std::unique_ptr<FXTopWindow> makeToolbars(FXApp& app) {
  auto dialog = std::make_unique<FXDialogBox>(&app, u"Toolbars", DECOR_TITLE | DECOR_CLOSE);
  addPanel(app, dialog.get(), 1, ICON_BEFORE_TEXT, LAYOUT_FILL_X);
  addPanel(app, dialog.get(), 3, ICON_ABOVE_TEXT, LAYOUT_FILL_X);
  addPanel(app, dialog.get(), 1 | Panel::showsLabels, ICON_BEFORE_TEXT, LAYOUT_FILL_X);
  addPanel(app, dialog.get(), 3 | Panel::showsLabels, ICON_ABOVE_TEXT, LAYOUT_FILL_X);
  addPanel(app, dialog.get(), 2 | Panel::showsLabels, ICON_ABOVE_TEXT, LAYOUT_FIX_WIDTH);
  return dialog;
}

const Sheet toolbars("toolbars", makeToolbars);

}  // namespace
