// Linux swap areas, the form of today and the one before it.
#pragma once

#include "resizer/framework/fs_processor.h"

namespace resizer {

class LinuxSwapProcessor : public FSProcessor {
 public:
  LinuxSwapProcessor() { directoryCount_ = 0; }

  std::uint32_t GetType() const override { return FSType::linuxSwap; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel, const GenericPartitionInfo*) override {}  // there are none
  void CalculateParameters(const DestinationOptions& options, const FSProcessor* source) override;
  /// Nobody needs the pages once the area is out of use.
  void Resize(FSProcessor&) override { Format(); }
  void Format() override;
  void SetVolumeLabel(const DestinationOptions& options) override;
  /// The header alone.
  void GetBitmap(Bitmap& used) override;
};

}  // namespace resizer
