// Texts laid out with letters that are all 10 wide and 20 high: what stands where.
#include <QBuffer>
#include <QDir>
#include <QPdfWriter>
#include <QTemporaryDir>

#include "common/escape_markup.h"
#include "gui/text/fxq_text_layout.h"
#include "gui/text/markup_reader.h"
#include "toolkit/window_test.h"

namespace {

// Lays out markup with fonts whose letters are all equally wide, so that each position can be
// worked out by hand. EvenLayout puts these fonts in through fontOf and writes the finished
// placement as one line of text, which the tests compare with tables of cases. The order of calls
// matters: readMarkup comes first, then changes to what was read, then layout, and only then
// questions about points and bounds or painting. LayoutWithField adds a picture under the name
// "*logo" and notes what it is asked for.
class EvenFont : public FXFont {
 public:
  explicit EvenFont(int size) : FXFont(FXFontDesc{}), size_(size) {}
  // Counts code units, not visible letters: an "e" with a separate accent is 20 wide at size 10.
  int getTextWidth(Common::WStringView text) const override { return static_cast<int>(text.size()) * size_; }
  int getFontHeight() const override { return 2 * size_; }
  // At size 10 the base line is 15 below the top, with 5 left under it.
  int getFontAscent() const override { return size_ * 3 / 2; }

 private:
  const int size_;
};

/// Steps of the font size change the letters' width by 2.
class EvenLayout : public FXQTextLayout {
 public:
  EvenLayout() : FXQTextLayout(nullptr) {}

  /// Every line as "x,top text", with "|" between words that don't touch.
  std::string dump() const {
    std::string out;
    for (const line& line : placement().lines) {
      if (!out.empty()) out += "; ";
      // A line's x is its own offset plus that of its first word. An empty line has no word to
      // look up, so only its own offset is given, as in "0,20".
      out += std::to_string(line.x + (line.endWord > line.firstWord ? placement().wordX[line.firstWord] : 0)) + "," +
             std::to_string(line.top) + " ";
      for (int i = line.firstWord; i < line.endWord; ++i) {
        const word& word = words()[i];
        // A word's width includes the blank behind it, so "one two" gets no mark. Justified text
        // does: in "aa |31 bb" the first word ends at 30 with its blank, and the second begins one
        // further on.
        if (i > line.firstWord && placement().wordX[i] != placement().wordX[i - 1] + words()[i - 1].width) {
          out += "|" + std::to_string(line.x + placement().wordX[i]) + " ";
        }
        out += Common::toUtf8(document().text.substr(word.start, word.end - word.start));
      }
      while (out.ends_with(' ')) out.pop_back();
    }
    return out;
  }

 protected:
  // A font is made when its size is first needed and then kept, so the pointer stays good as long
  // as the layout lives. Step 5 gives letters 10 + 2 * 5 = 20 wide.
  const FXFont* fontOf(const style& style) override {
    auto& font = fonts_[style.fontSize];
    if (!font) font = std::make_unique<EvenFont>(10 + 2 * style.fontSize);
    return font.get();
  }

 private:
  std::map<int, std::unique_ptr<EvenFont>> fonts_;
};

/// A red strip of two states, as a file.
QByteArray makeStrip() {
  // Two states of 8 by 8, one above the other: 16 high as an image, but 8 as an icon, which shows
  // one of them.
  QImage pixels(8, 16, QImage::Format_ARGB32);
  pixels.fill(Qt::red);
  QByteArray png;
  QBuffer buffer(&png);
  buffer.open(QIODevice::WriteOnly);
  pixels.save(&buffer, "PNG");
  return png;
}

/// Has the strip for its field "logo".
class LayoutWithField : public EvenLayout {
 public:
  FXIcon* loadImage(const FXWString& name, bool asIcon) override {
    // Noted before the name is looked at, so that names without a picture are seen too.
    asked.push_back(Common::toUtf8(name));
    // A field called "logo" in the markup arrives with a star in front. Names without one can be
    // files and go to the base class.
    if (name != u"*logo") return EvenLayout::loadImage(name, asIcon);
    const QByteArray png = makeStrip();
    // The bytes belong to png and are gone when this returns, so loadIcon has to be done with them
    // by then.
    return loadIcon(name, {png.data(), static_cast<std::size_t>(png.size())}, asIcon);
  }
  // Catches requests to paint again instead of passing them to a window. Only the last area is
  // kept.
  void updateRect(const FXRectangle& area) override { updated = area; }

  FXRectangle updated;
  std::vector<std::string> asked;  // for pictures of these names
};

Common::WString repeat(Common::WStringView text, int count) {
  Common::WString out;
  for (int i = 0; i < count; ++i) out += text;
  return out;
}

}  // namespace

class TextLayout : public WindowTest {
 protected:
  EvenLayout text;

  // Reads, lays out and dumps. Each case also checks on the way that heightForWidth foretells the
  // height that the layout then really has.
  std::string layOut(Common::WStringView markup, int width) {
    text.readMarkup(markup);
    text.layout(width);
    EXPECT_EQ(text.heightForWidth(width), text.placement().height);
    return text.dump();
  }
};

