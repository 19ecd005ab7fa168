// What a marked-up text says, before it has a width: characters, styles, blocks, links and the objects between them.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "gui/text/text_primitive.h"
#include "platform/toolkit/fx_stock_color.h"
#include "platform/toolkit/fx_wstring.h"
#include "processor/verb_processor.h"

class FXApp;
class FXIcon;
class FXImage;

/// How the characters from a position on look. Colours of value 0 aren't set.
struct FXQTextStyle {
  enum Flag : std::uint32_t {
    right = 0x1,
    center = 0x2,
    justify = 0x3,
    alignment = 0x3,
    middle = 0x10,
    bottom = 0x20,
    verticalAlignment = 0x30,
    bold = 0x200,
    italic = 0x400,
    underline = 0x800,
    shadow = 0x1000,
    noWrap = 0x8000
  };

  std::uint32_t flags = 0;
  FXStockColor textColor, hoverTextColor, backColor, hoverBackColor;
  int indent = 0;    // in widths of "x", or negative in pixels
  int tabSize = 8;   // in the unit of the block
  int font = -1;     // a stock font
  int fontSize = 0;  // steps up or down
  int link = -1;
  int tooltip = -1;

  bool operator==(const FXQTextStyle&) const = default;
};

/// A length of the mark-up. Without a unit it counts widths of "x", or thirds of a line's height.
struct FXQTextLength {
  enum Unit : std::uint8_t { font, pixels, percent };
  int value = 0;
  Unit unit = font;
};

struct FXQBackImage {
  /// Which side it keeps to; without one of them it stands on the right and at the bottom.
  enum Style : std::uint32_t {
    left = 0x1,
    center = 0x2,
    bottom = 0x4,
    top = 0x8,
    middle = 0x10,
    tile = 0x40,
    border = 0x80
  };
  const FXIcon* image = nullptr;  // the layout's
  const FXIcon* hoverImage = nullptr;
  std::uint32_t style = 0;
};

/// A block: its text from start to end, with the blocks inside it. Its number is its place in the document's list,
/// where the blocks inside follow it, up to endFrame.
struct FXQTextFrame {
  enum Kind : std::uint8_t { block, paragraph, table, row, column, div, layer };
  /// Fixed blocks stay where they are while the rest scrolls; layers lie over the text.
  enum Level : std::uint8_t { normal, fixed, above };

  Kind kind = block;
  Level level = normal;
  bool fixedX = false, fixedY = false;
  bool hidden = false, disabled = false, opaque = false;
  bool html = false;     // line feeds of the mark-up mean nothing inside
  bool stacked = false;  // a div whose blocks stand below each other, in as many columns as it needs
  bool lined = false;    // a div whose blocks stand in rows and columns
  bool uniform = false;  // a div whose blocks are of one width
  bool verticalGradient = false;
  int parent = -1;
  int endFrame = 0;
  int start = 0, end = 0;
  int firstWord = 0, endWord = 0;
  int colspan = 1, rowspan = 1;
  int link = -1;
  int tooltip = -1;
  int indent = 0;
  std::optional<FXQTextLength::Unit> unit;                // of all lengths without percents
  FXQTextLength width, height, padding, spacing{1}, gap;  // the gap is left free below
  std::uint32_t alignment = 0;                            // of what is inside
  FXStockColor textColor, hoverTextColor;                 // where the letters have none of their own
  FXStockColor backColor, hoverBackColor, gradientColor;
  FXQBackImage backImage;
  FXQTextStyle outer;  // back in force after the block
  std::vector<int> children;

  /// Of lengths that name none.
  FXQTextLength::Unit usualUnit() const { return unit.value_or(html ? FXQTextLength::pixels : FXQTextLength::font); }
  bool isTable() const { return kind == table || kind == row || (kind == div && lined && !stacked); }
};

struct FXQTextLink {
  int start = 0, end = 0;
  int firstFrame = 0, endFrame = 0;  // the blocks inside
  FXWString href;
  bool enabled = true;
  bool flat = false;    // in the colours of the text around it; underlined under the pointer, with the blocks inside
  bool flatex = false;  // in the link colour, underlined under the pointer
  Processor::CountedPtr<Processor::VerbProcessor> linkAction;  // runs the link as a verb, and nobody else hears of it

  bool hasFrames() const { return firstFrame < endFrame; }
};

struct FXQTextAnchor {
  int start = 0, end = 0;
  FXWString name;
};

/// A part of the text that has a name. What it changes of the style ends with it. Its number is its place in the
/// document's list.
struct FXQTextContext {
  FXWString name;
  int parent = -1;
  std::vector<int> children;
  int frame = 0;  // the block that it begins in
  int start = 0, end = 0;
  int firstFrame = 0, endFrame = 0;  // the blocks inside
  FXQTextStyle style;                // before it and behind it
};

struct FXQTextDocument {
  /// In text: where an object stands.
  static constexpr char16_t placeholder = u'\uF805';
  /// In text: where a line may break.
  static constexpr char16_t softBreak = u'\u2028';

  struct StyleStart {
    int position;
    FXQTextStyle style;
  };
  struct Object {
    int position;
    std::unique_ptr<FXQTextPrimitive> primitive;
  };

  FXWString text;  // a line feed ends a line
  std::vector<StyleStart> styles;
  std::vector<FXQTextFrame> frames;  // the first is the whole text
  std::vector<FXQTextLink> links;
  std::vector<FXQTextAnchor> anchors;
  std::vector<FXQTextContext> contexts;  // the first is the whole text
  std::map<FXWString, int> framesById;
  std::vector<Object> objects;
  std::vector<FXWString> tooltips;  // mark-up themselves
  std::map<FXWString, int> tooltipsByName;
  std::uint32_t hotKey = 0;
  bool hasColumns = false;                  // its height and width depend on the window's height
  const FXImage* watermark = nullptr;       // in the view's lower right corner
  int firstVisible = -1, lastVisible = -1;  // blocks to scroll to at first

  /// In front of what begins at the position, in the style that holds there.
  void insertText(int position, Common::WStringView added) {
    const int length = static_cast<int>(added.size());
    text.insert(position, added);
    const auto makeRoom = [&](auto& parts) {
      for (auto& part : parts) {
        if (part.start >= position) part.start += length;
        if (part.end > position || part.start > position) part.end += length;
      }
    };
    makeRoom(frames);
    makeRoom(contexts);
    makeRoom(links);
    makeRoom(anchors);
    frames[0].start = contexts[0].start = 0;
    frames[0].end = contexts[0].end = static_cast<int>(text.size());
    for (StyleStart& start : styles) start.position += start.position > position ? length : 0;
    for (Object& object : objects) object.position += object.position >= position ? length : 0;
  }

  /// What has the tooltip of this name shows the new one.
  void setTooltip(const FXWString& name, FXWString markup) {
    const auto [known, isNew] = tooltipsByName.try_emplace(name, static_cast<int>(tooltips.size()));
    if (isNew) tooltips.emplace_back();
    tooltips[known->second] = std::move(markup);
  }
};
