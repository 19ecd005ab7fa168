/*
 * Measures a window by the children it shows, and passes layout and refresh on to them.
 */
#include "platform/toolkit/fx_composite.h"

FXIMPLEMENT(FXComposite, FXWindow, {})

int FXComposite::getDefaultWidth() {
  int width = 0;
  for (FXWindow* child : children()) {
    // The farthest right edge counts: a child at 10 that is 50 wide asks for 60. Hidden children
    // ask for nothing.
    if (child->shown()) width = std::max(width, child->getX() + child->getWidth());
  }
  return width;
}

int FXComposite::getDefaultHeight(int) {
  int height = 0;
  for (FXWindow* child : children()) {
    if (child->shown()) height = std::max(height, child->getY() + child->getHeight());
  }
  return height;
}

void FXComposite::layout() {
  for (FXWindow* child : children()) {
    if (child->hasFlag(FLAG_DIRTY)) child->layout();
  }
  FXWindow::layout();
}

void FXComposite::refresh(std::uint32_t flags) {
  const FXWatch self(this);
  FXWindow::refresh(flags);
  // A refresh may change the list of children or end this composite. Hence an index instead of an
  // iterator, and the watch is tested before children() is touched.
  for (std::size_t i = 0; self && i < children().size(); ++i) children()[i]->refresh(flags);
}

int FXComposite::maxChildWidth() {
  int width = 0;
  for (FXWindow* child : children()) {
    if (child->shown()) width = std::max(width, child->getDefaultWidth());
  }
  return width;
}

int FXComposite::maxChildHeight(int width) {
  int height = 0;
  for (FXWindow* child : children()) {
    if (child->shown()) height = std::max(height, child->getDefaultHeight(width));
  }
  return height;
}
