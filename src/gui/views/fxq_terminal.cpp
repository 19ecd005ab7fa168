/*
 * Lays out and paints a tree of rectangles within one window. Changes travel up: recalc() marks a
 * terminal and its ancestors as dirty, and a container whose children change tells the view too.
 * Layout travels down: position() stores a place and calls layout(), where a container positions
 * its children. Places are relative to the parent, so painting moves the origin on the way down,
 * and window points are found by adding up corners on the way up.
 */
#include "gui/views/fxq_terminal.h"

#include <algorithm>

#include "gui/views/fxq_container_window.h"
#include "platform/toolkit/fx_dc.h"

FXIMPLEMENT(FXQTerminal, FXObject, {})
FXIMPLEMENT(FXQContainer, FXQTerminal, {})

FXQContainerWindow* FXQTerminal::getView() const { return parent_ ? parent_->getView() : nullptr; }

// Ownership passes through the old parent, so a terminal that has none isn't moved and the result
// is null. With a null parent, the caller must keep the result, or the terminal is destroyed.
std::unique_ptr<FXQTerminal> FXQTerminal::setParent(FXQContainer* parent) {
  std::unique_ptr<FXQTerminal> self = parent_ ? parent_->removeChild(this) : nullptr;
  if (self && parent) parent->addChild(std::move(self));
  return self;
}

void FXQTerminal::show() {
  shown_ = true;
  update();
}

void FXQTerminal::hide() {
  shown_ = false;
  update();
}

void FXQTerminal::position(const FXRectangle& place) {
  const bool isResized = place.w != place_.w || place.h != place_.h;
  if (place != place_) {
    // update() works with the present place, hence once for the old one and once for the new one.
    update();
    place_ = place;
    update();
  }
  // The exchange stands first so that the mark is cleared after a resize too. A mere move needs no
  // layout, as children count from this corner.
  if (std::exchange(dirty_, false) || isResized) layout();
}

void FXQTerminal::translate(int dx, int dy) {
  update();
  place_ = place_.offset(dx, dy);
  update();
}

void FXQTerminal::recalc() {
  // The way up ends at the first one that is already dirty, so repeated calls before a layout cost
  // little.
  if (!std::exchange(dirty_, true) && parent_) parent_->recalc();
}

FXPoint FXQTerminal::toWindow(FXPoint point) const {
  // A point {1, 1} in a child at {5, 20}, whose container lies at {0, 100}, becomes {6, 121}
  // before the view converts it.
  for (const FXQTerminal* at = this; at; at = at->parent_) point = {point.x + at->place_.x, point.y + at->place_.y};
  const FXQContainerWindow* view = getView();
  return view ? view->contentToWindow(point) : point;
}

FXPoint FXQTerminal::fromWindow(FXPoint point) const {
  const FXPoint corner = toWindow({0, 0});
  return {point.x - corner.x, point.y - corner.y};
}

FXRectangle FXQTerminal::getPlaceInWindow() const {
  const FXPoint corner = toWindow({0, 0});
  return {corner.x, corner.y, place_.w, place_.h};
}

// Turns the picture so that going on means a smaller y, and one comparison serves four directions.
// For right, {10, 5, 30, 8} in the window becomes {5, -40, 8, 30}: the far edge at 40 is now the
// top.
FXRectangle FXQTerminal::getNavigationRect(const FXRectangle& area, Direction direction) const {
  const auto [x, y] = toWindow({area.x, area.y});
  switch (direction) {
    case Direction::left:
      return {y, x, area.h, area.w};
    case Direction::right:
      return {y, -(x + area.w), area.h, area.w};
    case Direction::up:
      return {x, y, area.w, area.h};
    default:
      return {x, -(y + area.h), area.w, area.h};
  }
}

bool FXQTerminal::evaluateNavigationCandidate(NavigationState& state, Direction direction) const {
  const FXRectangle place = getNavigationRect({0, 0, place_.w, place_.h}, direction), &start = state.start;
  const int distance = start.y - (place.y + place.h);
  // Ranges that merely touch don't overlap: a start from 0 to 50 and a candidate from 50 to 80 are
  // beside each other.
  const bool isBeside = std::max(place.x, start.x) >= std::min(place.x + place.w, start.x + start.w);
  // Touching in the direction of travel is distance 0 and counts. Of two at the same distance the
  // smaller across wins, and a full tie keeps the earlier one.
  if (distance < 0 || isBeside || std::pair(distance, place.x) >= std::pair(state.distance, state.across)) return false;
  state.distance = distance;
  state.across = place.x;
  return true;
}

void FXQTerminal::update(const FXRectangle& area) const {
  FXQContainerWindow* view = getView();
  if (area.isEmpty() || !view || view->isLayingOut()) return;
  const FXPoint corner = toWindow({area.x, area.y});
  view->update(corner.x, corner.y, area.w, area.h);
}

void FXQTerminal::paint(FXDC& dc, const FXRectangle& area) {
  dc.setForeground(fxColor(255, 0, 0));
  dc.fillRectangle(area);
  dc.setForeground(fxColor(0, 255, 0));
  dc.drawRectangle(0, 0, place_.w - 1, place_.h - 1);
}

