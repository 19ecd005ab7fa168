// Painting: to the pixel at every scaling, within clips, with pictures and frames.
#include <QPdfWriter>
#include <QTemporaryDir>

#include "drawing_test.h"
#include "platform/toolkit/fx_theme.h"

namespace {

// Paints on images in memory and counts or samples the pixels that result. canvas() makes an image
// for a given scaling, an FXDC paints on it in unscaled units, and count() tallies the real pixels
// of one exact colour, so expected numbers follow from the areas painted. The DcTest cases run
// once for each scaling, the PaintTest cases mostly at 1. Colours here hold red in the lowest
// byte, then green, blue and alpha.
constexpr FXColor red = 0xFF0000FF, green = 0xFF00FF00, blue = 0xFFFF0000, white = 0xFFFFFFFF;

QImage canvas(int w, int h, double ratio, Qt::GlobalColor color = Qt::white) {
  // The size is in real pixels, rounded: 37 at a scaling of 1.25 is 46.25 and gives 46. The ratio
  // set below lets painting go on in unscaled units.
  QImage image(qRound(w * ratio), qRound(h * ratio), QImage::Format_ARGB32_Premultiplied);
  image.setDevicePixelRatio(ratio);
  image.fill(color);
  return image;
}

int count(const QImage& image, FXColor color) {
  int n = 0;
  for (int y = 0; y < image.height(); ++y) {
    // Only exact matches count, so a pixel blended at an edge is missing from the sum.
    for (int x = 0; x < image.width(); ++x) n += image.pixelColor(x, y) == toQColor(color);
  }
  return n;
}

class DcTest : public DrawingTest, public testing::WithParamInterface<double> {};

// Rectangles side by side, filled, clipped and through pictures: each pixel is painted once. Half of transparent black
// over white shows seams and overlaps alike.
TEST_P(DcTest, PiecesMeetWithoutSeams) {
  constexpr int size = 37;
  const FXColor half = 0x80000000;
  for (const int way : {0, 1, 2}) {
    QImage image = canvas(size, size, GetParam());
    {
      FXDC dc(image, FXRectangle{0, 0, size, size});
      dc.moveOrigin(3, 1);
      dc.setForeground(half);
      // The origin has moved by (3, 1), so this region, which starts at (-3, -1), covers the
      // picture exactly.
      FXRegion left(-3, -1, size, size);
      for (int i = 0; i < 12; ++i) {
        // Neighbouring pieces overlap: piece 1 is {0, 4, 4, 7} and piece 2 is {3, 9, 5, 7}, which
        // share x = 3 at y = 9 and 10. Cutting each to what is left, and taking it away from
        // there, keeps a pixel from being painted twice.
        const FXRectangle piece = {i * 3 - 3, i % 4 * 5 - 1, 3 + i % 5, 7};
        const FXRegion part = FXRegion(piece).intersect(left);
        left.subtract(part);
        if (way == 0) {
          dc.fillRegion(part);
        } else if (way == 1) {
          dc.setClipRegion(part);
          dc.fillRectangle(-3, -1, size, size);
          dc.clearClip();
        } else {
          for (const FXRectangle& rect : part.rectangles()) {
            // Starts out transparent, so that drawing it adds just the one half tone that fills
            // it.
            FXImage buffer(dc, rect.w, rect.h, IMAGE_ALPHA);
            FXDC inner(buffer);
            inner.setForeground(half);
            inner.fillRectangle(0, 0, rect.w, rect.h);
            dc.drawImage(buffer, rect.x, rect.y);
          }
        }
      }
      dc.fillRegion(left);
    }
    // A pixel painted twice would be darker than the first and one left out would stay white, so a
    // single colour all over means neither happened.
    EXPECT_EQ(count(image, fxColor(image.pixelColor(0, 0))), image.width() * image.height()) << "way " << way;
  }
}

TEST_P(DcTest, LinesAreEquallyThick) {
  QImage image = canvas(40, 40, GetParam());
  {
    FXDC dc(image, FXRectangle{0, 0, 40, 40});
    dc.setForeground(red);
    // The lines lie at 0, 6, 10, 16 and so on, which at 1.25 is 0, 7.5, 12.5 and 20. Wherever a
    // line falls between pixels, it must not become thicker or thinner than the others.
    for (int i = 0; i < 8; ++i) dc.drawLine(0, i * 5 + i % 2, 10, i * 5 + i % 2);
    dc.drawRectangle(20, 3, 11, 11);
  }
  int lines = 0;
  for (int y = 0; y < image.height(); ++y) lines += image.pixelColor(0, y) == toQColor(red);
  // The thickness is the scaling without its fraction: 1 pixel at 1.25 and 1.5, 2 at 2 and 3 at 3.
  EXPECT_EQ(lines, 8 * static_cast<int>(GetParam()));
  // Row 8 runs through the rectangle, which reaches from 3 to 14, and between the lines at 6 and
  // 10. Starting at x = 15 passes over the lines, so only the two upright sides are counted.
  const int middle = qRound(8 * GetParam());
  int sides = 0;
  for (int x = qRound(15 * GetParam()); x < image.width(); ++x) sides += image.pixelColor(x, middle) == toQColor(red);
  EXPECT_EQ(sides, 2 * static_cast<int>(GetParam()));
}

INSTANTIATE_TEST_SUITE_P(Scalings, DcTest, testing::Values(1, 1.25, 1.5, 2, 3));

using PaintTest = DrawingTest;

TEST_F(PaintTest, ClipsStayWhereTheyAre) {
  QImage image = canvas(20, 20, 1);
  FXDC dc(image, FXRectangle{0, 0, 20, 20});
  EXPECT_EQ(dc.getClipRegion(), FXRegion(0, 0, 20, 20)) << "the area of the paint event";
  dc.setClipRectangle({5, 5, 5, 5});
  const FXRegion saved = dc.getClipRegion();
  dc.moveOrigin(5, 5);
  // Moving the origin doesn't move the clip on the picture, so the same area now reads as starting
  // at (0, 0).
  EXPECT_EQ(dc.getClipRegion(), FXRegion(0, 0, 5, 5));
  dc.setForeground(green);
  // Sizes far beyond the picture must not overflow. What remains is the clip, 5 * 5 = 25 pixels.
  dc.fillRectangle(-100, -100, INT32_MAX, INT32_MAX);
  EXPECT_EQ(count(image, green), 25);

  dc.setClipRegion(FXRegion());
  dc.setForeground(red);
  dc.fillRectangle(-5, -5, 20, 20);
  EXPECT_EQ(count(image, red), 0) << "an empty clip lets nothing through";

  // The saved region was read with the origin at (0, 0), so that origin has to be back before the
  // region is set again.
  dc.setOrigin({0, 0});
  dc.setClipRegion(saved);
  dc.fillRectangle(0, 0, 6, 6);
  // The rectangle ends before 6 and the clip starts at 5, so they share only the pixel (5, 5).
  EXPECT_EQ(count(image, red), 1);
  dc.clearClip();
  dc.fillRectangle(0, 0, 20, 20);
  EXPECT_EQ(count(image, red), 400);
}

TEST_F(PaintTest, InvertsAndGivesBack) {
  QImage image = canvas(4, 1, 1, Qt::blue);
  FXDC dc(image, FXRectangle{0, 0, 4, 1});
  dc.setFunction(BLT_NOT_DST);
  dc.fillRectangle(0, 0, 2, 1);
  EXPECT_EQ(image.pixelColor(0, 0), QColor(Qt::yellow));
  // Inverting twice gives the first colour back: blue becomes yellow and then blue again, whatever
  // the foreground is.
  dc.drawPoint(0, 0);
  EXPECT_EQ(image.pixelColor(0, 0), QColor(Qt::blue));
  dc.setFunction(BLT_SRC);
  dc.setForeground(white);
  dc.fillRectangle(0, 0, 4, 1);
  EXPECT_EQ(count(image, white), 4);
}

TEST_F(PaintTest, TextStandsOnItsBaseline) {
  QImage image = canvas(60, 40, 1);
  const FXFont font({.face = u"", .size = 120, .weight = 400, .flags = 0});
  FXDC dc(image, FXRectangle{0, 0, 60, 40});
  dc.setFont(&font);
  dc.setForeground(0xFF000000);
  dc.setBackground(green);
  dc.drawImageText(5, 30, u"HH");
  const int top = 30 - font.getFontAscent();
  // The background of the text begins at the ascent above the baseline. The row above it, and the
  // column just past the text's width, stay white.
  EXPECT_EQ(image.pixelColor(5, top), toQColor(green));
  EXPECT_EQ(image.pixelColor(5, top - 1), QColor(Qt::white));
  EXPECT_EQ(image.pixelColor(5 + font.getTextWidth(u"HH"), 30), QColor(Qt::white));
  int lowest = 0;
  for (int y = 0; y < 40; ++y) {
    for (int x = 0; x < 60; ++x) {
      // White and the green background both have full green, so only the ink of the letters falls
      // below 100.
      if (image.pixelColor(x, y).green() < 100) lowest = y;
    }
  }
  // An H doesn't reach below the baseline, so its last row is the one just above y = 30.
  EXPECT_EQ(lowest, 29);
}

FXIcon makeStrip(std::uint32_t options) {
  QImage strip(4, 12, QImage::Format_ARGB32);
  strip.fill(Qt::transparent);
  for (int y = 0; y < 12; ++y) {
    // Three squares of 4 by 4, one below the other, each with a transparent left column. That
    // leaves 3 * 4 = 12 coloured pixels for each state.
    for (int x = 1; x < 4; ++x) strip.setPixelColor(x, y, toQColor(y < 4 ? red : y < 8 ? green : blue));
  }
  return FXIcon(strip, options);
}

TEST_F(PaintTest, StripsShowTheirStates) {
  const FXIcon strip = makeStrip(IMAGE_STATES), plain = makeStrip(0);
  EXPECT_EQ(strip.getIconHeight(), 4);
  EXPECT_EQ(plain.getIconHeight(), 12);
  for (const auto& [look, color] : {std::pair(FXImageLook::normal, red), std::pair(FXImageLook::hovered, green),
                                    std::pair(FXImageLook::disabled, blue)}) {
    QImage image = canvas(10, 20, 1);
    FXDC dc(image, FXRectangle{0, 0, 10, 20});
    dc.drawIcon(strip, 2, 2, look);
    EXPECT_EQ(count(image, color), 12);
    EXPECT_EQ(count(image, white), 200 - 12);
  }
  // A picture without states is changed instead.
  QImage image = canvas(10, 20, 1);
  FXDC dc(image, FXRectangle{0, 0, 10, 20});
  dc.drawIconSunken(plain, 0, 0);
  EXPECT_EQ(count(image, red), 0);
  // The point lies in what was red, and must have lost its colour.
  EXPECT_LT(image.pixelColor(2, 2).saturation(), 10);
}

TEST_F(PaintTest, OpaquePicturesBringTheirBackground) {
  FXIcon icon = makeStrip(IMAGE_STATES | IMAGE_OPAQUE);
  QImage image = canvas(4, 4, 1, Qt::black);
  FXDC dc(image, FXRectangle{0, 0, 4, 4});
  dc.setBackground(green);
  dc.drawIcon(icon, 0, 0);
  EXPECT_EQ(image.pixelColor(0, 0), toQColor(green));
  EXPECT_EQ(image.pixelColor(1, 0), toQColor(red));
  // Without IMAGE_OPAQUE the transparent column lets the black below show through.
  icon.setOptions(IMAGE_STATES);
  image.fill(Qt::black);
  dc.drawIcon(icon, 0, 0);
  EXPECT_EQ(image.pixelColor(0, 0), QColor(Qt::black));
}

TEST_F(PaintTest, BordersKeepTheirCorners) {
  QImage frame(5, 5, QImage::Format_ARGB32);
  frame.fill(toQColor(red));
  for (int i = 1; i < 4; ++i) {
    for (int j = 1; j < 4; ++j) frame.setPixelColor(i, j, toQColor(green));
  }
  const FXImage picture(frame);
  for (const auto& [mode, inside] : {std::pair(0x1Fu, green), std::pair(0x4Fu, white)}) {
    QImage image = canvas(30, 20, 1);
    FXDC dc(image, FXRectangle{0, 0, 30, 20});
    FXTheme::DrawBorder(dc, {0, 0, 30, 20}, picture, {0, 0, 5, 5}, mode);
    // The frame stays one pixel wide when stretched: two rows of 30 and, between them, two columns
    // of 18, together 96. The two modes differ in whether the middle is painted.
    EXPECT_EQ(count(image, red), 2 * 30 + 2 * 18);
    EXPECT_EQ(image.pixelColor(15, 10), toQColor(inside));
    // Narrower than its two ends.
    FXTheme::DrawBorder(dc, {0, 0, 1, 3}, picture, {0, 0, 5, 5}, mode);
  }
}

TEST_F(PaintTest, TilesCoverTheArea) {
  QImage tile(3, 3, QImage::Format_ARGB32);
  tile.fill(toQColor(green));
  QImage image = canvas(20, 20, 1);
  FXDC dc(image, FXRectangle{0, 0, 20, 20});
  FXTheme::Tile(dc, {2, 2, 10, 8}, FXImage(tile));
  // Neither 10 nor 8 is a multiple of 3, so the last tiles are cut off, and 10 * 8 = 80 shows that
  // none reach past the area.
  EXPECT_EQ(count(image, green), 80);
}

TEST_F(PaintTest, PicturesOfTheProgramAreSharpAndFollowTheLook) {
  const auto picture = FXIcon::load("quorvex.png");
  ASSERT_TRUE(picture);
  EXPECT_EQ(picture->getWidth(), picture->getHeight());
  const auto small = FXIcon::load("quorvex_16");
  ASSERT_TRUE(small);
  EXPECT_EQ(small->getWidth(), 16);
  // Asked for at twice the size, the picture gives 32 real pixels.
  EXPECT_EQ(small->getPixels({0, 0, 16, 16}, {32, 32}).width(), 32);
  EXPECT_FALSE(FXIcon::load("splash.png"));
  EXPECT_FALSE(FXIcon::load("_16"));
  // Data that can't be read gives an empty picture and no exception.
  EXPECT_EQ(FXImage(std::span<const char>("<svg no", 7)).getWidth(), 0);
}

TEST_F(PaintTest, PrintsPages) {
  QTemporaryDir folder;
  const QString path = folder.filePath("pages.pdf");
  {
    // The writer and the FXDC live in this block, because the file is complete only when they are
    // gone. The FXDC goes first.
    QPdfWriter writer(path);
    writer.setResolution(96);
    FXDC dc(writer);
    EXPECT_TRUE(dc.isPrinting());
    EXPECT_GT(dc.getPage().h, dc.getPage().w);
    dc.fillRectangle(0, 0, 100, 100);
    EXPECT_TRUE(dc.nextPage());
    dc.drawImage(*FXImage::load("quorvex"), 10, 10);
  }
  QFile file(path);
  ASSERT_TRUE(file.open(QIODevice::ReadOnly));
  // The line end in the pattern keeps "/Type /Pages", the list of the pages, from being counted.
  EXPECT_EQ(file.readAll().count("/Type /Page\n"), 2);
}

}  // namespace
