// A marked-up text: reads it, lays it out to a width, paints it, and knows what stands at a place.
#pragma once

#include <optional>

#include "gui/text/fxq_verb_processor.h"
#include "gui/text/text_placement.h"
#include "platform/toolkit/fx_options.h"

class FXWindow;

/// It isn't a window: its owner hands it a context to paint into and repaints what updateRect() names. Places count
/// from the text's own corner; positions are those of document().text.
class FXQTextLayout {
 public:
  using style = FXQTextStyle;
  using frame = FXQTextFrame;
  using word = FXQTextWord;
  using line = FXQTextLine;
  using primitive = FXQTextPrimitive;
  using linkrecord = FXQTextLink;

  explicit FXQTextLayout(FXWindow* owner, bool justified = false);
  virtual ~FXQTextLayout();
  FXQTextLayout(const FXQTextLayout&) = delete;

  void readMarkup(Common::WStringView markup);
  const FXQTextDocument& document() const { return document_; }
  /// The operations that buttons and links of the text run by name.
  Processor::VerbProcessor& verbs() { return verbs_.verbs(); }
  /// The text's window exists from now on.
  void create();
  /// Fonts or scaling are others now.
  void dropSizeCaches();

  // Sizes
  int minimumWidth();
  int maximumWidth();
  int heightForWidth(int width);
  /// A height above 0 is the window's, for blocks that ask for a share of it.
  void layout(int width, int height = 0);
  const FXQTextPlacement& placement() const { return placement_; }
  const std::vector<word>& words() const { return words_.words; }
  int lineHeight();

  // Painting
  void setTextColor(const FXStockColor& color) { textColor_ = color; }
  void setBackColor(const FXStockColor& color) { backColor_ = color; }
  /// Where the text's corner lies in the window, and how large the window is: for what doesn't scroll.
  void setViewport(FXPoint origin, int width, int height);
  enum PaintFlag : unsigned { transparent = 0x1, printing = 0x10, ellipsis = 0x20 };
  void paint(FXDC& dc, const FXRectangle& area, unsigned flags = 0);
  /// On as many pages as it needs; no line is cut by a page's end.
  void print(FXDC& dc);
  /// Where its pages begin and the last one ends, when it is laid out to this width.
  std::vector<int> pages(int width, int height);
  /// Asks the owner to repaint a part.
  virtual void updateRect(const FXRectangle& area);

  // What stands where
  int frameAt(int x, int y) const;
  int positionAt(int x, int y) const;
  /// The link that a click follows, or -1.
  int linkAt(int x, int y) const;
  /// Plain text; empty when there is none.
  Common::WString tooltipAt(int x, int y) const;
  std::optional<FXRectangle> rangeBounds(int start, int end) const;
  std::optional<FXRectangle> linkBounds(int link) const;
  const FXQTextAnchor* findAnchor(Common::WStringView name) const;
  /// What the mark-up wants to be seen first.
  std::optional<FXRectangle> getScrollTarget() const;

  // Selection
  void selectAt(int x, int y);
  void extendSelectionTo(int x, int y);
  void selectWordAt(int x, int y);
  void selectFrameAt(int x, int y);
  void selectAll();
  void clearSelection() { select(0, 0); }
  bool hasSelection() const { return selectionStart_ != selectionEnd_; }
  Common::WString selectedText() const { return rangeText(selectionStart_, selectionEnd_); }
  Common::WString documentText() const { return rangeText(0, static_cast<int>(document_.text.size())); }
  Common::WString rangeText(int start, int end) const;

  // Links by mouse and keyboard
  /// Whether the pointer is over a link.
  bool hoverAt(int x, int y) { return setHoverLink(linkAt(x, y)); }
  void clearHover() { setHoverLink(-1); }
  bool hasLinks() const { return nextLink(-1, 1) >= 0; }
  int focusedLink() const { return focusedLink_; }
  void setFocusedLink(int link);
  /// The link that Tab (1) or Shift and Tab (-1) reach from one, or from outside (-1); -1 behind the last.
  int nextLink(int link, int direction) const;
  enum Direction { up = 1, left = 2, right = 4, down = 8 };
  int linkInDirection(int link, Direction direction) const;

 protected:
  /// The font of a style; it lives as long as the layout.
  virtual const FXFont* fontOf(const style& style);

 private:
  class Painter;

  void measure();
  void select(int start, int end);
  bool setHoverLink(int link);
  void updateLink(int link);
  const line* lineAt(int frame, int y) const;
  int wordAt(const line& line, int x) const;
  /// The word right under a point in a block; -1 beside the words.
  int wordUnder(int frame, int x, int y) const;
  int positionInWord(int word, int x) const;
  /// From the left edge of the line that the word is in.
  int xInWord(int word, int position) const;
  bool isFollowable(int link) const;

  FXWindow* owner_;
  const bool justified_;
  FXQVerbProcessorCore verbs_;
  FXQTextDocument document_;
  FXQTextWords words_;
  std::vector<FXQTextWidths> widths_;
  std::map<int, int> heights_;  // by width
  FXQTextPlacement placement_;
  bool measured_ = false, created_ = false;

  std::map<std::pair<const FXFont*, int>, std::unique_ptr<FXFont>> sizedFonts_;
  FXStockColor textColor_ = FXStockColor::follow(FXCOLOR_TEXT);
  FXStockColor backColor_ = FXStockColor::follow(FXCOLOR_WINDOW);
  FXPoint origin_{};
  int viewWidth_ = 0, viewHeight_ = 0;

  int selectionStart_ = 0, selectionEnd_ = 0, selectionAnchor_ = 0;
  int hoverLink_ = -1, focusedLink_ = -1;
};
