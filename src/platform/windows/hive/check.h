// Whether a hive is whole enough to be changed.
#pragma once

#include <cstddef>
#include <span>

namespace Fdisk {

/// Follows everything that the root key leads to. Changing a hive trusts these records and would spread their damage,
/// so each must lie in a cell of its own, be what its reader expects, and be long enough. Reading needs no such check.
bool isHiveWhole(std::span<const std::byte> file);

}  // namespace Fdisk
