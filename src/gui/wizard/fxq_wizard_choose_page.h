// The usual page: groups and controls that are described by items.
#pragma once

#include "gui/wizard/fxq_wizard_items.h"
#include "gui/wizard/fxq_wizard_page.h"

class FXQWizardChoosePage : public FXQWizardPage {
  FXDECLARE(FXQWizardChoosePage)

 public:
  bool init(const Creation& creation) override;
  void setItems(FXQWizardBaseItem* first) override { first_ = first; }
  void onDestroyContents() override;
  bool onNext() override;
  void onActivate() override;
  void onDeactivate() override;

  long onRefresh(FXObject*, FXSelector, void*);
  long onControl(FXObject*, FXSelector, void*);
  long onControlSelected(FXObject*, FXSelector, void*);
  long onControlUpdate(FXObject*, FXSelector, void*);

 private:
  static constexpr unsigned firstSelector = 10000;

  /// A control, with the group that it belongs to.
  struct Part {
    FXQWizardBaseItem* group;
    FXQWizardBaseSubitem* item;
  };
  void build(FXQWizardBaseSubitem& item, FXQWizardBaseItem* group, FXComposite* parent, FXPagePacker& page);
  const Part* findPart(FXSelector selector) const;
  void updateControls();

  FXQWizardBaseItem* first_ = nullptr;
  std::vector<Part> parts_;  // all, by selector
};
