// Stock colours and fonts, the light and the dark look, captions cut into lines.
#include "drawing_test.h"
#include "platform/toolkit/fx_look.h"
#include "platform/toolkit/fx_options.h"
#include "platform/toolkit/fx_stock.h"
#include "platform/toolkit/fx_word_layout.h"

namespace {

using StockTest = DrawingTest;

// The stock colours below are converted to a plain colour at each call, so one that follows the
// look is measured as it stands at that moment.
int lightness(FXColor color) { return toQColor(color).lightness(); }

TEST_F(StockTest, ColoursFollowTheLook) {
  const FXStock stock;
  // Made once, before a look is set: the same two objects must give other colours after each
  // fxApplyLook().
  const FXStockColor text = FXStockColor::follow(FXCOLOR_TEXT), window = FXStockColor::follow(FXCOLOR_WINDOW);
  const FXStockColor fixed = fxColor(1, 2, 3);
  for (const char* look : {"dark", "light"}) {
    qputenv("SALVADEX_LOOK", look);
    fxApplyLook();
    const bool dark = look == std::string("dark");
    EXPECT_EQ(fxLook(), dark ? FXLook::dark : FXLook::light);
    // Light text on a darker window in the dark look, the reverse in the light one.
    EXPECT_EQ(lightness(text) > lightness(window), dark);
    EXPECT_EQ(fixed, 0xFF030201);
    EXPECT_FALSE(fxHighContrast());
  }
  // With the variable gone the desktop's palette decides, and white on black counts as high
  // contrast.
  qunsetenv("SALVADEX_LOOK");
  QPalette contrast = QApplication::palette();
  contrast.setColor(QPalette::Window, Qt::black);
  contrast.setColor(QPalette::WindowText, Qt::white);
  QApplication::setPalette(contrast);
  fxApplyLook();
  EXPECT_TRUE(fxHighContrast()) << "the desktop's own colours hold";
}

TEST_F(StockTest, BannersAreDarkerThanAPaleSelection) {
  const QPalette before = QApplication::palette();
  const FXStock stock;
  const auto bannerFor = [](const char* selection) {
    QPalette palette;
    palette.setColor(QPalette::Highlight, QColor(selection));
    palette.setColor(QPalette::HighlightedText, Qt::white);
    QApplication::setPalette(palette);
    return toQColor(FXStockColor::follow(FXCOLOR_ACCENT));
  };
  // Dark enough under white text, so the selection colour is taken as it is.
  EXPECT_EQ(bannerFor("#1F62C8"), QColor("#1F62C8"));
  const QColor banner = bannerFor("#3DAEE9");
  EXPECT_NEAR(banner.hue(), QColor("#3DAEE9").hue(), 2);
  // The paler selection has a green of 0xAE. The banner keeps its hue but darkens until green lies
  // between 0x60 and 0x88.
  EXPECT_LT(banner.green(), 0x88);
  EXPECT_GT(banner.green(), 0x60);
  // The palette belongs to the whole application, so tests that run later would see it.
  QApplication::setPalette(before);
}

TEST_F(StockTest, TheApplicationAddsColoursAndFonts) {
  FXStock stock(
      [](int index, FXColor& color) {
        if (index != 31) return FXStock::systemColor(index, color);
        color = 0xFF112233;
        return true;
      },
      [&](int index, FXFontDesc& font) {
        if (index != 17) return FXStock::systemFont(index, font);
        // Starts from the system's normal font and then takes four fifths of its size, so the
        // small font follows the desktop's.
        FXStock::systemFont(FXFONT_NORMAL, font);
        font.size = font.size * 4 / 5;
        return true;
      });
  stock.setName(FXStock::color, 31, "brand");
  stock.setName(FXStock::font, 17, "smallfont");
  EXPECT_EQ(FXStockColor::follow(stock.find(FXStock::color, "brand")), 0xFF112233);
  // Names are kept apart by kind, so a font's name finds no colour.
  EXPECT_EQ(stock.find(FXStock::color, "smallfont"), -1);
  EXPECT_EQ(stock.getColor(99), 0u);
  EXPECT_EQ(stock.getFont(99), nullptr);

  FXFont* small = stock.getFont(stock.find(FXStock::font, "smallfont"));
  ASSERT_TRUE(small);
  EXPECT_LT(small->getFontHeight(), stock.getFont(FXFONT_NORMAL)->getFontHeight());
  EXPECT_GT(stock.getFont(FXFONT_BOLD)->getTextWidth(u"salvage"),
            stock.getFont(FXFONT_NORMAL)->getTextWidth(u"salvage"));

  const int before = small->getFontHeight();
  QFont large = QApplication::font();
  large.setPointSize(30);
  QApplication::setFont(large);
  stock.updateFonts();
  // The font is renewed in place, so pointers handed out earlier stay good and show the new size.
  EXPECT_EQ(small, stock.getFont(17));
  EXPECT_GT(small->getFontHeight(), before * 2);
}

TEST_F(StockTest, TextsAreCutToAWidth) {
  const EvenFont font;
  EXPECT_EQ(CutStringToWidth(u"12345678", font, 80), u"12345678");
  // Each character is 10 wide, so 8 need 80. At 79 the three dots take 30, which leaves room for
  // four characters.
  EXPECT_EQ(CutStringToWidth(u"12345678", font, 79), u"1234...");
  EXPECT_EQ(CutStringToWidth(u"12345678", font, 35), u"...");
  // The dots leave room for two units, the second being half of a surrogate pair. The pair goes as
  // a whole. The literal is split because the digits after \xDCBE would otherwise be read as part
  // of it.
  EXPECT_EQ(CutStringToWidth(u"1\xD83D\xDCBE"
                             u"45678",
                             font, 50),
            u"1...");
}

TEST_F(StockTest, CaptionsAreWrapped) {
  const EvenFont font;
  struct Case {
    const char16_t* text;
    int width;
    std::vector<Common::WString> lines;
  };
  // A width of 0 means no wrapping. "one two" needs exactly 70, so 69 breaks it. A word too long
  // for a line is cut, and even a width below one character puts one on each line, so that the
  // layout gets to the end.
  const Case cases[] = {
      {u"", 100, {}},
      {u"one two three", 0, {u"one two three"}},
      {u"one two three", 70, {u"one two", u"three"}},
      {u"one two three", 69, {u"one", u"two", u"three"}},
      {u"one\n\ntwo", 0, {u"one", u"", u"two"}},
      {u"extraordinary", 50, {u"extra", u"ordin", u"ary"}},
      {u"(a)\nb", 0, {u"(a)", u"b"}},
      {u"abc", 5, {u"a", u"b", u"c"}},
  };
  FXWordLayout layout(&font);
  for (const Case& c : cases) {
    layout.adoptText(c.text);
    layout.layout(c.width);
    std::vector<Common::WString> lines;
    for (const auto& line : layout.getLines())
      lines.push_back(layout.getText().substr(line.start, line.end - line.start));
    EXPECT_EQ(lines, c.lines) << c.width;
    EXPECT_EQ(layout.getHeight(), static_cast<int>(c.lines.size()) * 20);
  }
  layout.adoptText(u"Go \x2382next");
  // The mark is taken out before measuring: "Go next" has 7 characters, 70 wide, and the hot key
  // is the n at index 3.
  EXPECT_EQ(layout.layout(0), 70);
  EXPECT_EQ(layout.getHotKeyPosition(), 3u);
}

}  // namespace
