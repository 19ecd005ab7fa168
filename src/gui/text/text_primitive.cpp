/*
 * Works out the sizes of the objects between the words of a text and paints them. The base class
 * asks a subclass for its sizes, keeps them as computed and turns them into pixels on request,
 * with the help of the text that the object stands in. Pictures, icons, animations and lines paint
 * themselves, while a control wraps a real child window that setBounds() moves, shows and hides.
 * The concrete classes are private to this code; the factory functions at its end create them.
 */
#include "gui/text/text_primitive.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "gui/text/fxq_text_layout.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_theme.h"

// Turns a computed size into pixels. The smallest integer is dealt with first, because its
// positive counterpart doesn't fit into an int. Other negative sizes go to the text with the sign
// dropped; an object that stands in no text has nobody to ask, so -3 simply becomes 3.
int FXQTextPrimitive::pixels(int size, bool across) const {
  constexpr int widest = 65535;
  if (size == std::numeric_limits<int>::min()) return widest;
  return size >= 0 || !layout_ ? std::abs(size) : layout_->pixels({-size}, across);
}

int FXQTextPrimitive::minWidth() {
  if (!minWidth_) minWidth_ = computeMinWidth();
  return pixels(*minWidth_, true);
}

// Never less than minWidth(), which std::clamp() in layoutWidth() relies on: its bounds must not
// cross.
int FXQTextPrimitive::maxWidth() {
  if (!maxWidth_) maxWidth_ = computeMaxWidth();
  return std::max(pixels(*maxWidth_, true), minWidth());
}

int FXQTextPrimitive::layoutHeight(int width) {
  // The entry goes in first with 0 and is filled afterwards. Entries of a std::map stay in place
  // when others are added, so a compute function may ask for another height, but it must not call
  // invalidateSize(), which would remove the entry being filled.
  const auto [height, isNew] = heights_.try_emplace(width, 0);
  if (isNew) height->second = width == maxWidth() ? computeMaxHeight() : computeHeight(width);
  return pixels(height->second, false);
}

void FXQTextPrimitive::invalidateSize() {
  minWidth_ = maxWidth_ = std::nullopt;
  heights_.clear();
}

// With a minimum of 20 and a maximum of 100, 10 pixels left give 20, 60 give 60 and 300 give 100.
// With fillsWidth the maximum doesn't count, and 300 give 300.
int FXQTextPrimitive::layoutWidth(int available) {
  return options_ & fillsWidth ? std::max(minWidth(), available) : std::clamp(available, minWidth(), maxWidth());
}

void FXQTextPrimitive::repaint() {
  if (layout_) layout_->updateDocumentRect(bounds_);
}

std::unique_ptr<FXQTextPrimitive> FXQTextPrimitive::detachFromLayout() {
  return layout_ ? layout_->removePrimitive(*this) : nullptr;
}

namespace {

class Image : public FXQTextSimplePrimitive {
 public:
  explicit Image(const FXImage& image) : image_(image) {}

  int width() const override { return image_.getWidth(); }
  int height() const override { return image_.getHeight(); }
  void paint(FXDC& dc, const FXRectangle& at, FXImageLook) override { dc.drawImage(image_, at.x, at.y); }

 private:
  const FXImage& image_;
};

class Icon : public FXQTextSimplePrimitive {
 public:
  Icon(const FXIcon& icon, const FXIcon* overlay, bool enabled) : icon_(icon), overlay_(overlay), enabled_(enabled) {}

  int width() const override { return icon_.getWidth(); }
  int height() const override { return icon_.getIconHeight(); }
  void paint(FXDC& dc, const FXRectangle& at, FXImageLook look) override {
    if (!enabled_ && look == FXImageLook::normal) look = FXImageLook::disabled;
    dc.drawIcon(icon_, at.x, at.y, look);
    if (overlay_) dc.drawIcon(*overlay_, at.x, at.y, look);
  }

 private:
  const FXIcon& icon_;
  const FXIcon* overlay_;
  const bool enabled_;
};

class Animation : public FXQTextSimplePrimitive {
 public:
  class FXAnimationTimerClient;

