// Ties the volumes of the running system to the partitions of the model.
#pragma once

#include <functional>
#include <vector>

#include "engine/model/computer.h"

/// One pass after the disks were read. Nothing that goes wrong ends it: what can't be asked has no volume.
class NativeVolumesRefresher {
 public:
  explicit NativeVolumesRefresher(plain_computer& computer) : computer_(computer) {}
  void refresh();

 private:
  holder* findPartition(const std::function<bool(const holder&)>& accept, const stddisk* only = nullptr) const;
  void match(std::uint32_t volume);
  void place(vol_handler& handler) const;

  plain_computer& computer_;
  std::vector<VolHandlerPtr> newVolumes_;  // that no partition has yet
};
