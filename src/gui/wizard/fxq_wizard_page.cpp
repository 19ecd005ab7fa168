/*
 * Turns the wizard's messages into calls of the page's overridable functions, and their results
 * into the answers. ID_CREATE brings the Creation record, and notify() and the help functions work
 * from the stored copy of it. Before that a report is answered with 0 and help texts go nowhere.
 */
#include "gui/wizard/fxq_wizard_page.h"

#include "platform/toolkit/fx_shell.h"
#include "platform/toolkit/fx_wstring.h"

using Page = FXQWizardPage;

constexpr FXMapEntry pageMap[] = {
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_CREATE),
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_DESTROY),
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_PAGE_HELP),
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_PAGE_NEXT),
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_PAGE_BACK),
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_PAGE_CANCEL),
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_TITLE),
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_SUBTITLE),
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_ACTIVATE),
    fxMap<&Page::onMessage>(SEL_COMMAND, Page::ID_DEACTIVATE),
};
FXIMPLEMENT(FXPagePacker, FXPacker, {})
FXIMPLEMENT(FXQWizardPage, FXId, pageMap)

Common::WString FXPagePacker::getText() const {
  const auto* page = dynamic_cast<const FXQWizardPage*>(getTarget());
  return page ? FXWString::format(u"%d", page->getId()) : FXWString();
}

bool FXQWizardPage::init(const Creation& creation) {
  // An override of init() has to call this one: without the copy the number stays -1 and there is
  // no target or window to report to.
  creation_ = creation;
  return true;
}

long FXQWizardPage::onMessage(FXObject*, FXSelector selector, void* data) {
  switch (fxSelectorId(selector)) {
    case ID_CREATE:
      return init(*static_cast<const Creation*>(data));
    case ID_DESTROY:
      return onDestroyContents(), 1;
    case ID_PAGE_HELP:
      return onHelp();
    case ID_PAGE_NEXT:
      return onNext();
    case ID_PAGE_BACK:
      return onBack();
    case ID_PAGE_CANCEL:
      return onCancel();
    case ID_TITLE:
      return onQueryTitle(*static_cast<Common::WString*>(data)), 1;
    case ID_SUBTITLE:
      return onQuerySubtitle(*static_cast<Common::WString*>(data)), 1;
    case ID_ACTIVATE:
      return onActivate(), 0;
    default:
      // Only ID_DEACTIVATE comes here through pageMap, as its other numbers have cases above.
      return onDeactivate(), 0;
  }
}

long FXQWizardPage::notify(unsigned type, FXObject* sender, void* data) {
  return creation_.target ? creation_.target->handle(sender, fxSelector(type, creation_.notification), data) : 0;
}

static FXShell* shellOf(const FXWindow* window) {
  // A missing window and a shell of another class both give null, which the callers take as
  // nothing to do.
  return window ? dynamic_cast<FXShell*>(const_cast<FXWindow*>(window)->getShell()) : nullptr;
}

void FXQWizardPage::appendHelpAssoc(std::uint32_t localId, FXWindow* window, Common::WStringView text) {
  // The page's number goes into the upper 16 bits: local number 5 on page 3 becomes 0x30005, so
  // pages may use the same local numbers.
  if (FXShell* shell = shellOf(creation_.parent)) shell->appendHelpAssoc(helpId(localId), window, text);
}

void FXQWizardPage::setHelpPopupText(std::uint32_t localId, Common::WStringView text) {
  if (FXShell* shell = shellOf(creation_.parent)) shell->setHelpPopupText(helpId(localId), text);
}