  Animation(const FXImage& image, int width, int height, unsigned interval);
  ~Animation() override;

  int width() const override { return width_; }
  int height() const override { return height_; }
  void paint(FXDC& dc, const FXRectangle& at, FXImageLook) override {
    // Frames are numbered row by row. With 4 columns of 16 pixels, frame 5 is in column 1 of row
    // 1, so its part starts 16 pixels from the left and one frame height down.
    dc.drawArea(image_, {frame_ % columns_ * width_, frame_ / columns_ * height_, width_, height_}, at.x, at.y);
  }

  void showNext() {
    // Starts over behind the last frame. The division needs at least one column and one row, which
    // makeTextAnimation() sees to.
    frame_ = (frame_ + 1) % (columns_ * rows_);
    repaint();
  }

 private:
  const FXImage& image_;
  const int width_, height_;
  const int columns_, rows_;
  int frame_ = 0;
  // Declared last, so that the other members are set before the timer gets its pointer to the
  // animation, and still there when the timer is destroyed.
  const std::unique_ptr<FXAnimationTimerClient> timer_;
};

/// Moves an animation on for as long as it is there.
class Animation::FXAnimationTimerClient : public FXObject {
  FXDECLARE(FXAnimationTimerClient)

 public:
  FXAnimationTimerClient() = default;
  FXAnimationTimerClient(Animation* animation, unsigned interval) : animation_(animation), interval_(interval) {
    wait();
  }

  long onTimeout(FXObject*, FXSelector, void*) {
    if (!animation_) return 0;
    animation_->showNext();
    wait();
    return 1;
  }

 private:
  void wait() { FXApp::instance()->addTimeout(this, 0, interval_); }

  Animation* const animation_ = nullptr;
  const unsigned interval_ = 0;
};

Animation::Animation(const FXImage& image, int width, int height, unsigned interval)
    : image_(image),
      width_(width),
      height_(height),
      columns_(image.getWidth() / width),
      rows_(image.getHeight() / height),
      timer_(std::make_unique<FXAnimationTimerClient>(this, interval)) {}
Animation::~Animation() = default;

class Line : public FXQTextSimplePrimitive {
 public:
  Line(int width, int thickness, FXStockColor color, FXQTextLineStyle style)
      : width_(width), thickness_(thickness), color_(color), style_(style) {}

  int width() const override { return 0; }  // it takes what it gets
  int height() const override { return thickness_; }
  // A line reports a width of 0, so the clamping of the base class would leave nothing of it. With
  // 301 pixels available, 50 gives 150 and -200 gives 200; with 150 available, -200 gives 150. The
  // product is formed in 64 bits since it could overflow an int.
  int layoutWidth(int available) override {
    return width_ < 0 ? std::min(-width_, available) : static_cast<int>(std::int64_t{available} * width_ / 100);
  }
  void paint(FXDC& dc, const FXRectangle& at, FXImageLook) override {
    const FXColor foreground = dc.getForeground(), background = dc.getBackground();
    const FXColor color = color_ ? FXColor(color_) : FXColor(FXStockColor::follow(FXCOLOR_MID));
    dc.setForeground(color);
    switch (style_) {
      case FXQTextLineStyle::plain:
        dc.fillRectangle(at);
        break;
      case FXQTextLineStyle::gradient:
        FXTheme::GradientFill(dc, at, false);
        break;
      case FXQTextLineStyle::doubleGradient:
        // The right half is filled with the colours as they are, the left one with them swapped,
        // so that the two mirror each other. An odd pixel goes to the right: 5 are split into 2
        // and 3.
        FXTheme::GradientFill(dc, {at.x + at.w / 2, at.y, at.w - at.w / 2, at.h}, false);
        dc.setForeground(background);
        dc.setBackground(color);
        FXTheme::GradientFill(dc, {at.x, at.y, at.w / 2, at.h}, false);
        break;
      case FXQTextLineStyle::sunken:
        dc.setForeground(FXStockColor::follow(FXCOLOR_SHADOW));
        dc.fillRectangle(at.x, at.y, at.w, 1);
        dc.setForeground(FXStockColor::follow(FXCOLOR_HIGHLIGHT));
        dc.fillRectangle(at.x, at.y + 1, at.w, 1);
        break;
    }
    dc.setForeground(foreground);
    dc.setBackground(background);
  }

