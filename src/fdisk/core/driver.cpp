/*
 * Gives the optional operations of a driver a body that refuses, so that a scheme overrides just
 * what it can do. The refusals look at no argument and change nothing.
 */
#include "fdisk/core/driver.h"

#include "fdisk/core_errors.h"

namespace Fdisk {

static Common::Error notSupported(Common::Site site = {}) { return coreError(ErrorCode::operationNotSupported, site); }

// An owning pointer has no room for an error, so this one throws where the others return.
std::unique_ptr<PSDriver> PSDriver::Clone() const { throw Error(notSupported()); }

Common::Error PSDriver::ProcessDisks(const PortionMap&, const PortionMap&) { return notSupported(); }
Common::Error PSDriver::ProcessRawDisks(const DiskMap&, const PortionMap&) { return notSupported(); }
Common::Error PSDriver::ReprocessLayer(const PortionMap&) { return notSupported(); }

// Falls back on ProcessDisks, which is virtual: a driver that overrides only that one is served by
// both calls.
Common::Error PSDriver::ProcessLayers(const PortionMap& rawLayer, const PortionMap& headLayer) {
  return ProcessDisks(rawLayer, headLayer);
}

Common::Error PSDriver::InitDisks(PSDriverFactory*, const PortionMap&, const PortionMap&, const Parameters&) {
  return notSupported();
}
Common::Error PSDriver::ConvertDisks(PSDriverFactory*, const DiskMap&, const PortionMap&, const Parameters&) {
  return notSupported();
}
Common::Error PSDriver::ClearDisks(PSDriverFactory*, const PortionMap&, const PortionMap&, const Parameters&) {
  return notSupported();
}
Common::Error PSDriver::RemoveDisks(PSDriverFactory*, const DiskMap&, const PortionMap&, const Parameters&) {
  return notSupported();
}

}  // namespace Fdisk
