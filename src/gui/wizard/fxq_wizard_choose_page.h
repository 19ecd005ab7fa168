// The usual page: groups and controls that are described by items.
#pragma once

#include "gui/wizard/fxq_wizard_items.h"
#include "gui/wizard/fxq_wizard_page.h"

class FXQWizardChoosePage : public FXQWizardPage {
  FXDECLARE(FXQWizardChoosePage)

 public:
  FXQWizardChoosePage() = default;
  /// The item belongs to the wizard and outlives the page.
  explicit FXQWizardChoosePage(FXQWizardBaseSubitem* root) : root_(root) {}

  bool init(FXQWizardDialog& wizard, int id, FXPagePacker& parent, std::uint32_t flags) override;
  void onDestroyContents() override;
  bool onNext() override;
  void onActivate() override;

  long onControl(FXObject*, FXSelector, void*);
  long onControlUpdate(FXObject*, FXSelector, void*);

 private:
  static constexpr unsigned firstSelector = 10000;

  void build(FXQWizardBaseSubitem& item, FXComposite* parent, FXPagePacker& page);

  FXQWizardBaseSubitem* root_ = nullptr;
  std::vector<FXQWizardBaseSubitem*> items_;  // all, by selector
};
