// Walks the items of a computer that was read, for lists and maps.
#pragma once

#include "operations/computer.h"

namespace LuProcessor {

/// Never asks the engine. For fresh items make a new Computer, on the engine's thread, and a new browser for it.
class LuBrowser final : public Processor::Implement<Processor::Browser> {
 public:
  explicit LuBrowser(Processor::CountedPtr<Computer> computer) : computer_(std::move(computer)) {}

  /// The disks of a computer, and the spaces of a disk. A list that is opened at a space shows just that. Null stands
  /// for the computer.
  std::unique_ptr<Iterator> createIterator(Processor::Interface* parent) override;
  /// The disk of a space, the computer of a disk, and null above.
  Processor::CountedPtr<Holder> getParent(Processor::Interface* item) const;
  const Processor::CountedPtr<Computer>& computer() const { return computer_; }

 private:
  Processor::CountedPtr<Computer> computer_;
};

}  // namespace LuProcessor
