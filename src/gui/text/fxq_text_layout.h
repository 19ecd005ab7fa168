// A marked-up text: reads it, lays it out to a width, paints it, and knows what stands at a place.
#pragma once

#include <optional>

#include "gui/text/fxq_verb_processor.h"
#include "gui/text/text_placement.h"
#include "platform/toolkit/fx_font.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_options.h"
#include "platform/toolkit/fx_region.h"
#include "platform/toolkit/fx_window.h"

struct FXQTextFormat;

/// It isn't a window: its owner hands it a context to paint into and repaints what updateRect() names. Places count
/// from the text's own corner; positions are those of document().text.
///
/// Others may hold it as well, by a counted pointer; it lives on without its window then.
class FXQTextLayout : public FXQVerbProcessor {
 public:
  using style = FXQTextStyle;
  using frame = FXQTextFrame;
  using word = FXQTextWord;
  using line = FXQTextLine;
  using primitive = FXQTextPrimitive;
  using simpleprimitive = FXQTextSimplePrimitive;
  using linkrecord = FXQTextLink;
  using context = FXQTextContext;

  explicit FXQTextLayout(FXWindow* owner, bool justified = false);
  ~FXQTextLayout() override;
  FXQTextLayout(const FXQTextLayout&) = delete;

  void readMarkup(Common::WStringView markup);
  void clear() { readMarkup({}); }
  const FXQTextDocument& document() const { return document_; }
  /// The text without its mark-up.
  Common::WString getText() const { return documentText(); }
  /// The operations that buttons and links of the text run by name.
  Processor::VerbProcessor& verbs() { return *this; }
  /// Who runs the links of the texts that are read from now on, as verbs of these names. Without one, as is usual, a
  /// link goes to the view's target.
  void setVerbTarget(Processor::CountedPtr<Processor::VerbProcessor> target) { verbTarget_ = std::move(target); }
  virtual Processor::CountedPtr<Processor::VerbProcessor> verbTarget() const { return verbTarget_; }
  /// What a tag does. The name of one that doesn't exist is added to the text, for whoever wrote it to see.
  virtual const FXQTextFormat* findTag(const char* name);
  // Changes of the text that was read
  /// In front of a position; -1: at the end. A place where the line may break becomes the break. Answers the position.
  int insertLineBreak(int position);
  /// Of the letters from a position on, up to where the text has the next one. -1: of what is added at the end.
  void setStyleAt(int position, const style& style);
  /// Of all that has the tooltip of this name.
  void setTooltip(const FXWString& name, const FXWString& markup) { document_.setTooltip(name, markup); }
  /// The text's window exists from now on.
  virtual void create();
  /// It doesn't any more. The text went with it.
  virtual void destroy();

  // Pictures of the text; they live as long as the layout
  /// From the bytes of a file, or else by its name: a picture of the program, or a file in the current directory. An
  /// icon may be a strip of its states. Null when there is none.
  virtual FXIcon* loadIcon(const FXWString& name, std::string_view data, bool asIcon);
  virtual FXIcon* loadImage(const FXWString& name, bool asIcon) { return loadIcon(name, {}, asIcon); }

  /// Fonts or scaling are others now.
  void dropSizeCaches();

  /// Puts another object where one stands: at this position, or at the next word behind it. Where there is none, the
  /// caller keeps what it has. Answers the position.
  int insertPrimitive(int position, std::unique_ptr<primitive>&& object);
  /// Gives it to the caller. Nothing stands in its place any more.
  std::unique_ptr<primitive> removePrimitive(const primitive& object);

  // Sizes
  /// What the text would take up at a width; at the largest integer no line is wrapped. What is laid out stays as it
  /// is. The window's height matters to a text that goes on in columns where it ends.
  FXRectangle measure(int width, int windowHeight = 0);
  int minimumWidth();
  int maximumWidth();
  int heightForWidth(int width, int windowHeight = 0) { return measure(width, windowHeight).h; }
  /// A height above 0 is the window's, for blocks that ask for a share of it.
  void layout(int width, int height = 0);
  const FXQTextPlacement& placement() const { return placement_; }
  const std::vector<word>& words() const { return words_.words; }
  int lineHeight();
  /// In the fonts of the text.
  int pixels(const FXQTextLength& length, bool across) const { return words_.pixels(length, across); }
  /// Before the first layout an estimate.
  int getContentHeight();

