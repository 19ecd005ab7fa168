#include "gui/views/fxq_follow_box.h"

#include <algorithm>

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_wstring.h"

constexpr FXMapEntry followBoxMap[] = {
    fxMap<&FXQFollowBox::onMotion>(SEL_MOTION, 0),
    fxMap<&FXQFollowBox::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXQFollowBox::onLeftBtnRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&FXQFollowBox::onUngrabbed>(SEL_UNGRABBED, 0),
    fxMap<&FXQFollowBox::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXQFollowBox::onCmdSetValue>(SEL_COMMAND, ID_SETINTVALUE),
    fxMap<&FXQFollowBox::onCmdGetValue>(SEL_COMMAND, ID_GETINTVALUE),
    fxMap<&FXQFollowBox::onCmdSetRange>(SEL_COMMAND, ID_SETINTRANGE),
    fxMap<&FXQFollowBox::onCmdGetRange>(SEL_COMMAND, ID_GETINTRANGE),
};
FXIMPLEMENT(FXQFollowBox, FXFrame, followBoxMap)

namespace {

constexpr int handleWidth = 8;

}  // namespace

FXQFollowBox::FXQFollowBox(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options)
    : FXFrame(parent, options) {
  setTarget(target);
  setSelector(selector);
}

// The range

bool FXQFollowBox::store(std::uint32_t& field, std::uint32_t value) {
  if (std::exchange(field, value) == value) return false;
  update();
  accessibleValueChanged();
  return true;
}

void FXQFollowBox::setLimits(std::uint32_t least, std::uint32_t most) {
  least_ = least;
  most_ = std::max(least, most);
  total_ = std::max(total_, most_ - least_);
  setStart(start_);
  setEnd(end_);
  update();
}

void FXQFollowBox::setTotal(std::uint32_t total) {
  total_ = total;
  setEnd(std::min(end_, total));
  setStart(start_);
  update();
}

bool FXQFollowBox::setStart(std::uint32_t start) {
  const std::uint32_t last = end_ - std::min(least_, end_), first = end_ - std::min(most_, end_);
  return store(start_, std::clamp(start, first, last));
}

bool FXQFollowBox::setEnd(std::uint32_t end) {
  const std::uint64_t first = std::uint64_t{start_} + least_, last = std::uint64_t{start_} + most_;
  const std::uint64_t wanted = std::clamp<std::uint64_t>(std::min(end, total_), first, last);
  return store(end_, static_cast<std::uint32_t>(std::min<std::uint64_t>(wanted, total_)));
}

bool FXQFollowBox::moveBlock(std::uint32_t value) {
  const std::uint32_t length = end_ - start_, start = std::min(value, total_ - std::min(length, total_));
  end_ = start + length;
  return store(start_, start);
}

bool FXQFollowBox::setValue(std::uint32_t value) {
  const bool movesBlock = has(FOLLOWBOX_MOVES_BLOCK), movesStart = has(FOLLOWBOX_MOVES_START);
  // Where both ends move, one number doesn't say which of them is meant.
  if (has(FOLLOWBOX_MOVES_END)) return !movesBlock && !movesStart && setEnd(value);
  return movesBlock ? moveBlock(value) : movesStart && setStart(value);
}

// Places

void FXQFollowBox::setButtonWidths(int start, int end) {
  startButton_ = start;
  endButton_ = end;
  update();
}

FXRectangle FXQFollowBox::track() const {
  const FXRectangle all = inner();
  const int left = startButton_ + handleWidth, right = endButton_ + handleWidth + minimumBlockWidth();
  return {all.x + left, all.y, std::max(all.w - left - right, 0), all.h};
}

int FXQFollowBox::toPixels(std::uint32_t value) const {
  return total_ ? static_cast<int>(std::uint64_t{value} * static_cast<std::uint64_t>(track().w) / total_) : 0;
}

FXRectangle FXQFollowBox::blockPlace() const {
  const FXRectangle room = track();
  return {room.x + toPixels(start_), room.y, toPixels(end_) - toPixels(start_) + minimumBlockWidth(), room.h};
}

