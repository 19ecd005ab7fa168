// A view on something larger than itself, with scroll bars where they are needed.
#pragma once

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_composite.h"

/// Its default width is that of the style's bars. The target gets SEL_CHANGED with the new position.
class FXScrollBar : public FXWindow {
  FXDECLARE(FXScrollBar)

 public:
  enum Direction { horizontal, vertical };

  FXScrollBar() = default;
  FXScrollBar(FXComposite* parent, FXObject* target, unsigned selector, Direction direction);

  /// The whole length, the part of it in view, and the step of the arrows and of the wheel.
  void setRange(int range);
  void setPage(int page);
  void setLine(int line);
  void setPosition(int position);
  int getRange() const { return range_; }
  int getPage() const { return page_; }
  int getLine() const { return line_; }
  int getPosition() const { return position_; }

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;

 protected:
  std::unique_ptr<QWidget> makeWidget() override;

 private:
  void applyValues();
  class QScrollBar* bar() const;

  Direction direction_ = vertical;
  int range_ = 0, page_ = 0, line_ = 1, position_ = 0;
};

/// Positions are 0 or negative: they say where the content's corner lies in the view. Derived classes tell the size of
/// the content and move it, or paint it at the position.
class FXScrollArea : public FXComposite {
  FXDECLARE(FXScrollArea)

 public:
  FXScrollArea();
  FXScrollArea(FXComposite* parent, std::uint32_t options, int x = 0, int y = 0, int width = 0, int height = 0);

  virtual int getContentWidth();
  virtual int getContentHeight();
  /// What is in view, without the bars.
  virtual int getViewportWidth();
  virtual int getViewportHeight();
  int getXPosition() const { return positionX_; }
  int getYPosition() const { return positionY_; }
  /// Moves the content, within what there is of it.
  void setPosition(int x, int y);
  /// Stores the position and repaints; derived classes move their windows.
  virtual void moveContents(int x, int y);
  /// Scrolls until a window inside is in view.
  void showChild(const FXWindow& child);

  FXScrollBar* horizontalScrollBar() const { return horizontal_; }
  FXScrollBar* verticalScrollBar() const { return vertical_; }

  /// While the pointer is outside, the content follows it. Answers whether scrolling has begun.
  bool startAutoScroll(const FXEvent& event);
  void stopAutoScroll();

  int getDefaultWidth() override { return 1; }
  int getDefaultHeight(int = 0) override { return 1; }
  int getMinimalWidth() override { return 1; }
  int getMinimalHeight(int = 0) override { return 1; }
  void layout() override;

  long onScrolled(FXObject*, FXSelector, void*);
  long onAutoScroll(FXObject*, FXSelector, void*);

 protected:
  bool scrollWheel(int dx, int dy) override;

 private:
  FXScrollBar* horizontal_ = nullptr;
  FXScrollBar* vertical_ = nullptr;
  bool hasHorizontal_ = false, hasVertical_ = false;  // while a layout tries them out, they aren't shown yet
  int positionX_ = 0, positionY_ = 0;
  FXTimeout autoScroll_ = 0;
  FXEvent autoScrollEvent_;
};

/// Scrolls its one child. The child gets the view's width, and more height than the view has when it needs it.
class FXScrollWindow : public FXScrollArea {
  FXDECLARE(FXScrollWindow)

 public:
  using FXScrollArea::FXScrollArea;

  FXWindow* content() const;
  int getContentWidth() override;
  int getContentHeight() override;
  void moveContents(int x, int y) override;
  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void layout() override;
};