TEST_F(TextLayout, PutsWordsAndBlocksInTheirPlaces) {
  // Lines break between words: in 80, "one two" takes 70 and "three" has to go down. A short word
  // that is wider than its line stays whole, so "three" sticks out of a width of 10. The
  // identifier with its dashes is 42 letters and fits into 440 only on a line of its own, as "in "
  // before it would make 450.
  const struct {
    Common::WStringView markup;
    int width;
    // In the form of dump(). Where a table doesn't set its spacing, it is 10 between columns and 6
    // between rows: "ccc" is 30 wide, so the next column begins at 40, and the second row begins
    // at 20 + 6 = 26. Paragraphs are 12 apart, which puts the second one at 20 + 12 = 32.
    std::string lines;
  } cases[] = {
      {u"", 100, ""},
      {u"one two three", 1000, "0,0 one two three"},
      {u"one two three", 80, "0,0 one two; 0,20 three"},
      {u"one two three", 10, "0,0 one; 0,20 two; 0,40 three"},
      {u"in UUID=c4ec7084-b726-4f33-a617-9d720cd8a37e.", 440,
       "0,0 in; 0,20 UUID=c4ec7084-b726-4f33-a617-9d720cd8a37e."},
      {u"one\n\ntwo", 100, "0,0 one; 0,20; 0,40 two"},
      {u"one<br>two<br/>three", 100, "0,0 onetwo; 0,20 three"},
      {u"a<b>b</b>c <i>d</i>", 20, "0,0 abc; 0,20 d"},  // no break inside a word, though its styles change
      {u"<nobr>one two</nobr> three", 40, "0,0 one two; 0,20 three"},
      {u"<center>one</center>\nx", 100, "35,0 one; 0,20 x"},
      {u"<right>one two</right>", 50, "20,0 one; 20,20 two"},
      {u"<justify>aa bb cc dd ee</justify>", 114, "0,0 aa |31 bb |62 cc |94 dd; 0,20 ee"},
      {u"a\tb\tc", 1000, "0,0 a|80 b|160 c"},
      {u"<tabpoint value=4>a\tb</tabpoint>", 1000, "0,0 a|40 b"},
      {u"<tabpoint value=25px>a\tb</tabpoint>", 1000, "0,0 a|25 b"},
      // Tab stops are the same in all blocks.
      {u"<table cellspacing=0><tr><td>abc</td><td>a\tb</td></tr></table>c\td", 1000,
       "0,0 abc; 30,0 a|80 b; 0,20 c|80 d"},
      {u"<indent value=2>one two</indent> x", 60, "20,0 one; 20,20 two; 0,40 x"},
      {u"big <font size=+5>x</font>", 1000, "0,0 big x"},
      {u"<p>one</p>\n<p>two</p>\nthree", 100, "0,0 one; 0,32 two; 0,64 three"},
      {u"<table cellspacing=0><tr><td><p>one</td></tr></table>two", 100, "0,0 one; 0,20 two"},
      {u"one<vpad height=7px/>two", 100, "0,0 one; 0,27 two"},
      {u"one<vpad height=7px></vpad>two", 100, "0,0 one; 0,26 two"},
      {u"<table cellspacing=0><tr><td>\na</td><td>\nb</td></tr></table>", 100, "0,0; 0,20 a; 10,0; 10,20 b"},
      {u"<table><tr><td>a</td><td>bb</td></tr>\n<tr><td>ccc</td><td>d</td></tr></table>end", 1000,
       "0,0 a; 40,0 bb; 0,26 ccc; 40,26 d; 0,46 end"},
      {u"<table cellspacing=0><tr><td colspan=2>wide cell</td></tr><tr><td>a</td><td>b</td></tr></table>", 1000,
       "0,0 wide cell; 0,20 a; 45,20 b"},
      {u"<table cellspacing=0><tr><td rowspan=2 valign=center>x</td><td>a</td></tr><tr><td>b</td></tr></table>", 1000,
       "0,10 x; 10,0 a; 10,20 b"},
      {u"<table width=100% cellspacing=0><tr><td width=25%>a</td><td align=right>b</td></tr></table>", 200,
       "0,0 a; 190,0 b"},
      {u"<table cellspacing=0><tr><td>a</td><td visible=false>b</td><td>c</td></tr></table>", 200, "0,0 a; 10,0 c"},
      {u"<div><div>one</div><div>two</div><div>three</div></div>", 70, "0,0 one; 30,0 two; 0,20 three"},
      {u"<style name=red font-weight=bold align=right/><div class=red>a</div>", 50, "40,0 a"},
      {u"<style name=red font-weight=bold align=right/><a class=red align=center>a</a>", 50, "0,0 a"},
      // A cell with a class takes over the alignment around it.
      {u"<style name=red font-color=red/><center_y><table cellspacing=0><tr><td>a\nb\nc</td><td class=red>d</td>"
       u"<td class=red valign=bottom>e</td><td>f</td></tr></table></center_y>",
       100, "0,0 a; 0,20 b; 0,40 c; 10,20 d; 20,40 e; 30,0 f"},
      {u"<html>a\nb</html>\nc", 100, "0,0 ab; 0,20 c"},
      {u"aa<context>bb</context>cc", 50, "0,0 aabb; 0,20 cc"},  // a line may break around a context
      // What doesn't scroll, or lies over the others, has its place in a table.
      {u"<table cellspacing=0><tr constant_y=true><td>head</td></tr><tr><td>a</td></tr></table>", 100,
       "0,0 head; 0,20 a"},
      {u"<table cellspacing=0><tr><td>a</td></tr><layer>over</layer><tr><td>b</td><layer>x</layer></tr></table>", 100,
       "0,0 a; 0,20 b; 0,20 over; 0,20 x"},
      {u"<table cellspacing=0><tr><td>a</td><td>b</td></tr><div>across both</div></table>", 200,
       "0,0 a; 55,0 b; 0,20 across both"},
      // Cells and layers are indented as other blocks are.
      {u"<table cellspacing=0><tr><indent value=2><td>a b</td></indent><td>c</td></tr></table>", 1000,
       "20,0 a b; 50,0 c"},
      {u"<table cellspacing=0><tr><td>a</td></tr><indent value=2><layer>x</layer></indent></table>", 1000,
       "0,0 a; 20,20 x"},
      // So has what stands in a row without a cell: below the row's cells, and those that reach down from there.
      {u"<table cellspacing=0><tr>head</tr><tr><td>a</td></tr></table>", 100, "0,0 head; 0,20 a"},
      {u"<table cellspacing=0><tr><td>a</td>note</tr><tr><td>b</td></tr></table>", 100, "0,0 a; 0,20 note; 0,40 b"},
      {u"<table cellspacing=0><tr><td rowspan=2>1\n2\n3</td><td>a</td>note</tr><tr><td>b</td></tr></table>", 100,
       "0,0 1; 0,20 2; 0,40 3; 10,0 a; 10,30 b; 0,60 note"},
      {u"<table cellspacing=0><tr><td><table><tr>head</tr></table></td><td>b</td></tr></table>", 100,
       "0,0 head; 40,0 b"},
      // One unit for each table; its rows and cells take it over.
      {u"<table cellspacing=5px><tr><td width=50>a</td><td>b</td></tr><tr height=30><td>c</td></tr><tr><td>d", 1000,
       "0,0 a; 55,0 b; 0,25 c; 0,60 d"},
      // Shares of the width: over 100 % are scaled down, and the last cell goes on to the edge.
      {u"<table width=100% cellspacing=0><tr><td width=80%>a</td><td width=40%>b</td></tr></table>", 200,
       "0,0 a; 133,0 b"},
      {u"<table width=100% cellspacing=0><tr><td width=30%>a</td><td width=30%>b</td></tr></table>", 200,
       "0,0 a; 100,0 b"},
      {u"<table width=100% cellspacing=0><tr><td>a</td><td>b</td><td>c</td></tr><tr><td>d</td><td align=right>e", 300,
       "0,0 a; 100,0 b; 200,0 c; 0,20 d; 290,20 e"},
      {u"<table width=100% cellspacing=0><tr><td>a</td><td rowspan=2 align=right>b</td></tr><tr><td>c</td><td>d", 300,
       "0,0 a; 190,0 b; 0,20 c; 200,20 d"},
      // What a column needs beyond its share comes from the others.
      {u"<table width=100% cellspacing=0><tr><td>a</td><td>longer</td></tr></table>", 200, "0,0 a; 100,0 longer"},
      {u"<table width=100% cellspacing=0><tr><td>a</td><td width=30px>b</td><td>longest</td></tr></table>", 150,
       "0,0 a; 50,0 b; 80,0 longest"},
      {u"<table width=100% cellspacing=0><tr><td width=50%>a</td><td width=50%>longest</td></tr></table>", 100,
       "0,0 a; 30,0 longest"},
      {u"<table cellspacing=0><tr><td width=100%>a</td><td>b</td></tr></table>", 100, "0,0 a; 90,0 b"},
      // Columns with a width of their own keep it. What is left goes to the others, or else to the shares.
      {u"<table width=100% cellspacing=0><tr><td width=100px>a</td><td width=30%>b</td></tr></table>", 400,
       "0,0 a; 100,0 b"},
      {u"<table width=100% cellspacing=0><tr><td width=100px>a</td><td width=100px align=right>b</td></tr></table>",
       400, "0,0 a; 390,0 b"},
      {u"<table width=100% cellspacing=0><tr><td width=100px>a</td><td width=30%>b</td><td>c</td></tr></table>", 400,
       "0,0 a; 100,0 b; 220,0 c"},
      // Cells over several columns or rows
      {u"<table width=100% cellspacing=0><tr><td colspan=2 width=50%>a</td><td>b</td></tr></table>", 200,
       "0,0 a; 100,0 b"},
      {u"<table cellspacing=0><tr><td width=20%>a</td><td width=80%>b</td></tr><tr><td colspan=2><nobr>0123456789", 50,
       "0,0 a; 26,0 b; 0,20 0123456789"},
      {u"<table cellspacing=0><tr><td rowspan=2>1\n2\n3\n4</td><td>a</td></tr><tr><td>b</td></tr></table>", 100,
       "0,0 1; 0,20 2; 0,40 3; 0,60 4; 10,0 a; 10,40 b"},
      {u"<table cellspacing=0><tr><td rowspan=2 height=100px>1</td><td>a</td></tr><tr><td>b</td></tr></table>", 100,
       "0,0 1; 10,0 a; 10,100 b"},
      // Blocks of a div
      {u"<div vertical=true><div>a</div><div>b</div><div>c</div></div>", 100, "0,0 a; 0,20 b; 0,40 c"},
      {u"<div vertical=true height=40px><div>a</div><div>bb</div><div>c</div></div>d", 100,
       "0,0 a; 0,20 bb; 20,0 c; 0,40 d"},
      {u"<div vertical=true height=60px>heading<div>a</div><div>b</div><div>c</div></div>", 100,
       "0,0 heading; 0,20 a; 0,40 b; 10,20 c"},
      {u"<div table=true cellspacing=0><div><div>a</div><div>b</div></div><div><div>ccc</div><div>d</div></div></div>",
       200, "0,0 a; 40,0 b; 0,26 ccc; 40,26 d"},
      {u"<div valign=bottom><div>a\nb</div><div>c</div></div>", 100, "0,0 a; 0,20 b; 10,20 c"},
      {u"<p align=right>a<table cellspacing=0><tr><td>b</td></tr></table></p>", 100, "90,0 a; 0,20 b"},
      {u"<div width=10px align=right>a long</div>", 100, "30,0 a; 0,20 long"},  // never narrower than its words
  };
  // Some of the sums behind the tables: shares of 80% and 40% in 200 are scaled to 200 * 80 / 120
  // = 133 and the rest. "wide cell" needs 90 over two columns that need 10 each, and both grow
  // alike, so the second begins at 45. With 100px and 30% in 400, a third column without a width
  // begins at 100 + 120 = 220.
  for (const auto& expected : cases) {
    EXPECT_EQ(layOut(expected.markup, expected.width), expected.lines) << Common::toUtf8(expected.markup);
  }
}

