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
  static constexpr unsigned firstSelector = 10000, lastSelector = 40000;

  /// A control, with the group that it belongs to.
  struct Part {
    FXQWizardBaseItem* group;
    FXQWizardBaseSubitem* item;
    unsigned selector;
  };
  void build(FXQWizardBaseSubitem& item, FXQWizardBaseItem* group, unsigned place, FXComposite* parent,
             FXPagePacker& page);
  /// Follows from the control's identifier and the place of its group on the page, so that whoever describes a page can
  /// name its controls. Those without an identifier take what is free.
  unsigned chooseSelector(std::uint32_t id, unsigned place) const;
  const Part* findPart(unsigned selector) const;
  void updateControls();

  FXQWizardBaseItem* first_ = nullptr;
  std::vector<Part> parts_;
  unsigned groups_ = 0;
};
