// Every picture of the program: on a window normal, hovered and disabled, and on a field.
#include <QDir>

#include "gallery/gallery.h"
#include "platform/toolkit/fx_options.h"

namespace {

// Walks the SVG files of one folder in name order and lays them out from left to right, starting a
// new row when the next cell would pass the right edge. A cell holds the looks of one picture with
// its name beneath, and the tallest cell sets the height of its row.
void paintPictures(FXDC& dc, int width, int) {
  const FXFont label({.face = u"", .size = 65, .weight = 400, .flags = 0});
  dc.setFont(&label);
  int x = 8, y = 8, rowHeight = 0;
  for (const QString& file : QDir(PICTURES_FOLDER).entryList({"*.svg"}, QDir::Files, QDir::Name)) {
    const std::string name = file.chopped(4).toStdString();
    const auto icon = FXIcon::load(name);
    const int w = icon->getWidth(), h = icon->getHeight();
    // At w = 16 the four looks need 4 * 16 + 22 = 86, since the field ends at 85; a longer name
    // widens the cell.
    const int cellWidth = std::max(w > 64 ? w : 4 * w + 22, label.getTextWidth(Common::fromUtf8(name))) + 14;
    if (x + cellWidth > width) {
      x = 8;
      y += rowHeight + 14;
      rowHeight = 0;
    }
    rowHeight = std::max(rowHeight, h + label.getFontHeight() + 4);
    dc.drawIcon(*icon, x, y);
    if (w <= 64) {
      dc.drawIconShaded(*icon, x + w + 5, y);
      dc.drawIconSunken(*icon, x + 2 * w + 10, y);
      dc.setForeground(FXStockColor::follow(FXCOLOR_WINDOW));
      dc.fillRectangle(x + 3 * w + 15, y - 3, w + 6, h + 6);
      dc.drawIcon(*icon, x + 3 * w + 18, y);
    }
    dc.setForeground(FXStockColor::follow(FXCOLOR_DISABLED_TEXT));
    dc.drawText(x, y + h + 4 + label.getFontAscent(), Common::fromUtf8(name));
    x += cellWidth;
  }
}

const Sheet pictures("pictures", 1000, 900, paintPictures);

}  // namespace
