// What a view places and paints itself, because windows would be too heavy for it: rectangles in a tree.
#pragma once

#include <climits>
#include <functional>
#include <memory>
#include <vector>

#include "platform/toolkit/fx_object.h"
#include "platform/toolkit/fx_rectangle.h"

class FXDC;
class FXQContainer;
class FXQContainerWindow;

/// Its place counts from the corner of its container. Like a window it is asked for its sizes first.
class FXQTerminal : public FXObject {
  FXDECLARE(FXQTerminal)

 public:
  FXQTerminal() = default;
  FXQTerminal(const FXQTerminal&) = delete;
  FXQTerminal& operator=(const FXQTerminal&) = delete;

  FXQContainer* getParent() const { return parent_; }
  /// Every other one is a container.
  virtual bool isLeaf() const { return true; }
  /// Null outside of a window.
  virtual FXQContainerWindow* getView() const;
  /// To the end of another container. Without one, the terminal belongs to the caller.
  std::unique_ptr<FXQTerminal> setParent(FXQContainer* parent);

  /// It is created as long as its window is.
  virtual void create() { created_ = true; }
  virtual void destroy() { created_ = false; }
  bool created() const { return created_; }
  /// A hidden one isn't painted and can't be found under the pointer.
  void show();
  void hide();
  bool shown() const { return shown_; }

  virtual int getDefaultWidth() { return 1; }
  virtual int getHeightForWidth(int /*width*/) { return 1; }
  /// What lies in it is placed again when the size has changed, or after recalc().
  void position(const FXRectangle& place);
  void translate(int dx, int dy);
  /// Its sizes may have changed: the window lays out once, later.
  virtual void recalc();
  virtual void layout() {}
  const FXRectangle& getPlace() const { return place_; }
  /// A point of its container.
  bool contains(int x, int y) const { return place_.contains(x, y); }
  /// A point that counts from its corner, in the window, scrolled as it is; and back.
  FXPoint toWindow(FXPoint point) const;
  FXPoint fromWindow(FXPoint point) const;
  FXRectangle getPlaceInWindow() const;

  void update() const { update({0, 0, place_.w, place_.h}); }
  void update(const FXRectangle& area) const;
  /// The origin is its corner, and what lies outside of the area is clipped. The background is there already. One that
  /// no derived class paints is red in a green frame: nobody overlooks it.
  virtual void paint(FXDC& dc, const FXRectangle& area);
  /// Brings the window's own background back where something was painted over it.
  virtual void drawBackground(FXDC& dc, const FXRectangle& area) const;

  /// The innermost one at a point that counts from its own corner; null when there is nothing in it.
  virtual FXQTerminal* findTerminalAt(int, int) { return nullptr; }

  /// Some order, the same as long as both live.
  bool lessThan(const FXQTerminal& other) const { return std::less<>()(this, &other); }
  bool greaterThan(const FXQTerminal& other) const { return other.lessThan(*this); }

  // The way from one to the next
  enum class Direction { left, right, up, down };
  /// A rectangle that counts from its corner, as it lies in the window, turned so that the direction leads up.
  virtual FXRectangle getNavigationRect(const FXRectangle& area, Direction direction) const;
  /// Where a search starts, turned like that, and how near it has come.
  struct NavigationState {
    FXRectangle start;
    int distance = INT_MAX, across = INT_MAX;
  };
  /// Whether this one is nearer than all before. It lies wholly beyond the start, but not beside its way.
  virtual bool evaluateNavigationCandidate(NavigationState& state, Direction direction) const;

 protected:
  bool isDirty() const { return dirty_; }

 private:
  friend class FXQContainer;

  FXQContainer* parent_ = nullptr;
  FXRectangle place_;
  bool created_ = false, shown_ = true, dirty_ = true;
};

/// Owns its children. They lie one below the other, unless a derived class places them. Where two overlap, the first
/// covers the second.
class FXQContainer : public FXQTerminal {
  FXDECLARE(FXQContainer)

 public:
  template <class T>
  T* addChild(std::unique_ptr<T> child) {
    T* added = child.get();
    insert(children_.size(), std::move(child));
    return added;
  }
  /// Null, and the new one is gone, when the first is no child.
  template <class T>
  T* insertChildAfter(const FXQTerminal* before, std::unique_ptr<T> child) {
    T* added = child.get();
    const std::size_t place = indexOf(before);
    return place < children_.size() ? insert(place + 1, std::move(child)), added : nullptr;
  }
  /// Null when it is no child.
  std::unique_ptr<FXQTerminal> removeChild(const FXQTerminal* child);
  void clearChildren() { takeChildren(); }
  /// They belong to the caller.
  std::vector<std::unique_ptr<FXQTerminal>> takeChildren();
  const std::vector<std::unique_ptr<FXQTerminal>>& children() const { return children_; }
  /// Those that compare equal keep their order.
  void sortChildren(const std::function<bool(const FXQTerminal&, const FXQTerminal&)>& isBefore);

  bool isLeaf() const override { return false; }
  void create() override;
  void destroy() override;
  int getDefaultWidth() override;
  int getHeightForWidth(int width) override;
  void layout() override;
  /// The same for all that lies in it.
  void recalcAll();
  virtual void translateChildren(int dx, int dy);
  /// Flag 0x80: a group opens or closes step by step, this one or one in it.
  void setFlag80(bool isAnimating) { isAnimating_ = isAnimating; }
  bool isAnimating() const { return isAnimating_; }
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXQTerminal* findTerminalAt(int x, int y) override;

 protected:
  /// Paints what no child covers. The rest is clipped.
  virtual void fillBackground(FXDC&, const FXRectangle& /*area*/) {}

 private:
  std::size_t indexOf(const FXQTerminal* child) const;
  void insert(std::size_t place, std::unique_ptr<FXQTerminal> child);
  /// The window learns of it at once.
  void childrenChanged();

  std::vector<std::unique_ptr<FXQTerminal>> children_;
  bool isAnimating_ = false;
};
