// The names that an Apple partition map gives to the types of its partitions, as they fill an entry's field.
#pragma once

#include <array>

namespace Fdisk::AppleType {

using Name = std::array<char, 32>;

inline constexpr Name partitionMap{"Apple_partition_map"};
inline constexpr Name bootstrap{"Apple_Bootstrap"};
inline constexpr Name driver{"Apple_Driver"};
inline constexpr Name driver43{"Apple_Driver43"};
inline constexpr Name mfs{"Apple_MFS"};
inline constexpr Name hfs{"Apple_HFS"};
inline constexpr Name unixSvr2{"Apple_Unix_SVR2"};
inline constexpr Name proDos{"Apple_PRODOS"};
inline constexpr Name freeSpace{"Apple_Free"};
inline constexpr Name scratch{"Apple_scratch"};
inline constexpr Name driverAta{"Apple_Driver_ATA"};
inline constexpr Name driverAtapi{"Apple_Driver_ATAPI"};
inline constexpr Name driver43Cd{"Apple_Driver43_CD"};
inline constexpr Name fireWireDriver{"Apple_FWDriver"};
inline constexpr Name voidEntry{"Apple_Void"};
inline constexpr Name patches{"Apple_Patches"};

}  // namespace Fdisk::AppleType
