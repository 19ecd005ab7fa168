// A stage is a set of computers, and the way in for whoever wants their partitions changed. All are found by ids.
#pragma once

#include <map>
#include <memory>

#include "fdisk/core/computer.h"

namespace Fdisk {

class LocalComputer;

class Stage : public IdObject, public PropertyObject {
 public:
  class Error : public Fdisk::Error {
    using Fdisk::Error::Error;
  };

  // Each takes "StageID" and "ComputerID", and writes at once. An unknown computer is answered, and so is a driver's
  // refusal to delete; all other failures are thrown.
  /// Makes and formats a volume, by the driver that owns "PortionID". Answers the id of its volume object.
  [[nodiscard]] virtual Created Create(const Parameters& parameters) = 0;
  /// Of "VolumeID", which volumeOfPortion gives for any portion.
  [[nodiscard]] virtual Common::Error Delete(const Parameters& parameters) = 0;
  [[nodiscard]] virtual Common::Error Change(const Parameters& parameters) = 0;
  /// Takes every partition scheme off "DiskID".
  [[nodiscard]] virtual Common::Error ClearDisk(const Parameters& parameters) = 0;

  /// Answers its id. The local computer's class is known only where the engine's disks are.
  template <class Kind = LocalComputer>
  std::uint32_t createLocalComputer() {
    return addComputer(std::make_unique<Kind>(id()));
  }
  Computer& getComputer(std::uint32_t computerId) const;
  void removeComputer(std::uint32_t computerId) { computers_.erase(computerId); }
  /// The one that was made last.
  std::uint32_t currentComputerId() const { return currentComputerId_; }

 private:
  std::uint32_t addComputer(std::unique_ptr<Computer> computer);

  std::uint32_t currentComputerId_ = 0;
  std::map<std::uint32_t, std::unique_ptr<Computer>> computers_;
};

/// The stage of the disks themselves.
class RealStage final : public Stage {
 public:
  Created Create(const Parameters& parameters) override;
  Common::Error Delete(const Parameters& parameters) override;
  Common::Error Change(const Parameters& parameters) override;
  Common::Error ClearDisk(const Parameters& parameters) override;
};

struct StageRegistry {
  std::map<std::uint32_t, std::unique_ptr<Stage>> stages;
  std::uint32_t realStageId = 0;
};

/// The first call makes the registry, the last release deletes it with all that it holds. Answers the real stage's id.
std::uint32_t acquireStageRegistry();
void releaseStageRegistry();
/// Null while nobody holds it.
StageRegistry* getStageRegistry();

// These throw what they don't find.
Stage& findStage(const StageRegistry* registry, std::uint32_t stageId);
Computer& findComputer(std::uint32_t stageId, std::uint32_t computerId);
/// By "StageID" and "ComputerID".
Computer& findComputer(const Parameters& parameters);
Disk& findDisk(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t diskId);
const PSPortion& findHeadPortion(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t portionId);

/// "StageID" and "ComputerID": what the parameters of an operation on this computer begin with.
Parameters parametersFor(const Computer& computer);

}  // namespace Fdisk
