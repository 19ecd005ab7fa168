// A frozen view of a volume that is in use.
#pragma once

#include "engine/model/vol_handler.h"

class real_snapshot_volume : public smart_op_disk {
 public:
  real_snapshot_volume(VolHandlerPtr volume, std::uint32_t state);
  ~real_snapshot_volume() override;

 protected:
  /// Tells the snapshot hook, which then hears of the end as well.
  void announce();
  Place placeForQuestions(std::uint64_t sector) const override { return {diskId, first + sector}; }

  VolHandlerPtr volume_;
  std::uint32_t state_;
  std::uint64_t first = 0;
  std::uint32_t diskId = 0;
  std::uint32_t holderId = 0;

 private:
  bool announced_ = false;
};
