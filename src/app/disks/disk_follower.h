// Keeps what a window shows of the disks as the disks are.
#pragma once

#include "app/disks/fxq_lu_browser.h"

/// While it lives, the browser follows the disks as they come, go and change. Areas that are gone leave the choice.
class DiskFollower {
 public:
  explicit DiskFollower(const Processor::CountedPtr<FXQLuBrowser>& browser);
  ~DiskFollower();
  DiskFollower(const DiskFollower&) = delete;
  DiskFollower& operator=(const DiskFollower&) = delete;

 private:
  class Listener;
  Processor::CountedPtr<Listener> listener_;
};
