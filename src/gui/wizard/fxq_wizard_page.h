// What a page of the wizard does while it is shown. It is no window itself: it fills one.
#pragma once

#include "common/text.h"
#include "platform/toolkit/fx_id.h"
#include "platform/toolkit/fx_packer.h"

class FXQWizardDialog;

/// The window of one page.
class FXPagePacker : public FXPacker {
  FXDECLARE(FXPagePacker)

 public:
  using FXPacker::FXPacker;
  FXPagePacker() = default;

  /// What gets the focus when the page opens.
  void setInitialWindow(FXWindow* window) { initial_ = window; }
  FXWindow* getInitialWindow() const { return initial_; }

 private:
  FXWatch initial_{nullptr};
};

class FXQWizardPage : public FXId {
  FXDECLARE(FXQWizardPage)

 public:
  /// Fills the page's window. False leaves the page empty.
  virtual bool init(FXQWizardDialog& wizard, int id, FXPagePacker& parent, std::uint32_t flags);
  /// The windows are about to go.
  virtual void onDestroyContents() {}
  /// What a button of the wizard is pressed for: false keeps the page.
  virtual bool onNext() { return true; }
  virtual bool onBack() { return true; }
  virtual bool onCancel() { return true; }
  virtual bool onHelp() { return true; }
  /// The texts of the banner, where the wizard leaves them to the page.
  virtual void onQueryTitle(Common::WString& /*title*/) {}
  virtual void onQuerySubtitle(Common::WString& /*subtitle*/) {}
  virtual void onActivate() {}
  virtual void onDeactivate() {}

  FXQWizardDialog* getWizard() const { return wizard_; }
  int getId() const { return id_; }

 private:
  FXQWizardDialog* wizard_ = nullptr;
  int id_ = -1;
};
