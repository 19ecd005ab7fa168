// What a page of the wizard does while it is shown. It is no window itself: it fills one.
#pragma once

#include <memory>

#include "common/text.h"
#include "platform/toolkit/fx_id.h"
#include "platform/toolkit/fx_packer.h"

class FXQWizardBaseItem;
class FXQWizardDialog;

/// The window of one page, which is its target. Its text is the page's number; users don't hear it.
class FXPagePacker : public FXPacker {
  FXDECLARE(FXPagePacker)

 public:
  using FXPacker::FXPacker;
  FXPagePacker() = default;

  Common::WString getText() const override;
  Common::WString accessibleName() const override { return {}; }

  /// What gets the focus when the page opens.
  void setInitialWindow(FXWindow* window) { initial_ = window; }
  FXWindow* getInitialWindow() const { return initial_; }

 private:
  FXWatch initial_{nullptr};
};

/// The wizard speaks to its pages by messages: a page may handle them itself, or override the functions that they lead
/// to. An answer of 0 to a button keeps the page.
class FXQWizardPage : public FXId {
  FXDECLARE(FXQWizardPage)

 public:
  enum : unsigned {
    ID_PAGE_HELP = 63,
    ID_PAGE_CANCEL = 70,
    ID_PAGE_BACK = 72,
    ID_PAGE_NEXT = 73,
    ID_ACTIVATE = 74,
    ID_DEACTIVATE = 75,
    ID_TITLE = 76,     // data: Common::WString*, to be filled
    ID_SUBTITLE = 77,  // the same
    ID_CREATE = 78,    // data: const Creation*
    ID_DESTROY = 79
  };

  struct Creation {
    FXQWizardDialog* wizard = nullptr;
    int id = -1;
    FXPagePacker* parent = nullptr;
    FXObject* target = nullptr;  // hears of the page's controls, by SEL_UPDATE, SEL_COMMAND and SEL_CHANGED
    unsigned notification = 0;   // with this number
    std::uint32_t flags = 0;     // FXQWizardPageFlag
    std::intptr_t userWord = 0;
  };

  /// Fills the page's window. False leaves the page empty.
  virtual bool init(const Creation& creation);
  /// The windows are about to go.
  virtual void onDestroyContents() {}
  virtual bool onHelp() { return true; }
  virtual bool onNext() { return true; }
  virtual bool onBack() { return true; }
  virtual bool onCancel() { return true; }
  /// The texts of the banner, where the wizard leaves them to the page.
  virtual void onQueryTitle(Common::WString& /*title*/) {}
  virtual void onQuerySubtitle(Common::WString& /*subtitle*/) {}
  virtual void onActivate() {}
  virtual void onDeactivate() {}

  // What the wizard hands over before init(). The items stay the wizard's
  virtual void setItems(FXQWizardBaseItem* /*first*/) {}
  virtual void setUserObject(std::shared_ptr<void> /*object*/) {}
  virtual void setUserValue(std::intptr_t value) { userValue_ = value; }
  std::intptr_t getUserValue() const { return userValue_; }

  // Explanations of the page's controls, by numbers of its own
  virtual void appendHelpAssoc(std::uint32_t localId, FXWindow* window, Common::WStringView text);
  virtual void setHelpPopupText(std::uint32_t localId, Common::WStringView text);

  FXQWizardDialog* getWizard() const { return creation_.wizard; }
  int getId() const { return creation_.id; }

  long onMessage(FXObject*, FXSelector, void*);

 protected:
  /// Passes on what a control of the page reports.
  long notify(unsigned type, FXObject* sender, void* data);

 private:
  std::uint32_t helpId(std::uint32_t localId) const {
    return static_cast<std::uint32_t>(getId()) << 16 | (localId & 0xFFFF);
  }

  Creation creation_;
  std::intptr_t userValue_ = 0;
};
