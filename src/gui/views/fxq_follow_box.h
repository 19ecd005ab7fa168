// A range inside a whole, as a block on a track. The user drags it, or its ends.
#pragma once

#include "platform/toolkit/fx_frame.h"

enum FXQFollowBoxOption : std::uint32_t {
  FOLLOWBOX_MOVES_END = 0x100000,
  FOLLOWBOX_MOVES_START = 0x200000,
  FOLLOWBOX_MOVES_BLOCK = 0x400000  // with both its ends
};

/// The target gets SEL_CHANGED with each change by the user. The arrow keys move the block, or the end with Shift and
/// the start with Control.
class FXQFollowBox : public FXFrame {
  FXDECLARE(FXQFollowBox)

 public:
  enum Part { startHandle = 0, endHandle = 1, block = 2, startButton = 3, endButton = 4, nothing = 5 };

  FXQFollowBox() = default;
  FXQFollowBox(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options);

  std::uint32_t getStart() const { return start_; }
  std::uint32_t getEnd() const { return end_; }
  std::uint32_t getTotal() const { return total_; }
  /// Room for a button at each end of the track. What they do is up to the target, which hears of the press first.
  void setButtonWidths(int start, int end);
  /// The least and the greatest length of the range. The whole grows with them when it has to.
  void setLimits(std::uint32_t least, std::uint32_t most);
  void setTotal(std::uint32_t total);
  /// They keep the range within its limits, and answer whether anything changed.
  virtual bool setStart(std::uint32_t start);
  virtual bool setEnd(std::uint32_t end);
  /// Moves what the user can move: the block, its start, or its end.
  virtual bool setValue(std::uint32_t value);
  /// The range keeps its length.
  bool moveBlock(std::uint32_t start);

  bool canFocus() const override {
    return getOptions() & (FOLLOWBOX_MOVES_END | FOLLOWBOX_MOVES_START | FOLLOWBOX_MOVES_BLOCK);
  }
  int getDefaultWidth() override { return 200; }
  int getDefaultHeight(int = 0) override { return 40; }
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::slider; }
  Common::WString accessibleValue() const override;

  long onMotion(FXObject*, FXSelector, void*);
  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onLeftBtnRelease(FXObject*, FXSelector, void*);
  long onUngrabbed(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onCmdSetValue(FXObject*, FXSelector, void*);
  long onCmdGetValue(FXObject*, FXSelector, void*);
  long onCmdSetRange(FXObject*, FXSelector, void*);
  long onCmdGetRange(FXObject*, FXSelector, void*);

 protected:
  virtual Part hitTest(int x, int y) const;
  virtual int minimumBlockWidth() const { return 10; }
  /// Where the user has taken hold of the start and wants it beyond the end of the whole.
  virtual void passedTotal() {}
  /// Asked when the button is let go.
  virtual bool endsDrag() { return true; }
  virtual void drawBlock(FXDC& dc, const FXRectangle& place);
  virtual void drawStartButton(FXDC& dc, const FXRectangle& place);
  virtual void drawEndButton(FXDC& dc, const FXRectangle& place);
  virtual void drawHandle(FXDC& dc, const FXRectangle& place);
  virtual void drawTrack(FXDC& dc, const FXRectangle& place);

 private:
  bool has(FXQFollowBoxOption option) const { return getOptions() & option; }
  FXColor accent() const;
  /// Where the block can be, less the width that even the shortest one has.
  FXRectangle track() const;
  int toPixels(std::uint32_t value) const;
  FXRectangle blockPlace() const;
  bool dragTo(int x);
  void showCursor(int x, int y);
  bool store(std::uint32_t& field, std::uint32_t value);

  std::uint32_t start_ = 0, end_ = 0, total_ = 0, least_ = 0, most_ = 0;
  Part dragged_ = nothing;
  int grip_ = 0;
  int startButton_ = 0, endButton_ = 0;
};
