// Whether checksums on disks are looked at.
#pragma once

namespace resizer {

/// A fuzzer can't guess checksums. Where they don't count it reaches the code behind them.
#ifdef FUZZING_BUILD_MODE_UNSAFE_FOR_PRODUCTION
inline constexpr bool checksumsCount = false;
#else
inline constexpr bool checksumsCount = true;
#endif

}  // namespace resizer