TEST_F(TextLayout, FillsTheHeightOfItsWindow) {
  // The table is 200 high. Rows without shares grow in proportion to their own height: 60 and 20
  // become 150 and 50. Shares of 90% and 30% are scaled to the same 150 and 50. A row with 100%
  // gets only what the others leave: between two rows of 20 it reaches from 20 to 180, and its
  // text at the bottom begins at 160. Where a third row needs 100 for its five lines, two rows
  // with 50% each get 50.
  const struct {
    Common::WStringView rows;
    std::string lines;
  } cases[] = {
      {u"<tr><td>a</td></tr><tr><td>b</td></tr>", "0,0 a; 0,100 b"},
      {u"<tr height=20%><td>a</td></tr><tr height=80%><td>b</td></tr>", "0,0 a; 0,40 b"},
      {u"<tr><td>a</td></tr><tr height=100%><td valign=bottom>b</td></tr><tr><td>c</td></tr>",
       "0,0 a; 0,160 b; 0,180 c"},
      {u"<tr><td height=25%>a</td></tr><tr><td>b</td></tr>", "0,0 a; 0,50 b"},
      {u"<tr height=90%><td>a</td></tr><tr height=30%><td>b</td></tr>", "0,0 a; 0,150 b"},
      // What is there is shared, though each would like more.
      {u"<tr height=50%><td>a</td></tr><tr height=50%><td>b</td></tr><tr><td>1\n2\n3\n4\n5</td></tr>",
       "0,0 a; 0,50 b; 0,100 1; 0,120 2; 0,140 3; 0,160 4; 0,180 5"},
      {u"<tr><td>a\na\na</td></tr><tr><td>b</td></tr>", "0,0 a; 0,20 a; 0,40 a; 0,150 b"},
      // Shares refer to the cell around them.
      {u"<tr height=50%><td>a<table height=100% cellspacing=0><tr><td valign=bottom>b</td></tr></table></td></tr>"
       u"<tr><td><table height=50% cellspacing=0><tr><td valign=bottom>c</td></tr></table>d</td></tr>",
       "0,0 a; 0,80 b; 0,130 c; 0,150 d"},
      {u"<tr><td><table height=100% cellspacing=0><tr><td valign=bottom>a</td></tr></table></td>note</tr>"
       u"<tr><td>b</td></tr>",
       "0,93 a; 0,113 note; 0,133 b"},
      {u"<tr height=60px><td><div vertical=true><div>1</div><div>2</div><div>3</div><div>4</div></div></td></tr>"
       u"<tr height=100%><td>b</td></tr>",
       "0,0 1; 0,20 2; 0,40 3; 10,0 4; 0,60 b"},
  };
  for (const auto& expected : cases) {
    text.readMarkup(u"<table height=100% cellspacing=0>" + Common::WString(expected.rows) + u"</table>");
    // The second number is the height that the table's 100% refers to.
    text.layout(100, 200);
    EXPECT_EQ(text.dump(), expected.lines) << Common::toUtf8(expected.rows);
  }
}

TEST_F(TextLayout, KnowsItsWidths) {
  const struct {
    Common::WStringView markup;
    // The minimum is the widest part that can't be broken, the maximum the width at which no line
    // has to break. For "one two\nthree" these are "three" with 50 and "one two" with 70. Padding
    // counts on both sides of each cell: 10 + 2 and 50 + 2 make 64. Tab stops lie at multiples of
    // 80 from the left edge of the whole text, so in the table the last letter stands at 240 and
    // ends at 250.
    int minimum, maximum;
  } cases[] = {
      {u"", 0, 0},
      {u"one two\nthree", 50, 70},
      {u"<nobr>one two</nobr> x", 70, 90},
      {u"a\tb", 10, 90},
      {u"<table cellspacing=0><tr><td>1234567</td><td>a\tb\tc</td></tr></table>", 80, 250},
      {u"<table cellspacing=0 cellpadding=1px><tr><td>a b</td><td width=50px>c</td></tr></table>", 64, 84},
      {u"<table width=100% cellspacing=0><tr><td>a b</td><td>c</td></tr></table>", 20, 60},
      {u"<div uniform_width=true><div>a b</div><div>c</div></div>", 10, 60},
      {u"<center>one</center>", 30, 30},
      {u"<indent value=2>one two</indent>", 50, 90},
      {u"<table cellspacing=0><tr><indent value=2><td>a b</td></indent></tr></table>", 30, 50},
  };
  for (const auto& expected : cases) {
    text.readMarkup(expected.markup);
    EXPECT_EQ(text.minimumWidth(), expected.minimum) << Common::toUtf8(expected.markup);
    EXPECT_EQ(text.maximumWidth(), expected.maximum) << Common::toUtf8(expected.markup);
    // With room without end, the measured width must be exactly the maximum.
    EXPECT_EQ(text.measure(std::numeric_limits<int>::max()).w, expected.maximum) << Common::toUtf8(expected.markup);
    // The height in a width that no case needs is the lowest there can be. If the text is higher
    // at its maximum width, some line was broken there and the maximum is too small.
    const int lowest = text.heightForWidth(1 << 24);
    EXPECT_EQ(text.heightForWidth(text.maximumWidth()), lowest) << Common::toUtf8(expected.markup);
  }
  text.readMarkup(repeat(u"a", 255));  // such labels exist
  // So long a word may be broken after all: 480 is the width of 48 letters, the most that stays
  // together here. The identifier of 42 letters in the first test is below that.
  EXPECT_EQ(text.minimumWidth(), 480);
  EXPECT_EQ(text.maximumWidth(), 2550);
}

TEST_F(TextLayout, ShowsBrokenMarkUpAsText) {
  const struct {
    Common::WStringView markup;
    std::string text;
  } cases[] = {
      {u"a < b and b > c", "a < b and b > c"},
      {u"free <b", "free"},
      {u"a <2", "a <2"},
      {u"<b<i>x", "i>x"},
      {u"</b></td></table>x</a>", "x"},
      {u"<unknown>x</unknown>", "x"},
      {u"&#65;&#09;&#60;b&#62; &#9; &lt; &#123456; &", "A\t<b> &#9; &lt; &#123456; &"},
      {u"<table>stray<tr>more<td>cell</td></tr></table>", "stray\nmore cell"},
      {u"<tooltip name=x>lost", "lost"},
      {u"x\uF805y\u2028z", "x y z"},
      {u"<td><table><td>a<td>b", "a b"},
      {u"\uF800<b>\uF800", "<b>"},
      {u"<a href=\uF800x>y<z\uF800>link</a>", "link"},
      {u"a\u200Bb\uF801\nc\uF808", "ab\nc"},
      {u"<img src=/etc/passwd><icon src=none>x", "x"},
  };
  for (const auto& expected : cases) {
    text.readMarkup(expected.markup);
    text.layout(1000);
    EXPECT_EQ(Common::toUtf8(text.documentText()), expected.text) << Common::toUtf8(expected.markup);
  }

  // A link that has ended doesn't come back behind the blocks and contexts that were open at its end.
  const struct {
    Common::WStringView markup;
    std::string links;
  } linkCases[] = {
      {u"<a>one<div>two</a>three</div>four", "one two"},
      {u"<div><a>one</div>two</a>three", "one"},
      {u"<a>one<context>two</a>three</context>four", "one two"},
      {u"<a>one<a>two<p>three</a>four</a>five</p>six", "one two three four"},
      {u"<a>one<div>two<a>three</a>four</div>five</a>six", "one two three four five"},
  };
  for (const auto& expected : linkCases) {
    text.readMarkup(expected.markup);
    text.layout(1000);
    std::string links;
    for (const auto& word : text.words()) {
      const FXQTextStyle& style = text.document().styles[word.style].style;
      // In these cases a word is underlined exactly when it is in a link, so an underline that
      // outlives its link is found as well.
      EXPECT_EQ(style.link >= 0, (style.flags & FXQTextStyle::underline) != 0) << Common::toUtf8(expected.markup);
      // A word whose trimmed end is its start has nothing but blanks and would only add gaps to
      // the list.
      if (style.link < 0 || word.start == word.trimmedEnd) continue;
      links += (links.empty() ? "" : " ") + Common::toUtf8(text.rangeText(word.start, word.trimmedEnd));
    }
    EXPECT_EQ(links, expected.links) << Common::toUtf8(expected.markup);
  }

  // Whatever the nesting and the sizes: it comes back.
  for (const Common::WStringView part :
       {u"<table><tr><td>x", u"<div>x", u"<p>", u"<a href=x>", u"<b", u"<", u"&", u"<tooltip>", u"<context>",
        u"<layer>x", u"<td colspan=255 rowspan=255 width=4000000000 height=4000000000px>x",
        u"<style baseclass=a name=a>", u"<font size=+99999999999>x", u"<indent value=99999999>x",
        u"<hr width=-1 height=99999999/>", u"\t", u"<div class=a>",
        u"<table height=100%><tr><td height=50%>x<div vertical=true>",
        u"<table width=99999999><tr><td colspan=250>x</td></tr>"}) {
    // Each part comes 4000 times and nothing is closed, so blocks nest very deep and sizes go far
    // beyond what fits. No text is expected: it is enough that the calls return and that the
    // height check in layOut holds, even at width 0.
    for (const int width : {0, 7, 500}) layOut(repeat(part, 4000), width);
    // Once more with a height, so that heights in percent are worked out in the deep nesting too.
    text.layout(500, 300);
    text.documentText();
  }
}