FXQFollowBox::Part FXQFollowBox::hitTest(int x, int y) const {
  const FXRectangle at = blockPlace(), all = inner();
  if (!all.contains(x, y)) return nothing;
  if (x < all.x + startButton_) return startButton;
  if (x >= all.x + all.w - endButton_) return endButton;
  if (total_ == 0) return nothing;
  if (x >= at.x - handleWidth && x < at.x) return startHandle;
  if (x >= at.x + at.w && x < at.x + at.w + handleWidth) return endHandle;
  return x >= at.x && x < at.x + at.w ? block : nothing;
}

// Dragging

void FXQFollowBox::showCursor(int x, int y) {
  const Part part = hitTest(x, y);
  const bool sizes =
      (part == startHandle && has(FOLLOWBOX_MOVES_START)) || (part == endHandle && has(FOLLOWBOX_MOVES_END));
  const bool moves = part == block && has(FOLLOWBOX_MOVES_BLOCK);
  setDefaultCursor(sizes ? CURSOR_HSPLIT : moves ? CURSOR_HAND : CURSOR_ARROW);
  setDragCursor(sizes ? CURSOR_HSPLIT : moves ? CURSOR_MOVE : CURSOR_ARROW);
}

bool FXQFollowBox::dragTo(int x) {
  const int room = track().w;
  if (room <= 0) return false;
  const std::int64_t place = std::max(x - grip_ - track().x, 0);
  const auto value = static_cast<std::uint32_t>(std::min<std::int64_t>(total_ * place / room, UINT32_MAX));
  if (dragged_ == endHandle) return setEnd(value);
  if (dragged_ == block) return moveBlock(value);
  if (value > total_) passedTotal();
  return setStart(value);
}

long FXQFollowBox::onMotion(FXObject* sender, FXSelector selector, void* data) {
  const auto& event = *static_cast<const FXEvent*>(data);
  if (dragged_ == nothing) {
    showCursor(event.x, event.y);
    return FXFrame::onMotion(sender, selector, data);
  }
  if (dragTo(event.x)) tellTarget(SEL_CHANGED);
  return 1;
}

long FXQFollowBox::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onLeftBtnPress(sender, selector, data) || !isEnabled()) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  const Part part = hitTest(event.x, event.y);
  const bool canMove = (part == startHandle && has(FOLLOWBOX_MOVES_START)) ||
                       (part == endHandle && has(FOLLOWBOX_MOVES_END)) || (part == block && has(FOLLOWBOX_MOVES_BLOCK));
  if (!canMove) return 1;
  dragged_ = part;
  grip_ = event.x - track().x - toPixels(part == endHandle ? end_ : start_);
  return 1;
}

long FXQFollowBox::onLeftBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  FXFrame::onLeftBtnRelease(sender, selector, data);
  if (!endsDrag()) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  dragged_ = nothing;
  showCursor(event.x, event.y);
  return 1;
}

long FXQFollowBox::onUngrabbed(FXObject* sender, FXSelector selector, void* data) {
  dragged_ = nothing;
  return FXFrame::onUngrabbed(sender, selector, data);
}

long FXQFollowBox::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onKeyPress(sender, selector, data)) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  const bool isLeft = event.code == KEY_Left || event.code == KEY_KP_Left;
  if (!isEnabled() || (!isLeft && event.code != KEY_Right && event.code != KEY_KP_Right)) return 0;
  const std::uint32_t step = std::max(total_ / 100, 1U);
  const auto moved = [&](std::uint32_t from) {
    return isLeft ? from - std::min(step, from) : from + std::min(step, total_ - from);
  };
  const bool movesEnd = event.state & SHIFTMASK || !has(FOLLOWBOX_MOVES_BLOCK);
  const bool movesStart = event.state & CONTROLMASK || !has(FOLLOWBOX_MOVES_BLOCK);
  const bool hasChanged = movesStart && has(FOLLOWBOX_MOVES_START) ? setStart(moved(start_))
                          : movesEnd && has(FOLLOWBOX_MOVES_END)   ? setEnd(moved(end_))
                          : has(FOLLOWBOX_MOVES_BLOCK)             ? moveBlock(moved(start_))
                                                                   : false;
  if (hasChanged) tellTarget(SEL_CHANGED);
  return 1;
}

