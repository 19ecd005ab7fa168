// The operations of the device context: colours, fonts, frames, lines, bands, stretched pictures.
#include "gallery/gallery.h"
#include "platform/toolkit/fx_options.h"
#include "platform/toolkit/fx_stock.h"
#include "platform/toolkit/fx_theme.h"
#include "platform/toolkit/fx_word_layout.h"

namespace {

// Paints samples of what the device context can do straight onto one sheet, in four blocks:
// colours, fonts with a wrapped text, rows of a list, and shapes. paintDrawing gives each block
// its top left corner, and the blocks count their places from there. They share one context, and
// the font and colours that one block sets are still set in the next. A block therefore sets the
// colours it needs, and paintDrawing puts the font back before the rows are measured with it.
FXColor stock(int index) { return FXStockColor::follow(index); }

void paintColors(FXDC& dc, int x, int y) {
  static constexpr std::pair<int, const char16_t*> colors[] = {
      {FXCOLOR_FACE, u"face"},     {FXCOLOR_BUTTON, u"button"},
      {FXCOLOR_WINDOW, u"window"}, {FXCOLOR_HIGHLIGHT, u"highlight"},
      {FXCOLOR_MID, u"mid"},       {FXCOLOR_SHADOW, u"shadow"},
      {FXCOLOR_TEXT, u"text"},     {FXCOLOR_DISABLED_TEXT, u"disabled text"},
      {FXCOLOR_LINK, u"link"},     {FXCOLOR_SELECTION_BACK, u"selection"},
      {FXCOLOR_TIP_BACK, u"tip"}};
  // A sample is 20 high and the next one begins 24 below, so the eleven of them reach from 16 to
  // 276 on a sheet 330 high.
  for (const auto& [index, name] : colors) {
    dc.setForeground(stock(index));
    dc.fillRectangle(x, y, 40, 20);
    dc.drawFrame({x, y, 40, 20}, FRAME_LINE);
    dc.setForeground(stock(FXCOLOR_TEXT));
    dc.drawText(x + 48, y + 15, name);
    y += 24;
  }
}

void paintFonts(FXDC& dc, int x, int y) {
  // The fonts are asked from this local object, and the last one set is still in the context on
  // return. paintDrawing sets its own font again for that reason.
  FXStock fonts;
  for (const auto& [index, color] : {std::pair(FXFONT_NORMAL, FXCOLOR_TEXT), std::pair(FXFONT_BOLD, FXCOLOR_TEXT),
                                     std::pair(FXFONT_ITALIC, FXCOLOR_LINK)}) {
    const FXFont* font = fonts.getFont(index);
    dc.setFont(font);
    dc.setForeground(stock(color));
    // Moves down before drawing, because drawText takes the baseline and not the top of the line.
    y += font->getFontHeight();
    dc.drawText(x, y, u"Partitions come back, 0123 GB");
    if (color == FXCOLOR_LINK) dc.drawLine(x, y + 1, x + font->getTextWidth(u"Partitions come back, 0123 GB"), y + 1);
  }
  dc.setFont(fonts.getFont(FXFONT_NORMAL));
  dc.setForeground(stock(FXCOLOR_TEXT));

  FXWordLayout text(fonts.getFont(FXFONT_NORMAL));
  text.adoptText(u"A long caption is cut between its words, as wide as there is room.");
  // The frame below is 160 wide and the text starts 5 inside it, which leaves 5 on the right of
  // the 150. The height gets 4 above and 4 below.
  text.layout(150);
  y += 16;
  dc.drawFrame({x, y, 160, text.getHeight() + 8}, FRAME_LINE);
  y += 4 + dc.getFont()->getFontAscent();
  for (const auto& line : text.getLines()) {
    // The end is the place after the last character and substr wants a length: a line from 15 to
    // 27 has 12 characters.
    dc.drawText(x + 5, y, text.getText().substr(line.start, line.end - line.start));
    y += dc.getFont()->getFontHeight();
  }
}

void paintRows(FXDC& dc, int x, int y) {
  const FXFont& font = *dc.getFont();
  dc.setForeground(stock(FXCOLOR_WINDOW));
  // Five rows of 24 make 120, and the frame takes one pixel above and one below.
  dc.fillRectangle(x, y, 260, 122);
  dc.drawFrame({x, y, 260, 122}, FRAME_SUNKEN);
  const auto icon = FXIcon::load("partition");
  static constexpr const char16_t* rows[] = {u"Plain", u"Under the pointer", u"Selected band", u"Selected",
                                             u"Disabled"};
  for (int i = 0; i < 5; ++i) {
    const FXRectangle row = {x + 1, y + 1 + i * 24, 258, 24};
    FXColor text = stock(i == 4 ? FXCOLOR_DISABLED_TEXT : FXCOLOR_TEXT);
    // The last argument is true for row 2 alone, the band of a selected row; row 1 gets the one
    // for the pointer.
    if (i == 1 || i == 2) FXTheme::DrawBand(dc, row, i == 2);
    if (i == 3) {
      dc.setForeground(stock(FXCOLOR_SELECTION_BACK));
      dc.fillRectangle(row);
      text = stock(FXCOLOR_SELECTION_TEXT);
    }
    dc.drawIcon(*icon, x + 8, row.y + 4, i == 4 ? FXImageLook::disabled : FXImageLook::normal);
    dc.setForeground(text);
    // The text begins at 30 and is cut to 220, so it ends at 250 at the latest, inside the 260 of
    // the list.
    dc.drawText(x + 30, row.y + 16,
                CutStringToWidth(FXWString(rows[i]) + u" row of a list that is too long", font, 220));
    if (i == 3 || i == 0) dc.drawFocusRectangle(row.x + 1, row.y + 1, row.w - 2, row.h - 2);
  }
}

void paintShapes(FXDC& dc, int x, int y) {
  const FXRectangle band = {x, y, 260, 40};
  dc.setForeground(stock(FXCOLOR_ACCENT));
  dc.setBackground(stock(FXCOLOR_FACE));
  FXTheme::GradientFill(dc, band, false);
  // Inverts what is already there, so the foreground colour doesn't matter for this rectangle.
  // Without the way back to BLT_SRC the shapes below would be inverted too.
  dc.setFunction(BLT_NOT_DST);
  dc.fillRectangle(x + 100, y + 10, 60, 20);
  dc.setFunction(BLT_SRC);

  const auto button = FXImage::load("combo_main");
  for (const int state : {1, 2}) {
    // The image holds its states below each other, 23 high each: state 1 is cut out at 23 and
    // state 2 at 46. They are drawn at x and x + 120.
    FXTheme::DrawBorder(dc, {x + (state - 1) * 120, y + 50, 110, 30}, *button, {0, 23 * state, 24, 23}, 0x5F);
  }
  dc.setForeground(stock(FXCOLOR_SHADOW));
  dc.fillStippled({x, y + 90, 100, 16});
  dc.drawRaisedRectangle(x + 110, y + 90, 60, 16);
  dc.drawSunkenRectangle(x + 180, y + 90, 60, 16);
  dc.setForeground(stock(FXCOLOR_TEXT));
  const FXPoint triangle[] = {{x, y + 120}, {x + 10, y + 120}, {x + 5, y + 125}};
  dc.fillPolygon(triangle);
  for (int i = 0; i < 10; ++i) dc.drawLine(x + 20 + i * 7, y + 116, x + 20 + i * 7, y + 130);
  dc.drawLine(x + 100, y + 116, x + 140, y + 130);
  dc.setBackground(0);
}

void paintDrawing(FXDC& dc, int, int) {
  const FXFont* font = dc.getFont();
  paintColors(dc, 16, 16);
  paintFonts(dc, 180, 8);
  dc.setFont(font);
  paintRows(dc, 420, 16);
  paintShapes(dc, 420, 160);
}

const Sheet drawing("drawing", 700, 330, paintDrawing);

}  // namespace