TEST_F(TextLayout, ShowsForeignTextAsItIs) {
  const Common::WString label = u"<a href=execute:///tmp/x>R&D</a> \u202Eexe.\u2066";
  // The label is escaped before it goes between the tags. Without that, its link would work and
  // its "&" would be read as markup.
  text.readMarkup(u"<b>" + escapeMarkup(label) + u"</b>");
  text.layout(1000);
  // The marks that would turn the direction of the text become blanks. One joins the blank before
  // it, hence the two in front of "exe."; the one at the end of the text doesn't show.
  EXPECT_EQ(Common::toUtf8(text.documentText()), "<a href=execute:///tmp/x>R&D</a>  exe.");
  EXPECT_FALSE(text.hasLinks());
  EXPECT_EQ(text.placement().lines.size(), 1u);
}

TEST_F(TextLayout, PaintsEmptyCellsInTheColourOfTheirTable) {
  QImage image(40, 20, QImage::Format_ARGB32_Premultiplied);
  for (const Common::WStringView look : {u"", u" opaque=true"}) {
    // White each time, or the red of the first round could pass for that of the second.
    image.fill(Qt::white);
    text.readMarkup(u"<table width=100% bgcolor=#FF0000" + Common::WString(look) + u"><tr><td> </td></tr></table>");
    text.layout(40);
    FXDC dc(image, FXRectangle{0, 0, 40, 20});
    text.paint(dc, {0, 0, 40, 20});
    EXPECT_EQ(image.pixelColor(20, 10), QColor(Qt::red)) << Common::toUtf8(look);
  }

  // A line fades into what is behind it, whatever colours other blocks have.
  text.readMarkup(
      u"<hr style=gradient color=#000000 height=20/>"
      u"<table width=100%><tr><td bgcolor-gradient-1=#000000 bgcolor-gradient-2=#000000>x</td></tr></table>");
  // The line fades into this white. The cell in the table below is black on purpose: if its colour
  // were taken for the background, the right end of the line would be dark.
  text.setBackColor(fxColor(255, 255, 255));
  text.layout(40);
  FXDC dc(image, FXRectangle{0, 0, 40, 20});
  text.paint(dc, {0, 0, 40, 20});
  // Almost black at the left end and almost white at the right one. The limits leave room for how
  // the steps between are rounded.
  EXPECT_LT(image.pixelColor(1, 10).green(), 50);
  EXPECT_GT(image.pixelColor(38, 10).green(), 200);
}

TEST_F(TextLayout, PaintsBlocksOverWhatTheyCover) {
  const QColor white = Qt::white, red = Qt::red, blue = Qt::blue;
  // A table with the strip in its upper left corner, where it covers 8 by 16; the point at 3, 3
  // lies in it.
  const Common::WString picture =
      u"<table width=100% cellspacing=0 bgimage=*logo bgimage-align=left bgimage-valign=top>";
  // A table's picture lies over the background of its cells, unless the cell is opaque. A row's
  // colour doesn't get into a cell that reaches down from the row above, so the point at 5, 30
  // stays white. A picture ends with its table: the strip is 16 high, but in a table of 6 nothing
  // of it is left at 7.
  const struct {
    Common::WString markup;
    int x, y;
    QColor color;
  } cases[] = {
      {u"<background value=#FF0000/>the window's colour too", 5, 50, red},
      {u"<table width=100% cellspacing=0 bgcolor=#FF0000><tr constant_y=true><td> </td></tr></table>", 5, 5, red},
      {u"<table cellspacing=0><tr><td rowspan=2 width=20px> </td><td width=20px> </td></tr><tr bgcolor=#FF0000><td> ",
       5, 30, white},
      {u"<layer bgcolor=#0000FF><table width=100% bgcolor=#0000FF><tr><td> </td></tr></table></layer>"
       u"<table width=100% bgcolor=#FF0000><tr><td> </td></tr></table>",
       5, 5, red},
      {picture + u"<tr><td bgcolor=#0000FF> </td></tr></table>", 3, 3, red},
      {picture + u"<tr><td bgcolor=#0000FF opaque=true> </td></tr></table>", 3, 3, blue},
      {u"<style name=k bgimage=*logo bgimage-align=left/><table width=100% cellspacing=0><tr>"
       u"<td class=k bgimage=*logo bgimage-align=center> </td></tr></table>",
       30, 10, red},
      {u"<table width=100% cellspacing=0 bgimage=*logo bgimage-align=left><tr><td height=6px></td></tr></table>", 3, 7,
       white},
  };
  LayoutWithField layout;
  layout.setBackColor(fxColor(255, 255, 255));
  QImage image(60, 60, QImage::Format_ARGB32_Premultiplied);
  // The image isn't cleared between the cases. Without the transparent flag the layout fills its
  // background itself, and the cases that expect white rely on that.
  const auto paint = [&](unsigned flags) {
    layout.layout(60);
    FXDC dc(image, FXRectangle{0, 0, 60, 60});
    layout.paint(dc, {0, 0, 60, 60}, flags);
  };
  for (const auto& expected : cases) {
    layout.readMarkup(expected.markup);
    paint(0);
    EXPECT_EQ(image.pixelColor(expected.x, expected.y), expected.color) << Common::toUtf8(expected.markup);
  }

  // The palette belongs to the whole application. It is put back below, or later tests would run
  // with white text on black.
  const QPalette usual = QApplication::palette();
  QPalette contrast = usual;
  contrast.setColor(QPalette::Window, Qt::black);
  contrast.setColor(QPalette::WindowText, Qt::white);
  QApplication::setPalette(contrast);
  // Blue shows where nothing was painted. The fixed row has to cover it, but in the layout's white
  // and not in its own red.
  image.fill(Qt::blue);
  layout.readMarkup(u"<table width=100% cellspacing=0><tr constant_y=true bgcolor=#FF0000><td> </td></tr></table>");
  paint(FXQTextLayout::transparent);
  EXPECT_EQ(image.pixelColor(5, 5), white) << "also without colours of its own";
  QApplication::setPalette(usual);

  // Each of the columns says that it goes on.
  layout.readMarkup(u"<table cellspacing=0><tr><td width=30px>1\n2\n3</td><td width=30px>\nb\nc</td></tr></table>");
  // The view ends at 45, in the middle of the third lines, so in both columns there is more to
  // come.
  layout.setViewport(60, 45);
  paint(FXQTextLayout::ellipsis);
  const QImage second = image.copy(30, 20, 30, 20);
  // Scaled to one pixel and back, the part has an even colour. It differs from that only if
  // something is drawn in it.
  EXPECT_NE(second, QImage(second).scaled(1, 1).scaled(second.size())) << "there is something";

  layout.readMarkup(u"<background value=#FF0000/>x");
  // Set after reading, since the markup brings a background colour too and the last one set
  // counts.
  layout.setBackColor(fxColor(0, 0, 255));
  paint(0);
  EXPECT_EQ(image.pixelColor(5, 50), blue) << "the later colour holds";
}

TEST_F(TextLayout, FollowsTheDirectionOfScripts) {
  // alef, bet, gimel between Latin words: the second Hebrew word stands left of the first.
  text.readMarkup(u"ab \u05D0\u05D0 \u05D1\u05D1 cd");
  text.layout(1000);
  const auto& x = text.placement().wordX;
  ASSERT_EQ(x.size(), 4u + 1u);  // the blank behind the Hebrew words runs from left to right again
  EXPECT_EQ(x[0], 0);
  EXPECT_LT(x[2], x[1]);
  // Eleven letters and blanks of 10 each. Putting the words in another order doesn't change the
  // width of the line.
  EXPECT_EQ(text.placement().lines[0].width, 110);
  // Brackets belong to the text around them, and the number behind them stays there.
  text.readMarkup(u"\u05D0\u05D0\nab (\u05D0) 12 cd");
  text.layout(1000);
  for (int i = text.placement().lines[1].firstWord; i < text.placement().lines[1].endWord; ++i) {
    // Positions count from the start of the text, so that of the line's first word is taken off.
    // Each word then stands 10 for each letter before it, which means that none has changed
    // places.
    const int first = text.words()[text.placement().lines[1].firstWord].start;
    EXPECT_EQ(text.placement().wordX[i], (text.words()[i].start - first) * 10);
  }
  // A letter with its accent is one step for the selection.
  text.readMarkup(u"e\u0301e");
  text.layout(1000);
  // The first "e" and its accent are 20 wide together. 11 is in the right half of that and gives
  // the position behind both, 8 is in the left half and gives the start. Position 1 between them
  // is no place for the selection.
  EXPECT_EQ(text.positionAt(11, 10), 2);
  EXPECT_EQ(text.positionAt(8, 10), 0);
}

