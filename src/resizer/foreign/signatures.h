// What libblkid sees in a part of a disk. It knows far more kinds of volumes than this program.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fdisk/simple_disk.h"

namespace resizer {

/// The head is what a quick search reads of a place. Members of some RAIDs have their only signature at the end.
enum class LookAt { head, start, startAndEnd };

/// By the library's names: "xfs", "crypto_LUKS". What can't be read counts as zeros. Farther than at the head, a
/// partition table that is neither an MBR nor a GPT counts too: "mac".
std::vector<std::string> findSignatures(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count,
                                        LookAt where);

/// The table of another computer that leaves the bytes of an MBR alone, and so may pass for an empty one: "amiga",
/// "bsd". Empty where an MBR or a GPT was made since. first: the disk's first sector.
std::string findTableBesideMbr(Fdisk::SimpleDisk& disk, std::uint64_t first = 0);

/// What the sectors hold, as the user knows it ("XFS", "LUKS"), if it is none of the program's own types. Else empty.
std::string foreignKindOf(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count, LookAt where);
/// The same for a signature's name.
std::string foreignKindOf(const std::string& signature);
/// The same for the program's own types too.
std::string kindOf(const std::string& signature);

}  // namespace resizer
