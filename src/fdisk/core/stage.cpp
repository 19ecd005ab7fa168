/*
 * Finds stages, computers, disks and portions by their ids, and turns a request to the real stage
 * into an operation object. The stages live in one shared registry that is counted by its users:
 * acquireStageRegistry has to come before the searches, which throw noStage without it.
 */
#include "fdisk/core/stage.h"

#include "fdisk/core_errors.h"
#include "fdisk/operations/clear_disk.h"
#include "fdisk/operations/volume_operations.h"

namespace Fdisk {

std::uint32_t Stage::addComputer(std::unique_ptr<Computer> computer) {
  // The id is read before the move, which leaves the pointer empty.
  currentComputerId_ = computer->id();
  computers_[currentComputerId_] = std::move(computer);
  return currentComputerId_;
}

Computer& Stage::getComputer(std::uint32_t computerId) const {
  const auto found = computers_.find(computerId);
  // Inside the class, Error means Stage::Error, the type that RealStage's methods catch and
  // answer. The noStage and noDisk errors below are Fdisk::Error, which those handlers let
  // through.
  if (found == computers_.end()) throw Error(ErrorCode::noComputer);
  return *found->second;
}

Created RealStage::Create(const Parameters& parameters) try {
  return {{}, Operation::Create(parameters).volumeId()};
} catch (const Stage::Error& error) {
  return {error};
}

Common::Error RealStage::Delete(const Parameters& parameters) try {
  return Operation::Delete(parameters).result();
} catch (const Stage::Error& error) {
  return error;
}

Common::Error RealStage::Change(const Parameters& parameters) try {
  // The constructor does the work and throws on failure, so getting past this line is the success.
  const Operation::Change operation(parameters);
  return {};
} catch (const Stage::Error& error) {
  return error;
}

Common::Error RealStage::ClearDisk(const Parameters& parameters) try {
  const Operation::ClearDisk operation(parameters);
  return {};
} catch (const Stage::Error& error) {
  return error;
}

// No destructor runs for it at the program's end: a user that is itself static may release it later than that.
static StageRegistry* sharedRegistry = nullptr;
static std::uint32_t registryUsers = 0;

// The registry is filled before it is shared and counted: if making the stage throws, nothing is
// kept and no user is added.
std::uint32_t acquireStageRegistry() {
  if (!sharedRegistry) {
    auto made = std::make_unique<StageRegistry>();
    auto stage = std::make_unique<RealStage>();
    made->realStageId = stage->id();
    made->stages[made->realStageId] = std::move(stage);
    sharedRegistry = made.release();
  }
  ++registryUsers;
  return sharedRegistry->realStageId;
}

void releaseStageRegistry() {
  // Two acquires need two releases: the count goes from 2 to 1 to 0, and then the registry is
  // deleted. A release at 0 does nothing. The pointer is null before the destructors run, so
  // getStageRegistry answers null to them.
  if (registryUsers != 0 && --registryUsers == 0) delete std::exchange(sharedRegistry, nullptr);
}

StageRegistry* getStageRegistry() { return sharedRegistry; }

Stage& findStage(const StageRegistry* registry, std::uint32_t stageId) {
  // A null registry counts as one without the stage, so callers needn't test for it.
  if (!registry || !registry->stages.contains(stageId)) throw Error(ErrorCode::noStage);
  return *registry->stages.at(stageId);
}

Computer& findComputer(std::uint32_t stageId, std::uint32_t computerId) {
  return findStage(sharedRegistry, stageId).getComputer(computerId);
}

Computer& findComputer(const Parameters& parameters) {
  const std::uint32_t stageId = parameters.getRequired(Keys::stageId);
  return findComputer(stageId, parameters.getRequired(Keys::computerId));
}

Disk& findDisk(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t diskId) {
  const DiskMap& disks = findComputer(stageId, computerId).disks();
  if (!disks.contains(diskId)) throw Error(ErrorCode::noDisk);
  return *disks.at(diskId);
}

// The reference leads into the head layer's copy and ends with the next rebuild; keep the id
// instead.
const PSPortion& findHeadPortion(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t portionId) {
  return findComputer(stageId, computerId).psManager().findHeadPortion(portionId);
}

Parameters parametersFor(const Computer& computer) {
  Parameters parameters;
  parameters.set(Keys::stageId, computer.stageId());
  parameters.set(Keys::computerId, computer.id());
  return parameters;
}

}  // namespace Fdisk
