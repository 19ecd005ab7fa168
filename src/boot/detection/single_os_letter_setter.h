// Tells the disk model the drive letters that a computer's only system gives its partitions.
#pragma once

#include "boot/detection/os_info.h"
#include "engine/model/letters.h"

namespace kel {

class SingleOsLetterSetterImpl final : public SingleOsLetterSetter {
 public:
  /// The new one is the model's until it is destroyed, or another is made.
  static std::shared_ptr<SingleOsLetterSetter> create();
  ~SingleOsLetterSetterImpl() override;

  void removeUsedLetters(std::uint32_t& freeLetters) const override;
  Common::Error Init(const lu_computer& computer) override;
  Common::Error getLetterForHolder(const holder& partition, std::uint8_t& letter) const override;

 private:
  std::vector<MountedPartition> mounts_;
};

/// With several, it fails and gives the first.
[[nodiscard]] Common::Error FindSingleOsOnComputer(const ComputerPtr& computer, OsPtr& system);

}  // namespace kel
