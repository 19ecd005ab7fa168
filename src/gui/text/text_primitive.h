// Objects between the words of a marked-up text: pictures, lines, buttons.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/toolkit/fx_dc.h"

class FXComposite;
class FXObject;
class FXQTextLayout;

class FXQTextPrimitive {
 public:
  virtual ~FXQTextPrimitive() = default;

  /// In a block of this width; with 0 the least that it needs.
  virtual int getWidth(int available) = 0;
  virtual int getHeight(int width) = 0;
  /// As high as the block that it stands in.
  virtual bool fillsHeight() const { return false; }
  /// Called when the text's window exists.
  virtual void create() {}
  /// Where it stands in the text's window.
  virtual void place(const FXRectangle&) {}
  virtual void paint(FXDC& dc, const FXRectangle& at, FXImageLook look) = 0;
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
  bool fillsWidth = false, fillsHeight = false;
  Common::WString title;
};
std::unique_ptr<FXQTextPrimitive> makeTextControl(FXComposite* window, const FXQTextControl& control, FXObject* target,
                                                  unsigned selector);
