#include "boot/detection/single_os_letter_setter.h"

#include "boot/boot_errors.h"
#include "boot/detection/os_iterator.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/views/errors.h"
#include "common/trace.h"
#include "engine/model/computer.h"

namespace kel {
namespace {

using Common::Error;

std::optional<std::uint8_t> letterOf(const MountedPartition& mount) {
  const Common::WString& point = mount.getMountPoint();
  if (point.empty() || point[0] < u'C' || point[0] > u'Z') return std::nullopt;
  return static_cast<std::uint8_t>(point[0]);
}

void traceStep(const char* step) {
  constexpr int detailLevel = 1;
  ::traceText(detailLevel, Common::ErrorRecord::createNarrow(BootError::letterStep, step));
}

}  // namespace

std::shared_ptr<SingleOsLetterSetter> SingleOsLetterSetterImpl::create() {
  const auto setter = std::make_shared<SingleOsLetterSetterImpl>();
  setSingleOsLetterSetter(setter.get());
  return setter;
}

SingleOsLetterSetterImpl::~SingleOsLetterSetterImpl() {
  if (getSingleOsLetterSetter() == this) setSingleOsLetterSetter(nullptr);
}

Error FindSingleOsOnComputer(const ComputerPtr& computer, OsPtr& system) {
  traceStep("FindSingleOsOnComputer");
  const std::vector<OsPtr> systems = all(createOsIterator(computer));
  if (systems.empty()) return bootError(BootError::noSingleSystem);
  system = systems.front();
  traceStep(systems.size() > 1 ? "More then one OS is found" : "Only one OS is found");
  return systems.size() > 1 ? bootError(BootError::noSingleSystem) : Error();
}

Error SingleOsLetterSetterImpl::Init(const lu_computer& computer) {
  traceStep("SingleOsLetterSetterImpl::Init");
  OsPtr system;
  try {
    const Error error = FindSingleOsOnComputer(engineViews().createComputerInfo(computer.number), system);
    if (error.ok()) mounts_ = system->getMountedPartitions();
    return error;
  } catch (const Error& error) {
    return error;
  }
}

void SingleOsLetterSetterImpl::removeUsedLetters(std::uint32_t& freeLetters) const {
  for (const MountedPartition& mount : mounts_) {
    if (const auto letter = letterOf(mount)) freeLetters &= ~(1u << (*letter - 'C'));
  }
}

Error SingleOsLetterSetterImpl::getLetterForHolder(const holder& partition, std::uint8_t& letter) const {
  for (const MountedPartition& mount : mounts_) {
    const std::uint32_t id = engineNumberOf(mount.getPartition()->getIdentifier());
    if (id == 0) return Common::ErrorRecord::create(DetectionError::noMatch);
    if (id != partition.getId()) continue;
    if (!letterOf(mount)) break;
    letter = *letterOf(mount);
    return {};
  }
  return bootError(BootError::noLetter);
}

}  // namespace kel
