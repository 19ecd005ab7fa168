// A pseudo-disk of the running computer, whose volumes the system puts together from pieces of real disks.
#pragma once

#include <chrono>

#include "engine/model/stddisk.h"

class win_disk_easy_vol final : public disk_easy_vol {
 public:
  using disk_easy_vol::disk_easy_vol;

  /// Looks for it forty times, and gives the holder the volume's handler.
  [[nodiscard]] Common::Error matchSystemVolume(holder& volumeHolder) override;

  std::chrono::milliseconds pauseBetweenLooks{1000};
};
