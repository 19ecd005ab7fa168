// Objects between the words of a marked-up text: pictures, lines, buttons.
#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>

#include "platform/toolkit/fx_dc.h"

class FXComposite;
class FXObject;
class FXQTextLayout;

/// The text asks for its size, tells it its place and lets it paint itself.
class FXQTextPrimitive {
 public:
  enum Option : std::uint32_t { fillsWidth = 0x1, fillsHeight = 0x2 };  // of the block that it stands in

  virtual ~FXQTextPrimitive() = default;

  std::uint32_t options() const { return options_; }
  void setOptions(std::uint32_t options) { options_ = options; }

  /// The least that it needs.
  virtual int computeMinWidth() = 0;
  virtual int computeHeight(int width) = 0;
  /// Where a line has so much left.
  virtual int layoutWidth(int available) {
    return options_ & fillsWidth ? std::max(computeMinWidth(), available) : computeMinWidth();
  }

  /// In the text's window.
  const FXRectangle& bounds() const { return bounds_; }
  virtual void setBounds(const FXRectangle& bounds) { bounds_ = bounds; }
  /// Called when the text's window exists.
  virtual void create() {}
  virtual void paint(FXDC& dc, const FXRectangle& at, FXImageLook look) = 0;

 private:
  std::uint32_t options_ = 0;
  FXRectangle bounds_;
};

/// One whose size never changes.
class FXQTextSimplePrimitive : public FXQTextPrimitive {
 public:
  virtual int width() const = 0;
  virtual int height() const = 0;

  int computeMinWidth() final { return width(); }
  int computeHeight(int) final { return height(); }
};

/// A picture, or an icon with another one on top that shows when it is hovered or disabled.
std::unique_ptr<FXQTextPrimitive> makeTextImage(const FXImage& image);
std::unique_ptr<FXQTextPrimitive> makeTextIcon(const FXIcon& icon, const FXIcon* overlay, bool enabled);
/// Shows the parts of a picture one after the other. Null when the picture holds none of that size.
std::unique_ptr<FXQTextPrimitive> makeTextAnimation(FXQTextLayout& layout, const FXImage& image, int width, int height,
                                                    unsigned interval);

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
