// Frames and lines that say what belongs together.
#pragma once

#include "platform/toolkit/fx_packer.h"
#include "platform/toolkit/fx_wstring.h"

/// A container with a title over its border.
class FXGroupBox : public FXPacker {
  FXDECLARE(FXGroupBox)

 public:
  FXGroupBox() = default;
  FXGroupBox(FXComposite* parent, Common::WStringView title, std::uint32_t options, FXPadding padding = 4,
             FXSpacing spacing = 4, const FXRectangle& place = {});

  Common::WString getText() const override { return title_; }
  void setText(Common::WStringView title);

  // Wide enough for the whole title with padding and border, even if the children need less.
  int getDefaultWidth() override;
  void paint(FXDC& dc, const FXRectangle& area) override;

 protected:
  // Adds the same titleHeight() that place() takes off; if they differed, the children would get
  // other room than they asked for.
  int contentHeight(int width) override;
  // Passes on what is left under the title.
  void place(const FXRectangle& inner) override;

 private:
  int titleHeight() const;

  // Kept in full, since paint() shortens only a copy and a wider box shows more of it again.
  FXWString title_;
};

// A line one pixel high at half the height, which leaves the left and right padding free.
class FXHorizontalSeparator : public FXFrame {
  FXDECLARE(FXHorizontalSeparator)

 public:
  using FXFrame::FXFrame;
  FXHorizontalSeparator() = default;

  int getDefaultWidth() override { return getPadding().width() + 1; }
  int getDefaultHeight(int = 0) override { return getPadding().height() + 1; }
  void paint(FXDC& dc, const FXRectangle& area) override;
};

// A line one pixel wide at half the width, which leaves the top and bottom padding free.
class FXVerticalSeparator : public FXFrame {
  FXDECLARE(FXVerticalSeparator)

 public:
  using FXFrame::FXFrame;
  FXVerticalSeparator() = default;

  int getDefaultWidth() override { return getPadding().width() + 1; }
  int getDefaultHeight(int = 0) override { return getPadding().height() + 1; }
  void paint(FXDC& dc, const FXRectangle& area) override;
};

/// The corner by which the mouse sizes the window.
class FXResizeGrip : public FXFrame {
  FXDECLARE(FXResizeGrip)

 public:
  using FXFrame::FXFrame;
  FXResizeGrip() = default;

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;

  long onLeftBtnPress(FXObject*, FXSelector, void*);
};
