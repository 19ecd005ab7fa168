// A computer that is unlike this one, and unlike disk images, in all that queries can tell.
#pragma once

#include "engine/model/model.h"

/// Emulated under the name "odd (1)", with drive letters. Its first disk has large physical sectors, starts the
/// computer, and holds a mounted partition with the loader; the second is worn out; the third shows a logical volume.
/// The first can be made dynamic, with any value but 0. The computer becomes the current one.
void openOddComputer();
/// The same as the hook of the command openComputerByHook.
lu_computer* addOddComputer(std::uint64_t, std::uint32_t);
