// A file that the volume header describes.
#pragma once

#include "fsdrivers/hfsplus/specialfile/fork.h"

namespace hfsplus {

class HFSPlusDriver;

class SpecialFile {
 public:
  const Fork& fork() const { return fork_; }

 protected:
  SpecialFile(HFSPlusDriver& driver, std::uint32_t id, ForkData& forkData);

  HFSPlusDriver& driver_;
  const std::uint32_t id_;
  ForkData& forkData_;  // in the header
  Fork fork_;
};

}  // namespace hfsplus
