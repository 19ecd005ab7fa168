/*
 * Answers what lies below and above an item by asking which interfaces the item has and looking
 * the rest up in computer_.
 */
#include "operations/lu_browser.h"

using Processor::CountedPtr;
using Processor::Interface;

namespace LuProcessor {

BrowserIterator LuBrowser::childrenOf(Interface* parent) const {
  const auto computer = parent ? Processor::query<Computer>(parent) : computer_;
  if (computer) return BrowserIterator(computer->disks);
  if (const auto disk = Processor::query<Disk>(parent)) return BrowserIterator(disk->spaces);
  std::vector<CountedPtr<BrowserItem>> itself;
  if (const auto space = Processor::query<DiskSpace>(parent)) itself.emplace_back(space);
  return BrowserIterator(itself);
}

CountedPtr<Holder> LuBrowser::getParent(Interface* item) const {
  // The space gives just its disk's number, so a space of another Computer would get the disk of
  // this one.
  if (const auto space = Processor::query<DiskSpace>(item)) return computer_->findDisk(space->disk);
  return Processor::query<Disk>(item) ? computer_ : CountedPtr<Holder>();
}

}  // namespace LuProcessor