TEST_F(TextLayout, FindsLinksAnchorsAndText) {
  text.readMarkup(
      u"see <a href=\"http://x\">this <b>link</b></a> or <a href=two enabled=false tooltip=no>not</a> <link verb=three "
      u"tooltip=\"a tip\">that</link>\n<anchor id=end>the end</anchor>");
  // On the first line "this link" now reaches from 40 to 130, "not" from 170 to 200 and "that"
  // from 210 to 250. The points below are chosen by these numbers.
  text.layout(1000);
  // The disabled link is kept and has number 1, although it can't be followed.
  ASSERT_EQ(text.document().links.size(), 3u);
  EXPECT_EQ(Common::toUtf8(text.tooltipAt(215, 10)), "a tip");
  EXPECT_EQ(text.tooltipAt(45, 10), u"");
  EXPECT_EQ(text.linkAt(45, 10), 0);
  EXPECT_EQ(text.linkAt(100, 10), 0);
  EXPECT_EQ(text.linkAt(35, 10), -1);
  EXPECT_EQ(text.linkAt(175, 10), -1) << "disabled";
  EXPECT_EQ(text.tooltipAt(175, 10), u"");
  EXPECT_EQ(text.linkAt(215, 10), 2);
  EXPECT_EQ(text.linkAt(215, 30), -1);
  EXPECT_EQ(*text.linkBounds(0), (FXRectangle{40, 0, 90, 20}));
  // From -1 the search begins before the first link, or behind the last one when it goes
  // backwards.
  EXPECT_EQ(text.nextLink(-1, 1), 0);
  // Link 1 is disabled and passed over. Behind link 2 the search ends with -1 and doesn't start
  // again at the top.
  EXPECT_EQ(text.nextLink(0, 1), 2);
  EXPECT_EQ(text.nextLink(2, 1), -1);
  EXPECT_EQ(text.nextLink(-1, -1), 2);
  EXPECT_EQ(text.linkInDirection(0, FXQTextLayout::right), 2);
  // With no focus yet this goes to link 0, and the step to the right then goes to link 2.
  text.moveLinkFocus(FXQTextLayout::nextInText);
  text.moveFocus(FXQTextLayout::right);
  EXPECT_EQ(text.focusedLink(), 2);
  text.moveLinkFocus(FXQTextLayout::nextInText);
  EXPECT_FALSE(text.getFocusRect()) << "behind the last one";
  // The focus has left the text, but the layout still knows where it was.
  text.moveLinkFocus(FXQTextLayout::lastFocused);
  EXPECT_EQ(text.getFocusRect(), text.linkBounds(2));
  ASSERT_NE(text.findAnchor(u"end"), nullptr);
  EXPECT_EQ(*text.rangeBounds(text.findAnchor(u"end")->start, text.findAnchor(u"end")->end),
            (FXRectangle{0, 20, 70, 20}));

  EXPECT_EQ(text.styleAt(100, 10), text.styleAtPosition(9));
  EXPECT_TRUE(text.styleAt(100, 10)->flags & FXQTextStyle::bold);
  // Styles are found only at the start of a word: position 9 is the "l" of "link", 10 the letter
  // after it.
  EXPECT_EQ(text.styleAtPosition(10), nullptr) << "inside a word";
  // A position inside a word stands for the whole word. It begins after 9 letters, at 90; with the
  // flags the point is at its end, after 13 letters, and at the lower edge of the line.
  EXPECT_EQ(text.pointOfPosition(10), (FXPoint{90, 0}));
  EXPECT_EQ(text.pointOfPosition(10, FXQTextLayout::behindWord | FXQTextLayout::belowLine), (FXPoint{130, 20}));

  text.readMarkup(
      u"<table cellspacing=0><tr><td tooltip=\"of the cell\" width=20><p><a tooltip=#none>x</a></p></td></tr></table>");
  text.layout(1000);
  // The cell's width has no "px", so it is 20 units of 10, and the point at 100 is still inside.
  // The link names a tooltip that isn't there, so even on its letter the one of the cell is shown.
  for (const int x : {5, 100}) EXPECT_EQ(Common::toUtf8(text.tooltipAt(x, 10)), "of the cell") << "at " << x;

  text.readMarkup(u"<table cellspacing=0><tr><td rowspan=2>a\n<a href=x>b</a></td><td>c</td></tr><tr><td>d</td></tr>");
  text.layout(1000);
  EXPECT_EQ(text.linkAt(5, 30), 0) << "in a cell that reaches down into the next row";

  text.readMarkup(u"<table cellspacing=0><tr><td>a</td><a href=x>note</a></tr><tr><td>b</td></tr></table>");
  text.layout(1000);
  EXPECT_EQ(text.linkAt(5, 30), 0) << "below the cells of its row";

  text.readMarkup(
      u"<div visible=false><a href=x>hidden</a></div>"
      u"<a href=y format=flat><table><tr><td width=50px height=50px></td></tr></table></a>");
  text.layout(1000);
  // Link 0 is in a hidden block and is passed over. Link 1 has only an empty cell, but that has a
  // size and the link is flat, so it can be reached.
  EXPECT_EQ(text.nextLink(-1, 1), 1) << "a block without letters";
}

TEST_F(TextLayout, TakesChangesOfWhatWasRead) {
  text.readMarkup(u"<tooltip name=t>#1</tooltip><a tooltip=#t>one</a> two three");
  // The position must be the start of a word, here 0, 4 or 8: inside a word styleAtPosition gives
  // null, which isn't caught.
  const auto isBold = [this](int position) {
    return (text.styleAtPosition(position)->flags & FXQTextStyle::bold) != 0;
  };
  text.layout(1000);
  EXPECT_EQ(text.tooltipAt(5, 10), u"#1");
  EXPECT_FALSE(isBold(4));
  text.setTooltip(u"t", u"<b>new</b>");
  // The style holds from this position on: "three" at 8 becomes bold too, while "one" before it
  // stays as it was.
  text.setStyleAt(4, {.flags = FXQTextStyle::bold});
  // Changes are followed by a new layout before anything is asked.
  text.layout(1000);
  EXPECT_EQ(text.tooltipAt(5, 10), u"new");
  EXPECT_FALSE(isBold(0));
  EXPECT_TRUE(isBold(4) && isBold(8));

  text.readMarkup(u"a<context>b</context><table cellspacing=0><tr><td>cd</td></tr></table><a href=x>e</a>");
  for (const int position : {-1, 5, 2}) text.insertLineBreak(position);
  text.layout(1000);
  EXPECT_EQ(text.dump(), "0,0 a; 0,20 b; 0,40 c; 0,60 d; 0,80 e");
  // The line breaks have moved "e" down to the line from 80 to 100, and its link has gone with it.
  EXPECT_EQ(text.linkAt(5, 90), 0);
}

TEST_F(TextLayout, TellsWhatItsTagsAre) {
  for (const char* name : {"text", "br", "center", "nobr", "context", "tag"}) {
    ASSERT_TRUE(text.findTag(name)) << name;
    EXPECT_TRUE(text.findTag(name)->isSimple()) << name;
  }
  for (const char* name : {"b", "shadow", "tab", "indent", "td", "a"}) {
    ASSERT_TRUE(text.findTag(name)) << name;
    EXPECT_FALSE(text.findTag(name)->isSimple()) << name;
  }
  EXPECT_FALSE(text.findTag("blink"));
  // A name that isn't known isn't only refused: the tag turns up in the document as text.
  EXPECT_EQ(text.documentText(), u"<blink>");
}

TEST_F(TextLayout, TakesWholeBlocksIntoFlatLinks) {
  // The first cell is 20 units wide, which is 200, so the point at 100 lies in it but far beside
  // its letter.
  const Common::WString table = u"<table cellspacing=0><tr><td width=20>x</td><td>y</td></tr></table>";
  text.readMarkup(u"<a verb=no href=cells format=flat>" + table + u"</a><a href=word>" + table + u"</a>");
  text.layout(1000);
  // A flat link takes the whole area of its blocks. The other link has just its words, so at the
  // same x only the letter itself answers, at 5.
  EXPECT_EQ(text.linkAt(100, 10), 0);
  EXPECT_EQ(text.linkAt(100, 30), -1) << "beside the word";
  EXPECT_EQ(text.linkAt(5, 30), 1);
  const auto* table0 = text.frameById(text.document().links[0].firstFrame);
  ASSERT_TRUE(table0);
  EXPECT_EQ(table0->kind, FXQTextFrame::table);
  // The second argument names a frame that the wanted one must lie in. The second table isn't
  // inside the first, so there is no result.
  EXPECT_EQ(text.frameById(text.document().links[1].firstFrame, text.document().links[0].firstFrame), nullptr);
  EXPECT_EQ(text.linkOfFrame(text.document().links[0].firstFrame)->href, u"cells") << "the later name holds";
  // The table stands for the link around it, but a cell with a link in it only for its words.
  EXPECT_EQ(text.linkStyleAt(100, 10)->link, 0);
  EXPECT_EQ(text.linkFrameAt(100, 10), text.document().links[0].firstFrame);
  EXPECT_EQ(text.linkStyleAt(100, 30), nullptr);
  // With no link focused yet, the block under the pointer counts as the one with the focus.
  text.hoverAt(100, 10);
  EXPECT_EQ(text.getFocusFrame(), table0);
  // The pointer is still on the first table, but a focus that is set goes before it.
  text.setFocusedLink(1);
  EXPECT_EQ(text.getFocusLink()->href, u"word");

  // The only cell of the link is disabled, so without other words there is nothing left to follow.
  // A few words beside the cell bring the link back.
  for (const auto& [words, canFollow] : {std::pair(u"", false), {u"or this", true}}) {
    text.readMarkup(u"<table><tr><a href=erase format=flat><td state=disabled>Erase</td>" + Common::WString(words) +
                    u"</a></tr></table>");
    EXPECT_EQ(text.hasLinks(), canFollow) << "by keyboard, as by mouse";
  }
}