// Values by message

long FXQFollowBox::onCmdSetValue(FXObject*, FXSelector, void* data) {
  setValue(*static_cast<const std::uint32_t*>(data));
  return 1;
}

long FXQFollowBox::onCmdGetValue(FXObject*, FXSelector, void* data) {
  const bool isStart = has(FOLLOWBOX_MOVES_START) || has(FOLLOWBOX_MOVES_BLOCK);
  *static_cast<std::uint32_t*>(data) = isStart ? start_ : end_;
  return 1;
}

long FXQFollowBox::onCmdSetRange(FXObject*, FXSelector, void* data) {
  const auto* range = static_cast<const std::uint32_t*>(data);
  setLimits(range[0], range[1]);
  return 1;
}

long FXQFollowBox::onCmdGetRange(FXObject*, FXSelector, void* data) {
  auto* range = static_cast<std::uint32_t*>(data);
  range[0] = least_;
  range[1] = most_;
  return 1;
}

Common::WString FXQFollowBox::accessibleValue() const { return FXWString::format(u"%u – %u", start_, end_); }

// Looks

FXColor FXQFollowBox::accent() const {
  return FXStockColor::follow(isEnabled() ? FXCOLOR_SELECTION_BACK : FXCOLOR_DISABLED_TEXT);
}

void FXQFollowBox::drawTrack(FXDC& dc, const FXRectangle& place) {
  dc.setForeground(fxMix(getBackColor(), FXStockColor::follow(FXCOLOR_TEXT), 24));
  dc.fillRectangle(place.x, place.y + place.h / 4, place.w, place.h / 2);
}

void FXQFollowBox::drawBlock(FXDC& dc, const FXRectangle& place) {
  dc.setForeground(accent());
  dc.fillRectangle(place);
}

void FXQFollowBox::drawHandle(FXDC& dc, const FXRectangle& place) {
  dc.setForeground(fxMix(accent(), FXStockColor::follow(FXCOLOR_TEXT), 70));
  dc.fillRectangle(place);
  dc.setForeground(FXStockColor::follow(FXCOLOR_SELECTION_TEXT));
  dc.fillRectangle(place.x + place.w / 2 - 1, place.y + place.h / 3, 2, place.h / 3);
}

void FXQFollowBox::drawStartButton(FXDC& dc, const FXRectangle& place) {
  dc.setForeground(FXStockColor::follow(FXCOLOR_BUTTON));
  dc.fillRectangle(place);
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  dc.drawRectangle(place.x, place.y, place.w - 1, place.h - 1);
}

void FXQFollowBox::drawEndButton(FXDC& dc, const FXRectangle& place) { drawStartButton(dc, place); }

void FXQFollowBox::paint(FXDC& dc, const FXRectangle& area) {
  FXFrame::paint(dc, area);
  const FXRectangle all = inner(), at = blockPlace();
  drawTrack(dc, {all.x + startButton_, all.y, all.w - startButton_ - endButton_, all.h});
  if (startButton_ > 0) drawStartButton(dc, {all.x, all.y, startButton_, all.h});
  if (endButton_ > 0) drawEndButton(dc, {all.x + all.w - endButton_, all.y, endButton_, all.h});
  if (total_ != 0) {
    if (has(FOLLOWBOX_MOVES_START)) drawHandle(dc, {at.x - handleWidth, at.y, handleWidth, at.h});
    drawBlock(dc, at);
    if (has(FOLLOWBOX_MOVES_END)) drawHandle(dc, {at.x + at.w, at.y, handleWidth, at.h});
  }
  fxPaintFocus(dc, *this);
}
