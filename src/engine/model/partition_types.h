// Partition types in MBR and GPT, and what each means to the program.
#pragma once

#include <cstdint>

#include "common/guid.h"
#include "resizer/partition_info.h"

class holder;
class lu_computer;
class stddisk;

/// The type that a partition has, or that its file system would get.
std::uint8_t chooseHolderPartitionType(const holder* item, const PartitionParameters* parameters);
/// The type byte for a new entry. Never 0: the entry would be none.
std::uint8_t chooseMbrPartitionType(const Common::Guid* gptType, std::uint8_t proposed,
                                    const PartitionParameters& parameters, std::uint64_t count);
/// 0 for a kind without a type.
std::uint8_t fileSystemKindToMbrType(std::int32_t kind, bool lba, std::uint64_t count, std::uint32_t flags);

const Common::Guid& mbrTypeToGptTypeGuid(std::uint8_t type);
/// 0 for a GUID that has no pair.
std::uint8_t gptTypeGuidToMbrType(const Common::Guid& type);
/// English; null for a type without a name.
const char* getPartitionTypeName(std::uint8_t type);

bool isUsableGptTypeGuid(const Common::Guid& type);
/// Strict: types that cover a whole disk are no data, either.
bool isDataPartitionType(std::uint8_t type, bool strict);
bool isLbaPartitionType(std::uint8_t type);
bool isSameFatFamily(std::uint8_t a, std::uint8_t b);
bool partitionTypeGetsDriveLetter(std::uint8_t type);
/// Which types besides FAT12 and FAT16 get a letter.
void setLetterTypes(bool fat32, bool ntfs);

/// Gives FAT partitions that are not in the saved layout their LBA types where they reach past cylinder 1023. Those
/// that the disk had keep what they have.
[[nodiscard]] Common::Error updateLbaPartitionTypes(lu_computer& computer, stddisk* only, bool direct);
