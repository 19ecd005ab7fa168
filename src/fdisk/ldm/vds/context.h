// The process's connection to the Virtual Disk Service. One for all drivers; nothing guards it.
#pragma once

#include "fdisk/ldm/vds/service.h"

namespace Fdisk::Vds {

struct VdsContext {
  std::shared_ptr<Service> service;
  std::shared_ptr<SoftwareProvider> softwareProvider;  // the one for dynamic disks
};

/// Makes an empty one at its first use.
VdsContext& getVdsContext();
/// Null before that.
VdsContext* existingVdsContext();
void releaseVdsContext();

/// Starts the service. Without a provider for dynamic disks it answers `nothing`, and the context has no service.
Result loadVdsService(VdsContext& context);

/// How often the service was asked for in this process.
inline std::uint32_t vdsStartCount = 0;

}  // namespace Fdisk::Vds
