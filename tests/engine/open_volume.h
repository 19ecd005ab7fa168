// A volume that the system shows for a partition of a test.
#pragma once

#include "engine/model/vol_handler.h"

struct OpenVolume : vol_handler {
  explicit OpenVolume(bool isUsed = false) : isUsed(isUsed) {}
  void* getNativeHandle() const override { return const_cast<OpenVolume*>(this); }
  Common::Error lockVolumeMode1() override {
    return isUsed ? Common::ErrorRecord::createSystemStatus(5) : Common::Error();
  }
  bool isUsed;  // by other programs, so that it can't be locked
};
