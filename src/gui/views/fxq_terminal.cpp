#include "gui/views/fxq_terminal.h"

#include <algorithm>

#include "gui/views/fxq_container_window.h"
#include "platform/toolkit/fx_dc.h"

FXQContainerWindow* FXQTerminal::getView() const { return parent_ ? parent_->getView() : nullptr; }

void FXQTerminal::position(const FXRectangle& place) {
  place_ = place;
  layout();
}

FXRectangle FXQTerminal::getPlaceInWindow() const {
  FXRectangle place = place_;
  for (const FXQTerminal* above = parent_; above; above = above->parent_) {
    place = place.offset(above->place_.x, above->place_.y);
  }
  const FXQContainerWindow* view = getView();
  return view ? place.offset(view->getXPosition(), view->getYPosition()) : place;
}

void FXQTerminal::update() const {
  const FXRectangle place = getPlaceInWindow();
  if (FXQContainerWindow* view = getView()) view->update(place.x, place.y, place.w, place.h);
}

int FXQContainer::getDefaultWidth() {
  int width = 0;
  for (const auto& child : children_) width = std::max(width, child->getDefaultWidth());
  return width;
}

int FXQContainer::getDefaultHeight(int width) {
  int height = 0;
  for (const auto& child : children_) height += child->getDefaultHeight(width);
  return height;
}

void FXQContainer::layout() {
  const int width = getPlace().w;
  int y = 0;
  for (const auto& child : children_) {
    const int height = child->getDefaultHeight(width);
    child->position({0, y, width, height});
    y += height;
  }
}

void FXQContainer::paint(FXDC& dc, const FXRectangle& area) {
  const FXRegion clip = dc.getClipRegion();
  for (std::size_t i = children_.size(); i-- > 0;) {
    const FXRectangle place = children_[i]->getPlace(), part = place.intersect(area);
    if (part.isEmpty()) continue;
    dc.setClipRegion(FXRegion(clip).intersect(part));
    dc.moveOrigin(place.x, place.y);
    children_[i]->paint(dc, part.offset(-place.x, -place.y));
    dc.moveOrigin(-place.x, -place.y);
  }
  dc.setClipRegion(clip);
}

FXQTerminal* FXQContainer::findTerminalAt(int x, int y) {
  for (const auto& child : children_) {
    const FXRectangle& place = child->getPlace();
    if (!place.contains(x, y)) continue;
    FXQTerminal* inside = child->findTerminalAt(x - place.x, y - place.y);
    return inside ? inside : child.get();
  }
  return nullptr;
}
