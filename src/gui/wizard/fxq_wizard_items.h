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
  static constexpr std::uint32_t noId = ~std::uint32_t{0};

  explicit FXQWizardBaseSubitem(std::uint32_t style = 0, std::uint32_t* data = nullptr, std::uint32_t id = noId)
      : style_(style), data_(data), id_(id) {}
  virtual ~FXQWizardBaseSubitem() = default;
  FXQWizardBaseSubitem(const FXQWizardBaseSubitem&) = delete;
  FXQWizardBaseSubitem& operator=(const FXQWizardBaseSubitem&) = delete;

  /// A label in front of the control, for one that has a text. Answers where the control goes.
  virtual FXComposite* createLabel(FXComposite* parent);
  /// Makes the windows. Commands of the control go to the target with the selector.
  virtual void createControl(FXComposite* parent, FXObject* target, unsigned selector) = 0;
  /// The windows are about to go.
  virtual void release() { control_ = nullptr; }
  /// Takes the control's value over. Whether it changed.
  virtual bool updateData() { return false; }
  /// Shows the value in the control.
  virtual void updateControl() {}
  /// The same when the page opens.
  virtual void refresh() { updateControl(); }
  virtual void onDeactivate() {}
  virtual void enable();
  virtual void disable();
  /// Whether the page may be left.
  virtual bool validate() { return true; }
  /// What is said of it beside its name, such as the description of a choice.
  virtual Common::WString getText() const { return {}; }
  /// Gets the focus when the page opens.
  virtual bool isInitial() const { return isInitial_; }
  void setInitial(bool initial = true) { isInitial_ = initial; }
  /// A group's value, for the parts without one of their own.
  virtual void useData(std::uint32_t* data) {
    if (!data_) data_ = data;
  }

  std::uint32_t getId() const { return id_; }
  FXWindow* getControl() const { return control_; }
  std::uint32_t* getData() const { return data_; }
  void setLabel(Common::WStringView text) { label_ = text; }
  /// Explains the control, beside it.
  void setHelpText(Common::WStringView text) { help_ = text; }
  const Common::WString& getHelpText() const { return help_; }

 protected:
  std::uint32_t style_;
  std::uint32_t* data_;
  FXWindow* control_ = nullptr;

 private:
  std::uint32_t id_;
  bool isInitial_ = false;
  Common::WString label_, help_;
};

/// A group: a frame with a title over it, in which its parts lie below or beside each other. A page has one or a chain
/// of them.
class FXQWizardBaseItem : public FXQWizardBaseSubitem {
 public:
  /// Where the groups behind this one lie on the page, and where it lies itself.
  enum Place { ordinary = 0, holdsNext = 1, outside = 5 };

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
  /// Among the parts, and theirs; null when none has the number.
  FXQWizardBaseSubitem* findSubitem(std::uint32_t id) const;
  std::vector<FXQWizardBaseSubitem*> parts() const;

  /// Puts a group behind this one, and answers it.
  template <class T>
  T* setNext(std::unique_ptr<T> next, Place place = ordinary) {
    T* added = next.get();
    added->place_ = place;
    next_ = std::move(next);
    return added;
  }
  FXQWizardBaseItem* getNext() const { return next_.get(); }
  Place getPlace() const { return place_; }

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  void release() override;
  void enable() override;
  void disable() override;
  // All its parts
  virtual void updateControls();
  virtual void refreshControls();
  void updateControl() override { updateControls(); }
  void refresh() override { refreshControls(); }
  bool validate() override;
  /// When its parts are there.
  virtual void adjustFrame(FXComposite*) {}
  // A control has reported something. Whether a value changed
  virtual bool onControlCommand(FXQWizardBaseSubitem& part) { return part.updateData(); }
  virtual bool onControlSelected(FXQWizardBaseSubitem& part) { return onControlCommand(part); }
  virtual bool onControlDeselected(FXQWizardBaseSubitem& part) { return onControlCommand(part); }

  void setOptions(std::uint32_t options) { style_ = options; }
  void setSpacing(FXSpacing spacing) { spacing_ = spacing; }
  void setPadding(FXPadding padding) { padding_ = padding; }
  /// The frame; the page creates the parts in it.
  FXComposite* getFrame() const { return frame_; }

 protected:
  /// Mark-up, or a plain text if it has an access key (U+2382).
  virtual void createTitle(FXComposite* parent);
  virtual FXComposite* createFrame(FXComposite* parent) = 0;

  Common::WString title_;
  FXPadding padding_;
  FXSpacing spacing_;

 private:
  std::vector<std::unique_ptr<FXQWizardBaseSubitem>> subitems_;
  std::unique_ptr<FXQWizardBaseItem> next_;
  Place place_ = ordinary;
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

  /// Few answers without descriptions stand further apart.
  void adjustFrame(FXComposite* frame) override;

 protected:
  FXComposite* createFrame(FXComposite* parent) override;
};

/// A control that shows a number, which is the value.
class FXQWizardChoose : public FXQWizardBaseSubitem {
 public:
  using FXQWizardBaseSubitem::FXQWizardBaseSubitem;

  bool updateData() override;
  void updateControl() override;
};

/// One of several choices, with its description below its name. The value becomes its identifier.
class FXQWizardRadio : public FXQWizardChoose {
 public:
  FXQWizardRadio(std::uint32_t id, Common::WStringView name, Common::WStringView description)
      : FXQWizardChoose(0, nullptr, id), name_(name), description_(description) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  bool updateData() override;
  void updateControl() override;
  Common::WString getText() const override { return description_; }
  bool isInitial() const override { return FXQWizardChoose::isInitial() || (data_ && *data_ == getId()); }

 private:
  Common::WString name_, description_;
};

class FXQWizardProgressBar : public FXQWizardChoose {
 public:
  explicit FXQWizardProgressBar(std::uint32_t style = LAYOUT_FILL_X, std::uint32_t* data = nullptr)
      : FXQWizardChoose(style, data) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  /// Null while the page isn't shown.
  FXProgressBar* getBar() const;
};

/// A picture, or a plain text.
class FXQWizardStatic : public FXQWizardBaseSubitem {
 public:
  explicit FXQWizardStatic(Common::WStringView text, FXIcon* icon = nullptr, std::uint32_t style = 0)
      : FXQWizardBaseSubitem(style), text_(text), icon_(icon) {}

  void setColors(FXStockColor text, FXStockColor back) { colors_ = std::make_unique<Colors>(Colors{text, back}); }
  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;

 private:
  struct Colors {
    FXStockColor text, back;
  };
  Common::WString text_;
  FXIcon* icon_;
  std::unique_ptr<Colors> colors_;  // null: the toolkit's own
};

/// A marked-up text. With FRAME_SUNKEN or FRAME_RAISED it has a line around it.
class FXQWizardTextView : public FXQWizardBaseSubitem {
 public:
  explicit FXQWizardTextView(Common::WStringView text, std::uint32_t style = LAYOUT_FILL_X)
      : FXQWizardBaseSubitem(style), text_(text) {}
  /// The text of somebody else, as it is whenever the page opens.
  explicit FXQWizardTextView(const Common::WString* source, std::uint32_t style = LAYOUT_FILL_X)
      : FXQWizardBaseSubitem(style), source_(source) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  void updateControl() override;
  void setText(Common::WStringView text);

 private:
  Common::WString text_;
  const Common::WString* source_ = nullptr;
};
