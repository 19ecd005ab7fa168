// Lets the window's lists and maps browse what a browser of the model lists.
#pragma once

#include "gui/views/fxq_browser.h"
#include "processor/browser.h"

/// The items for what the model lists below another item.
template <class Model, class Item>
class FXQBrowserWrapIterator final : public FXQBrowserIterator {
 public:
  FXQBrowserWrapIterator(Processor::CountedPtr<Model> model, const FXQBrowserItem* parent)
      : model_(std::move(model)), at_(model_->createIterator(static_cast<const Item*>(parent)->findModel())) {}

  bool begin() override {
    at_->reset();
    return FXQBrowserIterator::begin();
  }
  void next() override {
    at_->next();
    FXQBrowserIterator::next();
  }

 protected:
  bool ownValid() const override { return at_->isValid(); }
  FXQBrowserItemPtr loadCurrent() const override { return Processor::makeCounted<Item>(model_, at_->current()); }

 private:
  const Processor::CountedPtr<Model> model_;
  const std::unique_ptr<Processor::Browser::Iterator> at_;
};

/// Each Item holds an object of the model, which answers for it, and the model itself.
template <class Model, class Item>
class FXQBrowserWrap : public FXQBrowser {
 public:
  /// Null until there is anything to browse.
  const Processor::CountedPtr<Model>& getModel() const { return model_; }

  std::unique_ptr<FXQBrowserIterator> createIterator(FXQBrowserItem* parent) override {
    return model_ ? std::make_unique<FXQBrowserWrapIterator<Model, Item>>(model_, parent) : nullptr;
  }
  Common::WString getItemName(const FXQBrowserItem* item) const override { return textOf(item, 0); }
  Common::WString getItemText(const FXQBrowserItem* item) const override { return getItemName(item); }
  Common::WString getItemDescription(const FXQBrowserItem* item) const override { return textOf(item, 1); }
  Common::WString getItemTip(const FXQBrowserItem* item) const override { return textOf(item, 4); }

 protected:
  /// The root is the object that the model begins at.
  void setModel(Processor::CountedPtr<Model> model, const Processor::CountedPtr<Processor::Interface>& root) {
    model_ = std::move(model);
    setRoot(Processor::makeCounted<Item>(model_, root));
  }

 private:
  static Common::WString textOf(const FXQBrowserItem* item, std::uint32_t column) {
    return static_cast<const Item*>(item)->getText(column);
  }

  Processor::CountedPtr<Model> model_;
};
