// Which programs use files of a mounted file system.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/linux/voltrax.h"

namespace vx {

/// For the file systems with these device numbers. Programs that can't be looked into are left out.
std::vector<VxOpenFiles> findOpenFiles(const std::vector<std::uint64_t>& devices);

}  // namespace vx