  // Painting
  /// A colour that isn't set changes nothing.
  void setTextColor(const FXStockColor& color);
  void setBackColor(const FXStockColor& color);
  /// Where in the window the text begins before it is scrolled, and what is in view of the window.
  void setMargins(int left, int top);
  void setViewport(int width, int height);
  /// How far the text is scrolled: 0 or less.
  void setOrigin(int x, int y);
  enum PaintFlag : unsigned { transparent = 0x1, printing = 0x10, ellipsis = 0x20 };
  virtual void paint(FXDC& dc, const FXRectangle& area, unsigned flags = 0);
  /// What lies behind the text: the background, unless the window has painted it, and the picture in the corner.
  virtual void paintWatermark(FXDC& dc, const FXRectangle& area, unsigned flags);
  /// On as many pages as it needs; no line is cut by a page's end.
  void print(FXDC& dc);
  /// Where its pages begin and the last one ends, when it is laid out to this width.
  std::vector<int> pages(int width, int height);
  /// Asks the owner to repaint a part.
  virtual void updateRect(const FXRectangle& area);
  /// The same for a part of the window, as the objects between the words know their places.
  virtual void updateDocumentRect(const FXRectangle& area);
  /// The same for a block.
  void repaintFrame(int frame);

  // What stands where
  int frameAt(int x, int y) const;
  int positionAt(int x, int y) const;
  /// The link that a click follows, or -1.
  int linkAt(int x, int y) const;
  /// The style that this link has there; null without one.
  const style* linkStyleAt(int x, int y) const;
  /// The block that stands for a link or an anchor: the outermost that it holds, or the one that its words are in. -1
  /// where there is neither.
  int linkFrameAt(int x, int y) const;
  /// Of the word under a point, or of the one that begins at a position; null without one.
  const style* styleAt(int x, int y) const;
  const style* styleAtPosition(int position) const;
  enum PointFlag : unsigned { behindWord = 0x1, belowLine = 0x2 };
  /// Where the word of a position is drawn: its upper left corner, unless the flags say otherwise.
  FXPoint pointOfPosition(int position, unsigned flags = 0) const;
  /// Plain text; empty when there is none.
  Common::WString tooltipAt(int x, int y) const;
  std::optional<FXRectangle> rangeBounds(int start, int end) const;
  std::optional<FXRectangle> linkBounds(int link) const;
  const FXQTextAnchor* findAnchor(Common::WStringView name) const;
  /// The last context with this name; null without one.
  const context* findContext(Common::WStringView name) const;
  /// The number of the last block that has it as its "id", or -1.
  int findFrame(Common::WStringView id) const;
  /// What the mark-up wants to be seen first.
  std::optional<FXRectangle> getScrollTarget() const;
  // What stays where it is while the text scrolls
  /// The picture in the window's corner.
  std::optional<FXRectangle> getFixedArea() const;
  /// Of the blocks, from the corner where the text begins.
  FXRegion getFixedRegion() const;
  /// The block with a number, if it is that one or inside it; null when it isn't.
  const frame* frameById(int id, int within = 0) const;
  /// Where the style of a word begins; -1 without such a word.
  int styleKeyOfWord(int word) const;

  // Selection
  void selectAt(int x, int y);
  void extendSelectionTo(int x, int y);
  void selectWordAt(int x, int y);
  void selectFrameAt(int x, int y);
  void selectAll();
  void clearSelection() {
    selectionAnchor_ = 0;
    select(0, 0);
  }
  bool hasSelection() const { return selectionStart_ != selectionEnd_; }
  Common::WString selectedText() const { return rangeText(selectionStart_, selectionEnd_); }
  Common::WString documentText() const { return rangeText(0, static_cast<int>(document_.text.size())); }
  Common::WString rangeText(int start, int end) const;