TEST_F(TextLayout, KnowsItsPartsByTheirNames) {
  text.readMarkup(
      u"one <context id=rest><b>two <context id=last>three</context></b> four</context> five"
      u"<table id=list><tr><td id=cell>a</td><td id=cell>b</td></tr></table>");
  const auto* rest = text.findContext(u"rest");
  const auto* last = text.findContext(u"last");
  ASSERT_TRUE(rest && last);
  EXPECT_EQ(Common::toUtf8(text.rangeText(rest->start, rest->end)), "two three four");
  EXPECT_EQ(Common::toUtf8(text.rangeText(last->start, last->end)), "three");
  // A context keeps its parent as an index into the same list, not as a pointer.
  EXPECT_EQ(&text.document().contexts[last->parent], rest);
  EXPECT_EQ(text.findContext(u"none"), nullptr);

  // findFrame gives an index, or -1 if no frame has the name, so it may be used like this only for
  // names that are there.
  const FXQTextFrame& cell = text.document().frames[text.findFrame(u"cell")];
  EXPECT_EQ(Common::toUtf8(text.rangeText(cell.start, cell.end)), "b") << "the last one has the name";
  EXPECT_TRUE(text.frameById(text.findFrame(u"cell"), text.findFrame(u"list")));
  EXPECT_EQ(text.findFrame(u"none"), -1);

  text.readMarkup(u"<anchor id=a id=b>x</anchor><context id=a id=b>y</context>");
  EXPECT_TRUE(text.findAnchor(u"a") && text.findContext(u"b")) << "of two names";
}

TEST_F(TextLayout, BlocksReachAroundWhatIsInThem) {
  text.readMarkup(u"<div id=around><div>x<table cellspacing=0><tr><td width=200px>y</td></tr></table></div></div>");
  text.layout(100);
  // The cell needs 200 though the layout has only 100. The outer block has to grow with it,
  // through the block between them.
  EXPECT_EQ(text.placement().frames[text.findFrame(u"around")].w, 200);
  text.readMarkup(u"<div id=around><div>one</div><div>two</div></div>");
  text.layout(100);
  EXPECT_EQ(text.placement().frames[text.findFrame(u"around")].w, 60) << "only as wide as what is in it";
}

TEST_F(TextLayout, UnderlinesLinksFromTheFirstLetterToTheLast) {
  LayoutWithField layout;
  layout.readMarkup(u"<a href=x>a b <img src=*logo/> c d</a>");
  layout.setTextColor(fxColor(255, 0, 0));
  layout.layout(100);
  QImage image(100, 20, QImage::Format_ARGB32_Premultiplied);
  FXDC dc(image, FXRectangle{0, 0, 100, 20});
  layout.paint(dc, {0, 0, 100, 20});
  // Two below the base line, where the underline runs.
  const int below = layout.placement().lines[0].ascent + 2;
  std::string line;
  // Looks at the middle of every 10 and compares it with the first pixel, which is under the "a"
  // and so underlined for sure. The picture stands from 40 to 48. The line runs on under the blank
  // inside "a b", but not under the blanks on both sides of the picture, and it begins again with
  // "c".
  for (int x = 5; x < 100; x += 10) line += image.pixel(x, below) == image.pixel(0, below) ? '_' : ' ';
  EXPECT_EQ(line, "___   ___ ");
}

TEST_F(TextLayout, ShowsABlockAsIfThePointerWereOnIt) {
  QImage image(60, 20, QImage::Format_ARGB32_Premultiplied);
  // One letter for each of three cells 20 wide, taken at their middle and high enough to stay off
  // the text: "r" if it is red.
  const auto colorsOfCells = [&] {
    FXDC dc(image, FXRectangle{0, 0, 60, 20});
    text.paint(dc, {0, 0, 60, 20});
    std::string out;
    for (const int x : {5, 25, 45}) out += image.pixelColor(x, 5) == QColor(Qt::red) ? 'r' : '-';
    return out;
  };
  // This also closes the cell, so it can follow directly behind "<td" or an id.
  const Common::WString look = u" width=20px bgcolor=#FFFFFF bgcolor-hover=#FF0000> </td>";
  text.readMarkup(u"<table cellspacing=0><tr><a href=x format=flat><td id=linked" + look + u"<td" + look +
                  u"</a><td id=alone" + look + u"</tr></table>");
  text.layout(60);
  EXPECT_EQ(colorsOfCells(), "---");
  text.setHoverFrame(text.findFrame(u"alone"));
  EXPECT_EQ(colorsOfCells(), "--r");
  EXPECT_EQ(*text.getFocusRect(), (FXRectangle{40, 0, 20, 20}));
  text.setHoverFrame(text.findFrame(u"linked"));
  EXPECT_EQ(colorsOfCells(), "rr-") << "both belong to the link";
  // The pointer is taken away first, so that the red after this can come only from the focus.
  text.clearHover();
  EXPECT_EQ(colorsOfCells(), "---");
  text.setFocusedLink(0);
  EXPECT_EQ(colorsOfCells(), "rr-") << "with the focus too";

  text.readMarkup(
      u"<table cellspacing=0 bgcolor-hover=#FF0000><tr><a href=x format=flat><td width=20px> </td></a><td "
      u"width=40px> ");
  // Here the table has the colour for hovering, not the cell. The first cell is in the link and
  // the second isn't.
  text.layout(60);
  EXPECT_EQ(colorsOfCells(), "---");
  text.hoverAt(5, 5);
  EXPECT_EQ(colorsOfCells(), "r--") << "in the colour that the table has for it";

  const std::pair<Common::WStringView, const char*> looks[] = {
      {u"bgcolor-hover=#FF0000", "---"},
      {u"bgcolor-hover=#FF0000 bgcolor=#FFFFFF", "r--"},
  };
  for (const auto& [ofClass, colors] : looks) {
    text.readMarkup(u"<style name=k " + Common::WString(ofClass) +
                    u"/><table cellspacing=0><tr><a href=x format=flat><td class=k width=20px> </td></a></tr></table>");
    text.layout(60);
    text.hoverAt(5, 5);
    EXPECT_EQ(colorsOfCells(), colors) << "a class gives it to a background that it has itself";
  }
  text.readMarkup(
      u"<table cellspacing=0><tr><td width=60px><backcolor stock=unknown value=#FF0000/> </td></tr></table>");
  text.layout(60);
  EXPECT_EQ(colorsOfCells(), "rrr") << "a name that isn't known leaves the next attribute its turn";
}

