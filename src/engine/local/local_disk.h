// A disk of the running computer.
#pragma once

#include "engine/model/core_bridge.h"
#include "engine/model/model.h"

class local_disk : public plain_disk {
 public:
  local_disk() : plain_disk(getLocalComputer()) {}
  [[nodiscard]] Common::Error assignToDiskGroup(std::uint32_t value, const Common::Guid& group) override {
    return assignCoreDiskToGroup(*this, value, group);
  }
};
