// A frozen view of a volume that is in use.
#pragma once

#include "engine/model/vol_handler.h"

/// What a caller has to say to those who save or freeze its volumes. The engine only passes it on.
class BackupSettings {
 public:
  virtual ~BackupSettings() = default;
};

class real_snapshot_volume : public smart_op_disk {
 public:
  real_snapshot_volume(VolHandlerPtr volume, std::uint32_t state);
  ~real_snapshot_volume() override;
  [[nodiscard]] virtual Common::Error setVssParameters(const BackupSettings& parameters);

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