void FXQTerminal::drawBackground(FXDC& dc, const FXRectangle& area) const {
  FXQContainerWindow* view = getView();
  if (!view || !view->hasCustomBackground()) return;
  const FXPoint corner = toWindow({0, 0});
  // The view draws in window coordinates, so the origin goes to the window's corner and back again
  // for the caller.
  dc.moveOrigin(-corner.x, -corner.y);
  view->drawBackground(dc, area.offset(corner.x, corner.y));
  dc.moveOrigin(corner.x, corner.y);
}

std::size_t FXQContainer::indexOf(const FXQTerminal* child) const {
  const auto found = std::ranges::find(children_, child, [](const auto& each) { return each.get(); });
  return static_cast<std::size_t>(found - children_.begin());
}

void FXQContainer::insert(std::size_t place, std::unique_ptr<FXQTerminal> child) {
  child->parent_ = this;
  children_.insert(children_.begin() + static_cast<std::ptrdiff_t>(place), std::move(child));
  childrenChanged();
}

std::unique_ptr<FXQTerminal> FXQContainer::removeChild(const FXQTerminal* child) {
  const std::size_t place = indexOf(child);
  if (place == children_.size()) return nullptr;
  // Must come before the parent is cleared, since the child finds the view through it.
  child->update();
  std::unique_ptr<FXQTerminal> out = std::move(children_[place]);
  children_.erase(children_.begin() + static_cast<std::ptrdiff_t>(place));
  out->parent_ = nullptr;
  childrenChanged();
  return out;
}

std::vector<std::unique_ptr<FXQTerminal>> FXQContainer::takeChildren() {
  auto taken = std::exchange(children_, {});
  for (const auto& child : taken) child->parent_ = nullptr;
  childrenChanged();
  return taken;
}

void FXQContainer::sortChildren(const std::function<bool(const FXQTerminal&, const FXQTerminal&)>& isBefore) {
  std::ranges::stable_sort(children_, [&](const auto& a, const auto& b) { return isBefore(*a, *b); });
  childrenChanged();
}

void FXQContainer::childrenChanged() {
  recalc();
  // Told directly, because recalc() stops early when this container is dirty already.
  if (FXQContainerWindow* view = getView()) view->recalc();
}

void FXQContainer::create() {
  FXQTerminal::create();
  for (const auto& child : children_) child->create();
}

void FXQContainer::destroy() {
  for (const auto& child : children_) child->destroy();
  FXQTerminal::destroy();
}

int FXQContainer::getDefaultWidth() {
  int width = 0;
  for (const auto& child : children_) width = std::max(width, child->getDefaultWidth());
  return width;
}

int FXQContainer::getHeightForWidth(int width) {
  int height = 0;
  for (const auto& child : children_) height += child->getHeightForWidth(width);
  return height;
}

// Heights of 20 and 30 put the children at 0 and 20, which matches the sum in getHeightForWidth().
// Hidden children keep their room.
void FXQContainer::layout() {
  const int width = getPlace().w;
  int y = 0;
  for (const auto& child : children_) {
    const int height = child->getHeightForWidth(width);
    child->position({0, y, width, height});
    y += height;
  }
}

void FXQContainer::recalcAll() {
  for (const auto& child : children_) {
    if (child->isLeaf()) {
      // Set directly, without a walk up for each leaf; the recalc() at the end does that for all
      // of them.
      child->dirty_ = true;
    } else {
      static_cast<FXQContainer&>(*child).recalcAll();
    }
  }
  recalc();
}

void FXQContainer::translateChildren(int dx, int dy) {
  // Writes the places without translate(), so that one update of the container replaces two for
  // each child.
  for (const auto& child : children_) child->place_ = child->place_.offset(dx, dy);
  update();
}

void FXQContainer::paint(FXDC& dc, const FXRectangle& area) {
  const FXRegion clip = dc.getClipRegion();
  // What is still unpainted. A child is clipped to its part of it and then takes that part away,
  // so the first of two overlapping children stays on top and the background fills what is left.
  FXRegion rest = FXRegion(clip).intersect(area);
  for (const auto& child : children_) {
    const FXRectangle place = child->place_;
    if (!child->shown_ || place.y >= area.y + area.h || place.y + place.h <= area.y) continue;
    const FXRegion part = FXRegion(rest).intersect(place);
    if (part.isEmpty()) continue;
    dc.setClipRegion(part);
    dc.moveOrigin(place.x, place.y);
    child->paint(dc, place.intersect(area).offset(-place.x, -place.y));
    dc.moveOrigin(-place.x, -place.y);
    rest.subtract(part);
  }
  if (!rest.isEmpty()) {
    dc.setClipRegion(rest);
    fillBackground(dc, area);
  }
  dc.setClipRegion(clip);
}

FXQTerminal* FXQContainer::findTerminalAt(int x, int y) {
  // The same order as in paint(), so the child that is visible at a point is the one found. A
  // container that is hit between its children is returned itself.
  for (const auto& child : children_) {
    if (!child->shown_ || !child->contains(x, y)) continue;
    FXQTerminal* inside = child->findTerminalAt(x - child->place_.x, y - child->place_.y);
    return inside ? inside : child.get();
  }
  return nullptr;
}