  // Links by mouse and keyboard
  /// Whether the pointer is over a link.
  bool hoverAt(int x, int y);
  void clearHover() { setHoverFrame(-1); }
  /// Shows a block as if the pointer were on it, with all that is inside and with the flat link that it belongs to; -1:
  /// none. No link has the focus then.
  void setHoverFrame(int frame);
  bool hasLinks() const { return nextLink(-1, 1) >= 0; }
  int focusedLink() const { return focusedLink_; }
  /// Where the keys go on: the link that has the focus or, without one, the link of the block that the pointer is on or
  /// that setHoverFrame() shows. -1 when there is neither.
  int currentLink() const;
  /// The one that Enter follows: it has the focus or, without one, it is flat and its blocks are shown as under the
  /// pointer. -1 when there is neither.
  int chosenLink() const;
  /// Null when no link has the focus.
  const linkrecord* getFocusLink() const;
  /// The first block in the link that has the focus or, without one, in the link under the pointer, or the block that
  /// setHoverFrame() shows; null when there are only words.
  const frame* getFocusFrame() const;
  /// The link that begins with this block; null when none does.
  const linkrecord* linkOfFrame(int frame) const;
  void setFocusedLink(int link);
  /// The link that Tab (1) or Shift and Tab (-1) reach from one, or from outside (-1); -1 behind the last.
  int nextLink(int link, int direction) const;
  enum Direction { up = 1, left = 2, right = 4, down = 8 };
  int linkInDirection(int link, Direction direction) const;
  /// The same from where the keys go on.
  int linkInDirection(Direction direction) const;
  /// The first block of the nearest link with blocks, or -1. What lies in the block's own row or column comes first:
  /// their sides must be the same (3), one inside the other (2), or have a part in common (1), until none is found.
  int nextFrameInDirection(int frame, Direction direction, int overlap = 2) const;
  enum FocusStep { nextInText = 1, previousInText = 2, lastFocused = 3 };
  /// Behind the last link none has the focus. Answers getFocusFrame().
  const frame* moveLinkFocus(FocusStep step);
  /// From the block under the pointer or that setHoverFrame() shows, if no link has the focus. Stops where no other
  /// link lies in that direction.
  const frame* moveFocus(Direction direction, int count = 1);
  /// The room of the link that has the focus, or of the block that setHoverFrame() shows.
  std::optional<FXRectangle> getFocusRect() const;

 protected:
  /// The font of a style; it lives as long as the layout.
  virtual const FXFont* fontOf(const style& style);

 private:
  class Painter;

  /// How far a block stands from its place because it doesn't scroll with the text.
  FXPoint shiftOf(int frame) const;
  /// A place in the window, as it is painted with a block.
  FXRectangle fromWindow(const FXRectangle& place, int frame) const;
  void placeObjects();
  /// Words are cut anew, and measured.
  void textChanged();
  void releaseObjects();
  void measureWords();
  void select(int start, int end);
  bool setHoverLink(int link);
  bool isHovered(int frame) const;
  /// Of a block, with the others of the link that begins with it.
  FXRectangle blockBounds(int frame) const;
  void updateLink(int link);
  /// Its number, or -1.
  int linkBeginningWith(int frame) const;
  /// In a block: the nearest line above a height.
  const line* lineAt(int frame, int y) const;
  int wordAt(const line& line, int x) const;
  /// The word right under a point in a block; -1 beside the words.
  int wordUnder(int frame, int x, int y) const;
  /// An object may have less room than it would like.
  int shownWidth(int word) const;
  int positionInWord(int word, int x) const;
  /// From the left edge of the line that the word is in.
  int xInWord(int word, int position) const;
  bool isFollowable(int link) const;
  /// By the keyboard.
  bool isReachable(int link) const;

  FXWatch owner_;
  const bool justified_;
  Processor::CountedPtr<Processor::VerbProcessor> verbTarget_;
  std::map<FXWString, std::unique_ptr<FXIcon>> iconCache_;
  FXQTextDocument document_;
  FXQTextWords words_;
  std::vector<FXQTextWidths> widths_;
  std::map<std::pair<int, int>, FXRectangle> sizes_;  // by width and the window's height
  FXQTextPlacement placement_;
  bool measured_ = false, created_ = false;
  FXFontDesc measuredFont_;

  std::map<std::pair<const FXFont*, int>, std::unique_ptr<FXFont>> sizedFonts_;
  FXStockColor textColor_ = FXStockColor::follow(FXCOLOR_TEXT);
  FXStockColor backColor_ = FXStockColor::follow(FXCOLOR_WINDOW);
  FXPoint margins_{}, scrolled_{};
  int viewWidth_ = 0, viewHeight_ = 0;

  int selectionStart_ = 0, selectionEnd_ = 0, selectionAnchor_ = 0;
  int hoverLink_ = -1, hoverFrame_ = -1, focusedLink_ = -1;
  int startFrame_ = -1;                             // the keys go on from there when no link has the focus
  int lastFocusedLink_ = -1, lastHoverFrame_ = -1;  // the block comes first: a link takes its place
};
