// What wizard pages are made of: groups, and the controls in them, each bound to a value of the application.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "common/text.h"
#include "platform/toolkit/fx_packer.h"
#include "platform/toolkit/fx_stock_color.h"

class FXIcon;
class FXProgressBar;
class FXQTextView;
class FXRadioButton;

/// A control or a group of a page. Pages make its windows anew each time they are entered; the value stays.
class FXQWizardBaseSubitem {
 public:
  explicit FXQWizardBaseSubitem(std::uint32_t style = 0, std::uint32_t* data = nullptr) : style_(style), data_(data) {}
  virtual ~FXQWizardBaseSubitem() = default;
  FXQWizardBaseSubitem(const FXQWizardBaseSubitem&) = delete;
  FXQWizardBaseSubitem& operator=(const FXQWizardBaseSubitem&) = delete;

  /// Makes the windows. Commands of the control go to the target with the selector.
  virtual void createControl(FXComposite* parent, FXObject* target, unsigned selector) = 0;
  /// The windows are about to go.
  virtual void release() { control_ = nullptr; }
  /// Takes the control's value over. Whether it changed.
  virtual bool updateData() { return false; }
  /// Shows the value in the control.
  virtual void updateControl() {}
  /// Whether the page may be left.
  virtual bool validate() { return true; }
  /// Gets the focus when the page opens.
  virtual bool isInitial() const { return false; }
  /// The parts of a group.
  virtual std::vector<FXQWizardBaseSubitem*> parts() { return {}; }
  /// A group's value, for the parts without one of their own.
  virtual void useData(std::uint32_t* data) {
    if (!data_) data_ = data;
  }

  FXWindow* getControl() const { return control_; }
  std::uint32_t* getData() const { return data_; }

 protected:
  std::uint32_t style_;
  std::uint32_t* data_;
  FXWindow* control_ = nullptr;
};

/// A group: a frame with a title over it, in which its parts lie below or beside each other.
class FXQWizardBaseItem : public FXQWizardBaseSubitem {
 public:
  FXQWizardBaseItem(Common::WStringView title, std::uint32_t options, std::uint32_t* data, FXPadding padding,
                    FXSpacing spacing)
      : FXQWizardBaseSubitem(options, data), title_(title), padding_(padding), spacing_(spacing) {}

  template <class T>
  T* addSubitem(std::unique_ptr<T> subitem) {
    T* added = subitem.get();
    subitem->useData(data_);
    subitems_.push_back(std::move(subitem));
    return added;
  }

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  std::vector<FXQWizardBaseSubitem*> parts() override;
  void setSpacing(FXSpacing spacing) { spacing_ = spacing; }
  void setPadding(FXPadding padding) { padding_ = padding; }
  /// The frame; the page creates the parts in it.
  FXComposite* getFrame() const { return frame_; }

 protected:
  virtual FXComposite* createFrame(FXComposite* parent) = 0;

  Common::WString title_;
  FXPadding padding_;
  FXSpacing spacing_;

 private:
  std::vector<std::unique_ptr<FXQWizardBaseSubitem>> subitems_;
  FXComposite* frame_ = nullptr;
};

class FXQWizardHorizontalItem : public FXQWizardBaseItem {
 public:
  explicit FXQWizardHorizontalItem(Common::WStringView title = {}, std::uint32_t options = LAYOUT_FILL_X,
                                   std::uint32_t* data = nullptr)
      : FXQWizardBaseItem(title, options, data, 0, 8) {}

 protected:
  FXComposite* createFrame(FXComposite* parent) override;
};

class FXQWizardVerticalItem : public FXQWizardBaseItem {
 public:
  explicit FXQWizardVerticalItem(Common::WStringView title = {}, std::uint32_t options = LAYOUT_FILL,
                                 std::uint32_t* data = nullptr)
      : FXQWizardBaseItem(title, options, data, 0, 4) {}

 protected:
  FXComposite* createFrame(FXComposite* parent) override;
};

/// Shows one of its parts at a time.
class FXQWizardSwitcher : public FXQWizardBaseItem {
 public:
  explicit FXQWizardSwitcher(std::uint32_t options = LAYOUT_FILL_X) : FXQWizardBaseItem({}, options, nullptr, 0, 0) {}

  void setCurrent(int index);

 protected:
  FXComposite* createFrame(FXComposite* parent) override;

 private:
  int current_ = 0;
};

/// A question with its answers.
class FXQWizardChooseItem : public FXQWizardBaseItem {
 public:
  FXQWizardChooseItem(Common::WStringView title, std::uint32_t* data)
      : FXQWizardBaseItem(title, LAYOUT_FILL_X, data, FXPadding(12, 12, 8, 8), 2) {}

 protected:
  FXComposite* createFrame(FXComposite* parent) override;
};

/// One of several choices, with its description below its name. The value becomes its identifier.
class FXQWizardRadio : public FXQWizardBaseSubitem {
 public:
  FXQWizardRadio(std::uint32_t id, Common::WStringView name, Common::WStringView description)
      : id_(id), name_(name), description_(description) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  bool updateData() override;
  void updateControl() override;
  bool isInitial() const override { return data_ && *data_ == id_; }

 private:
  std::uint32_t id_;
  Common::WString name_, description_;
};

class FXQWizardProgressBar : public FXQWizardBaseSubitem {
 public:
  explicit FXQWizardProgressBar(std::uint32_t style = LAYOUT_FILL_X) : FXQWizardBaseSubitem(style) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  /// Null while the page isn't shown.
  FXProgressBar* getBar() const;
};

/// A picture, or a plain text.
class FXQWizardStatic : public FXQWizardBaseSubitem {
 public:
  explicit FXQWizardStatic(Common::WStringView text, FXIcon* icon = nullptr, std::uint32_t style = 0)
      : FXQWizardBaseSubitem(style), text_(text), icon_(icon) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;

 private:
  Common::WString text_;
  FXIcon* icon_;
};

/// A marked-up text.
class FXQWizardTextView : public FXQWizardBaseSubitem {
 public:
  explicit FXQWizardTextView(Common::WStringView text, std::uint32_t style = LAYOUT_FILL_X)
      : FXQWizardBaseSubitem(style), text_(text) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  void setText(Common::WStringView text);

 private:
  Common::WString text_;
};
