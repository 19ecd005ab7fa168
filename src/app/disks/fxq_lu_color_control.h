// A kind of space on the disk map, by name, with its colour: a legend that the user can change.
#pragma once

#include "platform/toolkit/fx_color_well.h"
#include "platform/toolkit/fx_packer.h"
#include "processor/ref_object.h"

class FXQLuBrowser;

class FXQLuColorControl : public FXHorizontalFrame {
  FXDECLARE(FXQLuColorControl)

 public:
  FXQLuColorControl();
  /// The index is one of FXQLuBrowser::Color.
  FXQLuColorControl(FXComposite* parent, const Processor::CountedPtr<FXQLuBrowser>& browser, unsigned index,
                    std::uint32_t options = 0);

  ~FXQLuColorControl() override;

  /// It never shrinks.
  int getMinimalWidth() override { return getDefaultWidth(); }
  void refresh(std::uint32_t flags) override;

  long onColorChanged(FXObject*, FXSelector, void*);

 private:
  Processor::CountedPtr<FXQLuBrowser> browser_;
  unsigned index_ = 0;
  FXColorWell* well_ = nullptr;
};
