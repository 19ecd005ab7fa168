// The dialogs on sheets, as if they stood on a desk.
#include "gallery/dialogs.h"
#include "gallery/gallery.h"
#include "platform/toolkit/fx_stock.h"

namespace {

/// Puts dialogs beside and below each other, each under a title bar as a window manager would draw it.
class Desk {
 public:
  Desk(FXDC& dc, int width) : dc_(dc), width_(width) {}

  // The dialog has to be shown before it is measured, since its final size and its focus come with
  // opening. The place (x_, y_) is the top left corner of the title bar, and the dialog itself
  // begins titleHeight below it.
  void put(FXTopWindow& dialog) {
    showForPicture(dialog);
    const int w = dialog.getWidth(), h = dialog.getHeight();
    // With a width of 800, a first dialog 400 wide moves x_ to 432. One of 360 would then need 432
    // + 360 + 16 = 808, so it starts a new row at x_ = 16.
    if (x_ + w + gap > width_) {
      x_ = gap;
      y_ += rowHeight_ + gap;
      rowHeight_ = 0;
    }
    // Comes after the wrap, so that a dialog counts for the row it really stands in.
    rowHeight_ = std::max(rowHeight_, h + titleHeight);
    dc_.setForeground(fxMix(FXStockColor::follow(FXCOLOR_FACE), FXStockColor::follow(FXCOLOR_TEXT), 60));
    // One pixel more on each side stays visible around the dialog as its border.
    dc_.fillRectangle(x_ - 1, y_ - 1, w + 2, h + titleHeight + 2);
    dc_.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
    dc_.drawText(x_ + 8, y_ + 17, dialog.getTitle());
    dialog.widget()->render(&dc_.painter(), QPoint(x_, y_ + titleHeight));
    x_ += w + gap;
  }

 private:
  static constexpr int gap = 16, titleHeight = 24;
  FXDC& dc_;
  const int width_;
  int x_ = gap, y_ = gap, rowHeight_ = 0;
};

Sheet::Paint dialogsOf(std::string_view sheet) {
  // Keeps a view and not a copy, so the name must outlive the sheet, as the literals below do.
  return [sheet](FXDC& dc, int width, int) {
    Desk desk(dc, width);
    for (const auto& samples : {sampleDialogs(), sampleLists()}) {
      for (const SampleDialog& dialog : samples) {
        // The dialog lives until the end of this statement, so one is closed before the next
        // opens.
        if (dialog.sheet == sheet) desk.put(*dialog.make());
      }
    }
  };
}

const Sheet wizard("wizard", 1240, 720, dialogsOf("wizard"));
const Sheet ends("dialogs_ends", 1040, 680, dialogsOf("ends"));
const Sheet waits("dialogs_waits", 800, 220, dialogsOf("waits"));
const Sheet locks("dialogs_locks", 1040, 460, dialogsOf("locks"));
const Sheet commit("dialogs_commit", 620, 360, dialogsOf("commit"));
const Sheet lists("lists", 1000, 2000, dialogsOf("lists"));
const Sheet views("views", 1000, 400, dialogsOf("views"));
const Sheet messages("dialogs_messages", 1100, 620, dialogsOf("messages"));

}  // namespace
