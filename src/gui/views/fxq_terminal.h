// What a view places and paints itself, because windows would be too heavy for it: rectangles in a tree.
#pragma once

#include <memory>
#include <vector>

#include "platform/toolkit/fx_rectangle.h"

class FXDC;
class FXQContainer;
class FXQContainerWindow;

/// Its place counts from the corner of its container. Like a window it is asked for its sizes first.
class FXQTerminal {
 public:
  FXQTerminal() = default;
  virtual ~FXQTerminal() = default;
  FXQTerminal(const FXQTerminal&) = delete;
  FXQTerminal& operator=(const FXQTerminal&) = delete;

  FXQContainer* getParent() const { return parent_; }
  /// Null outside of a window.
  virtual FXQContainerWindow* getView() const;

  virtual int getDefaultWidth() { return 1; }
  virtual int getDefaultHeight(int /*width*/) { return 1; }
  void position(const FXRectangle& place);
  virtual void layout() {}
  const FXRectangle& getPlace() const { return place_; }
  /// The place in the window, scrolled as it is.
  FXRectangle getPlaceInWindow() const;

  void update() const;
  /// The origin is its corner, and what lies outside of the area is clipped.
  virtual void paint(FXDC&, const FXRectangle& /*area*/) {}

  /// The innermost one at a point that counts from its own corner; null when there is nothing in it.
  virtual FXQTerminal* findTerminalAt(int, int) { return nullptr; }

 private:
  friend class FXQContainer;

  FXQContainer* parent_ = nullptr;
  FXRectangle place_;
};

/// Owns its children. They lie one below the other, unless a derived class places them. Where two overlap, the first
/// covers the second.
class FXQContainer : public FXQTerminal {
 public:
  template <class T>
  T* add(std::unique_ptr<T> child) {
    T* added = child.get();
    child->parent_ = this;
    children_.push_back(std::move(child));
    return added;
  }
  void clearChildren() { children_.clear(); }
  const std::vector<std::unique_ptr<FXQTerminal>>& children() const { return children_; }

  int getDefaultWidth() override;
  int getDefaultHeight(int width) override;
  void layout() override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXQTerminal* findTerminalAt(int x, int y) override;

 protected:
  std::vector<std::unique_ptr<FXQTerminal>> children_;
};
