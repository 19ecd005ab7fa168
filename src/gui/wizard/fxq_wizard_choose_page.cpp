#include "gui/wizard/fxq_wizard_choose_page.h"

#include <algorithm>

#include "gui/wizard/fxq_wizard_dialog.h"

constexpr FXMapEntry choosePageMap[] = {
    fxMap<&FXQWizardChoosePage::onControl>(SEL_COMMAND, 10000, 40000),
    fxMap<&FXQWizardChoosePage::onControl>(SEL_CHANGED, 10000, 40000),
    fxMap<&FXQWizardChoosePage::onControl>(SEL_SELECTED, 10000, 40000),
    fxMap<&FXQWizardChoosePage::onControl>(SEL_DESELECTED, 10000, 40000),
    fxMap<&FXQWizardChoosePage::onControlUpdate>(SEL_UPDATE, 10000, 40000),
};
FXIMPLEMENT(FXQWizardChoosePage, FXQWizardPage, choosePageMap)

bool FXQWizardChoosePage::init(FXQWizardDialog& wizard, int id, FXPagePacker& parent, std::uint32_t flags) {
  if (!FXQWizardPage::init(wizard, id, parent, flags) || !root_) return false;
  build(*root_, &parent, parent);
  return true;
}

void FXQWizardChoosePage::build(FXQWizardBaseSubitem& item, FXComposite* parent, FXPagePacker& page) {
  item.createControl(parent, this, firstSelector + static_cast<unsigned>(items_.size()));
  items_.push_back(&item);
  if (item.isInitial() && item.getControl()) page.setInitialWindow(item.getControl());
  for (FXQWizardBaseSubitem* part : item.parts()) build(*part, static_cast<FXComposite*>(item.getControl()), page);
}

void FXQWizardChoosePage::onDestroyContents() {
  for (FXQWizardBaseSubitem* item : items_) item->release();
  items_.clear();
}

bool FXQWizardChoosePage::onNext() {
  return std::ranges::all_of(items_, [](FXQWizardBaseSubitem* item) { return item->validate(); });
}

void FXQWizardChoosePage::onActivate() {
  for (FXQWizardBaseSubitem* item : items_) item->updateControl();
}

long FXQWizardChoosePage::onControl(FXObject* sender, FXSelector selector, void* data) {
  const std::size_t index = fxSelectorId(selector) - firstSelector;
  if (index >= items_.size()) return 0;
  if (!items_[index]->updateData()) return getWizard()->onPageCommand(sender, getId(), data);
  getWizard()->onPageChanged(sender, getId(), data);
  onActivate();
  return 1;
}

long FXQWizardChoosePage::onControlUpdate(FXObject* sender, FXSelector, void* data) {
  return getWizard()->onPageUpdate(sender, getId(), data);
}
