// Walks the items of a computer that was read, for lists and maps.
#pragma once

#include "operations/computer.h"

namespace LuProcessor {

/// Stands on one item after the other; behind the last the walk begins anew.
class BrowserIterator final : public Processor::Browser::Iterator {
 public:
  template <class Items>
  explicit BrowserIterator(const Items& items) : items_(items.begin(), items.end()) {}

  void reset() override { at_ = 0; }
  void next() override { at_ = isValid() ? at_ + 1 : 0; }
  bool isValid() const override { return at_ < items_.size(); }
  Processor::CountedPtr<Processor::Interface> current() const override { return currentItem(); }
  /// Null when the walk has ended.
  Processor::CountedPtr<BrowserItem> currentItem() const { return isValid() ? items_[at_] : nullptr; }

 private:
  std::vector<Processor::CountedPtr<BrowserItem>> items_;
  std::size_t at_ = 0;
};

/// Never asks the engine. For fresh items make a new Computer, on the engine's thread, and a new browser for it.
class LuBrowser final : public Processor::Implement<Processor::Browser> {
 public:
  explicit LuBrowser(Processor::CountedPtr<Computer> computer) : computer_(std::move(computer)) {}

  /// The disks of a computer, and the spaces of a disk. A list that is opened at a space shows just that. Null stands
  /// for the computer.
  BrowserIterator childrenOf(Processor::Interface* parent) const;
  std::unique_ptr<Iterator> createIterator(Processor::Interface* parent) override {
    return std::make_unique<BrowserIterator>(childrenOf(parent));
  }
  /// The disk of a space, the computer of a disk, and null above.
  Processor::CountedPtr<Holder> getParent(Processor::Interface* item) const;
  const Processor::CountedPtr<Computer>& computer() const { return computer_; }

 private:
  Processor::CountedPtr<Computer> computer_;
};

}  // namespace LuProcessor
