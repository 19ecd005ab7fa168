// How much of something is done.
#pragma once

#include "platform/toolkit/fx_frame.h"

// A display without input handling of its own; its value is set by calls or by messages.
class FXProgressBar : public FXFrame {
  FXDECLARE(FXProgressBar)

 public:
  FXProgressBar() = default;
  // The target and selector are stored through the setters of the base class.
  FXProgressBar(FXComposite* parent, FXObject* target = nullptr, unsigned selector = 0, std::uint32_t options = 0,
                FXPadding padding = 2, const FXRectangle& place = {});

  std::uint32_t getTotal() const { return total_; }
  void setTotal(std::uint32_t total);
  std::uint32_t getProgress() const { return progress_; }
  // Values above the total are cut to it, so set a larger total first.
  void setProgress(std::uint32_t progress);
  // Stops at the total instead of wrapping round.
  void increment(std::uint32_t amount);
  /// In hundredths, rounded down: 100 means that it is done.
  int getPercent() const;

  int getDefaultWidth() override { return 100; }
  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::progress; }
  Common::WString accessibleName() const override { return captionName(); }
  Common::WString accessibleValue() const override;

  long onCmdSetValue(FXObject*, FXSelector, void*);
  long onCmdGetValue(FXObject*, FXSelector, void*);

 private:
  // With the initial total of 100, progress and percentage are the same number.
  std::uint32_t total_ = 100, progress_ = 0;
};