 private:
  const int width_, thickness_;
  const FXStockColor color_;
  const FXQTextLineStyle style_;
};

class Control : public FXQTextPrimitive {
 public:
  explicit Control(FXWindow* window) : window_(window) {}
  ~Control() override { delete static_cast<FXWindow*>(window_); }  // unless its parent went first

  int computeMinWidth() override { return window_ ? window_->getDefaultWidth() : 0; }
  int computeHeight(int width) override { return window_ ? window_->getDefaultHeight(width) : 0; }
  void create() override {
    if (window_ && !window_->created()) window_->create();
  }
  void setBounds(const FXRectangle& at) override {
    FXQTextPrimitive::setBounds(at);
    if (!window_) return;
    window_->position(at.x, at.y, at.w, at.h);
    at.isEmpty() ? window_->hide() : window_->show();  // in a hidden block the keys don't reach it
  }
  /// Only for pages: in a window the control paints itself.
  void paint(FXDC& dc, const FXRectangle& at, FXImageLook) override {
    if (!window_ || !dc.isPrinting()) return;
    // The window paints from 0, 0, so the origin moves to its place, and back again for what is
    // painted next.
    dc.moveOrigin(at.x, at.y);
    window_->paintProc(dc, {0, 0, at.w, at.h});
    dc.moveOrigin(-at.x, -at.y);
  }

 private:
  // Null once the window is gone, so the methods check it before they use it.
  FXWatch window_;
};

using TimerClient = Animation::FXAnimationTimerClient;
constexpr FXMapEntry timerClientMap[] = {fxMap<&TimerClient::onTimeout>(SEL_TIMEOUT, 0)};
constinit const FXMetaClass TimerClient::metaClass{"Animation::FXAnimationTimerClient", &FXObject::metaClass,
                                                   timerClientMap, &fxMake<TimerClient>};
const FXMetaClassEntry entryOfTimerClient(TimerClient::metaClass);

}  // namespace

std::unique_ptr<FXQTextPrimitive> makeTextImage(const FXImage& image) { return std::make_unique<Image>(image); }

std::unique_ptr<FXQTextPrimitive> makeTextIcon(const FXIcon& icon, const FXIcon* overlay, bool enabled) {
  return std::make_unique<Icon>(icon, overlay, enabled);
}

std::unique_ptr<FXQTextPrimitive> makeTextAnimation(const FXImage& image, int width, int height, unsigned interval) {
  // Other sizes would lead to a division by zero, in the constructor or in showNext(). A picture
  // of 100 by 40 pixels with frames of 32 by 20 holds 3 columns and 2 rows, so 6 frames; the 4
  // pixels at its right stay unused.
  if (width < 1 || height < 1 || width > image.getWidth() || height > image.getHeight()) return nullptr;
  return std::make_unique<Animation>(image, width, height, interval);
}

std::unique_ptr<FXQTextPrimitive> makeTextLine(int width, int thickness, FXStockColor color, FXQTextLineStyle style) {
  return std::make_unique<Line>(width, thickness, color, style);
}

std::unique_ptr<FXQTextPrimitive> makeTextControl(FXComposite* window, const FXQTextControl& control, FXObject* target,
                                                  unsigned selector) {
  FXButton* button = control.checkBox ? new FXCheckButton(window, control.title, target, selector)
                                      : new FXButton(window, control.title, nullptr, target, selector,
                                                     FRAME_RAISED | FRAME_THICK, FXPadding(4, 4, 2, 2));
  button->setTransparent();
  button->show();
  auto primitive = std::make_unique<Control>(button);
  primitive->setOptions(control.options);
  return primitive;
}
