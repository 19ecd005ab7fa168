#include "operations/lu_browser.h"

using Processor::CountedPtr;
using Processor::Interface;

namespace LuProcessor {

namespace {

class BrowserIterator final : public Processor::Browser::Iterator {
 public:
  template <class Items>
  explicit BrowserIterator(const Items& items) : items_(items.begin(), items.end()) {}

  void reset() override { next_ = 0; }
  /// Behind the last item the walk begins anew.
  void next() override { next_ = isValid() ? next_ + 1 : 0; }
  bool isValid() const override { return next_ < items_.size(); }
  CountedPtr<Interface> current() const override { return isValid() ? items_[next_] : nullptr; }

 private:
  std::vector<CountedPtr<Interface>> items_;
  std::size_t next_ = 0;
};

}  // namespace

std::unique_ptr<Processor::Browser::Iterator> LuBrowser::createIterator(Interface* parent) {
  const auto computer = parent ? Processor::query<Computer>(parent) : computer_;
  if (computer) return std::make_unique<BrowserIterator>(computer->disks);
  if (const auto disk = Processor::query<Disk>(parent)) return std::make_unique<BrowserIterator>(disk->spaces);
  std::vector<CountedPtr<Interface>> itself;
  if (const auto space = Processor::query<DiskSpace>(parent)) itself.emplace_back(space);
  return std::make_unique<BrowserIterator>(itself);
}

CountedPtr<Holder> LuBrowser::getParent(Interface* item) const {
  if (const auto space = Processor::query<DiskSpace>(item)) return computer_->findDisk(space->disk);
  return Processor::query<Disk>(item) ? computer_ : CountedPtr<Holder>();
}

}  // namespace LuProcessor
