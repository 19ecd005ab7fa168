// HPFS, the file system of OS/2.
#pragma once

#include "resizer/framework/fs_processor.h"

namespace resizer {

/// Recognises and measures. Nothing behind the superblock is read.
class HPFSProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::hpfs; }
  void ReadSuperblock() override;
};

}  // namespace resizer
