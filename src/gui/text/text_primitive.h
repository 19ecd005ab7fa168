// Objects between the words of a marked-up text: pictures, lines, buttons.
#pragma once

#include <map>
#include <memory>
#include <optional>

#include "platform/toolkit/fx_dc.h"

class FXComposite;
class FXObject;
class FXQTextLayout;
class FXWindow;

/// The text asks for its size, tells it its place and lets it paint itself.
class FXQTextPrimitive {
 public:
  enum Option : std::uint32_t { fillsWidth = 0x1, fillsHeight = 0x2 };  // of the block that it stands in

  virtual ~FXQTextPrimitive() = default;

  std::uint32_t options() const { return options_; }
  void setOptions(std::uint32_t options) { options_ = options; }

  // How it stands in the text
  /// Painted in its line, like a letter. One that isn't is painted at its bounds(), which it may choose itself.
  virtual bool isInline() const { return true; }
  /// On a line of its own.
  virtual bool isBlock() const { return false; }
  /// One that can't be seen keeps its room.
  virtual bool isVisible() const { return true; }
  /// What lies behind it doesn't show through: only the colour of its block.
  virtual bool isOpaque() const { return false; }
  /// Whether the text repaints its window() with the block around it. Buttons see to theirs themselves.
  virtual bool hasWindow() const { return false; }
  virtual FXWindow* window() { return nullptr; }

  // Sizes
  /// The least that it needs, and what it would like to have: in pixels or, below 0, in widths of "x" and thirds of a
  /// line's height. The smallest integer stands for 65535 pixels.
  virtual int computeMinWidth() = 0;
  virtual int computeMaxWidth() { return computeMinWidth(); }
  virtual int computeHeight(int width) = 0;
  virtual int computeMaxHeight() { return computeHeight(maxWidth()); }
  // The same in pixels, but worked out only once until invalidateSize().
  int minWidth();
  int maxWidth();
  int layoutHeight(int width);
  void invalidateSize();
  /// Where a line has so much left.
  virtual int layoutWidth(int available);

  /// In the text's window.
  const FXRectangle& bounds() const { return bounds_; }
  virtual void setBounds(const FXRectangle& bounds) { bounds_ = bounds; }
  virtual void setWidth(int width) { bounds_.w = width; }
  virtual void setHeight(int height) { bounds_.h = height; }
  int x() const { return bounds_.x; }
  int y() const { return bounds_.y; }
  virtual int width() const { return bounds_.w; }
  virtual int height() const { return bounds_.h; }
  /// Called when the text's window exists.
  virtual void create() {}
  /// The text is about to delete it.
  virtual void release() {}
  virtual void paint(FXDC& dc, const FXRectangle& at, FXImageLook look) = 0;

  /// Asks the text's window to paint it again.
  void repaint();
  /// Takes it out of its text and gives it to the caller; null when it stands in none.
  std::unique_ptr<FXQTextPrimitive> detachFromLayout();

 private:
  friend class FXQTextLayout;

  int pixels(int size, bool across) const;

  FXQTextLayout* layout_ = nullptr;  // the text that it stands in
  std::uint32_t options_ = 0;
  FXRectangle bounds_;
  // As they were computed
  std::optional<int> minWidth_, maxWidth_;
  std::map<int, int> heights_;  // by width
};

/// One whose size never changes.
class FXQTextSimplePrimitive : public FXQTextPrimitive {
 public:
  int width() const override = 0;
  int height() const override = 0;

  int computeMinWidth() final { return width(); }
  int computeHeight(int) final { return height(); }
};

/// A picture, or an icon with another one on top that shows when it is hovered or disabled.
std::unique_ptr<FXQTextPrimitive> makeTextImage(const FXImage& image);
std::unique_ptr<FXQTextPrimitive> makeTextIcon(const FXIcon& icon, const FXIcon* overlay, bool enabled);
/// Shows the parts of a picture one after the other. Null when the picture holds none of that size.
std::unique_ptr<FXQTextPrimitive> makeTextAnimation(const FXImage& image, int width, int height, unsigned interval);

enum class FXQTextLineStyle { plain, gradient, doubleGradient, sunken };
/// A horizontal line. A share of the width, from 1 to 100, or a width in pixels when it is negative.
std::unique_ptr<FXQTextPrimitive> makeTextLine(int width, int thickness, FXStockColor color, FXQTextLineStyle style);

/// A real button or check box, a child of the window, that sends its messages to the target.
struct FXQTextControl {
  bool checkBox = false;
  std::uint32_t options = 0;  // FXQTextPrimitive::Option
  Common::WString title;
};
std::unique_ptr<FXQTextPrimitive> makeTextControl(FXComposite* window, const FXQTextControl& control, FXObject* target,
                                                  unsigned selector);
