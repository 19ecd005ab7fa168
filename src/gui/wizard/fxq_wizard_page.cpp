#include "gui/wizard/fxq_wizard_page.h"

FXIMPLEMENT(FXPagePacker, FXPacker, {})
FXIMPLEMENT(FXQWizardPage, FXId, {})

bool FXQWizardPage::init(FXQWizardDialog& wizard, int id, FXPagePacker&, std::uint32_t) {
  wizard_ = &wizard;
  id_ = id;
  return true;
}
