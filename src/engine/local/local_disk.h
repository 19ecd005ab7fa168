// A disk of the running computer.
#pragma once

#include "engine/bridge/core_computer.h"
#include "engine/model/model.h"

// Each disk takes the local computer at construction as its own, and joins a group by conversion
// to dynamic.
class local_disk : public plain_disk {
 public:
  local_disk() : plain_disk(getLocalComputer()) {}
  [[nodiscard]] Common::Error assignToDiskGroup(std::uint32_t, const Common::Guid& group) override {
    return Fdisk::convertToDynamic(*this, group);
  }
};
