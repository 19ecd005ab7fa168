/*
 * Lets the user choose a whole number by moving a round head along a horizontal track. A press
 * notes where the head was gripped, and motion turns the pointer's place into a value through
 * dragTo(), the reverse of headPosition(). The target gets SEL_CHANGED while the value changes
 * under the pointer, and SEL_COMMAND on release or after a key has changed it. setValue() itself
 * tells the target nothing, so code can set the value without causing messages.
 */
#include "platform/toolkit/fx_slider.h"

#include <QPainter>

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_wstring.h"

namespace {

constexpr FXMapEntry sliderMap[] = {
    fxMap<&FXSlider::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXSlider::onLeftBtnRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&FXSlider::onMotion>(SEL_MOTION, 0),
    fxMap<&FXSlider::onKeyPress>(SEL_KEYPRESS, 0),
};

}  // namespace

FXIMPLEMENT(FXSlider, FXFrame, sliderMap)

FXSlider::FXSlider(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options,
                   const FXRectangle& place, FXPadding padding)
    : FXFrame(parent, options, place, padding) {
  setTarget(target);
  setSelector(selector);
}

void FXSlider::setRange(int low, int high) {
  low_ = low;
  // std::clamp needs bounds in order, so a high end below the low one is raised to it.
  high_ = std::max(low, high);
  setValue(value_);
  // The head moves with the range even when the value stays, and then setValue() doesn't repaint.
  update();
}

void FXSlider::setValue(int value) {
  value = std::clamp(value, low_, high_);
  if (value == value_) return;
  value_ = value;
  update();
  accessibleValueChanged();
}

// The head's left edge. With 100 pixels of room, a range from 0 to 200 and the value 50, it is 50
// * 100 / 200 = 25 pixels into the track. An empty range puts it at the start instead of dividing
// by zero.
int FXSlider::headPosition() const {
  const FXRectangle track = inner();
  const std::int64_t range = std::int64_t{high_} - low_;
  return range == 0
             ? track.x
             : track.x + static_cast<int>((std::int64_t{value_} - low_) * std::max(track.w - headSize, 0) / range);
}

void FXSlider::paint(FXDC& dc, const FXRectangle& area) {
  FXFrame::paint(dc, area);
  const FXRectangle track = inner();
  QPainter& painter = dc.painter();
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  painter.setBrush(toQColor(fxMix(getBackColor(), FXStockColor::follow(FXCOLOR_TEXT), 50)));
  painter.drawRoundedRect(QRectF(track.x, track.y + track.h / 2.0 - 2, track.w, 4), 2, 2);
  painter.setBrush(toQColor(FXStockColor::follow(isEnabled() ? FXCOLOR_SELECTION_BACK : FXCOLOR_DISABLED_TEXT)));
  painter.drawEllipse(QRectF(headPosition(), track.y + (track.h - headSize) / 2.0, headSize, headSize));
  painter.restore();
  fxPaintFocus(dc, *this);
}

Common::WString FXSlider::accessibleValue() const { return FXWString::format(u"%d", value_); }

void FXSlider::dragTo(int x) {
  const FXRectangle track = inner();
  const int room = track.w - headSize;
  // Without room there is no place to tell values apart, and the division below would fail.
  if (room <= 0) return;
  const int before = value_;
  const std::int64_t place = std::clamp(x - grip_ - track.x, 0, room);
  // Half the room is added to round to the nearest value: for 0 to 10 over 100 pixels, place 26
  // gives (260 + 50) / 100 = 3, not 2.
  setValue(low_ + static_cast<int>(((std::int64_t{high_} - low_) * place + room / 2) / room));
  if (value_ != before) tellTarget(SEL_CHANGED, fxData(value_));
}

long FXSlider::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onLeftBtnPress(sender, selector, data) || !isEnabled()) return 1;
  setFlag(FLAG_PRESSED);
  // The head's place is taken before dragTo() can change it. The grip is the pointer's distance
  // from the head's left edge, which dragTo() subtracts, so a gripped head doesn't jump to the
  // pointer.
  const int x = static_cast<const FXEvent*>(data)->x, head = headPosition();
  // Beside the head, the head comes to the pointer.
  grip_ = x >= head && x < head + headSize ? x - head : headSize / 2;
  dragTo(x);
  return 1;
}

long FXSlider::onLeftBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  // Read before it is cleared: only a release that ends a drag sends the command, even if the
  // value is the same as before.
  const bool dragged = hasFlag(FLAG_PRESSED);
  setFlag(FLAG_PRESSED, false);
  if (!FXFrame::onLeftBtnRelease(sender, selector, data) && dragged) tellTarget(SEL_COMMAND, fxData(value_));
  return 1;
}

long FXSlider::onMotion(FXObject* sender, FXSelector selector, void* data) {
  if (hasFlag(FLAG_PRESSED)) dragTo(static_cast<const FXEvent*>(data)->x);
  return FXFrame::onMotion(sender, selector, data);
}

long FXSlider::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onKeyPress(sender, selector, data)) return 1;
  // A hundredth of the range, but at least 1: 2 for 0 to 250, and 1 for 0 to 50. Near an end the
  // step is cut to what is left.
  const int before = value_, step = std::max((high_ - low_) / 100, 1);
  switch (static_cast<const FXEvent*>(data)->code) {
    case KEY_Left:
    case KEY_Down:
      setValue(value_ - std::min(step, value_ - low_));
      break;
    case KEY_Right:
    case KEY_Up:
      setValue(value_ + std::min(step, high_ - value_));
      break;
    case KEY_Home:
      setValue(low_);
      break;
    case KEY_End:
      setValue(high_);
      break;
    default:
      return 0;
  }
  // At the end of the range the key is still taken, but the target hears nothing.
  if (value_ != before) tellTarget(SEL_COMMAND, fxData(value_));
  return 1;
}