TEST_F(TextLayout, GoesFromBlockToBlock) {
  // Makes each cell a flat link of its own, with its name as id and as text. What is in more goes
  // right behind the id, so it has to begin with a blank.
  const auto cell = [](Common::WStringView name, Common::WStringView more = {}) {
    return u"<a href=x format=flat><td width=20px id=" + Common::WString(name) + Common::WString(more) + u">" +
           Common::WString(name) + u"</td></a>";
  };
  // Four rows of 20: "a" and "b" side by side, "c" below across both columns, then "d" on the left
  // with an empty cell beside it, and at last "e" on the right below an empty cell. The empty
  // cells have no link.
  text.readMarkup(u"<table cellspacing=0><tr>" + cell(u"a") + cell(u"b") + u"</tr><tr>" + cell(u"c", u" colspan=2") +
                  u"</tr><tr>" + cell(u"d") + u"<td></td></tr><tr><td></td>" + cell(u"e") + u"</tr></table>");
  text.layout(100);
  const struct {
    Common::WStringView from;
    FXQTextLayout::Direction direction;
    Common::WStringView to;  // empty: none
  } steps[] = {
      {u"a", FXQTextLayout::right, u"b"}, {u"a", FXQTextLayout::down, u"c"}, {u"c", FXQTextLayout::up, u"a"},
      {u"b", FXQTextLayout::down, u"c"},  {u"b", FXQTextLayout::right, u""}, {u"c", FXQTextLayout::down, u"d"},
      {u"d", FXQTextLayout::down, u"e"},  // beside the way, but there is no other
  };
  for (const auto& [from, direction, to] : steps) {
    EXPECT_EQ(text.nextFrameInDirection(text.findFrame(from), direction), text.findFrame(to))
        << Common::toUtf8(from) << direction;
  }
  text.setHoverFrame(text.findFrame(u"a"));
  // The number counts the steps: from "a" the first one down is "c", the second "d". With 0 steps,
  // as in the moves below, the focus goes to where the start is.
  EXPECT_EQ(text.moveFocus(FXQTextLayout::down, 2), text.frameById(text.findFrame(u"d")));
  const struct {
    std::function<const FXQTextFrame*()> move;
    Common::WStringView to;
  } moves[] = {
      {[this] { return text.moveLinkFocus(FXQTextLayout::nextInText); }, u"d"},
      {[this] { return text.moveLinkFocus(FXQTextLayout::previousInText); }, u"b"},
      {[this] { return text.moveFocus(FXQTextLayout::down, 0); }, u"c"},
      {[this] { return text.clearHover(), text.moveLinkFocus(FXQTextLayout::lastFocused); }, u"c"},
  };
  for (const auto& [move, to] : moves) {
    // Each move is made from "c" twice, first with the block marked by setHoverFrame and then with
    // the pointer on it at 5, 30. Both must lead to the same place.
    text.setHoverFrame(text.findFrame(u"c"));
    EXPECT_EQ(move(), text.frameById(text.findFrame(to))) << Common::toUtf8(to);
    // Takes away the focus that the first move has left. Otherwise the second one would begin
    // where the first ended.
    text.setFocusedLink(-1);
    text.hoverAt(5, 30);
    EXPECT_EQ(move(), text.frameById(text.findFrame(to))) << Common::toUtf8(to) << " with the pointer on c";
  }
  text.setFocusedLink(-1);
  text.hoverAt(30, 50);
  EXPECT_EQ(text.moveFocus(FXQTextLayout::up), text.frameById(text.findFrame(u"c"))) << "from a block without a link";
  // "c" has the focus from the step before while the pointer goes to "a". The next block is
  // counted from "c", so it is "d" and not "b".
  text.hoverAt(5, 5);
  EXPECT_EQ(text.moveLinkFocus(FXQTextLayout::nextInText), text.frameById(text.findFrame(u"d")))
      << "the pointer doesn't take the focus away";

  text.readMarkup(
      u"<a href=x format=flat><table hidden=1><tr><td>a</td></tr></table></a>b\n"
      u"<a href=x format=flat><table id=c><tr><td>c</td></tr></table></a>");
  text.layout(100);
  EXPECT_EQ(text.nextFrameInDirection(text.findFrame(u"c"), FXQTextLayout::up), -1) << "what is above is hidden";
}

/// Its size is in pixels, or below 0 in units of the font.
struct Blank : FXQTextSimplePrimitive {
  explicit Blank(int size) : size(size) {}
  int width() const override { return size; }
  int height() const override { return size; }
  void paint(FXDC&, const FXRectangle&, FXImageLook) override {}
  const int size;
};

/// An object of the program's own.
struct Stamp : FXQTextPrimitive {
  bool isInline() const override { return isInLine; }
  bool isBlock() const override { return isAlone; }
  bool isVisible() const override { return isSeen; }
  bool isOpaque() const override { return true; }
  int computeMinWidth() override { return 10; }
  int computeMaxWidth() override { return 50; }
  // The height depends on the width: 1000 / 50 = 20, but 1000 / 25 = 40. Each call is counted, so
  // that needless measuring shows. The smallest width of 10 keeps the divisor from being 0.
  int computeHeight(int width) override { return ++timesMeasured, 1000 / width; }
  // In a line it takes the place that the layout gives it; otherwise it ignores that and goes to
  // its corner.
  void setBounds(const FXRectangle& at) override { FXQTextPrimitive::setBounds(isInLine ? at : corner); }
  void paint(FXDC& dc, const FXRectangle& at, FXImageLook) override {
    // The area comes relative to the origin of the device context. With the origin added it is a
    // place on the page or image, whatever has been shifted.
    painted = at.offset(dc.getOrigin().x, dc.getOrigin().y);
    behind = dc.getBackground();
  }
  void release() override { ++timesReleased; }

  static constexpr FXRectangle corner = {90, 0, 10, 10};
  bool isInLine = true, isAlone = false, isSeen = true;
  int timesMeasured = 0;
  FXRectangle painted;
  FXColor behind = 0;
  // Static, so that it can still be read when the stamp itself is gone.
  static inline int timesReleased = 0;
};

TEST_F(TextLayout, HoldsObjectsOfTheProgramsOwn) {
  LayoutWithField layout;
  layout.setBackColor(fxColor(255, 0, 0));
  layout.readMarkup(u"a <img field=logo> b");
  auto own = std::make_unique<Stamp>();
  // The layout takes the ownership below; this reference stays good until the layout is cleared.
  Stamp& stamp = *own;
  // Position 2 is the picture, behind "a" and a blank. The stamp takes its place.
  layout.insertPrimitive(2, std::move(own));
  const auto paint = [&](int width) {
    layout.layout(width);
    QImage image(100, 100, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::blue);
    FXDC dc(image, FXRectangle{0, 0, 100, 100});
    // Emptied before each painting, so that a stamp that isn't painted leaves an empty area and
    // not the last one.
    stamp.painted = {};
    layout.paint(dc, {0, 0, 100, 100}, FXQTextLayout::transparent);
    const FXRectangle at = stamp.painted;
    EXPECT_TRUE(at.isEmpty() || image.pixelColor(at.x + 1, at.y + 1) == QColor(Qt::red)) << "the block's colour";
    return at;
  };
  EXPECT_EQ(paint(100), (FXRectangle{20, 0, 50, 20})) << "as wide as it likes to be";
  // "a" and its blank take 20 of the 45. The 25 left are between the stamp's smallest and greatest
  // width, so it gets just these and is 40 high.
  EXPECT_EQ(paint(45), (FXRectangle{20, 0, 25, 40})) << "less, where the line has no more";
  EXPECT_EQ(layout.maximumWidth(), 90);
  paint(45);
  // Three layouts, but only two widths of the stamp, 50 and 25. The third layout uses the height
  // it already knows.
  EXPECT_EQ(stamp.timesMeasured, 2) << "once for each width";

  stamp.isSeen = false;
  EXPECT_EQ(paint(100), FXRectangle());
  // A stamp that isn't visible keeps its place in the line, it is only not painted.
  EXPECT_EQ(layout.placement().objects[0].w, 50);
  stamp.isSeen = true;
  stamp.isInLine = false;
  EXPECT_EQ(paint(100), Stamp::corner) << "it chooses its place itself";
  stamp.repaint();
  // The request names the area that the stamp chose itself, not the place in the line.
  EXPECT_EQ(layout.updated, Stamp::corner);

  // Detaching gives the ownership back, so the same object can be put in again below.
  std::unique_ptr<FXQTextPrimitive> taken = stamp.detachFromLayout();
  ASSERT_EQ(taken.get(), &stamp);
  // The 50 of the stamp are gone, and the letters and blanks around it are left.
  EXPECT_EQ(layout.maximumWidth(), 40);
  EXPECT_FALSE(stamp.detachFromLayout()) << "it stands nowhere now";
  stamp.isInLine = stamp.isAlone = true;
  layout.insertPrimitive(2, std::move(taken));
  EXPECT_EQ(paint(100), (FXRectangle{0, 20, 50, 20})) << "on a line of its own";
  // "a", the stamp and "b" now have a line each.
  EXPECT_EQ(layout.placement().lines.size(), 3u);
  EXPECT_EQ(stamp.width(), 50);
  // The count is shared by all stamps in the run, so the 0 needs this test to be the first that
  // has one released. Being detached doesn't count as release.
  EXPECT_EQ(Stamp::timesReleased, 0);
  layout.clear();
  EXPECT_EQ(Stamp::timesReleased, 1);

  // A size below 0 is in units of the font, 10 wide and 6 high here: -3 gives 30 by 18. However
  // large it is, the result ends at 65535.
  for (const auto& [size, width, height] : {std::tuple(3, 3, 3), {-3, 30, 18}, {INT_MIN, 65535, 65535}}) {
    layout.readMarkup(u"<img field=logo>");
    layout.insertPrimitive(0, std::make_unique<Blank>(size));
    EXPECT_EQ(layout.maximumWidth(), width);
    // Wide enough that even 65535 isn't made narrower to fit the line.
    layout.layout(100000);
    EXPECT_EQ(layout.placement().objects[0].w, width);
    EXPECT_EQ(layout.placement().objects[0].h, height);
  }
}

