// Walks those disks of a computer that belong to one pit.
#pragma once

#include "boot/views/finders.h"

namespace kel {

class DiskSliceIterator final : public disk_iterator {
 public:
  /// An empty filter lets every disk through.
  DiskSliceIterator(IteratorPtr<disk_info> source, PitId filter)
      : source_(std::move(source)), filter_(std::move(filter)) {
    skipOtherPits();
  }

  bool isValid() override { return source_->isValid(); }
  void next() override {
    source_->next();
    skipOtherPits();
  }
  DiskPtr current() override { return source_->current(); }

 private:
  void skipOtherPits() {
    while (filter_ && source_->isValid() && !diskMatchesPit(filter_, source_->current())) source_->next();
  }

  IteratorPtr<disk_info> source_;
  PitId filter_;
};

}  // namespace kel
