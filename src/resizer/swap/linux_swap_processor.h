// Linux swap areas, the form of today and the one before it.
#pragma once

#include "resizer/framework/fs_processor.h"

namespace resizer {

class LinuxSwapProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::linuxSwap; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel, const GenericPartitionInfo*) override {}  // there are none
  void SetVolumeLabel(const DestinationOptions& options) override;
};

}  // namespace resizer