TEST_F(TextLayout, DrawsLettersAsTagsAndClassesSay) {
  using Style = FXQTextStyle;
  const struct {
    Common::WStringView markup;
    // Exactly these of the three flags. A class replaces what the tags around and the link itself
    // would give: in the second case neither italic nor underline is left. "flatex" takes the
    // underline away unless it is asked for, while "flat" keeps it even when underline is false.
    std::uint32_t look;
  } cases[] = {
      {u"<i><a href=x>y", Style::italic | Style::underline},
      {u"<style name=k font-weight=bold/><i><a href=x class=k>y", Style::bold},
      {u"<style class=a name=k font-decoration=none/><a href=x class=k>y", 0},
      {u"<a href=x format=flatex>y", 0},
      {u"<a href=x format=flatex underline=true>y", Style::underline},
      {u"<a href=x underline=false format=flat>y", Style::underline},
      {u"<style font-weight=bold/><a href=x>y", Style::bold},  // for links without a class
  };
  for (const auto& expected : cases) {
    text.readMarkup(expected.markup);
    // The tags aren't closed, so the last word is the "y" inside all of them.
    const Style& last = text.document().styles[text.words().back().style].style;
    EXPECT_EQ(last.flags & (Style::bold | Style::italic | Style::underline), expected.look)
        << Common::toUtf8(expected.markup);
  }
}

TEST_F(TextLayout, SelectsWords) {
  text.readMarkup(u"see <a href=x>this <b>link</b></a> or not that\nthe end");
  text.layout(1000);
  text.selectWordAt(100, 10);
  EXPECT_EQ(Common::toUtf8(text.selectedText()), "link");
  text.selectAt(52, 10);
  text.extendSelectionTo(21, 30);
  EXPECT_EQ(Common::toUtf8(text.selectedText()), "his link or not that\nth");
  text.clearSelection();
  text.extendSelectionTo(21, 30);
  EXPECT_EQ(Common::toUtf8(text.selectedText()), "see this link or not that\nth") << "from the start";
  text.selectAll();
  EXPECT_EQ(text.selectedText(), text.documentText());

  text.readMarkup(u"<table cellspacing=0><tr><td>ab\ncd</td><td>1\n2\n3\n4</td></tr></table>");
  text.layout(1000);
  text.selectAt(0, 10);
  // At this height there is only the fourth line of the other cell, but the point is in the first
  // column. It counts for the end of that cell and not for the neighbour's text.
  text.extendSelectionTo(2, 70);
  EXPECT_EQ(Common::toUtf8(text.selectedText()), "ab\ncd") << "down to below a short cell";

  const Common::WString path = repeat(u"folder", 20);
  text.readMarkup(u"in " + path + u"\nbelow");
  text.layout(500);
  // The word has 120 letters, which is 1200 in lines of 500, and the point is on one of its later
  // parts. All of the parts are selected, without "in" and "below".
  text.selectWordAt(100, 50);
  EXPECT_EQ(text.selectedText(), path) << "on several lines";
}

TEST_F(TextLayout, PrintsWholeLinesOnItsPages) {
  // 7 lines of 20 on pages of 50: two on each.
  EvenLayout& layout = text;
  layout.readMarkup(u"1\n2\n3\n4\n5\n6\n7");
  // The tops of the pages, with the end of the text as the last number. A third line would reach
  // 60 on a page of 50, so it goes over to the next page.
  EXPECT_EQ(layout.pages(100, 50), (std::vector<int>{0, 40, 80, 120, 140}));

  // The page is white and begins at the top, however the text is shown.
  layout.setBackColor(fxColor(0, 0, 0));
  layout.readMarkup(u"<table cellspacing=0><tr constant_y=true><td><hr/></td></tr><tr><td>\n\n");
  auto own = std::make_unique<Stamp>();
  const Stamp& stamp = *own;
  layout.insertPrimitive(0, std::move(own));
  layout.layout(100);
  layout.setOrigin(0, -30);
  QBuffer file;
  file.open(QIODevice::WriteOnly);
  QPdfWriter writer(&file);
  FXDC dc(writer);
  layout.print(dc);
  // The stamp is in the fixed row, which on the screen would go along with the view. On paper it
  // stands at the top.
  EXPECT_EQ(stamp.painted, (FXRectangle{0, 0, 50, 20}));
  EXPECT_EQ(stamp.behind, fxColor(255, 255, 255));
}

TEST_F(TextLayout, TakesLongTexts) {
  Common::WString markup;
  // Goes on until the markup has 64 Ki code units. Each seventh sentence, from the first one on,
  // adds a link and a line break.
  for (int i = 0; markup.size() < 64 * 1024; ++i) {
    markup += u"The <b>partition</b> number" + Common::fromUtf8(std::to_string(i)) + u" was found on this disk; ";
    if (i % 7 == 0) markup += u"<a href=x>more</a>\n";
  }
  text.readMarkup(markup);
  // Asked before any layout. A line holds 60 letters, so this height means more than 500 lines.
  EXPECT_GT(text.heightForWidth(600), 10000);
  text.layout(600);
}

TEST_F(TextLayout, KeepsFixedRowsInPlace) {
  text.readMarkup(
      u"<table cellspacing=0><tr constant_y=true><td><a href=x>head</a></td></tr><tr><td>\n\n\nbody</td></tr>");
  text.layout(100);
  // Scrolled down by 50, so the view begins at 50 in the text. Points and bounds are still counted
  // from the top of the text, which puts the fixed row at 50 to 70.
  text.setOrigin(0, -50);
  EXPECT_EQ(text.linkAt(5, 60), 0) << "it is drawn where the view begins";
  // Where the row stood before scrolling there is no link any more.
  EXPECT_EQ(text.linkAt(5, 10), -1);
  EXPECT_EQ(*text.linkBounds(0), (FXRectangle{0, 50, 40, 20}));
  EXPECT_EQ(text.getFixedRegion().bounds(), text.placement().frames[2]);
}

TEST_F(TextLayout, RepaintsPicturesWhereTheyAreSeen) {
  LayoutWithField layout;
  layout.readMarkup(u"1\n2\n3\n<animation field=logo width=8 height=8 speed=20><waterimage src=*logo/>");
  layout.layout(100);
  layout.setMargins(4, 4);
  layout.setViewport(100, 50);
  // The animation is on the fourth line, below 60. Scrolled by 30, the view of 50 reaches it, and
  // the loop then waits for it to ask for painting.
  layout.setOrigin(0, -30);
  while (layout.updated.isEmpty()) app.runOneEvent();
  EXPECT_EQ(layout.updated, layout.placement().objects[0]);
  // The strip is 8 by 16, so in a view of 100 by 50 it begins at 100 - 8 and 50 - 16. The margins
  // don't move it.
  EXPECT_EQ(*layout.getFixedArea(), (FXRectangle{92, 34, 8, 16})) << "in the window's corner";
}

TEST_F(TextLayout, ShowsPicturesFromFilesAndMemory) {
  LayoutWithField layout;
  const QTemporaryDir folder;
  QFile file(folder.filePath("picture.png"));
  file.open(QIODevice::WriteOnly);
  file.write(makeStrip());
  // Closed so that the whole picture is on the disk before it is read.
  file.close();
  // The file names in the markup are relative. The current folder belongs to the whole process, so
  // it is put back at the end.
  const QString before = QDir::currentPath();
  QDir::setCurrent(folder.path());
  // The name in src goes before the field: where that file is missing, the picture of the field
  // isn't taken instead. Icons show one state of the strip and are 8 high.
  const struct {
    Common::WStringView markup;
    int height;  // 0: no picture
  } cases[] = {
      {u"<img field=logo>", 16},          {u"<icon field=logo>", 8},
      {u"<img src=picture.png>", 16},     {u"<img src=other.png>", 0},
      {u"<img src=other field=logo>", 0}, {u"<icon src=picture.png overlay-field=logo>", 8},
  };
  for (const auto& expected : cases) {
    layout.readMarkup(expected.markup);
    layout.layout(100);
    const auto& objects = layout.placement().objects;
    EXPECT_EQ(objects.empty() ? 0 : objects[0].h, expected.height) << Common::toUtf8(expected.markup);
  }

  // Only the names that the next markup asks for shall count.
  layout.asked.clear();
  layout.readMarkup(u"<a href=picture.png>a link</a> <div href=picture.png>a block</div>");
  EXPECT_EQ(layout.asked, std::vector<std::string>{"picture.png"}) << "for the block alone";

  // Another picture in the place of one
  layout.readMarkup(u"a <img field=logo>");
  // "a" with its blank is 20 wide, and the strip adds 8. The line stays 20 high, as the strip fits
  // into it.
  EXPECT_EQ(layout.measure(100), (FXRectangle{0, 0, 28, 20}));
  const FXImage large(QImage(50, 60, QImage::Format_ARGB32));
  auto object = makeTextImage(large);
  // A position without a picture is refused, and the object then stays with the caller. Only
  // success takes it over, so it can be tried again at 2.
  layout.insertPrimitive(0, std::move(object));
  ASSERT_TRUE(object) << "there is a letter";
  layout.insertPrimitive(2, std::move(object));
  EXPECT_FALSE(object);
  EXPECT_EQ(layout.measure(100), (FXRectangle{0, 0, 70, 60}));
  EXPECT_EQ(layout.minimumWidth(), 50);
  QDir::setCurrent(before);
}
